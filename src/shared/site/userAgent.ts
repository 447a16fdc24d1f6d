import { UA_TOKEN } from '../config.ts'

const FRAMEWORK = /(?<!\S)electron\/\S+/gi
/** Every name that the application has in a user agent, or had in an older one. */
const PRODUCT = /(?<!\S)(?:kivoai-desktop|KivoAI-Desktop|Kivo ?Desktop|Kivo ?AI)\/[\w.+-]+/g
const VERSION = /^[A-Za-z0-9.+-]{1,32}$/

/** The browser's user agent with the application's name and version, by which the site knows it. */
export function buildUserAgent(base: string, version: string): string {
  const browser = base.replace(FRAMEWORK, '').replace(PRODUCT, '').replace(/\s+/g, ' ').trim()
  return `${browser} ${UA_TOKEN}/${VERSION.test(version) ? version : '0.0.0'}`
}
