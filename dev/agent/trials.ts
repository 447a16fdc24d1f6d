import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Remote } from './remote.ts'
import { store } from './store.ts'
import type { Turn } from './turn.ts'

const LONG_LINE = 17 * 1_048_576
const LONG_ANSWER_LINES = 1000

export interface TrialContext {
  /** The id of the request that starts this turn. */
  requestId: unknown
  remote: Remote
  /** The id of the last request to the application. */
  sent: { requestId: unknown }
}

async function writeRaw(message: object): Promise<void> {
  const isThrough = process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  // The protocol's own stream loses data while this one is full.
  if (!isThrough) await once(process.stdout, 'drain')
}

/** The trials that the message `/essai NAME` starts. Each shows something that a normal turn rarely or never does. */
const TRIALS: Record<string, (turn: Turn, context: TrialContext) => unknown> = {
  'ligne-longue': ({ session: { sessionId } }) => {
    const update = { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'x'.repeat(LONG_LINE) } }
    return writeRaw({ method: 'session/update', params: { sessionId, update } })
  },
  'longue-reponse': async (turn) => {
    for (let line = 1; line <= LONG_ANSWER_LINES; line++) {
      for (const word of `Ligne ${line} sur ${LONG_ANSWER_LINES} : une réponse qui ne finit pas.\n`.split(/(?<= )/)) {
        await turn.update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: word } })
      }
      turn.signal.throwIfAborted()
    }
  },
  'resultat-long': (_, { requestId }) => writeRaw({ id: requestId, result: { text: 'x'.repeat(LONG_LINE) } }),
  'deux-reponses': (_, { requestId }) => writeRaw({ id: requestId, result: { stopReason: 'end_turn' } }),
  bavardage: () => process.stdout.write('Ceci n’est pas du JSON\n[1, 2]\n{"coupé":\n'),
  mourir: () => {
    process.stdout.write('{"jsonrpc":"2.0","method":"session/upd')
    console.error('✗ Kivo CLI s’est arrêté au milieu de son travail.')
    process.exit(3)
  },
  deconnexion: () => {
    console.error('KIVO_NEEDS_LOGIN session_expired')
    process.exit(0)
  },
  silence: (turn) => new Promise((_, reject) => turn.signal.addEventListener('abort', reject)),
  /**
   * Asks after two seconds, so that the person can look at another window first. A test that can't rely on two seconds
   * puts the file `attendre` into the folder, and the question comes after its removal.
   */
  'plus-tard': async (turn) => {
    await wait(2000, undefined, { signal: turn.signal })
    while (existsSync(join(turn.session.cwd, 'attendre'))) await wait(20, undefined, { signal: turn.signal })
    await turn.step({ kind: 'execute', title: 'npm test', rawInput: { command: 'npm test' } }, () => {})
  },
  /** Sends two requests that the application refuses, because an agent must read files and run commands itself. */
  interdit: async (turn) => {
    const { sessionId, cwd } = turn.session
    const refusals = [
      turn.client.request<unknown>('fs/read_text_file', { sessionId, path: `${cwd}/README.md` }),
      turn.client.request<unknown>('terminal/create', { sessionId, command: 'ls' }),
    ].map((request) => request.then(() => 'accepté', String))
    await turn.say((await Promise.all(refusals)).join('\n'))
  },
  archiver: ({ session }) => {
    session.archived = true
    store.saveSession(session)
  },
  pilotage: (turn, { remote }) => remote.attach(turn.client),
  'pilotage-plus-tard': async (turn, { remote }) => {
    await wait(2000, undefined, { signal: turn.signal })
    await remote.attach(turn.client)
  },
  'pilotage-menteur': (turn, { remote }) => remote.lie(turn.client),
  'pilotage-rompu': (turn, { remote }) => remote.lose(turn.client),
  avertissement: ({ client, session: { sessionId } }) =>
    client.notify<unknown>('_kivo/remote/notice', { sessionId, text: 'La connexion de l’autre appareil est lente.' }),
  /** Asks a question with more changes than the application accepts. */
  'question-longue': async (turn) => {
    const content = [{ type: 'diff', path: 'liste.ts', newText: 'x'.repeat(LONG_LINE) } as const]
    await turn.step({ kind: 'edit', title: 'Tout réécrire', content, grave: true }, () => {})
  },
  /** Withdraws a question, as if the agent had found the answer itself. */
  reprise: async (turn, { sent }) => {
    const found = new AbortController()
    const before = sent.requestId
    const step = { kind: 'execute', title: 'npm test', rawInput: { command: 'npm test' }, grave: true } as const
    const asked = turn.step({ ...step, takeBack: found.signal }, () => {})
    while (sent.requestId === before) await wait(20, undefined, { signal: turn.signal })
    await turn.pause(60)
    found.abort()
    await asked
  },
  /** Withdraws a question, as if the person had answered it on the other device. */
  'reponse-distante': async (turn, { sent }) => {
    const { client, session } = turn
    const line = 'npm test'
    const before = sent.requestId
    const asked = turn.step({ kind: 'execute', title: line, rawInput: { command: line }, grave: true }, () => {})
    while (sent.requestId === before) await wait(20, undefined, { signal: turn.signal })
    await turn.pause(60)
    const params = { requestId: sent.requestId, by: 'remote', outcome: 'allowed' }
    await client.notify<unknown>('_kivo/permission/withdrawn', { sessionId: session.sessionId, ...params })
    asked.catch(() => {})
    await turn.say('Vous avez accepté depuis votre autre appareil.')
  },
}

export async function trial(name: string, turn: Turn, context: TrialContext): Promise<void> {
  const run = TRIALS[name]
  if (!run) return turn.say(`Essais possibles : ${Object.keys(TRIALS).join(', ')}.`)
  await run(turn, context)
  await turn.say('Essai terminé.')
}
