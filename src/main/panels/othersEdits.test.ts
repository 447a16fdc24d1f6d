/*
 * Checks the limits and the bookkeeping of `AsideChanges` with small contents, using `isBack` and
 * `has` to see which files it still keeps.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { AsideChanges } from './othersEdits.ts'

const [base, left] = [Buffer.from('base'), Buffer.from('left')]

test('of the changes that others took away, the oldest are dropped when there are too many', () => {
  // `base` and `left` have 4 bytes each, so a file counts 8. Three files make 24, one over the
  // limit of 23, and `a` goes. With a limit of 7, even a single file is dropped right after it was
  // added.
  for (const [what, limits, last] of [
    ['files', [2, 1000], ['b', 'c']],
    ['bytes', [100, 23], ['b', 'c']],
    ['one file that is too large', [100, 7], []],
  ] as const) {
    const aside = new AsideChanges(...limits)
    // The second `a` takes the place of the first one and counts once.
    for (const path of ['a', 'a', 'b', 'c']) aside.add(path, { base, left })
    const kept = ['a', 'b', 'c'].filter((path) => aside.isBack(path, base, left))
    assert.deepEqual(kept, last, what)
  }
})

test('a deleted change leaves room for the next one', () => {
  // The limit of 16 bytes fits exactly two files, so `c` pushes out the renamed one unless the
  // deletion gave back its 8 bytes.
  const aside = new AsideChanges(100, 16)
  for (const path of ['a', 'b']) aside.add(path, { base, left })
  aside.delete('a')
  aside.delete('a')
  aside.renamed('b', 'moved/b')
  aside.add('c', { base, left })
  assert.deepEqual([aside.has('b'), aside.has('moved/b'), aside.has('c')], [false, true, true])
})
