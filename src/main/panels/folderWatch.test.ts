/*
 * Tests `watchFolder` on real folders in a temporary place, and `isFolderEcho` on its own. Reports
 * arrive late and in no fixed number, so the tests collect the paths in a set and wait with
 * `until` for the one they expect. The large test runs only on Linux, where it also measures how
 * long the watcher keeps the thread busy and what happens after events were lost.
 */
import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { isFolderEcho, watchFolder } from './folderWatch.ts'
import { put, until } from './workspaceFixture.ts'

/**
 * Resolves links, because the system's temporary folder can itself be reached through one, as on
 * macOS.
 */
const temp = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-watch-')))
after(() => rmSync(temp, { recursive: true, force: true }))

/** Saves a file with an atomic rename, as many editors do. */
function saveAtomically(folder: string, path: string): void {
  put(folder, `${path}.tmp`, String(Math.random()))
  renameSync(join(folder, `${path}.tmp`), join(folder, path))
}

function rebuild(folder: string, path: string): void {
  // Removes the whole top folder, not only the file's own: for `build/new/d.txt` that is `build`.
  // The folder then comes back under the same name, and its old watcher is of no use.
  rmSync(join(folder, path.split('/')[0] ?? ''), { recursive: true })
  put(folder, path)
}

test('changes keep arriving, whatever way they are made', async (t) => {
  const root = join(temp, 'ways')
  put(root, 'src/a.txt')
  put(root, 'build/old.txt')
  const paths = new Set<string | null>()
  const watcher = watchFolder(root, (path) => paths.add(path), assert.ifError)
  t.after(() => watcher.close())
  // The watcher may reach a folder only after `watchFolder` has returned, so the file is changed
  // again on each try until a report comes.
  for (const path of ['build/old.txt', 'src/a.txt']) {
    await until(`${path} is watched`, () => {
      appendFileSync(join(root, path), 'x')
      return paths.has(path)
    })
  }
  await pause(100)
  // The order matters, because later steps use what earlier ones left: `c.txt` goes into folders
  // made for `b.txt`, and `one` must exist to be moved. The atomic save runs twice, since a
  // watcher tied to the replaced file would miss the second one.
  for (const [what, change] of [
    ['src/a.txt', () => saveAtomically(root, 'src/a.txt')],
    ['src/a.txt', () => saveAtomically(root, 'src/a.txt')],
    ['src/a.txt', () => appendFileSync(join(root, 'src/a.txt'), 'x')],
    ['one/go/deep/b.txt', () => put(root, 'one/go/deep/b.txt')],
    ['one/go/deep/c.txt', () => put(root, 'one/go/deep/c.txt')],
    ['build/new/d.txt', () => rebuild(root, 'build/new/d.txt')],
    ['build/new/e.txt', () => put(root, 'build/new/e.txt')],
    ['moved', () => renameSync(join(root, 'one'), join(root, 'moved'))],
    ['moved/go/deep/b.txt', () => saveAtomically(root, 'moved/go/deep/b.txt')],
  ] as const) {
    // Cleared before the change, so that a report from an earlier step can't satisfy the wait.
    paths.clear()
    change()
    await until(what, () => paths.has(what))
    await pause(20)
  }
})

test('a folder in which something changed says nothing of its other files, and a new one may say all', () => {
  const root = join(temp, 'folders')
  put(root, 'src/a.txt')
  // Only an existing folder with type `change` is an echo. The path `gone` was never created, and
  // null names no path.
  for (const [type, path, isEcho] of [
    ['change', 'src', true],
    ['rename', 'src', false],
    ['change', 'src/a.txt', false],
    ['change', 'gone', false],
    ['change', null, false],
  ] as const) {
    assert.equal(isFolderEcho(root, type, path), isEcho, `${type} ${path}`)
  }
})

test('40,000 files hold up nothing', {
  skip: process.platform !== 'linux' && 'the system watches by itself',
}, async (t) => {
  // A folder in memory is created and removed five times faster.
  const root = mkdtempSync(join(existsSync('/dev/shm') ? '/dev/shm' : temp, 'kivo-large-'))
  t.after(() => rmSync(root, { recursive: true }))
  put(root, 'seed')
  // Runs in another process, so its work doesn't count in the measured time. It makes 2,100 × 19 =
  // 39,900 hard links to one file, which need no content of their own.
  const fill = `const fs = require('node:fs')
    for (let i = 0; i < 2100; i++) {
      const folder = 'd' + (i % 21) + '/e' + i
      fs.mkdirSync(folder, { recursive: true })
      for (let j = 0; j < 19; j++) fs.linkSync('seed', folder + '/f' + j)
    }`
  // Node's recursive watcher would block the process for more than a second here. Only the thread's own work counts,
  // because a busy machine stops it for a while.
  const longestMs = 400
  let longest = 0
  let before = process.threadCpuUsage()
  const measure = setInterval(() => {
    const { user, system } = process.threadCpuUsage(before)
    // `threadCpuUsage` counts in microseconds, so the division gives milliseconds. Each value
    // covers the time since the previous tick, and the longest one is kept.
    longest = Math.max(longest, (user + system) / 1000)
    before = process.threadCpuUsage()
  }, 5)
  t.after(() => clearInterval(measure))
  const paths = new Set<string | null>()
  const watchLarge = () => watchFolder(root, (path) => paths.add(path), assert.ifError)

  let watcher = watchLarge()
  await promisify(execFile)(process.execPath, ['-e', fill], { cwd: root })
  // The sum is 42,021: 21 outer folders, 2,100 inner ones and 39,900 files. A null report also
  // ends the wait, as it covers every path.
  await until('every new file', () => paths.has(null) || paths.size >= 21 + 2100 * 20, 15_000)
  watcher.close()

  // The second watcher starts on a full tree, while the first one saw the tree grow.
  watcher = watchLarge()
  writeFileSync(join(root, 'early'), '')
  // Written only once, unlike the deep file, because the top folder is watched before
  // `watchFolder` returns.
  await until('a file at the top, at once', () => paths.has('early'))
  /**
   * Changes a file and returns true when a change was reported. The watcher reports none before it has reached the
   * folder.
   */
  const changed = (path: string) => () => {
    put(root, path, String(Math.random()))
    return paths.has(path)
  }
  // 2099 % 21 is 20, so `e2099`, the last folder created, is in `d20`.
  await until('a change deep inside', changed('d20/e2099/late'), 15_000)
  clearInterval(measure)
  assert.ok(longest < longestMs, `held up for ${longest} ms`)

  // The system drops events when too many are pending. The watcher must then explore the folder again.
  for (let i = 0; i < 20_000; i++) appendFileSync(join(root, `d20/e2099/${i % 2}`), '.')
  // The loop above never yields, so its events pile up unread. It alternates between two files
  // because Linux merges identical events that follow each other. This folder comes last, when the
  // queue should be full and its own event is lost.
  mkdirSync(join(root, 'd20/e2099/lost'))
  paths.clear()
  await until('that anything may have changed', () => paths.has(null), 15_000)
  // Passes only if the new exploration found `lost` and watches it.
  await until('a change in a folder that nobody saw', changed('d20/e2099/lost/x'))
  watcher.close()
})
