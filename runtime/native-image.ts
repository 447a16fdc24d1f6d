/*
 * Holds pictures and converts them between encoded files, data URLs and raw pixels. A
 * `NativeImage` pairs a source with a size and never changes: scaling keeps the source and only
 * records another size, and pixels are drawn when an output or a crop needs them. Input that fails
 * to load or decode ends as a picture without a source, which the methods check for before they
 * draw.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { Canvas, Image } from '@napi-rs/canvas'

/** Loads the drawing library on demand, because it takes longer than the rest of the runtime. */
export const canvas = (): typeof import('@napi-rs/canvas') => createRequire(import.meta.url)('@napi-rs/canvas')

interface Size {
  width: number
  height: number
}

function decode(bytes: Buffer): Image | undefined {
  try {
    const image = new (canvas().Image)()
    image.src = bytes
    return image.width > 0 ? image : undefined
  } catch {
    return undefined
  }
}

/** Swaps red and blue. */
function turnColours(pixels: Buffer): Buffer {
  // Works in place, and the same swap serves both directions: 10, 20, 30, 255 becomes 30, 20, 10,
  // 255.
  for (let at = 0; at < pixels.length; at += 4) {
    const first = pixels[at] ?? 0
    pixels[at] = pixels[at + 2] ?? 0
    pixels[at + 2] = first
  }
  return pixels
}

/** A picture with synchronous methods. Data that can't be decoded gives an empty one. */
export class NativeImage {
  readonly #image: Canvas | Image | undefined
  readonly #size: Size

  /**
   * `size` can differ from the image's own size, and is then the size at which it is drawn.
   */
  constructor(image?: Canvas | Image, size: Size = { width: image?.width ?? 0, height: image?.height ?? 0 }) {
    this.#image = image
    this.#size = size
  }

  isEmpty(): boolean {
    return this.#image === undefined
  }

  getSize(): Size {
    return { ...this.#size }
  }

  /** Scales the picture. If only one side is given, the proportions stay the same. */
  resize(wanted: { width?: number; height?: number }): NativeImage {
    const { width, height } = this.#size
    if (!this.#image) return this
    // For a picture of 200 by 100, a width of 50 gives the scale 0.25 and a height of 25. With
    // both sides given, the scale has no effect, and with neither the size stays.
    const scale = wanted.width ? wanted.width / width : (wanted.height ?? height) / height
    return new NativeImage(this.#image, {
      width: Math.round(wanted.width ?? width * scale),
      height: Math.round(wanted.height ?? height * scale),
    })
  }

  #draw() {
    // Rounding in `resize` can bring a side down to 0, so the canvas gets at least one pixel each
    // way.
    const drawn = canvas().createCanvas(Math.max(1, this.#size.width), Math.max(1, this.#size.height))
    if (this.#image) drawn.getContext('2d').drawImage(this.#image, 0, 0, this.#size.width, this.#size.height)
    return drawn
  }

  crop({ x, y, width, height }: Size & { x: number; y: number }): NativeImage {
    if (!this.#image) return this
    const part = canvas().createCanvas(width, height)
    // The negative offset moves the wanted corner to the canvas's origin. `x` and `y` therefore
    // count in the scaled picture, not in its source.
    part.getContext('2d').drawImage(this.#draw(), -x, -y)
    return new NativeImage(part)
  }

  /** Returns four bytes for each pixel: blue, green, red and opacity. */
  toBitmap(): Buffer {
    if (!this.#image) return Buffer.alloc(0)
    const { width, height } = this.#size
    // `Buffer.from` shares the memory of an `ArrayBuffer`, so the swap changes these freshly read
    // pixels without another copy.
    return turnColours(Buffer.from(this.#draw().getContext('2d').getImageData(0, 0, width, height).data.buffer))
  }

  toPNG(): Buffer {
    return this.#image ? this.#draw().toBuffer('image/png') : Buffer.alloc(0)
  }

  toJPEG(quality: number): Buffer {
    return this.#image ? this.#draw().toBuffer('image/jpeg', quality) : Buffer.alloc(0)
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString('base64')}`
  }

  setTemplateImage(_on: boolean): void {
    // Only the menu bar of macOS colours pictures itself.
  }
}

function createFromBuffer(bytes: Buffer): NativeImage {
  return new NativeImage(decode(bytes))
}

export const nativeImage = {
  createEmpty: () => new NativeImage(),
  createFromBuffer,
  // Takes what follows the first comma as base64, whatever the header says.
  createFromDataURL: (address: string) =>
    createFromBuffer(Buffer.from(address.slice(address.indexOf(',') + 1), 'base64')),
  createFromBitmap(pixels: Buffer, { width, height }: Size): NativeImage {
    // Four bytes for each pixel: 2 by 3 pixels need exactly 24.
    if (pixels.length !== width * height * 4) throw new Error('invalid buffer size')
    const drawn = canvas().createCanvas(width, height)
    const context = drawn.getContext('2d')
    const data = context.createImageData(width, height)
    // Here `Buffer.from` copies, because the swap would otherwise change the caller's pixels.
    data.data.set(turnColours(Buffer.from(pixels)))
    context.putImageData(data, 0, 0)
    return new NativeImage(drawn)
  },
  createFromPath(path: string): NativeImage {
    try {
      return createFromBuffer(readFileSync(path))
    } catch {
      return new NativeImage()
    }
  },
}
