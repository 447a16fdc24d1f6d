/*
 * Makes real file changes and runs real git commands in temporary folders, then checks which
 * batches reach the listeners. A listener is added before the change it must report, because
 * nothing is watched until then, and its batches collect in an array that is emptied between
 * steps. Expected batches are polled for, while silence is judged after a pause longer than the
 * 150 ms batch delay. The last test waits for no batch, since `wroteRecently` compares marks with
 * the files themselves.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { realpathSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { newFolder } from '../core/testFolder.ts'
import { DiskChanges, type FolderChange } from './diskChanges.ts'
import { IgnoreRules } from './ignoreRules.ts'
import { project, put, until } from './workspaceFixture.ts'

const temp = realpathSync(newFolder('changes'))

/** Says that git keeps nothing outside the folder. */
const whole = { gitOutside: () => [] }

test('a batch tells what the change means', async (t) => {
  const follow = (name: string) => {
    const root = join(temp, 'batch', name)
    for (const path of ['.git/HEAD', '.git/index', '.git/refs/heads/main', '.git/objects/ab/cd', 'sub/x.txt'])
      put(root, path)
    const rules = new IgnoreRules(root)
    const disk = new DiskChanges(root, rules, whole)
    t.after(() => disk.dispose())
    const changes: FolderChange[] = []
    // Added first, so it throws before the recording listener gets its turn in the same batch.
    disk.onChange(() => {
      throw new Error('a listener that fails stops no other')
    })
    disk.onChange((change) => changes.push(change))
    return { root, rules, changes }
  }
  /**
   * Waits until the watcher works. After a slow start, it reports once that any path may have changed, which is dropped
   * here.
   */
  const settled = async ({ root, changes }: ReturnType<typeof follow>) => {
    await until('a first change', () => {
      put(root, 'first.txt', String(Date.now()))
      return changes.length > 0
    })
    // Ends after 400 ms without a new batch. That outlasts the 150 ms batch delay, so a batch
    // already pending can't slip into the next step.
    for (let told = -1; told !== changes.length; await pause(400)) told = changes.length
    changes.length = 0
  }
  // `refs/heads/main` moves with each commit, so it changes git's status but not the trust, which
  // depends on `HEAD` or on `refs` itself. Objects and the commit message match neither pattern,
  // so their batch stays empty and is dropped.
  const cases = [
    ['sub/x.txt', { paths: ['sub/x.txt'], all: false, git: true, trust: false }],
    ['.git/index', { paths: [], all: false, git: true, trust: false }],
    ['.git/refs/heads/main', { paths: [], all: false, git: true, trust: false }],
    ['.git/HEAD', { paths: [], all: false, git: true, trust: true }],
    ['.git/objects/ab/cd', undefined],
    ['.git/COMMIT_EDITMSG', undefined],
  ] as const
  await Promise.all(
    cases.map(async ([path, expected], index) => {
      const watched = follow(String(index))
      const { root, changes } = watched
      await settled(watched)
      put(root, path, 'new')
      if (!expected) {
        await pause(300)
        assert.deepEqual(changes, [], path)
        return
      }
      await until(path, () => changes.length > 0)
      assert.deepEqual(changes, [{ ...expected, paths: new Set(expected.paths) }], path)
    }),
  )
  const watched = follow('ignored')
  const { root, rules, changes } = watched
  await settled(watched)
  // Asked before the write, so that an answer kept by the rules would now be outdated. The rules
  // are invalidated before the batch is sent, so the second answer can rely on it.
  assert.equal(rules.ignored('sub/x.txt', false), false)
  put(root, 'sub/.gitignore', '*.txt')
  await until('sub/.gitignore', () => changes.length > 0)
  assert.equal(rules.ignored('sub/x.txt', false), true)
})

test('a folder that went away is watched again for the next who asks', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const root = join(temp, 'away')
  put(root, 'a.txt')
  const disk = new DiskChanges(root, new IgnoreRules(root), whole)
  t.after(() => disk.dispose())
  const changes: FolderChange[] = []
  const stop = disk.onChange((change) => changes.push(change))
  rmSync(root, { recursive: true })
  await until('the end of the folder', () => changes.length > 0)
  put(root, 'b.txt')
  stop()
  changes.length = 0
  // Adding a listener calls `resume`, which starts a watcher only if the failed one was dropped.
  // Recreating the folder alone starts none.
  disk.onChange((change) => changes.push(change))
  put(root, 'c.txt')
  await until('c.txt', () => changes.some(({ paths }) => paths.has('c.txt')))
})

