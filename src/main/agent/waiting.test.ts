/*
 * Checks the life of a connection whose folder is not trusted yet: it waits without an agent, gets
 * one under the same id when trust comes, and ends with one reason. The limits on connections are
 * tested here too, because a waiting one takes a place like a running one. Most checks read the
 * desk's record of what was pushed to the pages.
 */
import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { test } from 'node:test'
import { CODE_IPC } from '../../shared/channels.ts'
import { type Conn, Desk, puppet } from './fixture.ts'

/**
 * Merges both kinds of news about one connection in the order they were pushed: an exit gives its
 * reason, a trust message its boolean. A connection that was trusted and is still running gives
 * `[true]`.
 */
function news(desk: Desk, { id }: Conn): unknown[] {
  const channels: string[] = [CODE_IPC.trust, CODE_IPC.exit]
  return desk.pushed
    .filter(({ channel, payload }) => channels.includes(channel) && payload.connId === id)
    .map(({ payload }) => payload.info?.reason ?? payload.trusted)
}

test('no agent runs in a folder before it is trusted, and none stays when trust goes', async (t) => {
  // Once both answers are used up, `shift` yields undefined, which counts as a no as well.
  const answers = [false, false]
  const desk = new Desk({ ...puppet, askTrust: async () => answers.shift() === true })
  t.after(() => desk.close())
  const { dir, folderId } = desk.folder('new', false)
  await assert.rejects(desk.open(1, folderId), { code: 'untrusted' })

  const page = await desk.open(1, folderId, { allowUntrusted: true })
  const other = await desk.open(2, folderId, { allowUntrusted: true })
  // A waiting connection can show its folder, but has no agent: the bridge isn't busy, and the
  // folder isn't handed out as that of a live connection.
  assert.deepEqual([desk.bridge.busy, desk.bridge.connections.viewFolder(1, page.id)], [false, dir])
  assert.deepEqual(
    [desk.bridge.connections.connFolder(1, page.id), desk.bridge.connections.cliOf(1, page.id).live],
    [null, false],
  )
  assert.equal((await page.ask('session/new')).error.code, -32002)
  assert.deepEqual(await desk.bridge.waiting.requestTrust(1, page.id), { trusted: false })
  // Page 2 cannot ask on behalf of page 1's connection; to it the id is unknown.
  await assert.rejects(desk.bridge.waiting.requestTrust(2, page.id), { code: 'unknown_session' })

  // One grant wakes both connections that wait in this folder, though they belong to different
  // pages.
  desk.trust(dir)
  await desk.until(() => news(desk, page).length && news(desk, other).length)
  assert.deepEqual([news(desk, page), news(desk, other)], [[true], [true]])
  assert.ok(await page.passes({ id: 1, method: 'session/new' }))
  // `askTrust` can only decline by now, so this answer comes from the trust already given.
  assert.deepEqual(await desk.bridge.waiting.requestTrust(1, page.id), { trusted: true })

  desk.trust(dir, false)
  assert.deepEqual(await page.exit(), { code: 0, reason: 'stopped' })
  await desk.until(() => !desk.bridge.busy)
})

test('a page that answers the trust question has its agent, once, under the same id', async (t) => {
  const answers = [false, true]
  let hasClicked = true
  const desk = new Desk({
    ...puppet,
    gestures: { recent: () => hasClicked, take: () => false },
    // The agent answers so late that the click that opened the folder is no longer recent.
    readVersion: async () => {
      hasClicked = false
      return '0.7.0'
    },
    askTrust: async ({ folder }) => {
      const yes = answers.shift() === true
      // The folder becomes trusted before the question is answered, so the grant and the answer
      // both call for the agent. The single `true` below shows that the page was told once.
      if (yes) desk.trust(folder)
      return yes
    },
  })
  t.after(() => desk.close())
  const page = await desk.open(1, desk.folder('new', false).folderId, { allowUntrusted: true })
  assert.deepEqual(await desk.bridge.waiting.requestTrust(1, page.id), { trusted: true })
  await desk.until(() => news(desk, page).length)
  await page.hear()
  assert.deepEqual([news(desk, page), desk.calls.includes('onConnEnd')], [[true], false])
})

test('a connection that waits ends once, with its reason, however far its agent has come', async (t) => {
  // Held in an object so that the test can swap in a promise that it settles itself.
  const version = { now: Promise.resolve<string | null>('0.7.0') }
  const desk = new Desk({ ...puppet, readVersion: () => version.now })
  t.after(() => desk.close())
  const { dir, folderId } = desk.folder('new', false)
  const waits = () => desk.open(1, folderId, { allowUntrusted: true })

  const stopped = await waits()
  await desk.bridge.stop(1, stopped.id)
  const cancelled = await waits()
  const next = Promise.withResolvers<string>()
  version.now = next.promise
  // Another file makes the bridge read the version again.
  desk.agent = { file: process.execPath, args: ['other'] }
  // The grant starts the upgrade, which then hangs on the version. The stop arrives in between,
  // and the version that comes later must not bring the connection back.
  desk.trust(dir)
  await desk.bridge.stop(1, cancelled.id)
  next.resolve('0.7.0')
  await cancelled.exit()

  // Without trust the next connection waits again instead of starting at once.
  desk.trust(dir, false)
  const failed = await waits()
  desk.agent = null
  desk.trust(dir)
  const message = 'Kivo CLI n’est pas installé sur cet ordinateur.'
  assert.deepEqual(await failed.exit(), { code: null, reason: 'spawn_failed', message })
  await desk.turn()
  assert.deepEqual(
    [stopped, cancelled, failed].map((page) => news(desk, page)),
    [['stopped'], ['stopped'], ['spawn_failed']],
  )
  // Three connections ended, and three ends were reported, so none was reported twice.
  assert.deepEqual([desk.bridge.busy, desk.calls.filter((name) => name === 'onConnEnd').length], [false, 3])
})

test('a page has two connections in a folder, six in all, and all pages together twelve', async (t) => {
  const desk = new Desk(puppet)
  t.after(() => desk.close())
  const folders = ['a', 'b', 'c', 'd'].map((name) => desk.folder(name).folderId)
  const [a = '', b = '', c = '', d = ''] = folders
  const full = { code: 'too_many' }
  for (const owner of [1, 2]) {
    // Five connections leave the page one place, so the third in folder `a` fails on the limit per
    // folder and not on the page's total.
    for (const id of [a, a, b, b, c]) await desk.open(owner, id)
    await assert.rejects(desk.open(owner, a), { ...full, message: /deux sessions/ })
  }
  // A connection whose folder becomes trusted keeps its place and takes no second one.
  const waiting = desk.folder('w', false)
  // The waiting connection takes page 1's sixth place, so even an unused folder is refused next.
  const last = await desk.open(1, waiting.folderId, { allowUntrusted: true })
  await assert.rejects(desk.open(1, d), { ...full, message: /^Trop/ })
  desk.trust(waiting.dir)
  await desk.until(() => news(desk, last).length)
  assert.deepEqual(news(desk, last), [true])
  await desk.open(2, d)
  // Page 3 has no connection of its own. It is refused because the other two pages hold six each,
  // which makes twelve.
  await assert.rejects(desk.open(3, a), full)

  // All places are still taken, yet the errors differ from `too_many`: `start` resolves the id and
  // checks the folder before it counts places.
  rmSync(waiting.dir, { recursive: true })
  await assert.rejects(desk.open(3, waiting.folderId), { code: 'folder_missing' })
  await assert.rejects(desk.open(3, 'f_000000000000000000000000'), { code: 'unknown_folder' })
})
