/*
 * Checks how requests from the site are read and how sizes, places and names for captures and the
 * quick window are computed. Readers return a complete object with defaults filled in, or
 * `undefined` for the whole request when one member is wrong. The calculations are tested right at
 * their limits, so a changed threshold or rounding step shows up here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  captureFileName,
  captureTextName,
  fitWithin,
  placeQuickWindow,
  readCaptureOptions,
  readKivoBotState,
  readQuickOpen,
  selectionToPixels,
} from './desktop.ts'

const plain = { withClipboard: false, withCapture: false, dictate: false }

test('a request for the quick window is complete, clean and holds nothing unknown', () => {
  // Text that is empty after cleaning leaves no `text` member at all. An unknown member is refused
  // even when its value is `undefined`, and a flag may be missing but not null.
  for (const [payload, expected] of [
    [undefined, plain],
    [null, plain],
    [{ text: ' \0 ', dictate: undefined }, plain],
    [
      { text: ' a\x07b ', withCapture: true },
      { ...plain, text: 'ab', withCapture: true },
    ],
    // The text is cut before it is trimmed.
    [{ text: `  ${'x'.repeat(100_000)}` }, { ...plain, text: 'x'.repeat(99_998) }],
    [{ text: 'a', more: undefined }, undefined],
    [{ text: 7 }, undefined],
    [{ dictate: 'yes' }, undefined],
    [{ withClipboard: null }, undefined],
    [[], undefined],
  ] as const) {
    assert.deepEqual(readQuickOpen(payload), expected, JSON.stringify(payload)?.slice(0, 80))
  }
})

test('the remote node reports a known state', () => {
  assert.deepEqual(readKivoBotState({ status: 'active', unread: 1500.7, nextAt: 12.5, pc: true }), {
    status: 'active',
    unread: 999,
    nextAt: 12.5,
    pc: true,
  })
  // Rounding down gives -1, which is then raised to 0.
  assert.equal(readKivoBotState({ status: 'active', unread: -0.5 })?.unread, 0)
  // A missing payload is refused here, whereas the readers of quick window and capture requests
  // take it as an empty one.
  for (const payload of [undefined, {}, { status: 'ready' }, { status: 'active', pc: 1 }, { status: 'active', x: 1 }]) {
    assert.equal(readKivoBotState(payload), undefined, JSON.stringify(payload))
  }
})

test('a capture takes a region unless another known mode is asked for', () => {
  assert.deepEqual(readCaptureOptions(null), { mode: 'region', text: false })
  assert.deepEqual(readCaptureOptions({ text: true }), { mode: 'region', text: true })
  assert.deepEqual(readCaptureOptions({ mode: 'screen' }), { mode: 'screen', text: false })
  for (const payload of [{ mode: 'all' }, { mode: null }, { text: 1 }, { mode: 'screen', id: 1 }]) {
    assert.equal(readCaptureOptions(payload), undefined, JSON.stringify(payload))
  }
})

test('a picture keeps its shape when it is brought to size', () => {
  // Sides are rounded before they are compared with the limit, so 2560.4 isn't scaled. In the
  // third row the short side shrinks to 0.256 and is kept at 1.
  for (const [width, height, expected] of [
    [5120, 1440, [2560, 720]],
    [2560.4, 100, [2560, 100]],
    [1, 10_000, [1, 2560]],
    [0.2, 0.2, [1, 1]],
  ] as const) {
    assert.deepEqual(Object.values(fitWithin(width, height)), expected, `${width} × ${height}`)
  }
})

test('a selection covers the same part of the picture, whichever way it was drawn', () => {
  const screen = { width: 1000, height: 500 }
  const image = { width: 2000, height: 1000 }
  const select = (x: number, y: number, width: number, height: number) => {
    const pixels = selectionToPixels({ x, y, width, height }, screen, image)
    return pixels && [pixels.x, pixels.y, pixels.width, pixels.height]
  }
  assert.deepEqual(select(300, 60, -100, -50), [400, 20, 200, 100])
  assert.deepEqual(select(200, 10, 100, 50), [400, 20, 200, 100])
  // Both scales are 2. The left edge, -20, is cut to 0, the top, 980.4, is rounded down, and the
  // bottom stops at the image's 1000.
  assert.deepEqual(select(-10, 490.2, 20, 50), [0, 980, 20, 20])
  assert.equal(select(300, 0, 3, 50), undefined)
  assert.equal(select(1000, 0, 50, 50), undefined)
  assert.equal(select(Number.NaN, 0, 50, 50), undefined)
})

test('the quick window returns to its place while enough of it can be seen', () => {
  const left = { x: -1920, y: 0, width: 1920, height: 1080 }
  const right = { x: 0, y: 0, width: 1000, height: 500 }
  const saved = { x: -800, y: 200, width: 700, height: 600 }
  assert.equal(placeQuickWindow(saved, [right, left], right), saved)
  // At least 120 across and 80 down must be visible: at x -580, a width of 700 leaves exactly 120,
  // and at y 420, 80 of the area's 500 remain.
  for (const [x, y, stays] of [
    [-580, 0, true],
    [-581, 0, false],
    [0, 420, true],
    [0, 421, false],
  ] as const) {
    const window = { ...saved, x, y }
    assert.equal(placeQuickWindow(window, [right], right) === window, stays, `${x}, ${y}`)
  }
  // The saved size is kept but limited to 40 less than the area, so 600 becomes 460. The top is
  // 16% of the height: 500 × 0.16 = 80.
  assert.deepEqual(placeQuickWindow(saved, [right], right), { x: 150, y: 80, width: 700, height: 460 })
  assert.deepEqual(placeQuickWindow(null, [left], left), { x: -1300, y: 173, width: 680, height: 560 })
})

test('a capture is named after its local time, without signs that a file name may not hold', () => {
  const date = new Date(2026, 0, 2, 3, 4, 5)
  // Only the first `{date}` is filled in. The time has dots because a colon would be replaced by a
  // hyphen.
  assert.equal(captureFileName('A: {date}/{date}', date), 'A- 2026-01-02 03.04.05-{date}.png')
  assert.equal(captureTextName('Texte {date}', date), 'Texte 2026-01-02 03.04.05')
})
