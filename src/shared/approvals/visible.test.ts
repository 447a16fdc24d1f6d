/*
 * Runs tables of inputs and expected results through the functions that prepare a text for
 * display: the full replacement of hidden characters, the milder one for file names, and the cut
 * to a length. No state is kept between calls, so rows can be added or reordered freely.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cutText, hasHidden, visible, visibleName } from './visible.ts'

test('hidden characters are shown by their code, all others stay', () => {
  for (const [value, shown] of [
    ['Été\tà\nla plage 🏖 日本', 'Été\tà\nla plage 🏖 日本'],
    ['a\rb', 'a⟨U+000D⟩b'],
    ['invoice\u202Efdp.exe', 'invoice⟨U+202E⟩fdp.exe'],
    ['git\u200B push\u00AD', 'git⟨U+200B⟩ push⟨U+00AD⟩'],
    ['\u{F0000}\u{E0041}', '⟨U+F0000⟩⟨U+E0041⟩'],
    ['\u3164\u034F', '⟨U+3164⟩⟨U+034F⟩'],
    ['a\u0300\u0301\u0302\u0303\u0304 မြွှေ့', 'a\u0300\u0301\u0302\u0303\u0304 မြွှေ့'],
    [`a${'\u0300'.repeat(7)}b`, `a${'\u0300'.repeat(5)}⟨U+0300⟩⟨U+0300⟩b`],
    [undefined, ''],
    [42, '42'],
    [JSON.parse('{"toString":1}'), '[object Object]'],
  ] as const) {
    // The expected `found` is derived from the expected text, so no input in the table may contain
    // ⟨ itself.
    assert.deepEqual(visible(value), { text: shown, found: shown.includes('⟨') }, shown)
    assert.equal(hasHidden(value), shown.includes('⟨'))
  }
})

test('the name of a file stays as it is, except for characters that could disguise it', () => {
  for (const [name, shown] of [
    ['photo\u202Egnp.exe', 'photo⟨U+202E⟩gnp.exe'],
    ['a\u200Fb\u2067c\r.txt', 'a⟨U+200F⟩b⟨U+2067⟩c⟨U+000D⟩.txt'],
    ['⚠️ À lire.md', '⚠️ À lire.md'],
    ['👩\u200D💻 notes.md', '👩\u200D💻 notes.md'],
    ['نامه\u200Cها.txt', 'نامه\u200Cها.txt'],
    [`a${'\u0300'.repeat(6)}b`, `a${'\u0300'.repeat(5)}⟨U+0300⟩b`],
  ] as const) {
    assert.equal(visibleName(name), shown)
  }
})

test('a cut text never splits a character', () => {
  // Lengths count code points, so three emoji cut to 2 keep one before the ellipsis. With a limit
  // of 1 a character still stays, which makes `a…` longer than the limit.
  for (const [text, max, cut] of [
    ['a'.repeat(80), 80, 'a'.repeat(80)],
    ['a'.repeat(81), 80, `${'a'.repeat(79)}…`],
    ['😀😀😀', 2, '😀…'],
    ['one two', 5, 'one…'],
    ['abc', 1, 'a…'],
  ] as const) {
    assert.equal(cutText(text, max), cut)
  }
})
