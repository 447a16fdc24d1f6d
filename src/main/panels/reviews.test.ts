import assert from 'node:assert/strict'
import { existsSync, readFileSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { ReviewedFile } from '../../shared/panels/events.ts'
import type { ShownReview } from '../../shared/panels/operations.ts'
import { countReview, type ReviewItem } from '../../shared/panels/reviewCount.ts'
import { connId, OWNER, snapshotsCount, testPanels } from './fixture.ts'
import type { WorkerProcess } from './host.ts'

const CONN = connId('a')
const TEN = Array.from({ length: 10 }, (_, at) => `${at}\n`).join('')

/** Counts in this very process, unless it is told to die of it. */
function counter(dies: () => boolean): WorkerProcess {
  let hear = (_message: unknown) => {}
  let exit = () => {}
  return {
    post: (job) => {
      const { id, items } = job as { id: number; items: ReviewItem[] }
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

/** A folder whose agent has changed files, with an editor over it. */
async function reviewed(before: Record<string, string>, work: (folder: string) => void) {
  const state = { dies: false, started: 0 }
  const trash: Record<string, string | undefined> = {}
  const panels = testPanels(before, {
    startReview: () => {
      state.started += 1
      return counter(() => state.dies)
    },
    trashItem: async (path) => {
      trash[basename(path)] = existsSync(path) ? readFileSync(path, 'latin1') : undefined
      rmSync(path)
    },
  })
  const { page } = panels.mount('editor')
  panels.panels.mount(OWNER, {
    connId: CONN,
    kind: 'explorer',
    bounds: { x: 0, y: 0, width: 0, height: 0 },
    radius: 0,
    accepts: ['review'],
  })
  await snapshotsCount(join(panels.dataFolder, 'code-snapshots'))
  work(panels.folder)
  // What changes something is asked again as long as the panel is new.
  await wait(500)
  await panels.panels.call(page.id, { op: 'ready' })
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
  async function ask(op: string, args: object) {
    await wait(2)
    page.click()
    const reply = await panels.panels.call(page.id, { op, args })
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
    hunks: async (path: string) => (await ask('reviewHunks', { path })) as Extract<ShownReview, { available: true }>,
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
    (folder) => {
      const write = (path: string, content: string | Uint8Array) => writeFileSync(join(folder, path), content)
      write('a.txt', `${TEN.replace('3\n', 'three\nand more\n')}end`)
      write('new.txt', 'one\ntwo\n')
      write('void.txt', '')
      write('latin.txt', Uint8Array.of(0xe9))
      truncateSync(join(folder, 'big.txt'), 9 * 1024 * 1024)
      for (const path of ['gone.txt', 'empty.txt']) rmSync(join(folder, path))
    },
  )
  p.edits('a.txt', 'gone.txt', 'same.txt', 'latin.txt', 'big.txt', 'empty.txt', 'new.txt', 'void.txt', 'never.txt')
  const uncounted = { added: 0, removed: 0, unknown: true }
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

  // The process that counts may end at any time.
  p.state.dies = true
  writeFileSync(join(p.folder, 'new.txt'), 'one\n')
  assert.deepEqual((await p.list())?.files[5], { path: 'new.txt', created: true, ...uncounted })
  p.state.dies = false
  writeFileSync(join(p.folder, 'a.txt'), TEN)
  const last = await p.list()
  assert.deepEqual(
    last?.files.map(({ path }) => path),
    files.slice(1).map(({ path }) => path),
  )
  assert.equal(last?.files[4]?.added, 1)
  assert.equal(p.state.started, 2)

  for (let file = 0; file < 250; file++) p.edits(`many-${file}.txt`)
  const { files: listed, more } = (await p.list()) ?? { files: [], more: 0 }
  assert.deepEqual([listed.length, more], [6, 59])
})

test('a hunk is abandoned in the file as it is now, or not at all', async () => {
  const crlf = TEN.replaceAll('\n', '\r\n')
  const p = await reviewed({ 'a.txt': crlf, 'b.txt': 'b' }, (folder) => {
    writeFileSync(join(folder, 'a.txt'), crlf.replace('2\r', 'two\r').replace('8\r', 'eight\r'))
    writeFileSync(join(folder, 'new.txt'), 'new')
  })
  p.edits('a.txt', 'new.txt')
  const { stamp, hunks } = await p.hunks('a.txt')
  const [first, second] = hunks
  const mine = p.text('a.txt').replace('5\r', 'five\r')
  // The person saves meanwhile, beside the agent's lines.
  assert.equal((await p.ask('write', { path: 'a.txt', text: mine, encoding: 'utf8', expected: stamp })) !== null, true)
  assert.match(String(await p.ask('revertHunk', { path: 'a.txt', id: first?.id, stamp })), /relisez les changements/)
  assert.equal(p.text('a.txt'), mine)

  const now = await p.hunks('a.txt')
  assert.deepEqual(now.hunks, hunks, 'what the person wrote is no hunk')
  const reply = await p.ask('revertHunk', { path: 'a.txt', id: first?.id, stamp: now.stamp })
  assert.deepEqual(reply, { remaining: 1, deleted: false, trashed: true })
  assert.equal(p.text('a.txt'), crlf.replace('5\r', 'five\r').replace('8\r', 'eight\r'))
  assert.equal(p.trash['a.txt'], mine)
  assert.deepEqual(await p.ask('keepHunk', { path: 'a.txt', id: second?.id }), { remaining: 0 })
  assert.deepEqual(await p.ask('reviewHunks', { path: 'a.txt' }), { available: false })

  const made = await p.hunks('new.txt')
  const gone = await p.ask('revertHunk', { path: 'new.txt', id: made.hunks[0]?.id, stamp: made.stamp })
  assert.deepEqual(gone, { remaining: 0, deleted: true })
  assert.equal(p.trash['new.txt'], 'new')
  assert.ok(p.page.events.some(({ type, path }) => type === 'deleted' && path === 'new.txt'))
  assert.match(String(await p.ask('keepHunk', { path: 'b.txt', id: 'x' })), /ne se relit pas morceau par morceau/)
})

test('a whole file gets its earlier bytes back, whatever the agent made of it', async () => {
  const binary = '\0\u0001'
  const p = await reviewed(
    { 'bin.dat': binary, 'moved.txt': 'm', 'linked.txt': 'earlier', 'other.txt': 'other', '.env': 'SECRET' },
    (folder) => {
      writeFileSync(join(folder, 'bin.dat'), 'text now')
      renameSync(join(folder, 'moved.txt'), join(folder, 'there.txt'))
    },
  )
  p.edits('bin.dat', 'moved.txt', 'there.txt', '.env')
  for (const path of ['bin.dat', 'moved.txt']) {
    assert.deepEqual(await p.ask('revert', { path }), { deleted: false, trashed: true }, path)
  }
  assert.deepEqual([p.text('bin.dat'), p.text('moved.txt')], [binary, 'm'])
  assert.deepEqual(await p.ask('revert', { path: 'there.txt' }), { deleted: true, trashed: true })
  assert.match(String(await p.ask('revert', { path: '.env' })), /La version d’avant n’est pas connue/)
  assert.equal(p.text('.env'), 'SECRET')
  assert.equal(await p.ask('keep', { path: '.env' }), null)
  if (process.platform === 'win32') return

  // A command puts a link in a file's place: nothing may be written through it.
  p.panels.pageMessage(CONN, { method: 'session/prompt', id: 1 })
  rmSync(join(p.folder, 'linked.txt'))
  symlinkSync('other.txt', join(p.folder, 'linked.txt'))
  await wait(500)
  assert.deepEqual(await p.ask('reviewHunks', { path: 'linked.txt' }), { available: false })
  assert.deepEqual(await p.ask('revert', { path: 'linked.txt' }), { deleted: false, trashed: true })
  assert.deepEqual([p.text('linked.txt'), p.text('other.txt')], ['earlier', 'other'])
})
