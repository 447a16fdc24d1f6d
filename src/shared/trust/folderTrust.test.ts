/*
 * Pins the rules that decide which folders are trusted and what a git repository adds to that
 * decision. Most tests are tables: each row holds an input and the answer expected, and the row's
 * input serves as the message when it fails. The platform is passed as an argument, so Windows and
 * Mac rows give the same result on any computer. Nothing is read from the real disk: `findRepo`
 * gets a small invented one from `windowsDisk`, and the other functions get plain values.
 */
import assert from 'node:assert/strict'
import { win32 } from 'node:path'
import { test } from 'node:test'
import {
  coversOnlyItself,
  entryCovers,
  findRepo,
  headVerdict,
  isBroadFolder,
  missingTrust,
  readTrustData,
  requiredPaths,
  type TrustProbe,
  tooBroadForGit,
} from './folderTrust.ts'

/**
 * What a file that cannot be used as a whole is read as. `migrated` is true here, although a sound
 * file with a bad `migrated` value gives false in the test below.
 */
const NOTHING = { version: 1, migrated: true, folders: [] }

test('a trust file that is damaged trusts nothing, a damaged entry only itself', () => {
  // The rows cover no data, the wrong kind of value, another version, `folders` that is not a
  // list, and a missing version.
  for (const raw of [undefined, [], 'x', { version: 2, folders: [] }, { version: 1, folders: {} }, { folders: [] }]) {
    assert.deepEqual(readTrustData(raw), NOTHING, JSON.stringify(raw))
  }
  // The first two entries have a usable path and survive. The others have an empty path, one with
  // a line break, one of 4097 characters and one that is a number, followed by two values that are
  // not entries at all.
  const folders = [
    { path: '/a', at: 5, how: 'worktree', exact: true, extra: 1 },
    { path: '/b', at: '5', how: 'guess', exact: 1 },
    ...['', '/a\nb', `/${'x'.repeat(4096)}`, 5].map((path) => ({ path, at: 1, how: 'question' })),
    null,
    ['/c'],
  ]
  // A damaged field falls back to its weakest value and the entry stays: the text '5' becomes 0
  // and an unknown `how` becomes 'question'. `exact` counts only when it is really `true`, so the
  // 1 disappears, and so does the unknown field `extra`.
  assert.deepEqual(readTrustData({ version: 1, migrated: 1, folders }), {
    version: 1,
    migrated: false,
    folders: [
      { path: '/a', at: 5, how: 'worktree', exact: true },
      { path: '/b', at: 0, how: 'question' },
    ],
  })
})

test('only the newest 500 entries are looked at', () => {
  // The ten entries from 590 to 599 have an empty path and are dropped when read.
  const folders = Array.from({ length: 600 }, (_, i) => ({ path: i > 589 ? '' : `/${i}`, at: i, how: 'question' }))
  const read = readTrustData({ version: 1, migrated: true, folders }).folders
  // The cut comes before the damaged entries are dropped: the last 500 of 600 start at '/100', and
  // ten of them are unusable, which leaves 490. Dropping first would give 500 entries starting at
  // '/90'.
  assert.deepEqual([read.length, read[0]?.path], [490, '/100'])
})

test('an entry covers its subfolders, an exact one only itself', () => {
  // Paths are compared by whole names after `..` is resolved: '/a/b' covers neither '/a/bc' nor
  // '/a/b/../c', which is '/a/c'. Case counts even on a Mac. A closing slash changes nothing, and
  // on Windows both slashes mean the same.
  for (const [path, exact, target, platform, covered] of [
    ['/a/b', false, '/a/b', 'linux', true],
    ['/a/b', false, '/a/b/c', 'linux', true],
    ['/a/b', false, '/a/bc', 'linux', false],
    ['/a/b', false, '/a/b/../c', 'linux', false],
    ['/a/b', false, '/a/B', 'darwin', false],
    ['/', false, '/a', 'linux', true],
    ['/a/b', true, '/a/b/', 'linux', true],
    ['/a/b', true, '/a/b/c', 'linux', false],
    ['C:\\', false, 'C:/x', 'win32', true],
    ['C:\\a', false, 'C:/a/b', 'win32', true],
    ['C:\\a', false, 'D:\\a\\b', 'win32', false],
  ] as const) {
    // A plain entry has no `exact` field at all, the same shape that `readTrustData` returns.
    const entry = exact ? { path, exact } : { path }
    assert.equal(entryCovers(entry, target, platform), covered, `${path} and ${target}`)
  }
  // '/a/x' is covered by its parent and '/c' by its exact entry, so only '/b' is left to ask for.
  assert.deepEqual(missingTrust(['/a/x', '/b', '/c'], [{ path: '/a' }, { path: '/c', exact: true }], 'linux'), ['/b'])
})

test('a folder is broad when it holds far more than a project', () => {
  const places = { home: '/home/me', others: ['/home/me/Documents'] }
  // The last column depends on the project too: '/home/me/work' is not broad by itself, but it
  // contains the project '/home/me/work/app', so it is too broad as a git folder. 'shop' lies
  // beside that project and is accepted.
  for (const [path, broad, onlyItself, asGitDir] of [
    ['/', true, true, true],
    ['/home', true, true, true],
    ['/home/me', true, true, true],
    ['/home/me/Documents', true, true, true],
    ['/home/me/Documents/shop', false, false, false],
    ['/home/me/work', false, false, true],
  ] as const) {
    assert.equal(isBroadFolder(path, places, 'linux'), broad, path)
    assert.equal(coversOnlyItself(path, places, 'linux'), onlyItself, path)
    assert.equal(tooBroadForGit(path, '/home/me/work/app', places, 'linux'), asGitDir, path)
  }
  // The root is still limited to itself when the home folder is not known.
  assert.equal(coversOnlyItself('/', { others: [] }, 'linux'), true)
})

