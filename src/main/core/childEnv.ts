import type { Environment } from './findPrograms.ts'

/** Meant for this application alone, or secret between it and one agent. */
const OWN =
  /^(?:ELECTRON_.*|KIVOAI_.*|NODE_OPTIONS|NODE_DEBUG|OPENCODE_SERVER_PASSWORD|KIVO_APP_CONFIRM_KEY|KIVO_UNRESTRICTED)$/is

/** What every program that the application starts may know of its environment. Names count in any letter case. */
export function childEnv(source: Environment = process.env): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(source).filter(([name]) => !OWN.test(name)))
}
