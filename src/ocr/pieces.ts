import type { Rect } from '../shared/site/desktop.ts'
import type { Grey, Span, TextBlock } from './textBlocks.ts'

/** Letters in lower lines are recognised much better at twice the size. */
const LOW_LINE = 20
/** The white margin beside the lines. The engine misses letters that touch the edge. */
const MARGIN = 6
/**
 * The space between two lines, in heights of a line. The engine estimates the size of letters from the distance of the
 * lines, and misreads every second number of a table with high rows.
 */
const LEADING = 0.8
/** By how many pixels the soft edge of a letter can extend beyond its line. */
const EDGE = 1
/** The most by which contrast is increased. It makes faint letters darker, but not every shade of a photograph. */
const MAX_GAIN = 3

/** A block as the engine gets it: black on white, with the lines closer together, and enlarged if they are small. */
export interface Piece {
  /** The picture, in an uncompressed format that is fast to write. */
  readonly file: Blob
  /** Returns where a box of the piece is in the whole picture. */
  placeOf(box: Rect): Rect
}

function draw(image: ImageBitmap, width: number, height: number, parts: readonly { from: Rect; to: Rect }[]): Grey {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('Nothing can be drawn.')
  context.imageSmoothingQuality = 'high'
  for (const { from, to } of parts) {
    context.drawImage(image, from.x, from.y, from.width, from.height, to.x, to.y, to.width, to.height)
  }
  const { data } = context.getImageData(0, 0, width, height)
  const pixels = new Uint8Array(width * height)
  for (let i = 0, at = 0; i < pixels.length; i++, at += 4) {
    pixels[i] = ((data[at] ?? 0) * 77 + (data[at + 1] ?? 0) * 150 + (data[at + 2] ?? 0) * 29) >> 8
  }
  return { width, height, pixels }
}

export function greyOf(image: ImageBitmap): Grey {
  const whole = { x: 0, y: 0, width: image.width, height: image.height }
  return draw(image, image.width, image.height, [{ from: whole, to: whole }])
}

/** Returns the most frequent shade. */
function groundOf(pixels: Uint8Array): number {
  const counts = new Uint32Array(256)
  for (const shade of pixels) counts[shade] = (counts[shade] ?? 0) + 1
  return counts.indexOf(Math.max(...counts))
}

/** Makes a line black on white, whatever its colours are. The engine reads light letters on dark badly, or twice. */
function blackOnWhite(pixels: Uint8Array): void {
  const ground = groundOf(pixels)
  let most = 1
  for (const shade of pixels) most = Math.max(most, Math.abs(shade - ground))
  const gain = Math.min(MAX_GAIN, 255 / most)
  for (const [i, shade] of pixels.entries()) pixels[i] = 255 - Math.min(255, Math.abs(shade - ground) * gain)
}

export function pieceOf(image: ImageBitmap, { x, y, width, lineHeight, lines }: TextBlock): Piece {
  const factor = lineHeight < LOW_LINE ? 2 : 1
  const leading = Math.round(lineHeight * LEADING)
  let end = leading
  const strips = lines.map(({ at, size }: Span) => {
    const strip = { from: y + at - EDGE, to: end, height: size + 2 * EDGE }
    end += strip.height + leading
    return strip
  })
  const high = end * factor
  const drawn = draw(
    image,
    width * factor,
    high,
    strips.map(({ from, to, height }) => ({
      from: { x, y: from, width, height },
      to: { x: 0, y: to * factor, width: width * factor, height: height * factor },
    })),
  )
  const wide = (width + 2 * MARGIN) * factor
  const pixels = new Uint8Array(wide * high).fill(255)
  for (const { to, height } of strips) {
    blackOnWhite(drawn.pixels.subarray(to * factor * drawn.width, (to + height) * factor * drawn.width))
    for (let row = to * factor; row < (to + height) * factor; row++) {
      const line = drawn.pixels.subarray(row * drawn.width, (row + 1) * drawn.width)
      pixels.set(line, row * wide + MARGIN * factor)
    }
  }
  return {
    file: new Blob([`P5 ${wide} ${high} 255\n`, pixels]),
    placeOf(box) {
      const middle = (box.y + box.height / 2) / factor
      const strip = strips.findLast(({ to }) => to <= middle + leading / 2) ?? { from: y, to: 0 }
      return {
        x: x + box.x / factor - MARGIN,
        y: box.y / factor - strip.to + strip.from,
        width: box.width / factor,
        height: box.height / factor,
      }
    },
  }
}
