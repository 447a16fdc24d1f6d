/*
 * Tests the review of the agent's changes through the panels, on real folders and git
 * repositories. The test plays the agent, the person, the trash and the process that counts lines.
 * `reviewed` builds the project, opens the panels, waits for the first snapshot and only then lets
 * the agent work, because that snapshot has the content from before. The tests then write files
 * directly or through `ask`, and check the review lists, the hunks and what `revert` brings back.
 * Many waits give the watcher or a new panel its time, so shortening them can change what a test
 * covers.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { PANEL_ARM_MS } from '../../shared/panels/arming.ts'
import type { ReviewedFile } from '../../shared/panels/events.ts'
import type { ShownReview } from '../../shared/panels/operations.ts'
import { newFolder } from '../core/testFolder.ts'
import { AREA, connId, OWNER, replacer, snapshotsCount, testPanels } from './fixture.ts'
import type { WorkerProcess } from './host.ts'
import { countReview, type ReviewItem } from './reviewCount.ts'

const CONN = connId('a')
const TEN = Array.from({ length: 10 }, (_, at) => `${at}\n`).join('')

function git(folder: string, ...args: string[]): void {
  // The name and address are passed along, so that commits also work on a machine where git has
  // none configured.
  execFileSync('git', ['-C', folder, '-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { stdio: 'pipe' })
}

/** Plays the worker process that counts lines. It exits instead while `dies` returns true. */
function counter(dies: () => boolean): WorkerProcess {
  // Both do nothing until the owner of the process registers its listeners.
  let hear = (_message: unknown) => {}
  let exit = () => {}
  return {
    post: (job) => {
      const { id, items } = job as { id: number; items: ReviewItem[] }
      // The answer comes after `post` has returned, as it would from another process. `dies` is
      // asked at that moment, so a test can change its mind between two requests.
      setImmediate(() => {
        if (dies()) exit()
        else hear({ id, results: items.map(({ base, current }) => countReview(base, current)) })
      })
    },
    onMessage: (listener) => {
      hear = listener
    },
    onExit: (listener) => {
      exit = listener
    },
    kill: () => exit(),
  }
}

/** Creates a project in which the agent announces and makes changes, and opens an editor panel. */
async function reviewed(
  before: Record<string, string>,
  changed: readonly string[],
  work: (folder: string) => void,
  prepare = (_folder: string) => {},
) {
  // The functions given to the panels read this object at each call, so a test can still replace
  // its members after the setup.
  const state = { dies: false, started: 0, beforeReplace: async () => {}, afterReplace: async () => {} }
  const trash: Record<string, string | undefined> = {}
  const panels = testPanels(before, {
    startReview: () => {
      state.started += 1
      return counter(() => state.dies)
    },
    startSearch: () => {
      const worker = replacer()
      return {
        ...worker,
        // `beforeReplace` runs after the panels have sent the job and before the worker sees it.
        // `afterReplace` runs when the files are written, but before the panels hear of it. A test
        // can save a file at either moment.
        post: (job) => void state.beforeReplace().then(() => worker.post(job)),
        onMessage: (listener) => worker.onMessage((message) => void state.afterReplace().then(() => listener(message))),
      }
    },
    trashItem: async (path) => {
      // Latin-1 gives one character for each byte, so binary content can be compared as well.
      // Entries go by base name, so a later file of the same name would replace an earlier one.
      trash[basename(path)] = existsSync(path) ? readFileSync(path, 'latin1') : undefined
      rmSync(path)
    },
  })
  // This runs before any panel is mounted, so what it writes belongs to the project from before
  // the agent.
  prepare(panels.folder)
  const { page } = panels.mount('editor')
  // Review lists go to a page once it has said that it accepts them, which this mount does.
  panels.panels.mount(OWNER, {
    connId: CONN,
    kind: 'explorer',
    bounds: { x: 0, y: 0, width: 0, height: 0 },
    radius: 0,
    accepts: ['review'],
  })
  // If the agent's work began before the snapshot, its changes could become part of the content
  // they are compared with.
  await snapshotsCount(join(panels.dataFolder, 'code-snapshots'))
  // Announces an edit of these paths, as the agent would, but writes nothing. A test can therefore
  // announce files that never appear, or leave changes unannounced.
  const edits = (...paths: string[]) =>
    panels.panels.agentMessage(CONN, {
      method: 'session/update',
      params: {
        update: {
          sessionUpdate: 'tool_call',
          toolCallId: paths.join(),
          kind: 'edit',
          locations: paths.map((path) => ({ path: join(panels.folder, path) })),
        },
      },
    })
  // The prompt starts the agent's turn. A later message from the agent with the same `id` ends it.
  panels.panels.pageMessage(CONN, { method: 'session/prompt', id: 0 })
  edits(...changed)
  work(panels.folder)
  // For a short time after it appears, a panel asks the person to confirm some operations.
  await wait(500)
  await panels.panels.call(page.id, { op: 'ready' })
  // Returns the value, or the error message as a string, so a test can check either. Non-breaking
  // spaces become plain ones, to keep the expected messages easy to write.
  async function ask(op: string, args: object, by = page) {
    const reply = await panels.ask(by, op, args)
    return reply.ok ? reply.value : reply.message.replaceAll('\u00a0', ' ')
  }
  const lists = () =>
    panels.told.filter(({ type }) => type === 'review') as unknown as { files: ReviewedFile[]; more: number }[]
  return {
    ...panels,
    page,
    state,
    trash,
    edits,
    ask,
    lists,
    text: (path: string) => readFileSync(join(panels.folder, path), 'utf8'),
    // The cast holds only for a file with a review. For another one, `hunks` is undefined.
    hunks: async (path: string) => (await ask('reviewHunks', { path })) as Extract<ShownReview, { available: true }>,
    // Waits for a list that arrives after this call, and returns the newest. A list that came
    // earlier doesn't count, so the call must follow the change closely.
    async list() {
      const count = lists().length
      for (const end = Date.now() + 30_000; lists().length === count; await wait(20)) {
        assert.ok(Date.now() < end, 'no new list')
      }
      return lists().at(-1)
    },
  }
}

