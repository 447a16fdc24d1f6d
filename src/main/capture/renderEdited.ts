import { masksHold, type PixelOrder } from '../../shared/capture/pixels.ts'
import { applyEdits, readEdits, scaledMaskInterior } from '../../shared/capture/redact.ts'
import { CaptureRefused } from '../../shared/capture/refused.ts'
import type { Rect, Size } from '../../shared/site/desktop.ts'
import type { CapturedImage } from '../../shared/site/kivoAI.ts'
import { encodeCapture } from '../core/encodeCapture.ts'
import { pngIsBare, stripPngMetadata } from './png.ts'

/** The part of Electron's `NativeImage` that a capture uses. */
export interface ScreenPicture {
  isEmpty(): boolean
  getSize(): Size
  crop(rect: Rect): ScreenPicture
  resize(options: Size & { quality: 'good' | 'best' }): ScreenPicture
  toBitmap(): Buffer
  toPNG(): Buffer
  toJPEG(quality: number): Buffer
}

/** Creates pictures. */
export interface PictureMaker {
  decode(bytes: Buffer): ScreenPicture
  fromPixels(pixels: Buffer, size: Size): ScreenPicture
  pixelOrder(): PixelOrder
}

const sameSize = (one: Size, other: Size) => one.width === other.width && one.height === other.height

/**
 * Returns the picture as it leaves the computer: edits are drawn into its pixels, and the file has no metadata. Each
 * mask is checked twice, in the full picture and in the encoded file. If a check fails, the whole capture is refused.
 */
export function renderEdited(
  image: ScreenPicture,
  edits: unknown,
  name: string,
  maker: PictureMaker,
): CapturedImage | undefined {
  const full = image.getSize()
  const read = readEdits(edits, full)
  if (!read) throw new CaptureRefused('edits')
  const masks = read.filter((edit) => edit.kind === 'mask')
  const order = maker.pixelOrder()

  let drawn = image
  if (read.length > 0) {
    const data = image.toBitmap()
    if (data.length !== full.width * full.height * 4) throw new CaptureRefused('bitmap')
    applyEdits({ ...full, data, order }, read)
    drawn = maker.fromPixels(data, full)
    const isWhole = sameSize(drawn.getSize(), full)
    if (!isWhole || !masksHold({ ...full, data: drawn.toBitmap(), order }, masks, 0)) {
      throw new CaptureRefused('mask-full')
    }
  }

  const encoded = encodeCapture(drawn, name)
  if (!encoded) return undefined
  const png = stripPngMetadata(Buffer.from(encoded.dataBase64, 'base64'))
  if (!png || !pngIsBare(png)) throw new CaptureRefused('png')
  const bare = Buffer.from(png)
  if (masks.length > 0) {
    const sent = maker.decode(bare)
    const size = sent.getSize()
    const interiors = masks.map((mask) => scaledMaskInterior(mask, full, size)).filter((rect) => rect !== undefined)
    const isWhole = sameSize(size, encoded)
    if (!isWhole || !masksHold({ ...size, data: sent.toBitmap(), order }, interiors)) throw new CaptureRefused('mask')
  }
  return { ...encoded, dataBase64: bare.toString('base64') }
}
