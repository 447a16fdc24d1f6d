import type { KivoAI } from '../../src/shared/site/kivoAI.ts'

/** A message of the agent protocol. The site only displays it, so it is not validated. */
export interface AgentMessage {
  id?: string | number
  method?: string
  // biome-ignore lint/suspicious/noExplicitAny: each method has its own parameters and results.
  params?: any
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  result?: any
  error?: { message: string }
}

/** Returns the interface that Kivo Desktop gives to its pages, or undefined in a browser. */
export function desktopApp(): KivoAI | undefined {
  return (globalThis as { KivoAI?: KivoAI }).KivoAI
}