test('the list tells the counts of each file, and only news', async () => {
  const p = await reviewed(
    { 'a.txt': TEN, 'gone.txt': 'x\n', 'same.txt': 'same', 'latin.txt': 'a', 'big.txt': 'b', 'empty.txt': '' },
    ['a.txt', 'gone.txt', 'same.txt', 'latin.txt', 'big.txt', 'empty.txt', 'new.txt', 'void.txt', 'never.txt'],
    (folder) => {
      const write = (path: string, content: string | Uint8Array) => writeFileSync(join(folder, path), content)
      // Line `3` is replaced by two lines, and `end` is added without a line break: 3 added, 1
      // removed.
      write('a.txt', `${TEN.replace('3\n', 'three\nand more\n')}end`)
      write('new.txt', 'one\ntwo\n')
      write('void.txt', '')
      write('latin.txt', Uint8Array.of(0xe9))
      // This makes the file longer, not shorter: 9 MiB is above the 8 MiB that are read for
      // counting.
      truncateSync(join(folder, 'big.txt'), 9 * 1024 * 1024)
      for (const path of ['gone.txt', 'empty.txt']) rmSync(join(folder, path))
    },
  )
  const uncounted = { added: 0, removed: 0, unknown: true }
  // The files come in the order of their announcement. `same.txt` is left out because its content
  // didn't change, and `never.txt` because it existed neither before nor after.
  const files = [
    { path: 'a.txt', added: 3, removed: 1 },
    { path: 'gone.txt', added: 0, removed: 1, deleted: true },
    { path: 'latin.txt', ...uncounted },
    { path: 'big.txt', ...uncounted },
    { path: 'empty.txt', added: 0, removed: 0, deleted: true },
    { path: 'new.txt', added: 2, removed: 0, created: true },
    { path: 'void.txt', added: 0, removed: 0, created: true },
  ]
  assert.deepEqual(await p.list(), { type: 'review', connId: CONN, files, more: 0 })

  // The worker that counts may exit at any time.
  p.state.dies = true
  writeFileSync(join(p.folder, 'new.txt'), 'one\n')
  // Without an answer from the worker, the file stays in the list, and just its counts are
  // missing.
  assert.deepEqual((await p.list())?.files[5], { path: 'new.txt', created: true, ...uncounted })
  p.state.dies = false
  writeFileSync(join(p.folder, 'a.txt'), TEN)
  const last = await p.list()
  assert.deepEqual(
    last?.files.map(({ path }) => path),
    files.slice(1).map(({ path }) => path),
  )
  // `a.txt` has its earlier content again and has left the list, so `new.txt` moved from index 5
  // to 4. Its single line is counted again.
  assert.equal(last?.files[4]?.added, 1)
  // One process served until it exited, and one was started for the next count.
  assert.equal(p.state.started, 2)

  // Nine files were announced above, and these make 259. The list looks at 200 of them, which
  // leaves 59 for `more`. Of the 200, six differ from their baseline, since the `many` files were
  // never written.
  for (let file = 0; file < 250; file++) p.edits(`many-${file}.txt`)
  const { files: listed, more } = (await p.list()) ?? { files: [], more: 0 }
  assert.deepEqual([listed.length, more], [6, 59])
})

