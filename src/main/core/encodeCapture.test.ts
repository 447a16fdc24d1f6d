/*
 * Checks the size at which encodeCapture stops shrinking, using a fake picture whose PNG length is
 * its pixel count times a chosen number of bytes. Each row thereby sets how far the picture
 * exceeds the byte limit.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Size } from '../../shared/site/desktop.ts'
import { encodeCapture, type Picture } from './encodeCapture.ts'

test('a picture is made smaller only as far as it must be', () => {
  for (const [width, height, bytesPerPixel, result] of [
    [1000, 500, 1, '1000×500'],
    [5120, 2560, 1, '2560×1280'],
    // Each side shrinks to four fifths until the picture is small enough.
    [2560, 2560, 2, '2048×2048'],
    [596, 100, 1000, undefined],
    [0, 10, 1, undefined],
  ] as const) {
    const made: string[] = []
    const picture = (size: Size): Picture => ({
      getSize: () => size,
      resize: (wanted) => {
        assert.deepEqual(size, { width, height }, 'always from the full picture')
        return picture(wanted)
      },
      toPNG: () => {
        made.push(`${size.width}×${size.height}`)
        return Buffer.alloc(size.width * size.height * bytesPerPixel)
      },
    })
    const encoded = encodeCapture(picture({ width, height }), 'a.png')
    assert.equal(encoded && `${encoded.width}×${encoded.height}`, result)
    // 596 × 0.8 is 476.8, rounded to 477. That is no longer above 480, so the loop ends after one
    // step, still too large.
    if (width === 596) assert.deepEqual(made, ['596×100', '477×80'])
  }
})
