import { fitWithin, MAX_CAPTURE_BYTES, type Size } from '../../shared/site/desktop.ts'

/** A picture whose longer side has at most this many pixels is not made smaller. */
const MIN_SIDE = 480
const SHRINK = 0.8

/** The part of Electron's `NativeImage` that is used here. */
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

/** Returns a picture that is sharp enough to read and small enough to send, or nothing when it stays too large. */
export function encodeCapture(image: Picture, name: string): EncodedPicture | undefined {
  const full = image.getSize()
  if (full.width === 0 || full.height === 0) return undefined
  // Always scales the full picture, because scaling a smaller copy again would blur it more.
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
