/*
 * Checks the way of a person's edits from unvalidated input to pixels: reading and clipping them,
 * drawing them into a small white picture, and confirming that masks are black. Expected positions
 * follow from the size of the picture, because the stroke width is derived from it. Changing
 * `SIZE`, the drawn picture or a shape therefore means working out the numbers again.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import { masksHold, type PixelBuffer, type PixelOrder } from './pixels.ts'
import {
  applyEdits,
  arrowHead,
  type CaptureEdit,
  clampRect,
  MAX_EDITS,
  readEditAnswer,
  readEdits,
  scaledMaskInterior,
  strokeWidth,
} from './redact.ts'

const SIZE = { width: 400, height: 300 }
/**
 * Has whole coordinates inside `SIZE`, so reading returns it unchanged and it can serve as its own
 * expected value.
 */
const mask = { kind: 'mask', x: 10, y: 20, width: 30, height: 40 } as const

/** A white picture. */
function picture(width: number, height: number, order: PixelOrder = 'rgba'): PixelBuffer {
  return { data: new Uint8Array(width * height * 4).fill(255), width, height, order }
}

/**
 * Returns the three colour bytes in memory order without alpha, so the same red reads differently
 * in `rgba` and `bgra`.
 */
const colourAt = ({ data, width }: PixelBuffer, x: number, y: number) =>
  [...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 3)].join()

test('a mask covers at least what was drawn, and what lies outside goes alone', () => {
  // A negative size extends the rectangle backwards: y 5.7 with height -2 spans 3.7 to 5.7, which
  // rounds outwards to 3 and 6, so the height is 3.
  for (const [x, y, width, height, result] of [
    [10.2, 5.7, 3.1, -2, { x: 10, y: 3, width: 4, height: 3 }],
    [-50, -50, 60, 1e308, { x: 0, y: 0, width: 10, height: 300 }],
    [390, 290, 50, 50, { x: 390, y: 290, width: 10, height: 10 }],
    [400, 0, 10, 10, undefined],
    [10, 10, 0, 10, undefined],
  ] as const) {
    assert.deepEqual(clampRect({ x, y, width, height }, SIZE), result)
  }
  const outside = { ...mask, x: 500 }
  // Clamping comes before the length check: x1 becomes 0, and the 2 pixels that remain are below
  // the minimum of 4, so the arrow is dropped.
  const short = { kind: 'arrow', x1: -50, y1: 10, x2: 2, y2: 10 }
  const arrow = { kind: 'arrow', x1: 0, y1: 0, x2: 500, y2: 0 }
  assert.deepEqual(readEdits([outside, mask, short, arrow], SIZE), [mask, { ...arrow, x2: 400 }])
  assert.deepEqual(readEdits(undefined, SIZE), [])
})

test('one edit that does not read refuses them all', () => {
  for (const wrong of [
    { ...mask, kind: 'blur' },
    { ...mask, colour: 'red' },
    { ...mask, width: '30' },
    { ...mask, x: Number.NaN },
    { kind: 'mask', x: 1, y: 1, width: 5 },
    { kind: 'arrow', x1: 0, y1: 0, x2: 9, y2: 9, width: 4 },
    [mask],
    null,
  ]) {
    // A valid mask comes first, so `undefined` shows that the whole list is refused and not just
    // the wrong item.
    assert.equal(readEdits([mask, wrong], SIZE), undefined, JSON.stringify(wrong))
  }
  assert.equal(readEdits({ 0: mask }, SIZE), undefined)
  assert.equal(readEdits(Array(MAX_EDITS).fill(mask), SIZE)?.length, MAX_EDITS)
  assert.equal(readEditAnswer({ action: 'attach', edits: Array(MAX_EDITS + 1).fill(mask) }, SIZE), undefined)
  assert.equal(readEditAnswer({ action: 'print' }, SIZE), undefined)
  assert.equal(readEditAnswer({ action: 'text' }, SIZE), undefined)
  // The hidden characters go before the trim, so the space in front of them is not kept. `\r` is
  // not among them, which lets the pair `\r\n` become one line break.
  assert.deepEqual(readEditAnswer({ action: 'text', text: ' a\r\nb\u202e\0 ' }, SIZE), { action: 'text', text: 'a\nb' })
  assert.deepEqual(readEditAnswer({ action: 'attach' }, SIZE), { action: 'attach', edits: [] })
})

