/*
 * Checks the search for a folder's repository against real repositories on disk, and the file
 * reads beneath it. Helpers build repositories under one temporary root. The first test compares
 * `findRepo`, fed by `diskProbe`, with both a written expectation and the answer of git itself, so
 * a wrong expectation shows up too. The second test damages copies of one model repository and
 * expects a reason and a path instead of a repository. The last two cover `readText` limits and
 * the plain form of Windows paths.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { plainRealPath } from '../../shared/core/pathRules.ts'
import { findRepo, requiredPaths } from '../../shared/trust/folderTrust.ts'
import { diskProbe } from './trustProbe.ts'

/**
 * The temporary directory may itself lie behind a link. Results are compared as text with paths
 * made by `at`, so the root must be a real path.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-trust-')))
after(() => rmSync(root, { recursive: true }))
const at = (path: string) => join(root, path)

function git(cwd: string, ...args: string[]): string {
  // Inherited variables such as `GIT_DIR` would point git at another repository, so they are
  // removed. The ceiling set below stops git's upward search at the root, so a repository around
  // the temporary directory can't be found.
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_')))
  return execFileSync(
    'git',
    ['-c', 'protocol.file.allow=always', '-c', 'user.name=T', '-c', 'user.email=t@t', ...args],
    {
      cwd: at(cwd),
      env: { ...env, GIT_CONFIG_GLOBAL: '/dev/null', GIT_CONFIG_NOSYSTEM: '1', GIT_CEILING_DIRECTORIES: dirname(root) },
      stdio: ['ignore', 'pipe', 'pipe'],
    },
  ).toString()
}

/** Returns the directories that git itself uses in a folder, or nothing if it finds no repository. */
function gitAnswer(folder: string): { gitDir: string; commonDir: string } | undefined {
  // Git exits with an error when it finds no repository, which makes `execFileSync` throw.
  try {
    const [gitDir = '', commonDir = ''] = git(
      folder,
      'rev-parse',
      '--path-format=absolute',
      '--absolute-git-dir',
      '--git-common-dir',
    ).split('\n')
    return { gitDir, commonDir: realpathSync(commonDir) }
  } catch {
    return undefined
  }
}

const find = (folder: string) => findRepo(realpathSync(at(folder)), diskProbe, process.platform)

function put(path: string, text: string | Buffer): void {
  mkdirSync(dirname(at(path)), { recursive: true })
  writeFileSync(at(path), text)
}

function repository(path: string, ...options: string[]): void {
  mkdirSync(at(path), { recursive: true })
  git(path, 'init', '-q', ...options)
  // A bare repository has no work tree to commit from. In the others, the empty commit gives
  // `worktree add`, `submodule add` and `--detach` something to check out.
  if (!options.includes('--bare')) git(path, 'commit', '-q', '--allow-empty', '-m', 'first')
}

/**
 * `skip` is `false` outside Windows. On Windows it is the text, which the test runner shows as the
 * reason.
 */
const posixOnly = { skip: process.platform === 'win32' && 'needs links and named pipes' }

test('the repository of a folder is the one that git uses', posixOnly, () => {
  repository('plain')
  mkdirSync(at('plain/src/deep'), { recursive: true })
  // An empty `.git` directory isn't a repository, so the search must go on up to `plain/.git`.
  mkdirSync(at('plain/empty/.git'), { recursive: true })
  repository('bare.git', '--bare')
  git('plain', 'worktree', 'add', '-q', at('tree'))
  repository('outer')
  git('outer', 'submodule', '--quiet', 'add', at('plain'), 'sub')
  repository('apart', '--separate-git-dir', at('apart-git'))
  repository('linked')
  renameSync(at('linked/.git'), at('linked-git'))
  symlinkSync('../linked-git', at('linked/.git'))
  repository('oldHead')
  rmSync(at('oldHead/.git/HEAD'))
  // Here HEAD names its branch by being a link. The probe reports the link's target without
  // following it, so the target needn't exist.
  symlinkSync('refs/heads/master', at('oldHead/.git/HEAD'))
  repository('detached')
  git('detached', 'checkout', '-q', '--detach')
  // A path whose `..` follows a link: git goes up from the folder that the link leads to.
  mkdirSync(at('plain/through'))
  // Shortened as text, `door/../.git` would be `plain/through/.git`, the very file that holds it.
  // Through the link it is `outer/.git`.
  symlinkSync(at('outer/sub'), at('plain/through/door'))
  put('plain/through/.git', 'gitdir: door/../.git\n')
  repository('damaged/inner')
  writeFileSync(at('damaged/inner/.git/HEAD'), 'ref: nowhere')
  repository('noObjects')
  rmSync(at('noObjects/.git/objects'), { recursive: true })
  // Without the space after `gitdir:` the file is invalid, whereas the line ends after the path in
  // `tail` are ignored.
  put('noPrefix/.git', `gitdir:${at('plain/.git')}`)
  put('tail/.git', `gitdir: ${at('plain/.git')}\r\n\n`)

  for (const [folder, expected] of [
    ['plain', { gitDir: 'plain/.git' }],
    ['plain/src/deep', { gitDir: 'plain/.git' }],
    ['plain/empty', { gitDir: 'plain/.git' }],
    ['bare.git', { gitDir: 'bare.git' }],
    ['bare.git/refs/heads', { gitDir: 'bare.git' }],
    ['tree', { gitDir: 'plain/.git/worktrees/tree', commonDir: 'plain/.git' }],
    ['outer/sub', { gitDir: 'outer/.git/modules/sub' }],
    ['apart', { gitDir: 'apart-git' }],
    ['linked', { gitDir: 'linked-git' }],
    ['oldHead', { gitDir: 'oldHead/.git' }],
    ['detached', { gitDir: 'detached/.git' }],
    ['plain/through', { gitDir: 'outer/.git' }],
    ['tail', { gitDir: 'plain/.git' }],
    ['damaged/inner', undefined],
    ['noObjects', undefined],
    ['noPrefix', undefined],
  ] as [string, { gitDir: string; commonDir?: string } | undefined][]) {
    const gitDir = expected && at(expected.gitDir)
    const commonDir = expected?.commonDir && at(expected.commonDir)
    // `commonDir` is expected as a key that holds `undefined` when it equals `gitDir`, because the
    // strict comparison tells that from a missing key. Git names both directories in any case, so
    // the next check fills it in.
    assert.deepEqual(find(folder), expected && { gitDir, commonDir }, folder)
    assert.deepEqual(gitAnswer(folder), expected && { gitDir, commonDir: commonDir ?? gitDir }, `git in ${folder}`)
  }
  // The worktree's own directory lies inside `plain/.git`, so the common directory covers it and
  // is listed once.
  assert.deepEqual(requiredPaths(at('tree'), find('tree') as never, process.platform), {
    required: [at('tree'), at('plain/.git')],
    outside: [at('plain/.git')],
  })
})

