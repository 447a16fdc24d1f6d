/*
 * Checks the line counts for pairs of file versions, and the byte budget that limits how much is
 * read for them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { encodeText } from '../../shared/panels/text.ts'
import { countReview, MAX_REVIEW_BYTES, reviewText, shouldRead } from './reviewCount.ts'

test('lines are counted where both versions are text that can be written back', () => {
  const bytes = (text: string) => encodeText(text, 'utf8')
  const unknown = { same: false, added: 0, removed: 0, unknown: true }
  const binary = Uint8Array.of(1, 0, 2)
  // Equal bytes are settled before decoding, so two equal binary versions have a count, but a
  // binary one against text has none.
  for (const [base, current, count] of [
    [bytes('a\nb\n'), bytes('a\nc\nd\n'), { same: false, added: 2, removed: 1 }],
    [encodeText('é\n', 'utf16le'), bytes('é\n'), { same: false, added: 0, removed: 0 }],
    [null, bytes(''), { same: false, added: 0, removed: 0 }],
    [null, null, { same: true, added: 0, removed: 0 }],
    [binary, binary.slice(), { same: true, added: 0, removed: 0 }],
    [binary, bytes('a'), unknown],
    [Uint8Array.of(0xe9), bytes('a'), unknown],
  ] as const) {
    assert.deepEqual(countReview(base, current), count)
  }
  assert.equal(reviewText(null)?.text, '')
  const budget = { left: MAX_REVIEW_BYTES + 10 }
  // The sizes draw on one budget in this order: the second takes all but 10 bytes, 11 no longer
  // fits, 10 does, and an unknown size counts as 0.
  assert.deepEqual(
    [MAX_REVIEW_BYTES + 1, MAX_REVIEW_BYTES, 11, 10, undefined].map((size) => shouldRead(size, budget)),
    [false, true, false, true, true],
  )
})
