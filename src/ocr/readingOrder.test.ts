/*
 * Tests how lines read from separate blocks are put into one text, and whether sensitive data is
 * still found in it. The helpers make word boxes from plain strings, so the spaces in a string
 * decide the gaps that the code under test sees. One test covers a table, one running text and
 * cells read as one line, and one an address split into several words.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { OcrLine } from '../shared/capture/ocr.ts'
import { findSensitive } from '../shared/capture/sensitive.ts'
import { inReadingOrder } from './readingOrder.ts'
import type { Layout, TextBlock } from './textBlocks.ts'

const SIZE = { width: 2000, height: 1000 }
const LETTER = 7

/** Returns a line whose letters are 12 pixels high. Each additional space between two words makes their gap wider. */
function line(text: string, x: number, y: number): OcrLine {
  // The index of each match keeps repeated spaces, which splitting at spaces would lose. One space
  // leaves a gap of 7 + 2 = 9 pixels, and three leave 23.
  const words = [...text.matchAll(/\S+/g)]
  return {
    words: words.map(({ 0: word, index }) => ({
      text: word,
      box: { x: x + index * LETTER, y, width: word.length * LETTER - 2, height: 12 },
    })),
  }
}

function read(layout: 'rows' | 'columns', ...columns: OcrLine[][]) {
  const texts = new Map<TextBlock, OcrLine[]>()
  const blocks = columns.map((lines) => {
    // All blocks have the same dummy position, so only the layout and the boxes of the lines can
    // tell them apart. The map uses the object itself as its key, so equal blocks don't mix.
    const block: TextBlock = { x: 0, y: 0, width: 1, height: 1, lineHeight: 12, lines: [] }
    texts.set(block, lines)
    return { block }
  })
  const whole = (layout === 'rows' ? { rows: blocks } : { columns: blocks }) satisfies Layout
  return inReadingOrder(whole, (block) => texts.get(block) ?? [])
}

test('a table is read row by row, and no number runs on into the next cell', () => {
  // An empty cell gives no line at all, as when nothing is read there. That is why Tom's row has
  // one tab before "lyon", not two.
  const column = (x: number, texts: string[]) =>
    texts.map((text, row) => line(text, x, row * 30)).filter((one) => one.words.length)
  const { text, lines } = read(
    'columns',
    column(0, ['Léa', 'Tom', 'Zoé']),
    column(200, ['FR76 3000 6000 0112 3456 7890 189', '', '06 39 98 12 07']),
    column(500, ['BNP', 'lyon', '4970 1012 3456 7893']),
  )
  assert.equal(text, 'Léa\tFR76 3000 6000 0112 3456 7890 189\tBNP\nTom\tlyon\nZoé\t06 39 98 12 07\t4970 1012 3456 7893')
  const kinds = findSensitive(lines, SIZE).map(({ kind }) => kind)
  // The card comes before the phone number here, although it stands to its right in the row.
  assert.deepEqual(kinds, ['iban', 'card', 'phone'])
})

test('columns of running text are read one after the other, and cells that were read as one line are told apart', () => {
  const prose = ['un deux trois quatre cinq six', 'sept huit neuf dix onze douze', 'treize quatorze quinze seize']
  // The longest line is 29 letters, or 201 pixels wide, so about 200 pixels stay free before the
  // second column.
  const columns = [0, 400].map((x) => prose.map((text, row) => line(text, x, row * 20)))
  assert.equal(read('columns', ...columns).text, [...prose, '', ...prose].join('\n'))

  // The gap of 23 pixels in the first line must become a tab, while those of 9 stay spaces. The
  // step from 40 to 90, after steps of 20, must become an empty line.
  const cells = [
    line('DE89 3704 0044 0532 0130 00   4970 1012', 0, 0),
    line('la suite', 0, 20),
    line('et fin', 0, 40),
    line('plus bas', 0, 90),
  ]
  assert.equal(read('rows', cells).text, 'DE89 3704 0044 0532 0130 00\t4970 1012\nla suite\net fin\n\nplus bas')
})

test('an address with an underscore is one word again', () => {
  const box = { y: 0, height: 12 }
  // The gap before "roux" is 1 pixel and must become an underscore. "example" starts 1 pixel
  // before the previous word ends, so it is joined directly. The 4 pixels after "à" stay a space.
  const words = [
    { text: 'à', box: { ...box, x: 0, width: 6 } },
    { text: 'camille', box: { ...box, x: 10, width: 50 } },
    { text: 'roux@atelier.', box: { ...box, x: 61, width: 80 } },
    { text: 'example', box: { ...box, x: 140, width: 45 } },
  ]
  const { text, lines } = read('rows', [{ words }])
  assert.equal(text, 'à camille_roux@atelier.example')
  // The box spans all three parts, from 10 to 140 + 45 = 185, which makes it 175 wide.
  assert.deepEqual(findSensitive(lines, SIZE, 0)[0]?.box, { ...box, x: 10, width: 175 })
})
