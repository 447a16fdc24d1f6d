import type { Rect, Size } from '../shared/site/desktop.ts'

/** Cuts the picture of a screen into blocks that can be read one by one, side by side. */

/** A picture in shades of grey, one byte a pixel. */
export interface Grey extends Size {
  readonly pixels: Uint8Array
}

/** A part of a height or a width. */
export interface Span {
  readonly at: number
  readonly size: number
}

export interface TextBlock extends Rect {
  /** The usual height of a line's letters. */
  readonly lineHeight: number
  /** Where its lines are, from the top of the block. Those that stand very close are one. */
  readonly lines: readonly Span[]
}

/** How the blocks lie: one under the other, or side by side. */
export type Layout = { readonly block: TextBlock } | { readonly rows: Layout[] } | { readonly columns: Layout[] }

/** 0 of nothing. */
export const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0

const CONTRAST = 24
/** Longer than a stroke of any letter that somebody reads on a screen: a border. */
const BORDER = 40
/**
 * Wider than the space between two words, which in a table of numbers can stand in one place on every line. Counted in
 * heights of a line's letters.
 */
const GUTTER_IN_LINES = 1.3
const NARROWEST_GUTTER = 10
const NARROWEST = 50
/**
 * Blocks with more are cut between two lines, or one worker would still read when all others are done. Counted in pixels of
 * the lines alone: the engine misses single lines, so a nearly empty screen stays whole.
 */
const LARGEST = 240_000
/** No cut is made so close to the edge of a block. */
const MARGIN = 30
/** As a share of the block. */
const LONG_SIDE = 0.25
/** Of the letters in the smallest text that can be read. */
const LOWEST_LINE = 6
/** In heights of a line's letters. */
const CLOSE = 0.3
const LOW = 0.4

/** What a pixel can be part of. */
const LETTER = 1
const UPRIGHT_BORDER = 2
const LEVEL_BORDER = 4

/**
 * Marks each pixel that differs from the one before it in its row or column. What goes on like this along a line is a border
 * and no letter; another border that crosses it interrupts it for a moment.
 */
function markEdges({ pixels, width, height }: Grey): Uint8Array {
  const marks = new Uint8Array(pixels.length)
  const mark = (first: number, step: number, length: number, border: number) => {
    const kind = length < BORDER ? LETTER : border
    for (let i = 0, at = first; i <= length; i++, at += step) marks[at] = (marks[at] ?? 0) | kind
  }
  // Row by row for both directions: a walk down the columns would take several times as long.
  const from = new Int32Array(width).fill(-1)
  const last = new Int32Array(width)
  for (let y = 0; y <= height; y++) {
    let start = -1
    let end = 0
    for (let x = 0; x < width; x++) {
      const at = y * width + x
      const here = pixels[at] ?? 0
      const begun = from[x] ?? -1
      const seen = last[x] ?? 0
      if (y < height && x > 0 && Math.abs(here - (pixels[at - 1] ?? 0)) > CONTRAST) {
        if (begun < 0) from[x] = y
        last[x] = y
      } else if (begun >= 0 && (y - seen > 2 || y === height)) {
        mark(begun * width + x, width, seen - begun, UPRIGHT_BORDER)
        from[x] = -1
      }
      if (y === 0 || y === height) continue
      if (Math.abs(here - (pixels[at - width] ?? 0)) > CONTRAST) {
        if (start < 0) start = x
        end = x
      } else if (start >= 0 && x - end > 2) {
        mark(y * width + start, 1, end - start, LEVEL_BORDER)
        start = -1
      }
    }
    if (start >= 0) mark(y * width + start, 1, end - start, LEVEL_BORDER)
  }
  return marks
}

/** Where there is ink or, for `filled` 0, where there is none. */
function spansOf(ink: Uint8Array, filled: 0 | 1): Span[] {
  const found: Span[] = []
  let from = 0
  for (let at = 0; at <= ink.length; at++) {
    if (at < ink.length && ink[at] === filled) continue
    if (at > from) found.push({ at: from, size: at - from })
    from = at + 1
  }
  return found
}

const middleOf = ({ at, size }: Span) => at + (size >> 1)
const heightsOf = (rows: readonly Span[]) => rows.map(({ size }) => size).filter((size) => size >= LOWEST_LINE)

/** Puts what belongs to a line back to it, as accents and underscores do, and leaves out dashes that stand alone. */
function linesIn(rows: readonly Span[], lineHeight: number): Span[] {
  const lines: Span[] = []
  for (const row of rows) {
    const before = lines.at(-1)
    const isClose = before && row.at - before.at - before.size < Math.max(2, lineHeight * CLOSE)
    if (isClose) lines[lines.length - 1] = { at: before.at, size: row.at + row.size - before.at }
    else lines.push(row)
  }
  return lines.filter(({ size }) => size >= lineHeight * LOW)
}

