/*
 * Tiles the images named after the output path into a two-column PNG, with cells of the first
 * image's size.
 */
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { writeFileSync } from 'node:fs'
const [out, ...files] = process.argv.slice(2)
const images = await Promise.all(files.map((f) => loadImage(f)))
const w = images[0].width, h = images[0].height
const c = createCanvas(w * 2, h * Math.ceil(images.length / 2)); const x = c.getContext('2d')
images.forEach((im, i) => x.drawImage(im, (i % 2) * w, Math.floor(i / 2) * h))
writeFileSync(out, c.toBuffer('image/png'))
