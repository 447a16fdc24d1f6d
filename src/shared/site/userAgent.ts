import { UA_TOKEN } from '../config.ts'

const FRAMEWORK = /(?<!\S)electron\/\S+/gi
/** Matches every name that this or an older version of the application uses in a user agent. */
const PRODUCT = /(?<!\S)(?:kivoai-desktop|KivoAI-Desktop|Kivo ?Desktop|Kivo ?AI)\/[\w.+-]+/g
const VERSION = /^[A-Za-z0-9.+-]{1,32}$/

/** Returns the browser's user agent with the application's name and version, which the site uses to recognise it. */
export function buildUserAgent(base: string, version: string): string {
  const browser = base.replace(FRAMEWORK, '').replace(PRODUCT, '').replace(/\s+/g, ' ').trim()
  return `${browser} ${UA_TOKEN}/${VERSION.test(version) ? version : '0.0.0'}`
}