test('trusting a folder requires the parts of its repository that lie elsewhere, none twice', () => {
  // The rows give what is added beside '/app': nothing for a git folder inside it, and one path
  // when the common folder and the git folder lie within one another, since the outer one covers
  // both. When they are apart, as '/r2' and '/r1', both are needed, the common folder first.
  for (const [gitDir, commonDir, outside] of [
    ['/app/.git', undefined, []],
    ['/r/.git/worktrees/app', '/r/.git', ['/r/.git']],
    ['/r', '/r/common', ['/r']],
    ['/r1', '/r2', ['/r2', '/r1']],
    ['/app/.git', '/r', ['/r']],
  ] as const) {
    const needed = requiredPaths('/app', { gitDir, commonDir }, 'linux')
    // `deepEqual` also fixes the order: the folder itself comes first in `required`, then the
    // paths of `outside`.
    assert.deepEqual(needed, { required: ['/app', ...outside], outside }, gitDir)
  }
})

test('a HEAD names a reference or an object', () => {
  // After `ref:`, blanks and line breaks may come before the name, or nothing at all, but the name
  // must start with `refs/`, and 260 spaces push it too far. An object needs 40 hexadecimal digits
  // in either case, and what follows them is ignored.
  for (const [start, verdict] of [
    ['ref: refs/heads/main\n', 'valid'],
    ['ref:refs/x', 'valid'],
    ['ref: \t\r\n refs/x', 'valid'],
    [`ref:${' '.repeat(260)}refs/x`, 'invalid'],
    ['ref: heads/main', 'invalid'],
    ['0123456789abcdefABCD0123456789abcdefABCD and more', 'valid'],
    ['0123', 'invalid'],
    ['', 'invalid'],
  ] as const) {
    assert.equal(headVerdict({ kind: 'file', start }), verdict, start)
  }
  // A link is judged by its target's text alone: backslashes count as slashes, and the target must
  // itself begin with `refs`.
  assert.equal(headVerdict({ kind: 'link', target: 'refs\\heads\\main' }), 'valid')
  assert.equal(headVerdict({ kind: 'link', target: '../refs/heads/main' }), 'invalid')
  assert.equal(headVerdict({ kind: 'dir' }), 'invalid')
  // A HEAD that could not be read is kept apart from one that is wrong, so callers can tell the
  // two cases from each other.
  assert.equal(headVerdict({ kind: 'unreadable' }), 'unknown')
})

/** A Windows disk. A value is a file's text, and `undefined` marks a folder. */
function windowsDisk(files: Record<string, string | undefined>): TrustProbe {
  return {
    isFile: (path) => files[path] !== undefined,
    // Both conditions are needed: a path that is not on the disk also gives `undefined` and would
    // otherwise pass for a folder.
    isDir: (path) => path in files && files[path] === undefined,
    exists: (path) => path in files,
    readText: (path) => files[path],
    // Paths are found by their exact spelling and case, so a test must list them in the form that
    // `findRepo` asks for.
    realpath: (path) => (path in files ? win32.resolve(path) : undefined),
  }
}

test('on Windows, written git paths stay on the share of the folder and mean what they say', () => {
  // The least that makes a folder a repository in these tests: a HEAD that names a reference, and
  // the folders `objects` and `refs`.
  const repo = (path: string) => ({
    [path]: undefined,
    [`${path}\\HEAD`]: 'ref: refs/heads/main',
    [`${path}\\objects`]: undefined,
    [`${path}\\refs`]: undefined,
  })
  // Windows ignores a dot or space at the end of a name, so 'repo.' could open 'repo'; such paths
  // are reported as 'elsewhere' with their spelling kept. A network path is accepted only on the
  // share that holds the folder, compared without regard to case: '//SRV/Team' matches
  // '\\srv\team', but '//srv/other' does not. The `\\?\` form counts as network even when it names
  // a local disk.
  for (const [folder, written, expected] of [
    ['C:\\app', '../repo', { gitDir: 'C:\\repo', commonDir: undefined }],
    ['C:\\app', 'C:/repo', { gitDir: 'C:\\repo', commonDir: undefined }],
    ['C:\\app', '../repo.', { reason: 'elsewhere', path: 'C:\\repo.' }],
    ['C:\\app', '../repo /x', { reason: 'elsewhere', path: 'C:\\repo \\x' }],
    ['C:\\app', '//evil/share/repo', { reason: 'network', path: '//evil/share/repo' }],
    ['C:\\app', '\\\\?\\C:\\repo', { reason: 'network', path: '\\\\?\\C:\\repo' }],
    ['\\\\srv\\team\\app', '//SRV/Team/repo', { gitDir: '\\\\SRV\\Team\\repo', commonDir: undefined }],
    ['\\\\srv\\team\\app', '//srv/other/repo', { reason: 'network', path: '//srv/other/repo' }],
  ] as const) {
    // Both repositories exist in every row, so a refusal of 'repo.' or of `\\?\C:\repo` comes from
    // the way the path is written. The `.git` file ends with `\r\n`, which must not become part of
    // the path.
    const disk = windowsDisk({
      ...repo('C:\\repo'),
      ...repo('\\\\SRV\\Team\\repo'),
      [`${folder}\\.git`]: `gitdir: ${written}\r\n`,
    })
    assert.deepEqual(findRepo(folder, disk, 'win32'), expected, written)
  }
})
