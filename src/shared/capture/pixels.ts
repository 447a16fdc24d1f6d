import type { Rect, Size } from '../site/desktop.ts'

/** Draws on the raw pixels of a picture: four bytes for each pixel, row by row, without gaps. */

export type PixelOrder = 'rgba' | 'bgra'

export interface PixelBuffer extends Size {
  readonly data: Uint8Array
  readonly order: PixelOrder
}

export type Rgb = readonly [red: number, green: number, blue: number]

export interface Point {
  readonly x: number
  readonly y: number
}

function writePixel({ data, width, order }: PixelBuffer, x: number, y: number, [red, green, blue]: Rgb): void {
  const at = (y * width + x) * 4
  data[at] = order === 'rgba' ? red : blue
  data[at + 1] = green
  data[at + 2] = order === 'rgba' ? blue : red
  data[at + 3] = 255
}

/** Sets every pixel of the area whose centre passes the test. Pixels outside the picture are skipped. */
function fillWhere(
  buffer: PixelBuffer,
  { left, top, right, bottom }: Record<'left' | 'top' | 'right' | 'bottom', number>,
  rgb: Rgb,
  holds: (x: number, y: number) => boolean,
): void {
  const lastX = Math.min(buffer.width - 1, Math.ceil(right))
  const lastY = Math.min(buffer.height - 1, Math.ceil(bottom))
  for (let y = Math.max(0, Math.floor(top)); y <= lastY; y++) {
    for (let x = Math.max(0, Math.floor(left)); x <= lastX; x++) {
      if (holds(x + 0.5, y + 0.5)) writePixel(buffer, x, y, rgb)
    }
  }
}

/** Fills a rectangle whose sides are whole pixels. */
export function fillRect(buffer: PixelBuffer, { x: left, y: top, width, height }: Rect, rgb: Rgb): void {
  for (let y = Math.max(0, top); y < Math.min(buffer.height, top + height); y++) {
    for (let x = Math.max(0, left); x < Math.min(buffer.width, left + width); x++) writePixel(buffer, x, y, rgb)
  }
}

function disc(buffer: PixelBuffer, cx: number, cy: number, radius: number, rgb: Rgb): void {
  const area = { left: cx - radius, top: cy - radius, right: cx + radius, bottom: cy + radius }
  fillWhere(buffer, area, rgb, (x, y) => (x - cx) ** 2 + (y - cy) ** 2 <= radius ** 2)
}

/** Draws a line with round ends. */
export function drawLine(
  buffer: PixelBuffer,
  x1: number,
  y1: number,
  x2: number,
  y2: number,
  thickness: number,
  rgb: Rgb,
): void {
  const steps = Math.max(1, Math.ceil(Math.hypot(x2 - x1, y2 - y1) / Math.max(0.5, thickness / 4)))
  for (let step = 0; step <= steps; step++) {
    const way = step / steps
    disc(buffer, x1 + (x2 - x1) * way, y1 + (y2 - y1) * way, thickness / 2, rgb)
  }
}

/** Returns a number whose sign says on which side of the line from `from` to `to` the point is. */
function sideOf(from: Point, to: Point, { x, y }: Point): number {
  return (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x)
}

export function fillTriangle(buffer: PixelBuffer, a: Point, b: Point, c: Point, rgb: Rgb): void {
  if (sideOf(a, b, c) === 0) return
  const area = {
    left: Math.min(a.x, b.x, c.x),
    top: Math.min(a.y, b.y, c.y),
    right: Math.max(a.x, b.x, c.x),
    bottom: Math.max(a.y, b.y, c.y),
  }
  fillWhere(buffer, area, rgb, (x, y) => {
    const sides = [sideOf(b, c, { x, y }), sideOf(c, a, { x, y }), sideOf(a, b, { x, y })]
    return sides.every((side) => side >= 0) || sides.every((side) => side <= 0)
  })
}

/** Returns true when these rectangles contain only black pixels. It works for both pixel orders. */
export function masksHold({ data, width, height }: PixelBuffer, rects: readonly Rect[], tolerance = 6): boolean {
  return rects.every((rect) => {
    const right = Math.min(width, rect.x + rect.width)
    for (let y = Math.max(0, rect.y); y < Math.min(height, rect.y + rect.height); y++) {
      const end = (y * width + right) * 4
      for (let at = (y * width + Math.max(0, rect.x)) * 4; at < end; at += 4) {
        for (let colour = at; colour < at + 3; colour++) if ((data[colour] ?? 255) > tolerance) return false
      }
    }
    return true
  })
}
