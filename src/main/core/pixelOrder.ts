import type { PixelOrder } from '../../shared/capture/pixels.ts'

/** A picture of one pure red pixel. */
const RED_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DwHwAFAAH/iZk9HQAAAABJRU5ErkJggg=='

let order: PixelOrder | undefined

/** Returns the order of the colours in Electron's bitmaps. It depends on the system, so one test picture is enough. */
export function pixelOrder(decode: (png: Buffer) => { toBitmap(): Uint8Array }): PixelOrder {
  if (!order) {
    const [first, , third] = decode(Buffer.from(RED_PIXEL, 'base64')).toBitmap()
    order = first === 255 && third === 0 ? 'rgba' : 'bgra'
  }
  return order
}
