import type { OcrLine, OcrResult, OcrWord } from '../shared/capture/ocr.ts'
import type { Rect } from '../shared/site/desktop.ts'
import { type Layout, median, type TextBlock } from './textBlocks.ts'

/** Combines the lines of all blocks in the order in which a person reads them. */

/** Separates the cells of a row, so that two of them are never taken for one number. */
const CELL_BORDER = '|'
const TOUCHING_IN_HEIGHTS = 0.12
/** Two words are in different cells when the gap between them is this many times as wide as the line's median gap. */
const CELL_GAP = 2
const CELL_GAP_IN_HEIGHTS = 0.8
/**
 * How far apart the middles of two lines in one row may be. Letters that reach below the line move it less, and lines
 * of unrelated columns usually differ by more.
 */
const BESIDE_IN_HEIGHTS = 0.25
/** The share of their lines that two columns of a table have side by side. */
const TABLE_SHARE = 0.7
/** Lines of running text are at least this wide, as a share of their column. Text in cells usually isn't. */
const FULL_LINE = 0.75
const MIN_PROSE_LINES = 3
/** An empty line is added where a gap between lines is this many times as large as the gaps beside it. */
const PARAGRAPH_GAP = 1.6

interface Line {
  readonly words: readonly OcrWord[]
  readonly box: Rect
}

function boxOf(words: readonly OcrWord[]): Rect {
  const x = Math.min(...words.map(({ box }) => box.x))
  const y = Math.min(...words.map(({ box }) => box.y))
  const right = Math.max(...words.map(({ box }) => box.x + box.width))
  const bottom = Math.max(...words.map(({ box }) => box.y + box.height))
  return { x, y, width: right - x, height: bottom - y }
}

const middle = ({ box }: Line) => box.y + box.height / 2
const isBeside = (one: Line, other: Line) =>
  Math.abs(middle(one) - middle(other)) < BESIDE_IN_HEIGHTS * Math.max(one.box.height, other.box.height)

function isProse(lines: readonly Line[]): boolean {
  const widest = Math.max(...lines.map(({ box }) => box.width))
  const full = lines.filter(({ box, words }) => words.length > 3 && box.width > FULL_LINE * widest)
  return lines.length >= MIN_PROSE_LINES && full.length > lines.length / 2
}

/** Returns true when the lines of two columns are the rows of one table. */
function areCells(left: readonly Line[], right: readonly Line[]): boolean {
  if (isProse(left) && isProse(right)) return false
  const [few, many] = left.length < right.length ? [left, right] : [right, left]
  const paired = few.filter((line) => many.some((other) => isBeside(line, other)))
  return few.length > 0 && paired.length >= TABLE_SHARE * few.length
}

function border({ box: left }: Pick<Line, 'box'>, { box: right }: Pick<Line, 'box'>): OcrWord {
  const x = left.x + left.width
  return { text: CELL_BORDER, box: { x, y: left.y, width: Math.max(1, right.x - x), height: left.height } }
}

/**
 * Joins words that touch each other. The engine reads an underscore as a space, which would leave half of an address
 * unmasked. The words beside an underscore touch, and no others do.
 */
function withUnderscores({ words }: OcrLine): OcrWord[] {
  const joined: OcrWord[] = []
  for (const word of words) {
    const before = joined.at(-1)
    if (before && word.box.x - before.box.x - before.box.width < TOUCHING_IN_HEIGHTS * word.box.height) {
      const link = /[a-z\d]$/i.test(before.text) && /^[a-z\d]/i.test(word.text) ? '_' : ''
      joined[joined.length - 1] = { text: before.text + link + word.text, box: boxOf([before, word]) }
    } else joined.push(word)
  }
  return joined
}

/** Adds borders between distant words, because the engine reads the cells of a narrow table as one line. */
function withBorders(line: OcrLine): Line {
  const words = withUnderscores(line)
  const gaps = words.slice(1).map(({ box }, i) => box.x - (words[i]?.box.x ?? 0) - (words[i]?.box.width ?? 0))
  const box = boxOf(words)
  const wide = Math.max(median(gaps) * CELL_GAP, box.height * CELL_GAP_IN_HEIGHTS)
  const all = words.flatMap((word, i) => {
    const before = words[i - 1]
    return before && (gaps[i - 1] ?? 0) > wide ? [border(before, word), word] : [word]
  })
  return { words: all, box }
}

/** Combines the lines of several columns into rows, each from left to right. */
function joinRows(columns: readonly (readonly Line[])[]): Line[] {
  const rows: Line[][] = []
  for (const line of columns.flat().sort((a, b) => middle(a) - middle(b))) {
    const row = rows.at(-1)
    if (row?.some((other) => isBeside(line, other))) row.push(line)
    else rows.push([line])
  }
  return rows.map((row) => {
    row.sort((a, b) => a.box.x - b.box.x)
    const words = row.flatMap((line, i) => {
      const before = row[i - 1]
      return before ? [border(before, line), ...line.words] : line.words
    })
    return { words, box: boxOf(words) }
  })
}

function linesOf(layout: Layout, read: (block: TextBlock) => readonly OcrLine[]): Line[] {
  if ('block' in layout) return read(layout.block).map(withBorders)
  if ('rows' in layout) return layout.rows.flatMap((part) => linesOf(part, read))
  const tables: Line[][][] = []
  for (const part of layout.columns) {
    const column = linesOf(part, read)
    const table = tables.at(-1)
    const beside = table?.at(-1)
    if (table && beside && areCells(beside, column)) table.push(column)
    else if (column.length > 0) tables.push([column])
  }
  return tables.flatMap((table) => (table.length === 1 ? table.flat() : joinRows(table)))
}

const textOf = ({ words }: OcrLine) =>
  words
    .map(({ text }) => text)
    .join(' ')
    .replaceAll(` ${CELL_BORDER} `, '\t')

/** Returns all lines in reading order, and their text. The cells of a table are separated by tabs. */
export function inReadingOrder(layout: Layout, read: (block: TextBlock) => readonly OcrLine[]): OcrResult {
  const lines = linesOf(layout, read)
  const gaps = lines.slice(1).map(({ box }, i) => box.y - (lines[i]?.box.y ?? 0) - (lines[i]?.box.height ?? 0))
  const text = lines.map((line, i) => {
    const gap = gaps[i - 1] ?? 0
    const beside = [gaps[i - 2] ?? gap, gaps[i] ?? gap].filter((other) => other > 0)
    // The line is in another column, or far from the lines around it.
    const isApart = gap < -line.box.height || gap > Math.max(PARAGRAPH_GAP * Math.min(...beside), line.box.height)
    return isApart ? `\n${textOf(line)}` : textOf(line)
  })
  return { text: text.join('\n'), lines: lines.map(({ words }) => ({ words })) }
}