test('commits and branches are noticed where git keeps them elsewhere', async (t) => {
  const base = join(temp, 'elsewhere')
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Zoé', '-c', 'user.email=zoe@kivoai.example', ...args], {
      cwd: folder,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'pipe'],
    }).trim()
  const repository = (name: string) => {
    const folder = join(base, name)
    put(folder, 'sub/a.txt')
    git(folder, 'init', '-q')
    git(folder, 'add', '-A')
    git(folder, 'commit', '-qm', 'First')
    return folder
  }
  const holder = repository('holder')
  git(holder, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', repository('library'), 'library')
  git(repository('main'), 'worktree', 'add', '-q', join(base, 'worktree'))
  put(base, 'late/sub/a.txt')
  const gitOutside = (root: string) => {
    try {
      const folder = git(root, 'rev-parse', '--path-format=absolute', '--git-common-dir')
      // The slash matters: `late.git` begins with the path of `late` but lies beside it, so it
      // must count as outside.
      return folder.startsWith(`${root}/`) ? [] : [folder]
    } catch {
      return []
    }
  }
  const cases = [
    { folder: repository('whole'), opened: 'sub' },
    { folder: join(holder, 'library'), opened: '' },
    { folder: join(base, 'worktree'), opened: '' },
    { folder: join(base, 'late'), opened: '', late: true },
  ]
  await Promise.all(
    cases.map(async ({ folder, opened, late }) => {
      const root = join(folder, opened)
      const disk = new DiskChanges(root, new IgnoreRules(root), { gitOutside })
      t.after(() => disk.dispose())
      const changes: FolderChange[] = []
      disk.onChange((change) => changes.push(change))
      await pause(300)
      if (late) {
        // This puts a file named `.git` into the folder, which sets `trust`. The flush then asks
        // `gitOutside` again before it calls the listeners, so `late.git` is already being watched
        // when the wait ends.
        git(folder, 'init', '-q', '--separate-git-dir', join(base, 'late.git'))
        await until('a repository that came later', () => changes.some(({ trust }) => trust))
      }
      changes.length = 0
      put(folder, 'sub/a.txt', 'edited')
      // On a busy machine the edit comes before its folder is watched. Then any path may have changed.
      await until('the edit', () => changes.some(({ paths, all }) => all || paths.size > 0))
      // These touch the index, the current branch, `HEAD`, and finally a branch in
      // `refs/heads/feature`, a folder that didn't exist when watching began.
      for (const args of [
        ['add', 'sub/a.txt'],
        ['commit', '-q', '--allow-empty', '-m', 'Second'],
        ['switch', '-qc', 'feature/deep'],
        ['commit', '-q', '--allow-empty', '-m', 'Third'],
      ]) {
        await pause(400)
        changes.length = 0
        git(folder, ...args)
        // The edit may be reported again, late. Changes in git's folder are reported without a path.
        await until(`${args[0]} in ${folder}`, () => changes.some((change) => change.git && change.paths.size === 0))
      }
    }),
  )

  // Here `gitOutside` names no folder, so the commit must be noticed inside the holder's own
  // `.git/modules/library`.
  const disk = new DiskChanges(holder, new IgnoreRules(holder), whole)
  t.after(() => disk.dispose())
  let isTold = false
  disk.onChange((change) => {
    isTold = change.git
  })
  await pause(300)
  git(join(holder, 'library'), 'commit', '-q', '--allow-empty', '-m', 'Fourth')
  await until('a commit in a submodule', () => isTold)
})

test('a write of the application’s is its own until another program writes there', async () => {
  const { workspace, root } = project('own', { 'a.txt': 'a' })
  await workspace.write('a.txt', 'saved', 'utf8', undefined)
  assert.ok(workspace.changes.wroteRecently('a.txt'))
  // The content grows from 5 to 12 bytes, so the state differs from the marked one even if both
  // writes share a timestamp.
  writeFileSync(join(root, 'a.txt'), 'of the agent')
  assert.equal(workspace.changes.wroteRecently('a.txt'), false)
  await workspace.versions.replaceKeepingCopy('a.txt', Buffer.from('earlier'))
  assert.ok(workspace.changes.wroteRecently('a.txt'))

  put(root, 'src/b.txt')
  put(root, 'src/c.txt')
  // A file in a moved folder counts as moved along only if it last changed before the mark. The
  // gap keeps rounded times from blurring that order.
  await pause(20)
  await workspace.rename('src', 'lib')
  rmSync(join(root, 'lib/c.txt'))
  // `src` is missing as a whole, so its files count as moved by the application. `lib` still
  // exists, so `b.txt` counts through its older change time, while the missing `c.txt` must have
  // been deleted by another program.
  for (const [path, isOwn] of [
    ['src/b.txt', true],
    ['lib/b.txt', true],
    ['lib/c.txt', false],
  ] as const) {
    assert.equal(workspace.changes.wroteRecently(path), isOwn, path)
  }
})