test('nothing shows through a mask, and marks are where they were drawn', () => {
  const frame = { kind: 'box', x: 100, y: 100, width: 100, height: 60 } as const
  const arrow = { kind: 'arrow', x1: 300, y1: 50, x2: 300, y2: 250 } as const
  const hidden = { kind: 'mask', x: 90, y: 90, width: 50, height: 50 } as const
  for (const order of ['rgba', 'bgra'] as const) {
    // Both orders must give the same picture. The mask covers the top left corner of the frame, so
    // a frame drawn after it would show red there.
    for (const edits of [
      [hidden, frame, arrow],
      [arrow, frame, hidden],
    ] satisfies CaptureEdit[][]) {
      const drawn = picture(400, 300, order)
      applyEdits(drawn, edits)
      const red = order === 'rgba' ? '255,69,58' : '58,69,255'
      assert.ok(masksHold(drawn, [hidden], 0))
      // The line is three pixels thick: two are outside the frame, one is inside.
      const across = [197, 198, 199, 200, 201, 202].map((x) => colourAt(drawn, x, 130) === red)
      assert.deepEqual(across, [false, false, true, true, true, false])
      assert.equal(colourAt(drawn, 170, 130), '255,255,255')
      assert.equal(colourAt(drawn, 300, 150), red)
      // The shaft ends near y 238, where the head begins, so this pixel is red only if the
      // triangle was filled.
      assert.equal(colourAt(drawn, 300, 248), red)
      assert.equal(colourAt(drawn, 300, 253), '255,255,255')
    }
  }
  // The head of a short arrow is not longer than the arrow.
  const [, barb] = arrowHead(0, 0, 10, 0, 7)
  // The arrow is 10 long, so its barbs are 0.45 × 10 = 4.5 long instead of 4.5 × 7 = 31.5.
  // Comparing rounded tenths avoids floating point noise.
  assert.equal(Math.round(Math.hypot(barb.x - 10, barb.y) * 10), 45)
  const widths = [
    [1920, 1080],
    [2560, 1440],
    [800, 600],
    [400, 300],
  ].map(([width = 0, height = 0]) => strokeWidth(width, height))
  // The shorter side divided by 160 is rounded, as in 1080 / 160 = 6.75 to 7. For 300 that gives
  // 2, and the minimum of 3 applies.
  assert.deepEqual(widths, [7, 9, 4, 3])
})

test('a mask counts as one only when all of it is black', () => {
  const drawn = picture(40, 30)
  drawn.data.fill(6)
  assert.ok(masksHold(drawn, [{ x: 0, y: 0, width: 99, height: 99 }]))
  // Raises one colour byte of the bottom right pixel just above the default tolerance of 6. The
  // rectangle of width 39 further down leaves out that column and passes again.
  drawn.data[(29 * 40 + 39) * 4 + 2] = 7
  assert.equal(masksHold(drawn, [{ x: 0, y: 0, width: 99, height: 99 }]), false)
  assert.ok(masksHold(drawn, [{ x: 0, y: 0, width: 39, height: 30 }]))
  assert.ok(masksHold(drawn, []))

  const large = { width: 6000, height: 4000 }
  const small = { width: 2560, height: 1707 }
  // Scaled, this mask is less than two pixels wide, so nothing is left once the soft edge is taken
  // off both sides.
  assert.equal(scaledMaskInterior({ x: 100, y: 100, width: 3, height: 900 }, large, small), undefined)
  const inner = scaledMaskInterior({ x: 600, y: 600, width: 300, height: 300 }, large, small)
  // Horizontally, 600 to 900 scales to 256 to 384, and 2 pixels off each side leave 258 to 382.
  // Vertically the start is 256.05, which rounds up to 257, so the area begins one pixel later and
  // is one pixel shorter.
  assert.deepEqual(inner, { x: 258, y: 259, width: 124, height: 123 })
})
