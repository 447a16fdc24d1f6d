import { join } from 'node:path'
import type { TestContext } from 'node:test'

import { startKivo } from '../kivo.ts'
import { soon } from '../soon.ts'

const main = join(import.meta.dirname, 'main.ts')

const OPTIONS = [
  { optionId: 'once', name: 'Allow once', kind: 'allow_once' },
  { optionId: 'always', name: 'Always allow', kind: 'allow_always' },
  { optionId: 'no', name: 'Reject', kind: 'reject_once' },
]

/** Kivo Desktop with the site in sight, and a way to put questions to the person in front of it. */
export async function startAsking(t: TestContext, env: Record<string, string> = {}) {
  const { kivo } = await startKivo(t, { main, env })
  await soon('somebody who asks', () => /questions: \d+/.test(kivo.log))
  const port = /questions: (\d+)/.exec(kivo.log)?.[1]
  await kivo.find({ role: 'textbox' })

  async function ask(...request: readonly [name: string, ...args: unknown[]]): Promise<unknown> {
    const response = await fetch(`http://127.0.0.1:${port}/`, { method: 'POST', body: JSON.stringify(request) })
    if (!response.ok) throw new Error(await response.text())
    return ((await response.json()) as { answer?: unknown }).answer
  }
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
