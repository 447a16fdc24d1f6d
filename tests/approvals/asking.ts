import { join } from 'node:path'
import type { TestContext } from 'node:test'

import { startKivo } from '../kivo.ts'

const main = join(import.meta.dirname, 'main.ts')

const OPTIONS = [
  { optionId: 'once', name: 'Allow once', kind: 'allow_once' },
  { optionId: 'always', name: 'Always allow', kind: 'allow_always' },
  { optionId: 'no', name: 'Reject', kind: 'reject_once' },
]

/** Kivo Desktop with the site in sight, and a way to put questions to the person in front of it. */
export async function startAsking(t: TestContext, env: Record<string, string> = {}) {
  const { kivo } = await startKivo(t, { main, env })
  await kivo.find({ role: 'textbox' })

  const ask = (...request: readonly [name: string, ...args: unknown[]]) => kivo.call('ask', ...request)
  /** Asks as the agent does; resolves with the chosen option, empty for none. */
  const permission = (toolCall: object, more: object = {}) =>
    ask('permission', {
      connId: 'c1',
      requestId: 1,
      folder: '/home/marie/projets/boutique',
      params: { sessionId: 's', toolCall: { toolCallId: 't', ...toolCall }, options: OPTIONS, ...more },
    })
  return { kivo, ask, permission }
}
