import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { DevSite } from './site/server.ts'

const agent = join(import.meta.dirname, 'agent', 'kivo')

/** Returns the variables that make the application use the site and the agent of this folder. */
export function devEnvironment(site: DevSite): Record<string, string> {
  return { KIVOAI_SITE: site.origin, ...(existsSync(agent) && { KIVOAI_KIVO_BIN: agent }) }
}