test('a repository that cannot be judged is refused, never waited for', posixOnly, () => {
  repository('model')
  const copy = (name: string) => cpSync(at('model'), at(name), { recursive: true })

  copy('pipe')
  rmSync(at('pipe/.git/HEAD'))
  // Opening a pipe for reading normally waits for a writer, so a probe that opened this HEAD
  // plainly would hang the test.
  execFileSync('mkfifo', [at('pipe/.git/HEAD')])
  copy('objectsFile')
  rmSync(at('objectsFile/.git/objects'), { recursive: true })
  put('objectsFile/.git/objects', '')
  copy('badCommon')
  // A buffer is needed because 0xff can't occur in UTF-8 text, so no string could write it.
  put('badCommon/.git/commondir', Buffer.from([0x2e, 0xff, 0xfe]))
  copy('commonAway')
  put('commonAway/.git/commondir', '/net/evil/repo\n')
  copy('refsAway')
  rmSync(at('refsAway/.git/refs'), { recursive: true })
  symlinkSync('/net/evil/refs', at('refsAway/.git/refs'))
  put('gone/.git', 'gitdir: ../not/there')
  // `model` exists but is a work tree, not a git directory, hence `invalid` rather than
  // `elsewhere`.
  put('noRepo/.git', 'gitdir: ../model')
  put('away/.git', 'gitdir: /net/evil/repo')
  // The path is valid and trailing line ends are accepted, so the size alone causes the refusal.
  put('large/.git', `gitdir: ../model/.git${'\n'.repeat(1024 * 1024)}`)
  mkdirSync(at('linkAway'))
  symlinkSync('/net/evil/repo', at('linkAway/.git'))

  for (const [folder, reason, path] of [
    ['pipe', 'unreadable', at('pipe/.git/HEAD')],
    ['objectsFile', 'unreadable', at('objectsFile/.git/objects')],
    ['badCommon', 'unreadable', at('badCommon/.git/commondir')],
    ['commonAway', 'network', '/net/evil/repo'],
    ['refsAway', 'network', '/net/evil/refs'],
    ['gone', 'elsewhere', at('not/there')],
    ['noRepo', 'invalid', at('model')],
    ['away', 'network', '/net/evil/repo'],
    ['large', 'unreadable', at('large/.git')],
    ['linkAway', 'network', '/net/evil/repo'],
  ] as const) {
    assert.deepEqual(find(folder), { reason, path }, folder)
  }
})

test('a file is read whole or not at all', () => {
  // Each `é` takes two bytes, so the file has exactly the 20 bytes allowed. The `!` added below
  // makes 21, and nothing is returned rather than a shortened text.
  put('text', 'é'.repeat(10))
  assert.equal(diskProbe.readText(at('text'), 20), 'é'.repeat(10))
  appendFileSync(at('text'), '!')
  assert.equal(diskProbe.readText(at('text'), 20), undefined)
  assert.equal(diskProbe.readText(root, 20), undefined)
  assert.equal(diskProbe.readText(at('missing'), 20), undefined)
})

test('long Windows paths get their plain form', () => {
  for (const [long, plain] of [
    ['\\\\?\\UNC\\server\\share\\x', '\\\\server\\share\\x'],
    ['\\\\?\\C:\\x', 'C:\\x'],
    ['\\\\?\\Volume{1}\\x', '\\\\?\\Volume{1}\\x'],
    ['/home/me', '/home/me'],
  ] as const) {
    assert.equal(plainRealPath(long), plain)
  }
})
