/*
 * Tests how the bridge keeps its list of project folders and decides where a page may start an
 * agent. Each test builds its own Desk, replaces the dependencies that stand for the person's
 * answers, and drives the bridge through its folder, grant and connection calls. Where a test
 * needs control over the agent's messages, the puppet takes its place, so a prompt stays open
 * until the test supplies the result. The steps within a test build on each other, because list
 * order, grants, the mocked clock and queued answers carry over from one assertion to the next.
 */
import assert from 'node:assert/strict'
import { existsSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { Desk, puppet } from './fixture.ts'

/** Returns a person who chooses these folders in the dialog, one after the other. */
function choosing(...paths: (string | null)[]) {
  // The array itself is returned, so a test can push further choices after the Desk exists. An
  // empty array acts like a cancelled dialog.
  return { paths, pickFolder: async () => paths.shift() ?? null }
}

/**
 * Keeps the order of the list, in which the folder added last comes first.
 */
const labels = async (desk: Desk) =>
  (await desk.bridge.folders.recentFoldersChecked())
    .map(({ label, missing }) => (missing ? `${label} (gone)` : label))
    .join(' ')

test('a chosen folder gets an id that stays, and only a real project folder is taken', async (t) => {
  const dialog = choosing()
  const desk = new Desk({ pickFolder: dialog.pickFolder })
  t.after(() => desk.close())
  const { dir, folderId } = desk.folder('shop')
  desk.folder('blog')
  writeFileSync(join(desk.home, 'file'), '')
  // Drops what the setup recorded, so that the later check on calls covers the picks alone.
  desk.calls.length = 0
  // In order: a cancelled dialog, a file, a path that doesn't exist, a roundabout spelling of a
  // listed folder, and the root. The first three give null, the fourth resolves to the shop folder
  // and its existing id, and the fifth throws.
  dialog.paths.push(null, join(desk.home, 'file'), join(desk.home, 'no'), `${dir}/../shop/`, '/')

  for (let at = 0; at < 3; at++) assert.equal(await desk.bridge.folderChanges.pickFolder(1), null)
  assert.deepEqual(await desk.bridge.folderChanges.pickFolder(1), { folderId, label: 'shop' })
  await assert.rejects(desk.bridge.folderChanges.pickFolder(1), { code: 'unknown_folder', message: /racine/ })
  assert.deepEqual(desk.calls, [], 'the list is the same')
  // Choosing shop again didn't move it ahead of blog, which was added later.
  assert.equal(await labels(desk), 'blog shop')
  assert.equal(desk.bridge.folders.resolveFolder(folderId), dir)
  // A path is no substitute for an id, even when that folder is listed.
  for (const id of [dir, `f_${'0'.repeat(24)}`, null]) assert.equal(desk.bridge.folders.resolveFolder(id), null)
})

test('a page has one folder dialog, whatever it asks for meanwhile', async (t) => {
  const answers: ((path: string) => void)[] = []
  const desk = new Desk({ pickFolder: () => new Promise((resolve) => answers.push(resolve)) })
  t.after(() => desk.close())
  const { dir, folderId } = desk.folder('shop')
  const old = desk.folder('old')
  // The first call opens the dialog and the other 99 get its promise, because owner and purpose
  // are the same.
  const picks = Array.from({ length: 100 }, () => desk.bridge.folderChanges.pickFolder(1))
  // Page 1 still has its pick dialog open, and relocating is another purpose, so this resolves to
  // null without a dialog of its own.
  assert.equal(await desk.bridge.folderChanges.relocateFolder(1, old.folderId, true), null)
  const other = desk.bridge.folderChanges.pickFolder(2)
  await desk.turn()
  // One dialog for page 1 and one for page 2. The turn before gave a surplus dialog time to show
  // up.
  assert.equal(answers.length, 2)
  for (const answer of answers) answer(dir)
  for (const view of await Promise.all([...picks, other])) assert.deepEqual(view, { folderId, label: 'shop' })

  // The earlier dialogs have settled and left the map, so a new one can open. Both calls locate
  // the same lost folder and therefore share it.
  const found = [1, 2].map(() => desk.bridge.folderChanges.relocateFolder(1, old.folderId, true))
  await desk.turn()
  assert.equal(answers.length, 3)
  answers[2]?.(dir)
  for (const view of await Promise.all(found)) assert.equal(view?.folderId, folderId)
  // The new location was already listed, so the two entries become one.
  assert.equal(await labels(desk), 'shop')
})

test('a folder that was opened for a page is its own before its agent runs', async (t) => {
  // Mocks the date alone. The timers stay real, since the waiting in Desk depends on setTimeout.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  // Holds the start back until the test supplies a version, which leaves time to look at the state
  // in between.
  const version = Promise.withResolvers<string>()
  const desk = new Desk({ ...puppet, readVersion: () => version.promise })
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  const held = () => desk.bridge.ownerFolderIds(1).length
  desk.bridge.grants.grantStart(1, folderId)
  assert.deepEqual([held(), desk.bridge.ownerFolderIds(2)], [1, []])
  // The grant still counts at exactly 180,000 ms. One more millisecond ends it, unless a start is
  // already under way, as in the next step.
  t.mock.timers.tick(180_000)
  assert.equal(held(), 1)
  const started = desk.open(1, folderId)
  t.mock.timers.tick(1)
  assert.equal(held(), 1, 'its agent is being started')
  version.resolve('0.7.0')
  const page = await started
  assert.equal(held(), 1)
  await desk.bridge.stop(1, page.id)
  assert.equal(held(), 0)

  desk.bridge.grants.grantStart(1, folderId)
  t.mock.timers.tick(180_001)
  assert.equal(held(), 0, 'the page never came to it')
})

test('folders that are gone from the disk are marked, wherever they stand in the list', async (t) => {
  const desk = new Desk({ isNetworkFolder: (path) => path.endsWith('nas') })
  t.after(() => desk.close())
  const names = ['nas', 'moved', 'link', 'replaced', 'deleted', 'a', 'b', 'c', 'd']
  for (const name of names) desk.folder(name)
  const at = (name: string) => join(desk.home, name)
  // The folder nas is deleted too, but it counts as a network folder and so must not be marked as
  // gone.
  for (const name of ['nas', 'deleted', 'link', 'replaced']) rmSync(at(name), { recursive: true })
  renameSync(at('moved'), at('elsewhere'))
  // A link without a target and, below, a file in place of the folder both count as gone, although
  // something still stands at the path.
  symlinkSync('nowhere', at('link'))
  writeFileSync(at('replaced'), '')
  assert.equal(await labels(desk), 'd c b a deleted (gone) replaced (gone) link (gone) moved (gone) nas')

  const one = desk.bridge.folders.recentFoldersChecked()
  desk.folder('chosen meanwhile')
  const two = desk.bridge.folders.recentFoldersChecked()
  // The second call gets the promise of the check that is still running, and its result must
  // nevertheless include the folder added in between.
  assert.equal(one, two)
  assert.equal((await two)[0]?.label, 'chosen meanwhile')
})

test('a folder that moved on the disk is found again by the person, with its place in the list', async (t) => {
  const dialog = choosing()
  const asked: string[] = []
  const desk = new Desk({
    ...puppet,
    ...dialog,
    folderOpening: {
      confirm: async (_, dir) => {
        asked.push(dir)
        return true
      },
    },
  })
  t.after(() => desk.close())
  const { dir, folderId } = desk.folder('old')
  desk.folder('blog')
  const target = desk.folder('new')
  desk.folder('last')
  const page = await desk.open(1, folderId)
  // Makes room for the rename, so that the old folder now lies at a path that is already listed.
  rmSync(target.dir, { recursive: true })
  renameSync(dir, target.dir)

  await assert.rejects(desk.bridge.folderChanges.relocateFolder(1, 'f_1', true), { code: 'unknown_folder' })
  await assert.rejects(desk.bridge.folderChanges.relocateFolder(1, folderId, false), { code: 'gesture_required' })
  // No choice is queued, so the dialog returns null. The page's connection must survive that.
  assert.equal(await desk.bridge.folderChanges.relocateFolder(1, folderId, true), null, 'the person changed their mind')
  // The splice also empties the record, so the last assertion sees only questions asked after the
  // move.
  assert.deepEqual([asked.splice(0), page.exits], [[dir], []])

  dialog.paths.push(target.dir)
  assert.deepEqual(await desk.bridge.folderChanges.relocateFolder(1, folderId, true), {
    folderId: target.folderId,
    label: 'new',
  })
  assert.equal((await page.exit()).reason, 'stopped')
  // Before the move the order was last, new, blog, old. The new folder takes the place of old, and
  // its own earlier entry disappears.
  assert.equal(await labels(desk), 'last blog new')
  assert.equal(desk.bridge.folders.resolveFolder(folderId), null)
  await desk.open(1, target.folderId)
  assert.deepEqual(asked, [], 'the person has just chosen it')
})

test('a folder leaves the list with what idles in it, but never from under an agent at work or a terminal', async (t) => {
  let withTerminal = ''
  // The variable is read at each call, so an assignment moves the terminal to another folder.
  const desk = new Desk({ ...puppet, liveTerminals: (dir) => (dir === withTerminal ? 1 : 0) })
  t.after(() => desk.close())
  const shop = desk.folder('shop')
  const blog = desk.folder('blog', false)
  const page = await desk.open(1, shop.folderId)
  const waiting = await desk.open(2, blog.folderId, { allowUntrusted: true })
  const other = desk.folder('other')
  const { bridge } = desk
  const refusal = { code: 'busy', message: /Un terminal tourne encore/ }

  // The agent that ran here has crashed.
  withTerminal = other.dir
  await assert.rejects(bridge.folderChanges.forgetFolder(other.folderId, true), refusal)
  // Nothing can go: shop and blog are open for pages, and other has the terminal.
  assert.equal(bridge.folderChanges.clearFolders(), 0)
  // The folder is gone, so the person can't open it to close the terminal.
  const moved = desk.folder('moved')
  withTerminal = moved.dir
  rmSync(moved.dir, { recursive: true })
  await bridge.folderChanges.forgetFolder(moved.folderId, true)
  withTerminal = shop.dir

  // The puppet only echoes the prompt, so it stays unanswered and keeps the folder busy.
  page.send({ id: 1, method: 'session/prompt', params: { sessionId: 's', prompt: [] } })
  assert.equal(bridge.folderChanges.folderBusy(shop.dir), true)
  await assert.rejects(bridge.folderChanges.forgetFolder(shop.folderId, true), { code: 'busy' })
  // The terminal now counts for shop, so other is the one folder with nothing open in it.
  assert.equal(bridge.folderChanges.clearFolders(), 1)
  assert.equal(await labels(desk), 'blog shop')

  // Supplies the missing result for request 1, which ends the prompt. From here on only the
  // terminal stands in the way.
  await page.hear({ id: 1, result: { stopReason: 'end_turn' } })
  assert.equal(bridge.folderChanges.folderBusy(shop.dir), false)
  await assert.rejects(bridge.folderChanges.forgetFolder(shop.folderId, false), { code: 'gesture_required' })
  await assert.rejects(bridge.folderChanges.forgetFolder(shop.folderId, true), refusal)
  await assert.rejects(bridge.folderChanges.relocateFolder(1, shop.folderId, true), refusal)
  withTerminal = ''
  await bridge.folderChanges.forgetFolder(shop.folderId, true)
  // The id no longer resolves, and that is checked before the gesture, so this call passes without
  // one.
  await bridge.folderChanges.forgetFolder(shop.folderId, false)
  assert.equal((await page.exit()).reason, 'stopped')
  assert.equal(bridge.folderChanges.forgetEverywhere(blog.dir), true)
  assert.deepEqual(waiting.exits, [{ code: null, reason: 'stopped' }])
  assert.equal(await labels(desk), '')
  assert.ok(existsSync(shop.dir))
})

test('an agent starts only where the person sent the page', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const answers: boolean[] = []
  let asked = 0
  const desk = new Desk({
    ...puppet,
    gestures: { recent: () => false, take: () => true },
    folderOpening: {
      confirm: async () => {
        asked++
        // With no answer queued, shift gives undefined, which counts as a no.
        return answers.shift() === true
      },
    },
    askTrust: async ({ folder }) => {
      asked++
      desk.trusted.add(folder)
      return true
    },
  })
  t.after(() => desk.close())
  const { bridge } = desk
  const { folderId } = desk.folder('shop')
  const start = async (owner: number, id = folderId) => {
    const before = asked
    const result = await desk.open(owner, id).then(
      (page) => bridge.stop(owner, page.id).then(() => 'started'),
      ({ code }) => code,
    )
    // The prefix shows whether this start raised a question, of either kind.
    return asked > before ? `asked, ${result}` : result
  }
  assert.equal(await start(1), 'asked, refused')
  bridge.grants.grantStart(1, folderId)
  assert.equal(await start(2), 'asked, refused', 'opened from outside for another page')
  assert.equal(await start(1), 'started')
  t.mock.timers.tick(600_000)
  assert.equal(await start(1), 'started', 'from then on it is the page’s own folder')
  bridge.stopOwner(1)
  assert.equal(await start(1), 'asked, refused', 'a reload forgets that')

  bridge.grants.grantStart(1, folderId)
  bridge.stopOwner(1)
  // The grant outlives the reload and is still valid at its last millisecond.
  t.mock.timers.tick(180_000)
  assert.equal(await start(1), 'started', 'but not what was opened from outside')
  bridge.stopOwner(1)
  bridge.grants.grantStart(1, folderId)
  t.mock.timers.tick(180_001)
  answers.push(true)
  assert.equal(await start(1), 'asked, started')
  assert.equal(await start(3), 'started', 'a yes holds for every page')
  // Forgetting the folder also drops its grants, so the earlier yes is gone even when the same
  // path is listed again.
  bridge.folderChanges.forgetEverywhere(join(desk.home, 'shop'))
  desk.folder('shop')
  assert.equal(await start(3), 'asked, refused')

  const fresh = desk.folder('fresh', false)
  assert.equal(await start(1, fresh.folderId), 'untrusted', 'no question comes out of nowhere')
  bridge.grants.grantStart(1, fresh.folderId)
  assert.equal(await start(1, fresh.folderId), 'asked, started')
})

