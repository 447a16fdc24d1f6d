import assert from 'node:assert/strict'
import { execFile, execFileSync } from 'node:child_process'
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
import { dirname, join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { after, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { watchFolder } from './folderWatch.ts'
import { type FolderChange, Workspace } from './workspace.ts'

const temp = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-watch-')))
after(() => rmSync(temp, { recursive: true, force: true }))

const deps = { trashItem: async () => {}, showItemInFolder() {}, gitOutside: () => [] }

async function until(what: string, holds: () => boolean, limitMs = 30_000): Promise<void> {
  const end = Date.now() + limitMs
  while (!holds()) {
    assert.ok(Date.now() < end, `never told: ${what}`)
    await pause(5)
  }
}

function put(folder: string, path: string, text = ''): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}

/** As careful programs save: into a file beside it, which then takes its place. */
function saveAtomically(folder: string, path: string): void {
  put(folder, `${path}.tmp`, String(Math.random()))
  renameSync(join(folder, `${path}.tmp`), join(folder, path))
}

function rebuild(folder: string, path: string): void {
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
  await pause(100)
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
    paths.clear()
    change()
    await until(what, () => paths.has(what))
    await pause(20)
  }
})

test('a batch tells what the change means', async (t) => {
  const project = (name: string) => {
    const root = join(temp, 'batch', name)
    for (const path of ['.git/HEAD', '.git/index', '.git/refs/heads/main', '.git/objects/ab/cd', 'sub/x.txt'])
      put(root, path)
    const workspace = new Workspace(root, deps)
    t.after(() => workspace.dispose())
    const changes: FolderChange[] = []
    workspace.onChange(() => {
      throw new Error('a listener that fails stops no other')
    })
    workspace.onChange((change) => changes.push(change))
    return { root, workspace, changes }
  }
  /** A watcher that took long to begin tells once that anything may have changed: only what comes after that counts. */
  const settled = async ({ root, changes }: ReturnType<typeof project>) => {
    await until('a first change', () => {
      put(root, 'first.txt', String(Date.now()))
      return changes.length > 0
    })
    for (let told = -1; told !== changes.length; await pause(400)) told = changes.length
    changes.length = 0
  }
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
      const watched = project(String(index))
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
  const watched = project('ignored')
  const { root, workspace, changes } = watched
  await settled(watched)
  assert.equal(workspace.rules.ignored('sub/x.txt', false), false)
  put(root, 'sub/.gitignore', '*.txt')
  await until('sub/.gitignore', () => changes.length > 0)
  assert.equal(workspace.rules.ignored('sub/x.txt', false), true)
})

test('a folder that went away is watched again for the next who asks', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const root = join(temp, 'away')
  put(root, 'a.txt')
  const workspace = new Workspace(root, deps)
  t.after(() => workspace.dispose())
  const changes: FolderChange[] = []
  const stop = workspace.onChange((change) => changes.push(change))
  rmSync(root, { recursive: true })
  await until('the end of the folder', () => changes.length > 0)
  put(root, 'b.txt')
  stop()
  changes.length = 0
  workspace.onChange((change) => changes.push(change))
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
  const outside = (root: string) => {
    try {
      const folder = git(root, 'rev-parse', '--path-format=absolute', '--git-common-dir')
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
      const workspace = new Workspace(join(folder, opened), { ...deps, gitOutside: outside })
      t.after(() => workspace.dispose())
      const changes: FolderChange[] = []
      workspace.onChange((change) => changes.push(change))
      await pause(300)
      if (late) {
        git(folder, 'init', '-q', '--separate-git-dir', join(base, 'late.git'))
        await until('a repository that came later', () => changes.some(({ trust }) => trust))
      }
      put(folder, 'sub/a.txt', 'edited')
      for (const args of [
        ['add', 'sub/a.txt'],
        ['commit', '-q', '--allow-empty', '-m', 'Second'],
        ['switch', '-qc', 'feature/deep'],
        ['commit', '-q', '--allow-empty', '-m', 'Third'],
      ]) {
        await pause(400)
        changes.length = 0
        git(folder, ...args)
        await until(`${args[0]} in ${folder}`, () => changes.some((change) => change.git))
        assert.deepEqual([...(changes[0]?.paths ?? [])], [], folder)
      }
    }),
  )

  const workspace = new Workspace(holder, deps)
  t.after(() => workspace.dispose())
  let isTold = false
  workspace.onChange((change) => {
    isTold = change.git
  })
  await pause(300)
  git(join(holder, 'library'), 'commit', '-q', '--allow-empty', '-m', 'Fourth')
  await until('a commit in a submodule', () => isTold)
})

test('40,000 files hold up nothing', {
  skip: process.platform !== 'linux' && 'the system watches by itself',
}, async (t) => {
  // In memory where there is such a place: the folder is made and removed in a fifth of the time.
  const root = mkdtempSync(join(existsSync('/dev/shm') ? '/dev/shm' : temp, 'kivo-large-'))
  t.after(() => rmSync(root, { recursive: true }))
  put(root, 'seed')
  const fill = `const fs = require('node:fs')
    for (let i = 0; i < 2100; i++) {
      const folder = 'd' + (i % 21) + '/e' + i
      fs.mkdirSync(folder, { recursive: true })
      for (let j = 0; j < 19; j++) fs.linkSync('seed', folder + '/f' + j)
    }`
  // The platform's own recursive watcher stops the process for more than a second here; a busy machine, for far less.
  const longestMs = 400
  const delay = monitorEventLoopDelay({ resolution: 5 })
  delay.enable()
  const paths = new Set<string | null>()
  const watchLarge = () => watchFolder(root, (path) => paths.add(path), assert.ifError)

  let watcher = watchLarge()
  await promisify(execFile)(process.execPath, ['-e', fill], { cwd: root })
  await until('every new file', () => paths.has(null) || paths.size >= 21 + 2100 * 20, 15_000)
  watcher.close()

  watcher = watchLarge()
  writeFileSync(join(root, 'early'), '')
  await until('a file at the top, at once', () => paths.has('early'))
  paths.clear()
  await until('the end of the first look', () => paths.has(null), 15_000)
  delay.disable()
  assert.ok(delay.max / 1e6 < longestMs, `held up for ${delay.max / 1e6} ms`)
  put(root, 'd20/e2099/late')
  await until('a change deep inside', () => paths.has('d20/e2099/late'))

  // More at once than the system keeps: what was lost is found again.
  for (let i = 0; i < 20_000; i++) appendFileSync(join(root, `d20/e2099/${i % 2}`), '.')
  mkdirSync(join(root, 'd20/e2099/lost'))
  paths.clear()
  await until('that anything may have changed', () => paths.has(null), 15_000)
  put(root, 'd20/e2099/lost/x')
  await until('a change in a folder that nobody saw', () => paths.has('d20/e2099/lost/x'))
  watcher.close()
})