test('a hunk is abandoned in the file as it is now, or not at all', async () => {
  const crlf = TEN.replaceAll('\n', '\r\n')
  // UTF-16 with a byte order mark. The agent writes this file back as UTF-8, so its encoding
  // changes along with one line.
  const wide = Buffer.from(`\ufeff${crlf}`, 'utf16le')
  const p = await reviewed(
    { 'a.txt': crlf, 'b.txt': 'b' },
    ['a.txt', 'new.txt', 'wide.txt'],
    (folder) => {
      // The two changed lines are far enough apart to be two hunks.
      writeFileSync(join(folder, 'a.txt'), crlf.replace('2\r', 'two\r').replace('8\r', 'eight\r'))
      writeFileSync(join(folder, 'new.txt'), 'new')
      writeFileSync(join(folder, 'wide.txt'), crlf.replace('2\r', 'two\r'))
    },
    (folder) => writeFileSync(join(folder, 'wide.txt'), wide),
  )
  const { stamp, hunks } = await p.hunks('a.txt')
  const [first, second] = hunks
  const mine = p.text('a.txt').replace('5\r', 'five\r')
  // The person saves another line after the panel has shown the hunks.
  assert.equal((await p.ask('write', { path: 'a.txt', text: mine, encoding: 'utf8', expected: stamp })) !== null, true)
  // The stamp is from before the save, so the operation is refused, and the file keeps the
  // person's line.
  assert.match(String(await p.ask('revertHunk', { path: 'a.txt', id: first?.id, stamp })), /relisez les changements/)
  assert.equal(p.text('a.txt'), mine)

  const now = await p.hunks('a.txt')
  // The saved line went into the baseline as well, so the hunks and their ids are the same as
  // before. Only the stamp is new.
  assert.deepEqual(now.hunks, hunks, 'what the person wrote is no hunk')
  const reply = await p.ask('revertHunk', { path: 'a.txt', id: first?.id, stamp: now.stamp })
  assert.deepEqual(reply, { remaining: 1, deleted: false, trashed: true })
  // The first hunk is undone, while the person's line and the second hunk stay. The trash receives
  // the file as it was just before.
  assert.equal(p.text('a.txt'), crlf.replace('5\r', 'five\r').replace('8\r', 'eight\r'))
  assert.equal(p.trash['a.txt'], mine)
  assert.deepEqual(await p.ask('keepHunk', { path: 'a.txt', id: second?.id }), { remaining: 0 })
  assert.deepEqual(await p.ask('reviewHunks', { path: 'a.txt' }), { available: false })

  const made = await p.hunks('new.txt')
  const gone = await p.ask('revertHunk', { path: 'new.txt', id: made.hunks[0]?.id, stamp: made.stamp })
  // The file had no earlier version, and without its only hunk it has no text, so it is deleted
  // rather than emptied.
  assert.deepEqual(gone, { remaining: 0, deleted: true })
  assert.equal(p.trash['new.txt'], 'new')
  assert.ok(p.page.events.some(({ type, path }) => type === 'deleted' && path === 'new.txt'))
  // The agent didn't touch `b.txt`, so it has no hunks to keep.
  assert.match(String(await p.ask('keepHunk', { path: 'b.txt', id: 'x' })), /ne se relit pas morceau par morceau/)

  const last = await p.hunks('wide.txt')
  await p.ask('revertHunk', { path: 'wide.txt', id: last.hunks[0]?.id, stamp: last.stamp })
  // With its last hunk gone, the text equals the baseline, so it is written in the baseline's
  // encoding, byte order mark included.
  assert.deepEqual(readFileSync(join(p.folder, 'wide.txt')), wide, 'the agent had also changed the encoding')
})

