/*
 * Checks how the site's list of pinned chats is validated and shortened, and how its titles become
 * menu labels.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { menuTitle, pinnedEntries, readPinned } from './pinned.ts'

const chats = (count: number) => Array.from({ length: count }, (_, at) => ({ id: `c${at}`, title: `Chat ${at}` }))

test('the site’s list is taken whole or not at all, and its first ten chats count', () => {
  assert.equal(readPinned(chats(15))?.length, 10)
  // The repeated 'c0' is skipped, then 'new' would be an eleventh chat and ends the reading, so
  // the invalid text after it is never checked.
  assert.equal(readPinned([...chats(10), { id: 'c0' }, { id: 'new' }, 'never looked at'])?.length, 10)
  assert.deepEqual(readPinned([{ id: 'a' }, { id: 'a', title: 'again' }]), [{ id: 'a', title: '' }])
  // In the second list, 'x' comes right after ten chats and still refuses the list, because an
  // entry is validated before the limit is applied.
  for (const bad of [chats(201), [...chats(10), 'x'], [{ id: 'a/b' }], [{ id: 'a', title: 1 }], {}, null]) {
    assert.equal(readPinned(bad), undefined)
  }
})

test('a title is one short line in which nothing is hidden', () => {
  for (const [raw, title] of [
    ['  a \u202e b\n\tc ', 'a b c'],
    ['x'.repeat(60), 'x'.repeat(60)],
    ['é'.repeat(70), `${'é'.repeat(59)}…`],
    ['\u200b\u2060', ''],
  ] as const) {
    // Seventy letters become 59 and an ellipsis, which makes 60 in all.
    assert.equal(menuTitle(raw), title)
  }
  const pinned = [
    { id: 'a', title: 'Impôts' },
    { id: 'b', title: '' },
  ]
  const labels = (shown: boolean) => pinnedEntries(pinned, shown, (n) => `#${n}`, 'Untitled').map(({ label }) => label)
  assert.deepEqual(
    [labels(true), labels(false)],
    [
      ['Impôts', 'Untitled'],
      ['#1', '#2'],
    ],
  )
})
