/*
 * Tests how agents end: by failing, by not starting, by a stop, with their page, or with the
 * application. Each test builds a `Desk`, opens connections on its folders through the bridge,
 * triggers the end, and compares the exits and calls that the desk recorded. Where real processes
 * matter, `left` asks the system what remains of the agent's process group. Tests that depend on a
 * grace period freeze the timers with `stopClock`, so a slow machine can't change the result.
 */
import assert from 'node:assert/strict'
import { type ChildProcessWithoutNullStreams, execFileSync, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { CHILD_OPTIONS } from '../core/killTree.ts'
import { type Conn, Desk, devAgent, puppet } from './fixture.ts'

/** A version for agents that hang, because these don't report theirs. */
const known = { readVersion: async () => '0.7.0' }

/** Returns the processes that are left of an agent and of everything that it started. */
function left(pid: number | undefined): string[] {
  // The empty column titles suppress the header line. A line counts when its process group is
  // `pid` and its state isn't Z, a process that has ended but was not yet collected by its parent.
  // For pid 412, "412 S node" counts, while "412 Z node" and "4120 S node" don't.
  const lines = execFileSync('ps', ['-A', '-o', 'pgid=,stat=,args='], { encoding: 'utf8' }).split('\n')
  return lines.filter((line) => new RegExp(`^\\s*${pid}\\s+[^Z]`).test(line))
}

/** Stops the clock for all timers that start from now on. Returns a function that lets the time pass. */
function stopClock({ mock }: TestContext): (ms: number) => void {
  mock.timers.enable({ apis: ['setTimeout'] })
  // The modules get their own imports of the timers replaced as well.
  syncBuiltinESMExports()
  // Works once: after the tick it restores the real timers, and the second sync gives them back to
  // the modules too.
  return (ms) => {
    mock.timers.tick(ms)
    mock.timers.reset()
    syncBuiltinESMExports()
  }
}

test('an agent that fails says why, in a form for the person', async (t) => {
  const desk = new Desk()
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  const dies = async (text: string) => {
    const page = await desk.open(1, folderId)
    const sessionId = await page.session()
    page.send({ id: 'last', method: 'session/prompt', params: { sessionId, prompt: [{ type: 'text', text }] } })
    return page.exit()
  }
  const message = 'Kivo CLI s’est arrêté au milieu de son travail.'
  assert.deepEqual(await dies('/essai mourir'), { code: 3, reason: 'exited', message })
  assert.deepEqual(await dies('/essai deconnexion'), { code: 0, reason: 'signed_out' })

  // The start itself succeeds here, and the refusal arrives later as an exit. `payload.info` tells
  // that message from the connection's other ones.
  const { connId } = await desk.bridge.start(1, folderId, 'autre-9')
  const foreign = await desk.until(() => desk.pushed.find(({ payload }) => payload.connId === connId && payload.info))
  assert.equal(foreign.payload.info.reason, 'workspace_account')
  assert.match(foreign.payload.info.message, /^Le workspace autre-9 n’est pas l’un des vôtres\.$/)
  const told = (what: string) => desk.calls.filter((name) => name === what).length
  assert.deepEqual(
    [desk.bridge.busy, told('onConnEnd'), told('lost')],
    [false, 3, 2],
    'the last one had not begun to work',
  )
})

test('an agent that cannot start is told as an end, and one that does not answer is not started', async (t) => {
  const desk = new Desk(known)
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  // `known` supplies a version without running the program, so the missing file shows only when
  // the agent is spawned, after the page has its connection.
  desk.agent = { file: '/nowhere/kivo', args: [] }
  const page = await desk.open(1, folderId)
  const message = 'Kivo CLI n’a pas pu démarrer.'
  assert.deepEqual(await page.exit(), { code: null, reason: 'spawn_failed', message })

  // When too many files are open, `spawn` returns a child without streams.
  const streamless = () => spawn('/nowhere/kivo', { stdio: 'ignore' }) as unknown as ChildProcessWithoutNullStreams
  const crowded = new Desk({ ...known, spawnAgent: streamless })
  t.after(() => crowded.close())
  const late = await crowded.open(1, crowded.folder('shop').folderId)
  assert.equal((await late.exit()).reason, 'spawn_failed')
  assert.equal(crowded.bridge.busy, false)

  // Without `known` the version has to come from the program itself, so these starts are rejected
  // before a connection exists.
  const mute = new Desk()
  t.after(() => mute.close())
  mute.agent = { file: '/nowhere/kivo', args: [] }
  await assert.rejects(mute.open(1, mute.folder('shop').folderId), { code: 'not_installed' })
  mute.agent = null
  await assert.rejects(mute.open(1, mute.folder('shop').folderId), { code: 'not_installed' })
  mute.agent = devAgent('version:0.2.9')
  await assert.rejects(mute.open(1, mute.folder('shop').folderId), { code: 'update_required' })
})

test('whatever an agent does, nothing of it is left after a stop', async (t) => {
  // The first agent ignores its closed input and signals, so it must be killed after 400 ms, and a
  // killed process has the code null. The second ends by itself with 0, long before its 30 seconds
  // are over, and its grandchild must still go.
  for (const [words, code, stopGraceMs] of [
    [['hang', 'ignore-signals', 'grandchild'], null, 400],
    [['grandchild'], 0, 30_000],
  ] as const) {
    const desk = new Desk({ ...known, stopGraceMs })
    t.after(() => desk.close())
    const { folderId } = desk.folder('shop')
    desk.agent = devAgent(...words)
    const page = await desk.open(1, folderId)
    await page.session()
    const pid = desk.pid(page)
    assert.equal(left(pid).length, 2)
    const stopped = desk.bridge.stop(1, page.id)
    // The stop sets the connection's `reason` at once, so messages are refused although the
    // process still runs.
    assert.equal(page.send({ method: 'session/cancel', params: {} }), false)
    await stopped
    assert.deepEqual(page.exits, [{ code, reason: 'stopped' }])
    // A killed process may need a moment to disappear.
    await desk.until(() => left(pid).length === 0)
  }
})

test('what an agent started has a moment to put its things away', async (t) => {
  // `started` is written after the trap is set, so once it exists a TERM is sure to be handled.
  // The short sleeps matter because the shell runs a trap only between commands.
  const server = 'trap "touch stopped; exit" TERM; touch started; while :; do sleep 0.05; done'
  const agent = `
    require('node:child_process').spawn('sh', ['-c', '${server}'], { stdio: 'ignore' })
    process.stdin.resume().on('end', () => process.exit())`
  const desk = new Desk({
    ...known,
    spawnAgent: (_, cwd) => spawn(process.execPath, ['-e', agent], { ...CHILD_OPTIONS, cwd }),
  })
  t.after(() => desk.close())
  const { dir, folderId } = desk.folder('shop')
  const page = await desk.open(1, folderId)
  await desk.until(() => existsSync(join(dir, 'started')))
  const pid = desk.pid(page)
  // A busy machine may need longer for the server's end than the moment lasts.
  const pass = stopClock(t)
  const stopped = desk.bridge.stop(1, page.id)
  // Polls with `setImmediate`, which stays real. A `setTimeout` would never fire while the clock
  // stands still.
  while (!existsSync(join(dir, 'stopped'))) await setImmediate()
  pass(1000)
  await stopped
  await desk.until(() => left(pid).length === 0)
})

test('a page that is reloaded takes its connections along, and only its own', async (t) => {
  const desk = new Desk(puppet)
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  const waiting = desk.folder('new', false)
  const pages = [await desk.open(1, folderId), await desk.open(1, folderId), await desk.open(2, folderId)] as const
  const dormant = await desk.open(1, waiting.folderId, { allowUntrusted: true })
  desk.bridge.stopOwner(1)
  assert.deepEqual(await Promise.all(pages.slice(0, 2).map((page) => page.exit())), [
    { code: 0, reason: 'page_closed' },
    { code: 0, reason: 'page_closed' },
  ])
  assert.ok(await pages[2].passes({ id: 1, method: 'x' }))
  // Trust would start the agent of a dormant connection that was still waiting. This one is gone,
  // without an exit because it never had a process.
  desk.trust(waiting.dir)
  assert.deepEqual([dormant.exits, desk.bridge.connections.viewFolder(1, dormant.id)], [[], null])
})

test('the person is told of a turn that ends with a crashed page, and of none that they ended', async (t) => {
  const desk = new Desk(puppet)
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  // The order matters: `desk.calls` keeps growing over both rounds, so the round that expects 0
  // must come first.
  for (const [hasCrashed, told] of [
    [false, 0],
    [true, 1],
  ] as const) {
    const page = await desk.open(1, folderId)
    page.send({ id: 1, method: 'session/prompt', params: { sessionId: 's1', prompt: [] } })
    desk.bridge.stopOwner(1, hasCrashed)
    // The connection is still shutting down and is found again, but its loss must not be told
    // twice.
    desk.bridge.stopOwner(1, hasCrashed)
    await page.exit()
    assert.equal(desk.calls.filter((name) => name === 'lost').length, told)
  }
})

test('what a page asked for before it was reloaded starts nothing and chooses nothing', async (t) => {
  const answer = Promise.withResolvers<boolean>()
  const version = Promise.withResolvers<string>()
  const desk = new Desk({
    ...puppet,
    readVersion: () => version.promise,
    askTrust: () => answer.promise,
    folderOpening: { confirm: async () => false },
  })
  t.after(() => desk.close())
  const shop = desk.folder('shop')
  const unknown = desk.folder('new', false)

  const early = desk.open(1, shop.folderId)
  desk.bridge.stopOwner(1)
  version.resolve('0.7.0')
  await assert.rejects(early, { code: 'refused' })

  const late = desk.open(1, unknown.folderId, { allowUntrusted: true })
  await desk.turn()
  desk.bridge.stopOwner(1)
  // Even a positive answer must not launch: `#startIn` checks the page's presence again after the
  // question.
  desk.trusted.add(unknown.dir)
  answer.resolve(true)
  await assert.rejects(late, { code: 'refused' })
  // The folder is trusted now, so this start depends on `allowedToStart`, where `confirm` says no.
  // A grant left by the late answer would have let it through.
  await assert.rejects(desk.open(1, unknown.folderId), { code: 'refused' })
  assert.equal(desk.bridge.busy, false)
})

test('the application quits in time, whatever its agents do', async (t) => {
  const desk = new Desk(known)
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  const pages: Conn[] = []
  for (const agent of [devAgent(), devAgent('hang', 'ignore-signals', 'grandchild')]) {
    desk.agent = agent
    const page = await desk.open(1, folderId)
    await page.session()
    pages.push(page)
  }
  const pids = pages.map((page) => desk.pid(page))
  // The first agent ends by itself while the clock stands still. The second one has to be killed in time.
  const pass = stopClock(t)
  // The grace period is max(200, 1000 − 300) = 700 ms, so passing 1000 ms reaches both the kill of
  // the second agent and the overall limit.
  const quit = desk.bridge.shutdown(1000)
  while (pages[0]?.exits.length === 0) await setImmediate()
  pass(1000)
  await quit
  assert.deepEqual(pages[0]?.exits, [{ code: 0, reason: 'app_quit' }])
  await desk.until(() => pids.flatMap(left).length === 0)
  await assert.rejects(desk.open(1, folderId), { code: 'refused' })
})