test('a whole file gets its earlier bytes back, whatever the agent made of it', async () => {
  // The NUL character makes this binary, so it can't be reviewed by hunks. `revert` works with
  // bytes and restores it all the same.
  const binary = '\0\u0001'
  const p = await reviewed(
    { 'bin.dat': binary, 'moved.txt': 'm', 'linked.txt': 'earlier', 'other.txt': 'other', '.env': 'SECRET' },
    ['bin.dat', 'moved.txt', 'there.txt', '.env'],
    (folder) => {
      writeFileSync(join(folder, 'bin.dat'), 'text now')
      renameSync(join(folder, 'moved.txt'), join(folder, 'there.txt'))
    },
  )
  assert.deepEqual(await p.ask('revert', { path: 'bin.dat' }), { deleted: false, trashed: true })
  // Nothing was at this path any more, so nothing went to the trash.
  assert.deepEqual(await p.ask('revert', { path: 'moved.txt' }), { deleted: false, trashed: false }, 'it was gone')
  assert.deepEqual([p.text('bin.dat'), p.text('moved.txt')], [binary, 'm'])
  // A move is a deletion and a creation. Abandoning the creation removes the new name, and the old
  // one had to be restored separately.
  assert.deepEqual(await p.ask('revert', { path: 'there.txt' }), { deleted: true, trashed: true })
  // Without a known baseline, `revert` must fail and leave the file alone. `keep` still works,
  // because it takes the present content and needs no earlier one.
  assert.match(String(await p.ask('revert', { path: '.env' })), /La version d’avant n’est pas connue/)
  assert.equal(p.text('.env'), 'SECRET')
  assert.equal(await p.ask('keep', { path: '.env' }), null)
  if (process.platform === 'win32') return

  // A command of the agent replaces a file with a link. Abandoning that must not write to the link's target.
  p.panels.pageMessage(CONN, { method: 'session/prompt', id: 1 })
  rmSync(join(p.folder, 'linked.txt'))
  symlinkSync('other.txt', join(p.folder, 'linked.txt'))
  await wait(500)
  // The link itself has no hunks, so it can be abandoned only as a whole.
  assert.deepEqual(await p.ask('reviewHunks', { path: 'linked.txt' }), { available: false })
  assert.deepEqual(await p.ask('revert', { path: 'linked.txt' }), { deleted: false, trashed: true })
  // If the earlier text had been written through the link, `other.txt` would now contain
  // `earlier`.
  assert.deepEqual([p.text('linked.txt'), p.text('other.txt')], ['earlier', 'other'])
})

test('where a file of the agent’s was, a folder stays with what lies in it', async () => {
  const p = await reviewed({ 'a.txt': 'a' }, ['new'], (folder) => writeFileSync(join(folder, 'new'), 'n'))
  rmSync(join(p.folder, 'new'))
  mkdirSync(join(p.folder, 'new'))
  writeFileSync(join(p.folder, 'new/mine.txt'), 'mine')
  // The agent's file had no earlier version, so `revert` has nothing to write and just forgets the
  // change.
  assert.deepEqual(await p.ask('revert', { path: 'new' }), { deleted: false, trashed: false })
  assert.equal(p.text('new/mine.txt'), 'mine')
})

test('a folder that the agent moved away comes back whole, with the rights of its programs', async () => {
  const p = await reviewed(
    { 'src/x.ts': 'x\n', 'src/deep/run.sh': '#!/bin/sh\n', 'old.txt': 'old', 'odd:name.txt': 'odd' },
    ['a tool'],
    (folder) => {
      // The announcement names only `a tool`, so the panels must find the moved and deleted files
      // without being told their paths.
      renameSync(join(folder, 'src'), join(folder, 'lib'))
      for (const path of ['old.txt', 'odd:name.txt']) rmSync(join(folder, path))
    },
    (folder) => chmodSync(join(folder, 'src/deep/run.sh'), 0o755),
  )
  const { files = [] } = (await p.list()) ?? {}
  const deleted = files.filter((file) => file.deleted).map(({ path }) => path)
  // The panels refuse the name of `odd:name.txt`, so the person could neither keep nor abandon it.
  assert.deepEqual(deleted.sort(), ['old.txt', 'src/deep/run.sh', 'src/x.ts'])
  // The list also has the new paths under `lib`, so this loop restores the old files and removes
  // the moved ones.
  for (const { path } of files) await p.ask('revert', { path })
  assert.deepEqual([p.text('src/x.ts'), p.text('src/deep/run.sh')], ['x\n', '#!/bin/sh\n'])
  assert.ok(!existsSync(join(p.folder, 'lib/x.ts')))
  // The script was gone from its old path, so its right to execute can't come from a file there.
  // Windows has no such bits to check.
  if (process.platform !== 'win32') assert.equal(statSync(join(p.folder, 'src/deep/run.sh')).mode & 0o111, 0o111)
})

test('a change of thousands of files is listed as far as it goes', async () => {
  const names = Array.from({ length: 2500 }, (_, at) => `n/${at}.txt`)
  const p = await reviewed(Object.fromEntries(names.map((name) => [name, 'n\n'])), ['a tool'], (folder) => {
    for (const name of names) appendFileSync(join(folder, name), 'agent\n')
  })
  const { files = [], more = 0 } = (await p.list()) ?? {}
  // 2,500 files change, and a list names at most 200. The bounds are lower than 200 and 2,300, so
  // a list that comes before each change is known passes too.
  assert.ok(files.length > 190 && more > 1500, `${files.length} and ${more}`)
})

