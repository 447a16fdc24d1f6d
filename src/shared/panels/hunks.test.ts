/*
 * Runs the hunk functions on short texts whose results are known, and on generated texts where
 * only the end state is known. The cases cover hunk ids, keeping and reverting hunk by hunk, and
 * carrying edits over to a baseline. Generated texts come from a seeded generator, so a failing
 * seed can be run again.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { carryEdits, findHunk, keepHunk, type ReviewHunk, revertHunk, reviewHunks } from './hunks.ts'

test('a hunk has a name that holds as long as its lines and their places do', () => {
  for (const [base, current, id] of [
    ['a\n', 'b\n', '0.0.1.1.2524c6d2a72c4f3d'],
    ['', 'x\n', '0.0.0.1.811c9dc5e762cdf7'],
    ['a\nb', 'a\nb\n', /^1\.1\.1\.1\./],
    ['a\r\nb\r\n', 'a\nb\r\n', /^0\.0\.1\.1\./],
  ] as const) {
    const hunks = reviewHunks(base, current) ?? []
    assert.equal(hunks.length, 1)
    if (typeof id === 'string') assert.equal(hunks[0]?.id, id)
    else assert.match(hunks[0]?.id ?? '', id)
  }
  assert.equal(findHunk('a\n', 'b\n', '0.0.1.1.2524c6d2a72c4f3d')?.newCount, 1)
  // An id without its hashes, a value that is no string and an id of more than 128 characters find
  // nothing.
  for (const id of ['0.0.1.1.', 7, 'x'.repeat(200)]) assert.equal(findHunk('a\n', 'b\n', id), undefined)
  assert.equal(reviewHunks('', 'a\n'.repeat(50_001)), undefined)
})

/** Returns random numbers from a fixed seed, so that every run tests the same texts. */
function dice(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    state = (Math.imul(state, 1103515245) + 12345) >>> 0
    // The lowest bits of such a generator repeat after a few steps, so they are dropped before the
    // remainder is taken.
    return (state >>> 8) % below
  }
}

test('kept or abandoned one by one, in any order, hunks lead to one text or the other', () => {
  const ends = ['\n', '\r\n']
  for (let seed = 0; seed < 400; seed++) {
    const roll = dice(seed)
    const text = () =>
      Array.from({ length: roll(12) }, () => 'abcde'[roll(5)] + (ends[roll(2)] ?? '')).join('') + (roll(2) ? 'f' : '')
    const [base, current] = [text(), text()]
    for (const keeps of [true, false]) {
      let [old, young] = [base, current]
      for (let hunks = reviewHunks(old, young) ?? []; hunks.length > 0; hunks = reviewHunks(old, young) ?? []) {
        const hunk = hunks[roll(hunks.length)] as ReviewHunk
        // A hunk's positions fit only the pair of texts it was computed from, so the loop computes
        // the hunks again after each step.
        if (keeps) old = keepHunk(old, young, hunk)
        else young = revertHunk(old, young, hunk)
      }
      assert.deepEqual([old, young], keeps ? [current, current] : [base, base], `seed ${seed}`)
    }
  }
})

test('what the person writes beside the agent’s lines is no change of the agent’s', () => {
  const base = 'a\r\nb\nc\nd\ne\nf'
  const current = 'a\r\nB\nB2\nc\nd\ne\nf'
  for (const [edited, carried] of [
    ['a\r\nB\nB2\nc\nd\nE\nf', 'a\r\nb\nc\nd\nE\nf'],
    ['a\r\nB\nB2\nc\nd\ne\nf\n', 'a\r\nb\nc\nd\ne\nf\n'],
    ['a\r\nB\nmine\nc\nd\ne\nf', base],
    ['0\na\r\nB\nB2\nc\nd\nf', '0\na\r\nb\nc\nd\nf'],
    [current, base],
  ] as const) {
    assert.equal(carryEdits(base, current, edited), carried, JSON.stringify(edited))
  }
})