/** At the gutters between columns, and large blocks between two lines: no line of text is cut. Nothing where there is none. */
export function textBlocks(grey: Grey): Layout | undefined {
  const marks = markEdges(grey)

  function inkOf({ x: left, y: top, width, height }: Rect) {
    const rows = new Uint8Array(height)
    const columns = new Uint8Array(width)
    for (let y = 0; y < height; y++) {
      const start = (top + y) * grey.width + left
      for (let x = 0; x < width; x++) {
        if (((marks[start + x] ?? 0) & LETTER) === 0) continue
        rows[y] = 1
        columns[x] = 1
      }
    }
    return { rows, columns }
  }

  /** The longest side of a window or the like, where that is so long that little else can be cut there. */
  function sideIn({ x: left, y: top, width, height }: Rect) {
    const upright = new Uint32Array(width)
    const level = new Uint32Array(height)
    for (let y = 0; y < height; y++) {
      const start = (top + y) * grey.width + left
      for (let x = 0; x < width; x++) {
        const mark = marks[start + x] ?? 0
        if (mark & UPRIGHT_BORDER) upright[x] = (upright[x] ?? 0) + 1
        if (mark & LEVEL_BORDER) level[y] = (level[y] ?? 0) + 1
      }
    }
    const longest = (counts: Uint32Array, whole: number) => {
      const inner = counts.subarray(MARGIN, counts.length - MARGIN)
      const most = inner.reduce((a, b) => Math.max(a, b), 0)
      return { at: inner.indexOf(most) + MARGIN, share: most / whole }
    }
    const [x, y] = [longest(upright, height), longest(level, width)]
    if (Math.max(x.share, y.share) < LONG_SIDE) return undefined
    return x.share > y.share ? { x: x.at } : { y: y.at }
  }

  let narrowest = NARROWEST_GUTTER
  const heights: number[] = []

  function cut(area: Rect): Layout | undefined {
    const { x, y, width, height } = area
    const { rows, columns } = inkOf(area)
    if (!rows.includes(1)) return undefined
    const split = (at: { x: number } | { y: number }) =>
      'x' in at
        ? join('columns', cut({ ...area, width: at.x }), cut({ ...area, x: x + at.x, width: width - at.x }))
        : join('rows', cut({ ...area, height: at.y }), cut({ ...area, y: y + at.y, height: height - at.y }))

    const gutter = spansOf(columns, 0)
      .filter(({ at, size }) => size >= narrowest && at >= NARROWEST / 2 && at + size <= width - NARROWEST / 2)
      .sort((a, b) => b.size - a.size)[0]
    if (gutter) return split({ x: middleOf(gutter) })
    const left = columns.indexOf(1)
    const wide = columns.lastIndexOf(1) + 1 - left
    const inked = spansOf(rows, 1)
    if (wide * inked.reduce((sum, { size }) => sum + size, 0) > LARGEST) {
      const distance = (gap: Span) => Math.abs(middleOf(gap) - height / 2) - 4 * gap.size
      const between = spansOf(rows, 0)
        .filter(({ at, size }) => size > 1 && at > MARGIN && at + size < height - MARGIN)
        .sort((a, b) => distance(a) - distance(b))[0]
      if (between) return split({ y: middleOf(between) })
      // Around a window there may be a photograph, which has no gaps.
      const side = sideIn(area)
      if (side) return split(side)
    }
    const lineHeight = median(heightsOf(inked))
    if (lineHeight === 0) return undefined
    heights.push(...heightsOf(inked))
    // The first and the last letter fade out over a pixel or two.
    const from = Math.max(0, left - 2)
    const to = Math.min(width, left + wide + 2)
    return { block: { x: x + from, y, width: to - from, height, lineHeight, lines: linesIn(inked, lineHeight) } }
  }

  const whole = { x: 0, y: 0, width: grey.width, height: grey.height }
  const first = cut(whole)
  // Only single columns tell how high a line is: where two lie side by side, their lines run into each other.
  const wider = median(heights) * GUTTER_IN_LINES
  if (wider <= narrowest) return first
  narrowest = wider
  return cut(whole)
}

/** Three columns are three, whichever gutter was found first. */
function join(way: 'rows' | 'columns', ...parts: (Layout | undefined)[]): Layout | undefined {
  const all = parts.filter((part) => part !== undefined)
  if (all.length < 2) return all[0]
  const members = all.flatMap((part) => (part as Partial<Record<typeof way, Layout[]>>)[way] ?? [part])
  return way === 'rows' ? { rows: members } : { columns: members }
}