test('a file that a tool makes in an inner repository for a moment is no deleted one', async () => {
  const p = await reviewed(
    { 'module/a.txt': 'a', 'module/b.txt': 'b', 'module/staged.txt': 's' },
    ['module/sedPBUBPS', 'module/a.txt', 'module/b.txt', 'module/staged.txt'],
    (folder) => {
      writeFileSync(join(folder, 'module/a.txt'), 'agent')
      // `git rm` also takes the file out of the index, so only the commit still knows `b.txt`.
      // With `staged.txt` it is the reverse: it is in the index but in no commit. Either is enough
      // to list a file as deleted, whereas the announced `sedPBUBPS` is in neither and must not
      // appear.
      git(join(folder, 'module'), 'rm', '-q', 'b.txt')
      rmSync(join(folder, 'module/staged.txt'))
    },
    (folder) => {
      const module = join(folder, 'module')
      git(module, 'init', '-q')
      git(module, 'add', 'a.txt', 'b.txt')
      git(module, 'commit', '-qm', 'a')
      git(module, 'add', '.')
    },
  )
  // For files in the inner repository, the lines can't be counted, even though the changes are
  // known.
  const unknown = { added: 0, removed: 0, unknown: true }
  assert.deepEqual((await p.list())?.files, [
    { path: 'module/a.txt', ...unknown },
    { path: 'module/b.txt', ...unknown, deleted: true },
    { path: 'module/staged.txt', ...unknown, deleted: true },
  ])
})

test('the agent’s change starts from what the person saved just before their answer', async () => {
  const p = await reviewed({ 'a.txt': 'a\n', 'b.txt': 'b\n' }, ['b.txt'], () => {})
  const toolCall = { toolCallId: 't', kind: 'edit', locations: [{ path: join(p.folder, 'a.txt') }] }
  const options = [{ optionId: 'yes', kind: 'allow_once' }]
  // The agent asks before it edits. The person saves `mine` between this request and their answer,
  // so a baseline taken at the request would be too old.
  p.panels.agentMessage(CONN, { method: 'session/request_permission', id: 1, params: { toolCall, options } })
  await wait(100)
  writeFileSync(join(p.folder, 'a.txt'), 'a\nmine\n')
  await wait(400)
  p.panels.pageMessage(CONN, { id: 1, result: { outcome: { outcome: 'selected', optionId: 'yes' } } })
  writeFileSync(join(p.folder, 'a.txt'), 'agent\nmine\n')
  await wait(400)
  assert.deepEqual(await p.ask('revert', { path: 'a.txt' }), { deleted: false, trashed: true })
  // `revert` removes the agent's line but not the one saved while the question was open.
  assert.equal(p.text('a.txt'), 'a\nmine\n')
})

test('what the person puts aside with git and takes back is the agent’s again', async () => {
  const p = await reviewed(
    { 'a.txt': TEN, 'gone.txt': 'gone\n' },
    ['a.txt', 'gone.txt', 'new.txt'],
    (folder) => {
      writeFileSync(join(folder, 'a.txt'), TEN.replace('3\n', 'three\n'))
      writeFileSync(join(folder, 'new.txt'), 'new\n')
      rmSync(join(folder, 'gone.txt'))
    },
    (folder) => {
      git(folder, 'init', '-q')
      git(folder, 'add', '.')
      git(folder, 'commit', '-qm', 'a')
    },
  )
  const files: ReviewedFile[] = [
    { path: 'a.txt', added: 1, removed: 1 },
    { path: 'gone.txt', added: 0, removed: 1, deleted: true },
    { path: 'new.txt', added: 1, removed: 0, created: true },
  ]
  // The order can differ from one list to the next, so the files are sorted by path before
  // comparing.
  const listed = () => (p.lists().at(-1)?.files ?? []).toSorted((one, other) => (one.path < other.path ? -1 : 1))
  // Several lists can come before the expected one, so this looks at the newest until it fits.
  // After 20 seconds the assertion fails and shows the difference.
  const lists = async (expected: readonly ReviewedFile[]) => {
    for (const end = Date.now() + 20_000; !isDeepStrictEqual(listed(), expected); await wait(20)) {
      if (Date.now() > end) assert.deepEqual(listed(), expected)
    }
  }
  await lists(files)
  // This answers the prompt with `id` 0, so the agent's turn is over before the person uses git.
  p.panels.agentMessage(CONN, { id: 0, result: {} })
  // After this time, the watcher's reports no longer count as late ones of the agent's changes.
  await wait(5500)
  // With `-u`, the untracked `new.txt` is put aside too, so the folder is back at the commit and
  // the list must become empty.
  git(p.folder, 'stash', '-u')
  await lists([])
  appendFileSync(join(p.folder, 'a.txt'), 'mine\n')
  // The person's line is committed while the agent's changes are put aside. It must become part of
  // the baseline of `a.txt`.
  git(p.folder, 'commit', '-qam', 'mine')
  await wait(1000)
  git(p.folder, 'stash', 'pop')
  // The counts are the same as at the start: `mine` is not counted as an added line of the agent.
  await lists(files)
  for (const { path } of files) await p.ask('revert', { path })
  assert.deepEqual(
    [p.text('a.txt'), p.text('gone.txt'), existsSync(join(p.folder, 'new.txt'))],
    [`${TEN}mine\n`, 'gone\n', false],
  )
})

