/*
 * Runs `runReplace` on real files in a temporary folder, and compares both its outcome and what is
 * on the disk afterwards. The first test is about which targets are accepted. The other two put
 * mocks in place of functions of `node:fs`, to play a program that holds a file or writes to it.
 * Modules that import these functions by name see a mock only after `syncBuiltinESMExports()`, so
 * it is called after mocking, and again after restoring for the tests that follow.
 */
import assert from 'node:assert/strict'
import fs, { chmodSync, lstatSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { test } from 'node:test'
import { buildMatcher, type ReplaceTarget, readSearchQuery } from '../../shared/panels/search.ts'
import { encodeText } from '../../shared/panels/text.ts'
import { newFolder } from '../core/testFolder.ts'
import { runReplace } from './replaceCore.ts'

function replaceAll(root: string, asked: object, files: Readonly<Record<string, readonly ReplaceTarget[]>>) {
  const query = readSearchQuery(asked)
  const matcher = query && buildMatcher(query)
  assert.ok(query && matcher instanceof RegExp)
  const list = Object.entries(files).map(([path, targets]) => ({ path, targets }))
  return runReplace(root, query, matcher, list, 'test')
}

/**
 * Lines count from 1 and columns from 0: in `a b\r\na a`, the last `a` is at (2, 2).
 */
const at = (line: number, col: number, text = 'a') => ({ line, col, text })

test('only what the person saw is replaced, and files stay what they are', () => {
  const root = newFolder('replace')
  const write = (name: string, content: string | Uint8Array) => writeFileSync(join(root, name), content)
  write('crlf.sh', 'a b\r\na a\rfin')
  chmodSync(join(root, 'crlf.sh'), 0o755)
  write('utf16.txt', encodeText('a', 'utf16le'))
  write('latin.txt', Buffer.from('a \xe9', 'latin1'))
  write('half.txt', encodeText('a \ud83d', 'utf16le'))
  write('moved.txt', 'x\na\n')
  write('both.txt', 'a\nx\na\n')
  symlinkSync('crlf.sh', join(root, 'lien.sh'))
  symlinkSync('/etc/hostname', join(root, 'dehors'))

  const outcome = replaceAll(
    root,
    { query: 'a', replace: 'aa$1' },
    {
      'crlf.sh': [at(1, 0), at(2, 2)],
      'lien.sh': [at(1, 0), at(2, 2)],
      'utf16.txt': [at(1, 0)],
      'latin.txt': [at(1, 0)],
      'half.txt': [at(1, 0)],
      'moved.txt': [at(1, 0)],
      'both.txt': [at(1, 0), at(2, 0)],
      dehors: [at(1, 0)],
      '.git/config': [at(1, 0)],
      '../x': [at(1, 0)],
    },
  )
  // `crlf.sh` and the link to it are one place, so their equal targets count once: 2 + 1 + 1 = 4
  // matches in 3 files, under 4 written paths. `latin.txt` and `half.txt` would not get the same
  // bytes back, and `moved.txt` has its `a` on another line than the target says.
  assert.deepEqual(outcome, {
    files: 3,
    replaced: 4,
    written: ['crlf.sh', 'lien.sh', 'utf16.txt', 'both.txt'],
    skipped: ['latin.txt', 'half.txt', 'moved.txt', 'dehors', '.git/config', '../x'],
  })
  // The query is no regular expression, so `$1` is plain text. The first `a` of the second line
  // was not chosen and stays.
  assert.equal(readFileSync(join(root, 'crlf.sh'), 'utf8'), 'aa$1 b\r\na aa$1\rfin')
  assert.equal(statSync(join(root, 'crlf.sh')).mode & 0o777, 0o755)
  assert.ok(lstatSync(join(root, 'lien.sh')).isSymbolicLink())
  assert.deepEqual(readFileSync(join(root, 'utf16.txt')), Buffer.from(encodeText('aa$1', 'utf16le')))
  assert.equal(readFileSync(join(root, 'both.txt'), 'utf8'), 'aa$1\nx\na\n')
  assert.ok(readdirSync(root).every((name) => !name.includes('.kivo-')))

  write('a.txt', 'nom=valeur')
  // Here the groups are filled in, and `$$` stands for a single `$`.
  const asked = { query: '(\\w+)=(\\w+)', regex: true, replace: '$2=$1 $$' }
  replaceAll(root, asked, { 'a.txt': [at(1, 0, 'nom=valeur')] })
  assert.equal(readFileSync(join(root, 'a.txt'), 'utf8'), 'valeur=nom $')
})

test('a file that another program holds is waited for, and holds up no other', (t) => {
  const root = newFolder('replace')
  const names = ['busy.txt', 'held.txt', 'free.txt']
  for (const name of names) writeFileSync(join(root, name), 'a')
  // The real function is kept, because the mock has to call it for the renames that it lets
  // through.
  const rename = fs.renameSync
  let refusals = 0
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    // `busy.txt` is refused three times and goes through at the fourth try, while `held.txt` is
    // refused at every try.
    const isRefused = to.endsWith('held.txt') || (to.endsWith('busy.txt') && refusals++ < 3)
    if (isRefused) throw Object.assign(new Error('EPERM: operation not permitted'), { code: 'EPERM' })
    rename(from, to)
  })
  syncBuiltinESMExports()
  try {
    const files = Object.fromEntries(names.map((name) => [name, [at(1, 0)]]))
    assert.deepEqual(replaceAll(root, { query: 'a', replace: 'b' }, files), {
      files: 2,
      replaced: 2,
      written: ['busy.txt', 'free.txt'],
      skipped: ['held.txt'],
    })
    // The temporary file of the refused replacement is gone too.
    assert.deepEqual(readdirSync(root).sort(), [...names].sort())
  } finally {
    t.mock.restoreAll()
    syncBuiltinESMExports()
  }
})

test('what another program writes during a replacement stays', (t) => {
  const root = newFolder('replace')
  const file = join(root, 'a.txt')
  const write = fs.writeFileSync
  write(file, 'a')
  // The mock stores `b` in the file as soon as anything is written. Size and inode stay those of
  // `a`, so the modification time is what tells `replaceIn` about the change.
  t.mock.method(fs, 'writeFileSync', (place: string, content: string) => {
    write(place, content)
    write(file, 'b')
  })
  syncBuiltinESMExports()
  try {
    const { skipped } = replaceAll(root, { query: 'a', replace: 'c' }, { 'a.txt': [at(1, 0)] })
    assert.deepEqual([skipped, readdirSync(root), readFileSync(file, 'utf8')], [['a.txt'], ['a.txt'], 'b'])
  } finally {
    t.mock.restoreAll()
    syncBuiltinESMExports()
  }
})
