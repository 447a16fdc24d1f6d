/*
 * Checks how file bytes become editor text, how that text becomes bytes again, and how content is
 * stamped. Byte arrays are spelled out where a round trip alone would not show which bytes are
 * written.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { decodeText, encodeText, fingerprint } from './text.ts'

const bytes = (...parts: (number[] | string)[]) => Buffer.concat(parts.map((part) => Buffer.from(part as string)))

test('files open as the text they hold, and what is no text stays closed', () => {
  // `decodeText` cuts off the first mark and `TextDecoder` drops a second one, so a doubled mark
  // leaves only `a`. The zero-byte test covers indexes 0 to 8191: a zero at 8191 makes the file
  // binary, one at 8192 stays in the text.
  for (const [name, content, encoding, text] of [
    ['nothing', bytes(), 'utf8', ''],
    ['UTF-8', bytes('é€😀'), 'utf8', 'é€😀'],
    ['a mark, then a zero byte', bytes([0xef, 0xbb, 0xbf], 'a\0'), 'utf8bom', 'a\0'],
    ['a doubled mark', bytes([0xef, 0xbb, 0xbf, 0xef, 0xbb, 0xbf], 'a'), 'utf8bom', 'a'],
    ['a mark before what is not UTF-8', bytes([0xef, 0xbb, 0xbf, 0xe9]), 'latin1', 'ï»¿é'],
    ['an odd last byte', bytes([0xff, 0xfe, 0x41, 0, 0x42]), 'utf16le', 'A\ufffd'],
    ['a lone surrogate', bytes([0xfe, 0xff, 0xd8, 0, 0, 0x41]), 'utf16be', '\ufffdA'],
    ['UTF-16 without a mark', bytes([0x41, 0, 0x42, 0]), 'binary', ''],
    ['a zero byte at the edge of the test', bytes('a'.repeat(8191), [0]), 'binary', ''],
    ['a zero byte behind it', bytes('a'.repeat(8192), [0]), 'utf8', `${'a'.repeat(8192)}\0`],
    ['windows-1252', bytes([0x80, 0x81, 0x92, 0x9f, 0xe9]), 'latin1', '€\u0081’Ÿé'],
  ] as const) {
    const expected =
      encoding === 'binary' ? { kind: 'binary' } : { kind: 'text', text, encoding, readOnly: encoding === 'latin1' }
    assert.deepEqual(decodeText(content), expected, name)
  }
})

test('a saved text has the bytes that it was read from', () => {
  for (const encoding of ['utf8', 'utf8bom', 'utf16le', 'utf16be'] as const) {
    const saved = encodeText('Été 😀\r\n', encoding)
    assert.deepEqual(decodeText(saved), { kind: 'text', text: 'Été 😀\r\n', encoding, readOnly: false })
    assert.deepEqual(encodeText('Été 😀\r\n', encoding), saved)
  }
  // UTF-16 keeps a lone surrogate as its two bytes, but UTF-8 has no form for it, so the encoder
  // writes U+FFFD, the bytes `ef bf bd`.
  assert.deepEqual(Buffer.from(encodeText('a\ud800', 'utf16be')), bytes([0xfe, 0xff, 0, 0x61, 0xd8, 0]))
  assert.deepEqual(Buffer.from(encodeText('\ud800', 'utf8bom')), bytes([0xef, 0xbb, 0xbf, 0xef, 0xbf, 0xbd]))
  assert.throws(() => encodeText('é', 'latin1'), { message: 'encodage non pris en charge' })
})

test('a fingerprint is the length and the hash', () => {
  for (const [content, stamp] of [
    ['', '0-811c9dc5'],
    ['abc', '3-1a47e90b'],
  ] as const) {
    assert.equal(fingerprint(bytes(content)), stamp)
  }
  // The length is in hexadecimal, so 255 bytes give `ff`, and the hash is padded to eight digits.
  assert.match(fingerprint(new Uint8Array(255)), /^ff-[0-9a-f]{8}$/)
})