test('what the person does with the panels while the agent works is none of its changes', async () => {
  const words = 'word\n'.repeat(12)
  const p = await reviewed(
    { 'named.txt': TEN, 'words.txt': words, 'branch.txt': 'main\n', 'linked.txt': 'linked\n' },
    ['words.txt'],
    (folder) => appendFileSync(join(folder, 'words.txt'), 'agent\n'),
    (folder) => {
      symlinkSync('linked.txt', join(folder, 'link.txt'))
      git(folder, 'init', '-q', '-b', 'main')
      git(folder, 'add', '.')
      git(folder, 'commit', '-qm', 'a')
      git(folder, 'switch', '-qc', 'other')
      writeFileSync(join(folder, 'branch.txt'), 'other\n')
      git(folder, 'commit', '-qam', 'b')
      git(folder, 'switch', '-q', 'main')
    },
  )
  const [explorer, search, gitView] = [p.mount('explorer').page, p.mount('search').page, p.mount('git').page]
  for (const { id } of [explorer, search, gitView]) await p.panels.call(id, { op: 'ready' })
  // New panels ask the person to confirm some operations for a while, so the test waits until that
  // time is well over.
  await wait(2 * PANEL_ARM_MS)
  assert.equal(await p.ask('rename', { path: 'named.txt', name: 'new name.txt' }, explorer), 'new name.txt')
  // These are the twelve lines with `word`. The line that the agent added is the thirteenth and is
  // not chosen.
  const targets = Array.from({ length: 12 }, (_, at) => ({ line: at + 1, col: 0, text: 'word' }))
  const query = { query: 'word', replace: 'term' }
  await p.ask('replace', { query, files: [{ path: 'words.txt', targets }] }, search)
  // The save goes through the link, so `linked.txt` is the file that changes and the one checked
  // below.
  await p.ask('write', { path: 'link.txt', text: 'mine\n', encoding: 'utf8', force: true })
  assert.equal(await p.ask('gitSwitch', { name: 'other' }, gitView), null)
  assert.equal(p.text('branch.txt'), 'other\n')
  // A new snapshot records the files that the switch replaced. It begins up to a second later.
  await wait(1000)
  await snapshotsCount(join(p.dataFolder, 'code-snapshots'))
  // The state that `revert` must bring back: what the person did through the panels, without any
  // line of the agent. `words.txt` therefore has the replaced words, but not the `agent` line that
  // was already there.
  const expected = {
    'new name.txt': TEN,
    'words.txt': words.replaceAll('word', 'term'),
    'branch.txt': 'other\n',
    'linked.txt': 'mine\n',
  }
  // These changes are not announced, and they come after the person's. Going back to the content
  // from the start of the test would lose the rename, the replacement, the switch and the save.
  for (const path of Object.keys(expected)) appendFileSync(join(p.folder, path), 'agent too\n')
  await wait(500)
  for (const [path, text] of Object.entries(expected)) {
    assert.deepEqual(await p.ask('revert', { path }), { deleted: false, trashed: true }, path)
    assert.equal(p.text(path), text)
  }
})

test('files that the person pulls into a branch without commits are not the agent’s', async () => {
  const server = newFolder('server')
  writeFileSync(join(server, 'pulled.txt'), 'pulled\n')
  git(server, 'init', '-q', '-b', 'main')
  git(server, 'add', '.')
  git(server, 'commit', '-qm', 'a')
  const p = await reviewed(
    { 'a.txt': 'a\n' },
    ['a.txt'],
    (folder) => appendFileSync(join(folder, 'a.txt'), 'agent\n'),
    (folder) => {
      git(folder, 'init', '-q', '-b', 'main')
      git(folder, 'remote', 'add', 'origin', server)
      git(folder, 'config', 'branch.main.remote', 'origin')
      git(folder, 'config', 'branch.main.merge', 'refs/heads/main')
      // The folder now knows the server's commit, but its own branch still has none, and `a.txt`
      // is untracked.
      git(folder, 'fetch', '-q')
    },
  )
  const { page } = p.mount('git')
  await p.panels.call(page.id, { op: 'ready' })
  await wait(2 * PANEL_ARM_MS)
  // The announcement comes just before the pull, so the agent is at work when `pulled.txt`
  // appears.
  p.edits('a.txt')
  assert.equal(await p.ask('gitPull', {}, page), null)
  assert.equal(p.text('pulled.txt'), 'pulled\n')
  await wait(1500)
  const listed = p
    .lists()
    .at(-1)
    ?.files.map(({ path }) => path)
  assert.deepEqual(listed, ['a.txt'])
})

