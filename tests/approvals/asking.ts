import { join } from 'node:path'
import type { TestContext } from 'node:test'

import { startKivo } from '../kivo.ts'

const main = join(import.meta.dirname, 'main.ts')

const OPTIONS = [
  { optionId: 'once', name: 'Allow once', kind: 'allow_once' },
  { optionId: 'always', name: 'Always allow', kind: 'allow_always' },
  { optionId: 'no', name: 'Reject', kind: 'reject_once' },
]

/** Starts Kivo Desktop with the site, and returns functions that show questions to the person. */
export async function startAsking(t: TestContext, env: Record<string, string> = {}) {
  const { kivo } = await startKivo(t, { main, env })
  await kivo.find({ role: 'textbox' })

  const ask = (...request: readonly [name: string, ...args: unknown[]]) => kivo.call('ask', ...request)
  /** Asks for a permission, as the agent does. Resolves with the chosen option, or an empty text if there is none. */
  const permission = (toolCall: object, more: object = {}) =>
    ask('permission', {
      connId: 'c1',
      requestId: 1,
      folder: '/home/marie/projets/boutique',
      params: { sessionId: 's', toolCall: { toolCallId: 't', ...toolCall }, options: OPTIONS, ...more },
    })
  return { kivo, ask, permission }
}
