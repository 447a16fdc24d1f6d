/*
 * Runs the path rules of paths.ts against tables of inputs, where an expected undefined means the
 * path is refused. The text rules take a flag for Windows, so one machine can test both systems.
 * The disk check runs with win32 or posix rules and an in-memory probe, so no real files are read.
 */
import assert from 'node:assert/strict'
import { posix, win32 } from 'node:path'
import { test } from 'node:test'
import { normalizeRel, type PathProbe, resolveInside, toRelative, validName, validNewPath } from './paths.ts'

/** The result that a rule gives for each input, on Windows and on other systems. */
type Cases = readonly (readonly [input: unknown, windows: string | undefined, others: string | undefined])[]

function check(rule: (input: unknown, windows: boolean) => string | undefined, cases: Cases) {
  for (const [input, windows, others] of cases) {
    assert.equal(rule(input, true), windows, `${String(input).slice(0, 40)} on Windows`)
    assert.equal(rule(input, false), others, `${String(input).slice(0, 40)} elsewhere`)
  }
}

/**
 * With `path` left out, the row expects a refusal on both systems.
 */
const both = (input: unknown, path?: string) => [input, path, path] as const

test('a relative path stays below its folder and names what every system can name', () => {
  // The length limit is inclusive: 4096 characters pass and 4097 don't. `a/../b` is refused
  // although it would stay inside, because any `..` segment is enough.
  check(normalizeRel, [
    both('', ''),
    both('./', ''),
    both('a//b/./c', 'a/b/c'),
    both('a\\b', 'a/b'),
    both('..notes', '..notes'),
    both('a'.repeat(4096), 'a'.repeat(4096)),
    ...[7, '../a', 'a/../b', 'a\\..\\b', '/a', '\\a', 'C:a', 'a:b', 'a\nb', 'a'.repeat(4097)].map((input) =>
      both(input),
    ),
    ...['con.txt', 'x/NUL.tar.gz', 'COM¹', 'lpt0', 'conout$', 'a.', 'b /c', 'a?b'].map(
      (input) => [input, undefined, input] as const,
    ),
    both('console', 'console'),
  ])
})

test('a path from outside is taken only when it lies in the folder', () => {
  for (const [input, path] of [
    ['C:\\PROJ\\Src\\A.txt', 'Src/A.txt'],
    ['c:/proj', ''],
    ['file:///C:/proj/a%20b.txt', 'a b.txt'],
    ['src\\a', 'src/a'],
    ...[
      'file://server/proj/a',
      '\\\\?\\C:\\proj\\a',
      '//./C:/proj/a',
      'C:a',
      'D:\\other',
      'C:\\proj\\con',
      'C:\\project',
    ].map((refused) => [refused, undefined] as const),
  ] as const) {
    assert.equal(toRelative('C:\\proj', input, true), path, input)
  }
  // An absolute path is resolved before its segments are checked, so `/proj/x/../a` gives `a`. An
  // encoded slash or a host makes `fileURLToPath` throw, which counts as a refusal.
  for (const [input, path] of [
    ['/proj/x/../a', 'a'],
    ['FILE:///proj/a%2Eb', 'a.b'],
    ...[
      '',
      '/proj2/a',
      '/Proj/a',
      '/proj/..notes',
      '/proj/../a',
      'file:///proj/a%2Fb',
      'file://host/proj/a',
      '//?/proj',
    ].map((refused) => [refused, undefined] as const),
  ] as const) {
    assert.equal(toRelative('/proj', input, false), path, input)
  }
})

test('a new name is one name, and a new path never begins in .git', () => {
  check(validName, [
    both(' a b ', 'a b'),
    ...[null, ' ', '.', '..', 'a/b', 'a\\b', 'a'.repeat(256)].map((input) => both(input)),
    ['nul', undefined, 'nul'],
  ])
  // Only the ends of the whole text are trimmed, so the space in `a/ b` stays. `./` normalizes to
  // the empty text, which can't name something new.
  check(validNewPath, [
    both(' a/ b ', 'a/ b'),
    ['a /b', undefined, 'a /b'],
    ...[undefined, '', './', '.git/x', `a/${'b'.repeat(256)}`].map((input) => both(input)),
  ])
})

test('on Windows a short name or another case leads no further than a link', () => {
  const disk: Readonly<Record<string, string>> = {
    'c:\\proj': 'C:\\Proj',
    'c:\\proj\\git~1': 'C:\\Proj\\.git',
    'c:\\proj\\git~1\\config': 'C:\\Proj\\.git\\config',
    'c:\\proj\\progra~1': 'C:\\Proj\\Program Files',
    'c:\\proj\\away': 'C:\\Projects',
  }
  const probe: PathProbe = {
    // Throwing for an unlisted path makes `resolveInside` climb to the parent: `PROGRA~1/new/file`
    // misses twice, then is accepted at `C:\Proj\Program Files`.
    realpath(path) {
      const place = disk[path.toLowerCase()]
      if (place === undefined) throw new Error('ENOENT')
      return place
    },
  }
  for (const [rel, noGit, found] of [
    ['', true, true],
    ['PROGRA~1/new/file', true, true],
    ['GIT~1/config', false, true],
    ['GIT~1/config', true, false],
    ['GIT~1/new', true, false],
    ['away/x', false, false],
  ] as const) {
    assert.equal(resolveInside('c:\\proj', rel, probe, win32, { noGit }) !== undefined, found, rel)
  }
  // Without following, the loop would check only the parent, `C:\Proj`, and accept it. The
  // separate test of the entry's real name refuses it.
  assert.equal(resolveInside('c:\\proj', 'GIT~1', probe, win32, { noGit: true, follow: false }), undefined)
  assert.equal(resolveInside('/gone', 'a', probe, posix), undefined)
})
