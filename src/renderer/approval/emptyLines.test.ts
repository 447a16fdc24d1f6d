/*
 * Checks folding with a marker that shows the length of each replaced run.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { foldEmptyLines } from './emptyLines.ts'

// The 800 line breaks between `b` and `c` enclose 799 empty lines.
test('only a long run of empty lines becomes one, wherever it stands', () => {
  for (const [text, folded] of [
    ['a\n\n\n\nb', 'a\n\n\n\nb'],
    ['a\n\n \t\n\u2800\n\u00a0\nb', 'a\n<4>\nb'],
    [`${'\n'.repeat(5)}b${'\n'.repeat(800)}c${'\n'.repeat(5)}`, '<5>\nb\n<799>\nc\n<5>'],
    ['', ''],
  ] as const) {
    assert.equal(foldEmptyLines(text.split('\n'), (n) => `<${n}>`).join('\n'), folded, JSON.stringify(text))
  }
})
