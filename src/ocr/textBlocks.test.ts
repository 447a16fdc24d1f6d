/*
 * Draws artificial screens on a canvas and checks how `textBlocks` divides them. The drawn pixels
 * become a grey picture, and the resulting tree of rows and columns is flattened into a list of
 * blocks. Positions are compared with the baselines used for drawing, with some tolerance because
 * the fonts may differ.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { type Layout, type TextBlock, textBlocks } from './textBlocks.ts'

function layoutOf(width: number, height: number, draw: (context: SKRSContext2D) => void) {
  const context = createCanvas(width, height).getContext('2d')
  context.fillStyle = '#fff'
  context.fillRect(0, 0, width, height)
  context.fillStyle = '#222'
  context.font = '13px sans-serif'
  draw(context)
  const { data } = context.getImageData(0, 0, width, height)
  // The canvas has four bytes per pixel, and the red one serves as the grey value. A drawing must
  // therefore show its contrast in red.
  return textBlocks({ width, height, pixels: Uint8Array.from({ length: width * height }, (_, i) => data[i * 4] ?? 0) })
}

function blocksOf(layout: Layout | undefined): TextBlock[] {
  if (!layout) return []
  if ('block' in layout) return [layout.block]
  return ('rows' in layout ? layout.rows : layout.columns).flatMap(blocksOf)
}

test('a full screen is cut between its columns and its lines, never through them', () => {
  const lines = Array.from({ length: 58 }, (_, i) => 20 + i * 20)
  const layout = layoutOf(1600, 1200, (context) => {
    for (const x of [20, 820]) for (const y of lines) context.fillText('Être prêt à 8 h, jean@exemple.fr', x, y, 700)
    // At 1200 pixels this line is a border, not a letter, so the gap between the columns still
    // counts as empty.
    context.fillRect(800, 0, 1, 1200)
  })
  assert.ok(layout && 'columns' in layout)
  const blocks = blocksOf(layout)
  assert.ok(blocks.length >= 2, `${blocks.length}`)
  for (const { x, y, width, height, lineHeight } of blocks) {
    assert.ok(x + width <= 820 || x >= 240)
    assert.ok(lineHeight >= 10 && lineHeight <= 18, `${lineHeight}`)
    // Letters stand on their baseline: for the one at 40, an edge from 32 to 39 would cut them.
    for (const edge of [y, y + height]) assert.ok(!lines.some((base) => edge > base - 9 && edge < base), `${edge}`)
  }
  assert.equal(blocksOf(layoutOf(900, 900, () => {})).length, 0)
})

test('the groups of numbers stay together, and a line keeps its underscores but not the dashes around it', () => {
  const [block, ...others] = blocksOf(
    layoutOf(500, 400, (context) => {
      context.font = '13px monospace'
      for (let y = 30; y < 390; y += 60) {
        context.fillText('FR76 3000 6000 0112 3456 7890 189', 20, y)
        context.fillText('—', 20, y + 20)
        context.fillText('noe_roux', 20, y + 40)
      }
    }),
  )
  assert.equal(others.length, 0)
  // Six rounds, from 30 to 330, leave two lines each once the dashes are dropped.
  assert.equal(block?.lines.length, 12)
  const [, name] = block?.lines ?? []
  // The name's baseline is at 70, so a line that ends below 71 includes the underscore.
  assert.ok(name && name.at < 64 && name.at + name.size > 71, JSON.stringify(name))
})

test('a window is apart from the photograph around it', () => {
  const blocks = blocksOf(
    layoutOf(1600, 1200, (context) => {
      // Depends only on the seed, so the photograph is the same in every run.
      const chance = (seed: number) => Math.abs(Math.sin(seed * 12.9898) * 43_758.5453) % 1
      for (let i = 0; i < 30_000; i++) {
        context.fillStyle = `rgb(${200 * chance(i)}, 0, 0)`
        context.fillRect(1600 * chance(i + 0.3), 1200 * chance(i + 0.7), 14, 9)
      }
      context.fillStyle = '#fff'
      context.fillRect(400, 300, 800, 600)
      context.fillStyle = '#222'
      for (let y = 330; y < 890; y += 22) context.fillText('Bonjour, voici mon adresse', 430, y)
    }),
  )
  // Only a block's upper left corner is compared with the window.
  const text = blocks.filter(({ x, y, lines }) => x >= 399 && x < 1199 && y >= 299 && y < 899 && lines.length > 10)
  assert.ok(text.length > 0 && text.every(({ lineHeight }) => lineHeight < 18), JSON.stringify(blocks.slice(0, 9)))
})
