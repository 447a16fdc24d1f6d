import type { PixelOrder } from '../../shared/capture/pixels.ts'

/** One pixel of pure red. */
const RED_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DwHwAFAAH/iZk9HQAAAABJRU5ErkJggg=='

let order: PixelOrder | undefined

/** In which order the platform's bitmaps have their colours, which differs from system to system but never changes. */
export function pixelOrder(decode: (png: Buffer) => { toBitmap(): Uint8Array }): PixelOrder {
  if (!order) {
    const [first, , third] = decode(Buffer.from(RED_PIXEL, 'base64')).toBitmap()
    order = first === 255 && third === 0 ? 'rgba' : 'bgra'
  }
  return order
}
