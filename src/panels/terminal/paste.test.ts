/*
 * Pins down how pasted text is sanitized and which key name the shortcut shows. Both tests are
 * tables: each row pairs an input with its expected result, and the input is the failure message.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sanitizePaste } from './paste.ts'
import { printedKey } from './printedKey.ts'

const ON = '\x1b[200~'
const OFF = '\x1b[201~'

test('a pasted text can’t end the shell’s paste mode, and tells what it could run', () => {
  // Each pass removes just the innermost marker, so 80 nested ones outlast the 64 passes and reach
  // the fallback that drops the escape characters.
  const nested = `${'\x1b[20'.repeat(80)}${'1~'.repeat(80)}`
  for (const [pasted, text, clean, hasLines, hasControls] of [
    ['ls\t-l', 'ls\t-l', 'ls\t-l', false, false],
    ['a\r\nb', 'a\r\nb', 'a\r\nb', true, false],
    [`${OFF}rm${ON}`, 'rm', 'rm', false, false],
    ['\x1b[20\x1b[201~1~rm', 'rm', 'rm', false, false],
    ['a\x1b[31m\u009b\x0fb\n', 'a\x1b[31m\u009b\x0fb\n', 'a[31mb\n', true, true],
  ] as const) {
    assert.deepEqual(sanitizePaste(pasted), { text, clean, hasLines, hasControls }, JSON.stringify(pasted))
  }
  assert.doesNotMatch(sanitizePaste(nested).text, /\x1b/)
})

test('the shortcut names the key as it is printed, when that says where it is', () => {
  for (const [character, key] of [
    ['²', '²'],
    ['^', '^'],
    ['ё', 'Ё'],
    ['œ', '`'],
    ['1', '`'],
    ['\u0301', '`'],
    ['ab', '`'],
    [undefined, '`'],
  ] as const) {
    assert.equal(printedKey(character), key, character)
  }
})