test('what the agent and the person write while a pull waits for the server stays theirs', async () => {
  const server = newFolder('server')
  const start = { 'agents.txt': TEN, 'both.txt': TEN }
  const p = await reviewed(
    start,
    Object.keys(start),
    (folder) => {
      for (const path of Object.keys(start)) appendFileSync(join(folder, path), 'agent\n')
    },
    (folder) => {
      git(folder, 'init', '-q', '-b', 'main')
      git(folder, 'add', '.')
      git(folder, 'commit', '-qm', 'a')
      // The server starts as a clone of the project, so its extra commit can be pulled without a
      // merge.
      git(server, 'clone', '-q', folder, '.')
      writeFileSync(join(server, 'pulled.txt'), 'pulled\n')
      git(server, 'add', '.')
      git(server, 'commit', '-qm', 'b')
      git(folder, 'remote', 'add', 'origin', server)
      git(folder, 'config', 'branch.main.remote', 'origin')
      git(folder, 'config', 'branch.main.merge', 'refs/heads/main')
      // Git runs this in place of the usual server command. It creates `.git/asked`, waits until
      // `.git/answers` exists and then serves the request, so the pull stops at a known point.
      const answer = 'touch .git/asked; until [ -e .git/answers ]; do sleep 0.1; done; git-upload-pack'
      git(folder, 'config', 'remote.origin.uploadpack', answer)
    },
  )
  const { page } = p.mount('git')
  await p.panels.call(page.id, { op: 'ready' })
  await wait(2 * PANEL_ARM_MS)
  // Not awaited here, because the pull can't finish before the test writes `.git/answers` below.
  const pull = p.ask('gitPull', {}, page)
  while (!existsSync(join(p.folder, '.git/asked'))) await wait(20)
  p.edits('agents.txt')
  // The agent writes directly to the folder, while the person's change to the other file goes
  // through the panel. Both happen during the pull.
  writeFileSync(join(p.folder, 'agents.txt'), `agent again\n${TEN}agent\n`)
  await p.ask('write', { path: 'both.txt', text: `mine\n${TEN}agent\n`, encoding: 'utf8' })
  writeFileSync(join(p.folder, '.git/answers'), '')
  assert.equal(await pull, null)
  assert.equal(p.text('pulled.txt'), 'pulled\n')
  for (const path of Object.keys(start)) await p.ask('revert', { path })
  // Both of the agent's changes to `agents.txt` are undone. In `both.txt` the person's first line
  // stays, and only the agent's last line goes.
  assert.deepEqual([p.text('agents.txt'), p.text('both.txt')], [TEN, `mine\n${TEN}`])
})

test('a line that the person saves during a replacement is in the file once', async () => {
  // Each file stands for one moment or way of saving: before the worker replaces, after it has
  // replaced, shortly after the panels hear of it, and directly on the disk without the panels.
  const names = ['before.txt', 'after.txt', 'last.txt', 'outside.txt']
  // The panels read all these files after the replacement, which leaves time for one more save.
  const others = Array.from({ length: 1000 }, (_, at) => `${at}.txt`)
  const p = await reviewed(Object.fromEntries([...names, ...others].map((name) => [name, TEN])), names, (folder) => {
    for (const name of names) appendFileSync(join(folder, name), 'agent\n')
  })
  const { page } = p.mount('search')
  await p.panels.call(page.id, { op: 'ready' })
  await wait(2 * PANEL_ARM_MS)
  const withMine = (path: string) => p.text(path).replace(/^(3|three)\n/m, '$1\nmine\n')
  const save = (path: string) => p.ask('write', { path, text: withMine(path), encoding: 'utf8' })
  p.state.beforeReplace = async () => {
    await save('before.txt')
    writeFileSync(join(p.folder, 'outside.txt'), withMine('outside.txt'))
  }
  let last: Promise<unknown> | undefined
  p.state.afterReplace = async () => {
    await save('after.txt')
    // The promise is kept and not awaited, so that the panels go on and this save falls into the
    // time when they read the files.
    last = wait(50).then(() => save('last.txt'))
  }
  const files = [...names, ...others].map((path) => {
    return { path, targets: [{ line: 4, col: 0, text: names.includes(path) ? '3' : 'none' }] }
  })
  await p.ask('replace', { query: { query: '3', replace: 'three' }, files }, page)
  await last
  for (const path of names) {
    // After `revert`, the replacement and the saved line are both there once, and only the agent's
    // line is gone.
    const mine = TEN.replace('3\n', 'three\nmine\n')
    assert.equal(p.text(path), `${mine}agent\n`)
    await p.ask('revert', { path })
    assert.equal(p.text(path), mine, path)
  }
})

