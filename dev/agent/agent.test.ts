/*
 * Runs the scripted agent as a real child process and checks over its standard streams what an
 * application would see. `start` spawns one agent per folder, performs the handshake and returns
 * functions that send requests and collect every decoded message. Each test then prompts the agent
 * and looks at its answers, its own calls and the files on disk. The agents share one data folder,
 * so tests stay apart by using a different folder name each time. The environment must be set
 * before the first `start`.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { spawnAgent } from '../../src/main/agent/kivoLauncher.ts'
import { MAX_AGENT_LINE } from '../../src/shared/agent/codeBridge.ts'
import { encodeLine, LineDecoder } from '../../src/shared/agent/lines.ts'

/**
 * The path is resolved because `process.cwd()` in the agent has no symbolic links left, and the
 * agent finds folder settings by a hash of the exact path.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-agent-')))
process.env.KIVO_DATA_DIR = join(home, 'data')
// With `quick`, the agent passes a pause of 0 instead of 25 milliseconds to its turns.
process.env.KIVO_DEV_WITH = 'quick'
process.env.LANGUAGE = 'fr'
after(() => rmSync(home, { recursive: true, force: true }))

/** A response or notification of the agent. The tests read deep into it. */
// biome-ignore lint/suspicious/noExplicitAny: every message has another form, and each assertion names what it expects.
type Message = any

/** Starts an agent in a folder of its own, and answers each of its questions with `choice`. */
async function start(name: string, choice = 'allow_once') {
  const folder = join(home, name)
  mkdirSync(folder)
  const child = spawnAgent({ file: join(import.meta.dirname, 'kivo'), args: [] }, folder, 'w1', 'the key')
  // Listening starts right after the spawn, so that an early exit isn't missed. The promise gives
  // the exit code and the signal, for example `[0, null]`.
  const closed = once(child, 'close')
  const decoder = new LineDecoder(MAX_AGENT_LINE)
  const answers: Message[] = []
  const calls: Message[] = []
  // Entries stay here after their answer, because the size of the map numbers the next request.
  const waiting = new Map<unknown, (answer: Message) => void>()

  const send = (message: object) => child.stdin.write(encodeLine({ jsonrpc: '2.0', ...message }))
  child.stdout.setEncoding('utf8').on('data', (text) => {
    for (const message of decoder.push(text) as Message[]) {
      // A message without a method answers one of the test's requests. Anything else is a request
      // or notification of the agent.
      if (!message.method) {
        answers.push(message)
        // A second answer with the same id calls `resolve` again, which does nothing, but
        // `answers` has counted it.
        waiting.get(message.id)?.(message)
        continue
      }
      calls.push(message)
      if (message.method === 'session/request_permission') {
        send({ id: message.id, result: { outcome: { outcome: 'selected', optionId: choice } } })
      } else if (message.id !== undefined) {
        // Only a request has an id and waits for an answer. Notifications are recorded in `calls`
        // and get none.
        send({ id: message.id, error: { code: -32601, message: 'Méthode inconnue.' } })
      }
    }
  })
  const ask = (method: string, params: object): Promise<Message> => {
    // `initialize` becomes `page-0`, `session/new` becomes `page-1` and the first prompt `page-2`.
    // The resolver is registered in the same tick as the sending, so no answer can come before it.
    const id = `page-${waiting.size}`
    send({ id, method, params })
    return new Promise((resolve) => waiting.set(id, resolve))
  }

  await ask('initialize', { protocolVersion: 1 })
  const { sessionId } = (await ask('session/new', { cwd: folder, mcpServers: [] })).result
  const say = (text: string) => ask('session/prompt', { sessionId, prompt: [{ type: 'text', text }] })
  const end = () => {
    // The end of its input closes the agent's connection, after which it exits with code 0.
    child.stdin.end()
    return closed
  }
  return { folder, decoder, answers, calls, send, ask, say, end, closed, sessionId }
}

test('the agent reads, plans, writes after asking, runs a command and tells about it', async () => {
  const agent = await start('work')
  writeFileSync(join(agent.folder, 'page.ts'), '// TODO: finir la page\n')
  assert.deepEqual((await agent.say('Où en est ce projet ?')).result, { stopReason: 'end_turn' })

  const notes = readFileSync(join(agent.folder, 'POINT-DU-PROJET.md'), 'utf8')
  assert.match(notes, /page\.ts:1 : finir la page/)
  // A new session is in mode `ask`, so both the writing of the notes and the command need a
  // question, in this order.
  const asked = agent.calls.filter(({ method }) => method === 'session/request_permission')
  assert.deepEqual(
    asked.map(({ params }) => params.toolCall.kind),
    ['edit', 'execute'],
  )
  // Messages without an update, such as permission requests, become an empty list and disappear.
  const updates = agent.calls.flatMap(({ params }) => params.update?.sessionUpdate ?? [])
  for (const kind of ['session_info_update', 'plan', 'tool_call', 'tool_call_update', 'agent_message_chunk']) {
    assert.ok(updates.includes(kind), kind)
  }
  assert.deepEqual(await agent.end(), [0, null])
})

