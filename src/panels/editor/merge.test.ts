/*
 * Checks the text functions that protect a person's edits: merging with a version on disk,
 * restoring mixed line breaks, and storing the base of an unsaved text as a difference. Most cases
 * are rows of a table, whose first entry often doubles as the failure message. One test also
 * limits the computing time.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mergeWithDisk, withOwnLineEnds } from './merge.ts'
import { withCommon, withoutCommon } from './unsaved.ts'

test('two versions come together where they changed different lines, and nowhere else', () => {
  const base = 'a\nb\nc\nd\ne\n'
  // An expected `undefined` means a conflict. In "lines that touch", one side replaces index 1 and
  // the other index 2; the first change ends at 2, where the second starts, so they form one group
  // with two different results. In "other line ends", the result takes `\r\n` from `mine`.
  for (const [what, mine, theirs, merged] of [
    ['far apart', 'A\nb\nc\nd\ne\n', 'a\nb\nc\nd\nE\n', 'A\nb\nc\nd\nE\n'],
    ['one side alone', base, 'a\nc\nd\ne\nf\n', 'a\nc\nd\ne\nf\n'],
    ['the same change', 'a\nB\nc\nd\ne\n', 'a\nB\nc\nd\ne\n', 'a\nB\nc\nd\ne\n'],
    ['the same change, and one more', 'a\nB\nc\nd\ne\n', 'a\nB\nc\nd\nE\n', 'a\nB\nc\nd\nE\n'],
    ['one line, two ways', 'a\nB\nc\nd\ne\n', 'a\nX\nc\nd\ne\n', undefined],
    ['lines that touch', 'a\nB\nc\nd\ne\n', 'a\nb\nC\nd\ne\n', undefined],
    ['two texts at one place', 'a\nb\nc\nd\ne\nmine\n', 'a\nb\nc\nd\ne\ntheirs\n', undefined],
    ['a line changed that is gone', 'a\nB\nc\nd\ne\n', 'a\nc\nd\ne\n', undefined],
    ['other line ends', 'A\r\nb\r\nc\r\nd\r\ne\r\n', 'a\nb\nc\nd\nE', 'A\r\nb\r\nc\r\nd\r\nE'],
    ['emptied', base, '', ''],
  ] as const) {
    assert.equal(mergeWithDisk(base, mine, theirs), merged, what)
  }
  assert.equal(mergeWithDisk('', 'new\n', ''), 'new\n')
})

test('where the lines of a file end in several ways, only lines that changed may end otherwise', () => {
  // The breaks are `\r\n`, `\n`, `\r\n`, `\n`. An added line copies the one above, so `a2` gets
  // `\r\n` and `b2` gets `\n`.
  const before = 'a\r\nb\nc\r\nd\ne'
  for (const [what, text, saved] of [
    ['nothing changed', 'a\nb\nc\nd\ne', before],
    ['two lines written in', 'a\nB\nc\nD\ne', 'a\r\nB\nc\r\nD\ne'],
    ['new lines', 'a\r\na2\r\nb\r\nb2\r\nc\r\nd\r\ne', 'a\r\na2\r\nb\nb2\nc\r\nd\ne'],
    ['lines taken out', 'c\ne', 'c\r\ne'],
    ['more at the end', 'a\nb\nc\nd\ne\nf\n', 'a\r\nb\nc\r\nd\ne\nf\n'],
    ['emptied', '', ''],
  ] as const) {
    assert.equal(withOwnLineEnds(before, text), saved, what)
  }
  assert.equal(withOwnLineEnds('a\rb\rc', 'a\r\nB\r\nc'), 'a\rB\rc')
  // With `b` gone, `a\r` comes before an empty line ending in `\n`. Joined, they would be a single
  // break, so the empty line gets `\r\n`.
  assert.equal(withOwnLineEnds('a\rb\n\nc', 'a\n\nc'), 'a\r\r\nc', 'the empty line stays')
  assert.equal(withOwnLineEnds('a\nb\n', 'a\r\nb\r\n'), 'a\r\nb\r\n')
})

test('a lock file of 20,000 lines is merged at once', () => {
  const lines = Array.from({ length: 20_000 }, (_, at) => (at % 5 === 0 ? '  },' : `  "version": "${at}"`))
  const [mine, theirs] = [lines.with(10, 'mine'), lines.with(19_990, 'theirs')]
  const began = process.cpuUsage()
  const merged = mergeWithDisk(lines.join('\n'), mine.join('\n'), theirs.join('\n'))
  assert.equal(merged, lines.with(10, 'mine').with(19_990, 'theirs').join('\n'))
  // `cpuUsage` counts microseconds, so the limit is two seconds of computing, without time spent
  // waiting.
  assert.ok(process.cpuUsage(began).user < 2_000_000)
})

test('of what an unsaved text was written upon, only the difference is kept', () => {
  for (const [older, text] of [
    ['abcdef', 'abXdef'],
    ['aa', 'aaa'],
    ['', 'new'],
    ['gone', ''],
    ['same', 'same'],
  ] as const) {
    const kept = withoutCommon(older, text)
    // The older text must come back exactly, even for "aa" and "aaa", where a common start and a
    // common end could claim the same letters.
    assert.equal(withCommon(kept, text), older)
    assert.ok(kept.between.length <= older.length)
  }
  // The 500 letters on each side of `y` cover the older text completely, so nothing is left
  // between them.
  assert.equal(withoutCommon('x'.repeat(1000), `${'x'.repeat(500)}y${'x'.repeat(500)}`).between, '')
})