test('a file that grows while the panels read it can still be abandoned', async (t) => {
  const p = await reviewed({ 'build.log': 'word\n' }, ['build.log'], (folder) => {
    appendFileSync(join(folder, 'build.log'), 'agent\n')
  })
  const { page } = p.mount('search')
  await p.panels.call(page.id, { op: 'ready' })
  await wait(2 * PANEL_ARM_MS)
  // A separate process that adds dots without end, so the file can differ between two reads by the
  // panels.
  const write = "const fs = require('fs'); for (;;) fs.appendFileSync('build.log', '.')"
  const tool = spawn(process.execPath, ['-e', write], { cwd: p.folder, stdio: 'ignore' })
  t.after(() => tool.kill())
  // Goes on once the first dot is in the file, so that the replacement really meets a growing
  // file.
  while (p.text('build.log').endsWith('agent\n')) await wait(20)
  const files = [{ path: 'build.log', targets: [{ line: 1, col: 0, text: 'word' }] }]
  await p.ask('replace', { query: { query: 'word', replace: 'term' }, files }, page)
  tool.kill()
  // The process must have ended before the checks, or it could still write after `revert`.
  await once(tool, 'exit')
  assert.deepEqual(await p.ask('revert', { path: 'build.log' }), { deleted: false, trashed: true })
  // Timing decides how many dots there are and whether the word was replaced, so the test asks
  // only that the agent's line is gone.
  assert.doesNotMatch(p.text('build.log'), /agent/)
})

test('the list comes with the first panel, also when that is a terminal', async () => {
  const { panels, told } = testPanels()
  const listsOf = (conn: string) => told.filter(({ type, connId }) => type === 'review' && connId === conn).length
  panels.newTerminal(OWNER, connId('a'))
  await wait(1200)
  assert.equal(listsOf(connId('a')), 0, 'the page has not said that it knows such lists')
  const place = { bounds: { x: 0, y: 0, width: 0, height: 0 }, radius: 0 }
  // This tells that the page accepts the lists. That holds for the page and not for one
  // connection: the terminal of `b` says nothing of the kind, and its list comes too.
  panels.mount(OWNER, { connId: connId('a'), kind: 'explorer', ...place, accepts: ['review'] })
  panels.newTerminal(OWNER, connId('b'))
  await wait(1200)
  assert.deepEqual([listsOf(connId('a')), listsOf(connId('b'))], [1, 1])
})

test('what an agent changed before it crashed is told from what the person writes until the next one starts', async () => {
  const p = await reviewed({ 'a.txt': TEN }, ['a.txt'], (folder) => {
    writeFileSync(join(folder, 'a.txt'), TEN.replace('2', 'two'))
  })
  // The connection ends while the agent's change to line `2` is still under review.
  p.panels.connEnded(CONN, true)
  await wait(2000)
  writeFileSync(join(p.folder, 'a.txt'), TEN.replace('2', 'two').replace('5', 'five'))
  await wait(1000)
  // The watcher has not reported this change yet.
  writeFileSync(join(p.folder, 'a.txt'), TEN.replace('2', 'two').replace('5', 'five').replace('8', 'eight'))
  // The next session starts right after the last write, so the line `eight` must be found on the
  // disk and counted as the person's before the new agent can change anything.
  p.panels.sessionStarted(connId('b'))
  const { page } = p.mount('editor', AREA, connId('b'))
  await wait(1000)
  await p.panels.call(page.id, { op: 'ready' })
  const { stamp, hunks } = (await p.ask('reviewHunks', { path: 'a.txt' }, page)) as Extract<
    ShownReview,
    { available: true }
  >
  // Only `two` is left as a hunk, and the panel of the new connection can abandon it. `five` and
  // `eight` were written after the first agent had ended, so they stay.
  assert.equal(hunks.length, 1)
  await p.ask('revertHunk', { path: 'a.txt', id: hunks[0]?.id, stamp }, page)
  assert.equal(p.text('a.txt'), TEN.replace('5', 'five').replace('8', 'eight'))
})
