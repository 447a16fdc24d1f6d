/*
 * Builds small PNG files chunk by chunk to test which chunks survive stripping and which files are
 * refused. The chunk data is plain text, because the tested code looks only at the signature, the
 * lengths and the types.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import { PNG_SIGNATURE, pngChunks, pngIsBare, stripPngMetadata } from './png.ts'

/**
 * The length can differ from the real data, to make a chunk that claims more bytes than it has.
 */
const chunk = (type: string, data = '', length = data.length) => {
  const size = Buffer.alloc(4)
  size.writeUInt32BE(length)
  // The checksum is invalid on purpose: it is copied, not verified.
  return Buffer.concat([size, Buffer.from(type + data), Buffer.from('sum!')])
}
const png = (...chunks: Buffer[]) => Buffer.concat([Buffer.from(PNG_SIGNATURE), ...chunks])

test('a picture keeps what draws it and loses all that tells of it', () => {
  const [head, palette, clear, data, more, end] = [
    chunk('IHDR', 'head'),
    chunk('PLTE', 'rgb'),
    chunk('tRNS', 'a'),
    chunk('IDAT', 'first'),
    chunk('IDAT', 'second'),
    chunk('IEND'),
  ]
  const plain = png(head, palette, clear, data, more, end)
  const told = png(head, chunk('tEXt', 'Author'), palette, clear, chunk('eXIf', 'GPS'), data, more, end)
  for (const picture of [plain, told, Buffer.concat([told, Buffer.from('hidden after the end')])]) {
    assert.deepEqual(Buffer.from(stripPngMetadata(picture) ?? []), plain)
  }
  assert.equal(pngIsBare(told), false)
  assert.equal(pngIsBare(plain), true)
  // Bare means free of other chunks, not drawable: a file without IDAT passes.
  assert.equal(pngIsBare(png(head, end)), true)
})

test('what is no whole picture is refused', () => {
  const head = chunk('IHDR', 'head')
  // The end chunk takes 12 bytes, so cutting 14 also removes half of the IDAT checksum. In the
  // last case, 0xffff_fff4 plus 12 frame bytes is 2 ** 32, which would wrap to 0 in 32-bit
  // arithmetic.
  const whole = png(head, chunk('IDAT', 'data'), chunk('IEND'))
  for (const [what, bytes] of Object.entries({
    empty: Buffer.alloc(0),
    'only a signature': png(),
    'another signature': Buffer.concat([Buffer.from('GIF89a..'), head, chunk('IEND')]),
    'cut in its data': whole.subarray(0, -14),
    'cut in its end': whole.subarray(0, -1),
    'without an end': png(head, chunk('IDAT', 'data')),
    'without a head': png(chunk('IDAT', 'data'), chunk('IEND')),
    'a digit in a type': png(head, chunk('IDA1'), chunk('IEND')),
    'a length beyond the file': png(head, chunk('IDAT', 'data', 5000), chunk('IEND')),
    'a length with the highest bit': png(head, chunk('IDAT', '', 0xffff_fff4), chunk('IEND')),
  })) {
    assert.equal(pngChunks(bytes), undefined, what)
    assert.equal(stripPngMetadata(bytes), undefined, what)
    assert.equal(pngIsBare(bytes), false, what)
  }
})
