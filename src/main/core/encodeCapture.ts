import { fitWithin, MAX_CAPTURE_BYTES, type Size } from '../../shared/site/desktop.ts'

/** Below that a picture is no longer made smaller. */
const MIN_SIDE = 480
const SHRINK = 0.8

/** What is needed of the platform's picture. */
export interface Picture {
  getSize(): Size
  resize(options: Size & { quality: 'best' }): Picture
  toPNG(): Buffer
}

interface EncodedPicture extends Size {
  readonly name: string
  readonly type: 'image/png'
  readonly dataBase64: string
}

/** A picture as a page gets it: sharp enough to read and small enough to send. Nothing when it stays too large. */
export function encodeCapture(image: Picture, name: string): EncodedPicture | undefined {
  const full = image.getSize()
  if (full.width === 0 || full.height === 0) return undefined
  // Always from the full picture: each step on a smaller one would blur it more.
  const encode = ({ width, height }: Size) => {
    const isFull = width === full.width && height === full.height
    return (isFull ? image : image.resize({ width, height, quality: 'best' })).toPNG()
  }
  let size = fitWithin(full.width, full.height)
  let png = encode(size)
  while (png.length > MAX_CAPTURE_BYTES && Math.max(size.width, size.height) > MIN_SIDE) {
    size = fitWithin(size.width * SHRINK, size.height * SHRINK)
    png = encode(size)
  }
  if (png.length > MAX_CAPTURE_BYTES) return undefined
  return { name, type: 'image/png', dataBase64: png.toString('base64'), ...size }
}