test('what the person refuses is not done, what was removed comes back', async () => {
  const refused = await start('refused', 'reject_once')
  await refused.say('crée notes.txt Bonjour')
  assert.equal(existsSync(join(refused.folder, 'notes.txt')), false)
  await refused.say('Où en est ce projet ?')
  // The plan is sent again as it advances, so the last one shows where the refusal stopped it: one
  // step done, two left.
  const plan = refused.calls.findLast(({ params }) => params.update?.sessionUpdate === 'plan')?.params.update.entries
  assert.deepEqual(
    plan.map(({ status }: { status: string }) => status),
    ['completed', 'pending', 'pending'],
  )
  await refused.end()

  const agent = await start('removed')
  const file = join(agent.folder, 'notes.txt')
  await agent.say('crée notes.txt Bonjour')
  await agent.say('supprime notes.txt')
  assert.equal(existsSync(file), false)
  assert.deepEqual((await agent.ask('_kivo/trash/restore', {})).result, { restored: ['notes.txt'] })
  assert.equal(readFileSync(file, 'utf8'), 'Bonjour\n')
  await agent.end()
})

test('what lets the agent do more needs the key of its launch', async () => {
  const agent = await start('confirmed')
  const { sessionId } = agent
  // The key is the one that `start` gives to the launch, and `ask` is the mode of a new session.
  // Another `confirmedMode` would be refused.
  const _meta = { kivo: { appConfirm: 'the key', confirmedMode: 'ask' } }
  // Each request goes out twice, first without the key and then with it. Turning blur off needs
  // the key because it lowers the default level `secrets`.
  for (const [method, params] of [
    ['_kivo/permission/keep', { sessionId, keep: true }],
    ['_kivo/blur/folder', { level: 'off' }],
    ['_kivo/remote/start', { sessionId, blurConsent: true }],
  ] as const) {
    assert.equal((await agent.ask(method, params)).error.code, -32001, method)
    assert.ok((await agent.ask(method, { ...params, _meta })).result, method)
  }
  const status = await agent.ask('_kivo/permission/status', { sessionId })
  assert.deepEqual(status.result, { mode: 'ask', keep: true, keptMode: 'ask', autonomous: 'allowed' })
  await agent.end()
})

test('sessions are listed for their folder until they are deleted', async () => {
  const agent = await start('sessions')
  const { folder, sessionId } = agent
  // This trial marks the session as archived, which hides it from a plain list.
  await agent.say('/essai archiver')
  const list = async (meta: object) => (await agent.ask('session/list', { cwd: folder, ...meta })).result.sessions
  assert.deepEqual(await list({}), [])
  const all = { _meta: { kivo: { includeArchived: true } } }
  assert.equal((await list(all))[0].title, '/essai archiver')
  // The answer names only ids that existed, so `unknown` is missing from it.
  const { result } = await agent.ask('_kivo/session/delete', { sessionIds: [sessionId, 'unknown'] })
  assert.deepEqual(result, { deleted: [sessionId] })
  assert.deepEqual(await list(all), [])
  await agent.end()
})

test('on demand the agent floods, chatters, answers twice, and dies in the middle', async () => {
  const agent = await start('trials')
  await agent.say('/essai ligne-longue')
  assert.equal(agent.decoder.skipped, 1)
  await agent.say('/essai bavardage')
  // The trial writes three lines that are no messages: plain text, an array and cut JSON. With the
  // long line before, that makes four.
  assert.equal(agent.decoder.skipped, 4)
  // `say` resolves with the first answer. The next turn has to ask the application twice, which
  // gives the second answer time to arrive before the count.
  const { id } = await agent.say('/essai deux-reponses')
  await agent.say('/essai interdit')
  assert.equal(agent.answers.filter((answer) => answer.id === id).length, 2)

  // Not awaited, because the turn ends only through the cancellation sent next.
  const silent = agent.say('/essai silence')
  agent.send({ method: 'session/cancel', params: { sessionId: agent.sessionId } })
  assert.deepEqual((await silent).result, { stopReason: 'cancelled' })

  // This prompt gets no answer: the agent writes half a message and exits with code 3.
  void agent.say('/essai mourir')
  assert.deepEqual(await agent.closed, [3, null])
})
