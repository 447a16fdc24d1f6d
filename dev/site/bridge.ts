import type { KivoAI } from '../../src/shared/site/kivoAI.ts'

/** A message of the agent protocol. The site believes what the agent says: it only shows it. */
export interface AgentMessage {
  id?: string | number
  method?: string
  // biome-ignore lint/suspicious/noExplicitAny: each method has its own parameters and results.
  params?: any
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  result?: any
  error?: { message: string }
}

/** The interface that Kivo Desktop gives to its pages. In a browser there is none. */
export function desktopApp(): KivoAI | undefined {
  return (globalThis as { KivoAI?: KivoAI }).KivoAI
}