test('starts that wait share one question, and an answer after a reload starts nothing', async (t) => {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  let asked = 0
  const desk = new Desk({
    ...puppet,
    folderOpening: {
      confirm: () => {
        asked++
        return promise
      },
    },
  })
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  const starts = [1, 2, 1].map((owner) =>
    desk.open(owner, folderId).then(
      () => 'started',
      ({ code }) => code,
    ),
  )
  await desk.until(() => asked > 0)
  await desk.turn()
  // The reload comes before the yes, so both starts of page 1 are refused while page 2 still gets
  // its agent.
  desk.bridge.stopOwner(1)
  resolve(true)
  assert.deepEqual(await Promise.all(starts), ['refused', 'started', 'refused'])
  assert.equal(asked, 1)
})

test('what the agents do is told by folder, and those who wait come first', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const desk = new Desk(puppet)
  t.after(() => desk.close())
  const { bridge } = desk
  const page = await desk.open(1, desk.folder('shop').folderId)
  const other = await desk.open(1, desk.folder('a\u202Eb').folderId)
  assert.deepEqual(
    [bridge.activity.placesFor(1), bridge.activity.workingFor(1), bridge.activity.awakeFor()],
    [[], 0, 0],
  )

  for (const conn of [page, other]) {
    conn.send({ id: 1, method: 'session/prompt', params: { sessionId: 's1', prompt: [] } })
  }
  const ask = (id: string, sessionId: string) =>
    page.hear({ id, method: 'session/request_permission', params: { sessionId } })
  await ask('p1', 's1')
  const places = () => bridge.activity.placesFor(1).map(({ name, state, sessionId }) => `${name} ${state} ${sessionId}`)
  // The direction override in the folder name is written out as visible text, so it can't reorder
  // what surrounds it.
  assert.deepEqual(places(), ['shop waiting s1', 'a⟨U+202E⟩b working s1'])
  // A connection that waits for a permission still counts as working, hence 2 working and 1
  // pending.
  assert.deepEqual(
    [bridge.activity.workingFor(1), bridge.activity.pendingFor(1), bridge.activity.questionsFor(1)],
    [2, 1, 0],
  )
  assert.deepEqual([bridge.activity.connBusy(page.id), bridge.activity.workingFor(2)], [true, 0])

  const minutes = 60_000
  t.mock.timers.tick(100 * minutes)
  assert.equal(bridge.activity.awakeFor(), 2, 'the half hour begins when somebody first looks')
  t.mock.timers.tick(30 * minutes)
  // Thirty minutes after the look above, shop no longer counts, as it only waits for the person.
  // The other folder still works.
  assert.equal(bridge.activity.awakeFor(), 1)
  await bridge.permissions.answerPermission(page.id, 'p1', '', [])
  assert.equal(bridge.activity.awakeFor(), 2)
  // This question belongs to s2, while the prompt in s1 has still had no result.
  await ask('p2', 's2')
  t.mock.timers.tick(70 * minutes)
  assert.equal(bridge.activity.awakeFor(), 2, 'a turn in another session goes on')
})
