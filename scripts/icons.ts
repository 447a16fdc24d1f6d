/**
 * Makes every icon of the application from `assets/kivo.svg`. Run it after a change of the symbol, and commit the
 * result.
 */
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createCanvas, type Image, loadImage } from '@napi-rs/canvas'

const root = join(import.meta.dirname, '..')
const source = join(root, 'assets/kivo.svg')
const symbol = readFileSync(source, 'utf8')

/** The symbol without its tile. macOS draws it in the colour of its menu bar. */
const shape = symbol
  .replace(/<rect class="tile"[^>]*>/, '')
  .replace('viewBox="0 0 64 64"', 'viewBox="10 10 44 44"')
  .replace('fill="#fff"', 'fill="#000"')

/** The symbol with the margin that macOS expects, so that all icons in the Dock have the same size. */
const withMargin = symbol.replace('viewBox="0 0 64 64"', 'viewBox="-7.75 -7.75 79.5 79.5"')

/** Draws a picture directly at its final size, so that small ones stay sharp. */
async function drawn(svg: string, size: number) {
  const image: Image = await loadImage(Buffer.from(svg.replace('<svg ', `<svg width="${size}" height="${size}" `)))
  const canvas = createCanvas(size, size)
  canvas.getContext('2d').drawImage(image, 0, 0, size, size)
  return canvas
}

async function png(svg: string, size: number): Promise<Buffer> {
  return (await drawn(svg, size)).toBuffer('image/png')
}

/**
 * Encodes a bitmap for an icon file: rows from the bottom, pixels as blue, green, red and alpha, then a mask that is
 * ignored because the pixels have alpha.
 */
async function bitmap(size: number): Promise<Buffer> {
  const { data } = (await drawn(symbol, size)).getContext('2d').getImageData(0, 0, size, size)
  const header = Buffer.alloc(40)
  header.writeUInt32LE(40, 0)
  header.writeInt32LE(size, 4)
  header.writeInt32LE(size * 2, 8)
  header.writeUInt16LE(1, 12)
  header.writeUInt16LE(32, 14)
  const pixels = Buffer.alloc(size * size * 4)
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      const from = (y * size + x) * 4
      const to = ((size - 1 - y) * size + x) * 4
      const [red = 0, green = 0, blue = 0, alpha = 0] = data.subarray(from, from + 4)
      pixels.set([blue, green, red, alpha], to)
    }
  }
  return Buffer.concat([header, pixels, Buffer.alloc(Math.ceil(size / 32) * 4 * size)])
}

/** Makes a Windows icon. The largest picture is a PNG, and the others are bitmaps, which every program can read. */
async function ico(sizes: readonly number[]): Promise<Buffer> {
  const pictures = await Promise.all(sizes.map((size) => (size === 256 ? png(symbol, size) : bitmap(size))))
  const header = Buffer.alloc(6 + 16 * sizes.length)
  header.writeUInt16LE(1, 2)
  header.writeUInt16LE(sizes.length, 4)
  let offset = header.length
  for (const [index, picture] of pictures.entries()) {
    const at = 6 + 16 * index
    // The format has 0 for a side of 256.
    const side = (sizes[index] ?? 0) % 256
    header.set([side, side], at)
    header.writeUInt16LE(1, at + 4)
    header.writeUInt16LE(32, at + 6)
    header.writeUInt32LE(picture.length, at + 8)
    header.writeUInt32LE(offset, at + 12)
    offset += picture.length
  }
  return Buffer.concat([header, ...pictures])
}

/** Makes a macOS icon, with one PNG for each size and density. */
async function icns(): Promise<Buffer> {
  const types = { ic11: 32, ic12: 64, ic07: 128, ic13: 256, ic08: 256, ic14: 512, ic09: 512, ic10: 1024 }
  const entry = (type: string, content: Buffer) => {
    const header = Buffer.from(`${type}    `)
    header.writeUInt32BE(header.length + content.length, 4)
    return Buffer.concat([header, content])
  }
  const pictures = Object.entries(types).map(async ([type, size]) => entry(type, await png(withMargin, size)))
  return entry('icns', Buffer.concat(await Promise.all(pictures)))
}

function write(file: string, bytes: Buffer): void {
  const path = join(root, file)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, bytes)
}

write('assets/icons/icon.ico', await ico([16, 20, 24, 32, 40, 48, 64, 256]))
write('assets/icons/icon.icns', await icns())
write('assets/icons/linux/256x256.png', await png(symbol, 256))
write('assets/icons/linux/512x512.png', await png(symbol, 512))
write('assets/tray/tray.ico', await ico([16, 20, 24, 32, 40, 48]))
write('assets/tray/tray-linux.png', await png(symbol, 32))
write('assets/tray/trayTemplate.png', await png(shape, 16))
write('assets/tray/trayTemplate@2x.png', await png(shape, 32))
mkdirSync(join(root, 'src/renderer/img'), { recursive: true })
copyFileSync(source, join(root, 'src/renderer/img/kivo.svg'))
