/*
 * Checks the look-alike keys with worked pairs, then checks the table behind them. The first test
 * runs the whole fold, from decomposition to spaces. The second reads the table directly, so it
 * also finds entries that no text could reach.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CONFUSABLES } from './confusables.ts'
import { latinKey } from './latinKey.ts'

test('texts that look alike have one key', () => {
  for (const [text, key] of [
    ['Mise à jour prête', 'mlse a jour prete'],
    ['\u0410pprove', 'approve'],
    ['Ｐｅｒｍｉｓｓｉｏｎ', 'permlsslon'],
    ['Permission', 'permlsslon'],
    ['ᴀᴘᴘʀᴏᴠᴇ', 'approve'],
    ['🅰🅿🅿🆁🅾🆅🅴', 'approve'],
    ['Turn', 'tum'],
    ['C0NFIRM', 'conflrm'],
    ['ɱodel', 'model'],
    ['  Restart  --  now!', 'restart now'],
    ['…?!', ''],
    ['', ''],
    ['İ|1', 'lll'],
    ['许可 Ж', '许可 ж'],
    // The table is searched before the text becomes lower case, and it has no entry for this capital letter.
    ['Ɱ', 'ɱ'],
  ] as const) {
    assert.equal(latinKey(text), key, text)
  }
})

test('the table holds look-alikes of other scripts, each of which a fold can still meet', () => {
  const entries = CONFUSABLES.split(' ').map((entry) => entry.split(':') as [string, string])
  const looks = new Map(entries)
  // The keys are hexadecimal even without quotes: `131` becomes the string '131' and stands for
  // U+0131.
  for (const [code, look] of Object.entries({
    a1: 'i',
    c6: 'ae',
    d7: 'x',
    d8: 'o',
    131: 'i',
    181: 'b',
    251: 'a',
    271: 'rn',
    391: 'a',
    '3bf': 'o',
    430: 'a',
    435: 'e',
    '43e': 'o',
    440: 'p',
    441: 'c',
    456: 'i',
    561: 'w',
    '5d5': 'l',
    '6f1': 'l',
    '7c0': 'o',
    '13a0': 'd',
    '1d6f': 'rn',
    2016: 'll',
    '221e': 'oo',
    '1f75c': 'sss',
  })) {
    assert.equal(looks.get(code), look, code)
  }
  // Codes must rise strictly from above ASCII. This also excludes duplicates, of which the map
  // would keep only the last.
  let last = 0x7f
  for (const [hexadecimal, look] of entries) {
    const code = Number.parseInt(hexadecimal, 16)
    const character = String.fromCodePoint(code)
    assert.ok(code > last, `${hexadecimal} stands in order, beyond ASCII`)
    // `latinKey` decomposes a text before it searches the table, so an entry that NFKD changes
    // would never be found.
    assert.equal(character.normalize('NFKD'), character, `${hexadecimal} is left by the decomposition`)
    assert.match(look, /^[a-z0-9]{1,3}$/, hexadecimal)
    last = code
  }
})
