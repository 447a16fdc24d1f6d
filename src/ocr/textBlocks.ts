import type { Rect, Size } from '../shared/site/desktop.ts'

/** Splits the picture of a screen into blocks of text that several workers can read at the same time. */

/** A picture in shades of grey, with one byte for each pixel. */
export interface Grey extends Size {
  readonly pixels: Uint8Array
}

/** A section of a height or a width. */
export interface Span {
  readonly at: number
  readonly size: number
}

export interface TextBlock extends Rect {
  /** The median height of the block's lines. */
  readonly lineHeight: number
  /** The positions of the lines, from the top of the block. Lines that are very close count as one. */
  readonly lines: readonly Span[]
}

/** The arrangement of blocks: one below the other, or side by side. */
export type Layout = { readonly block: TextBlock } | { readonly rows: Layout[] } | { readonly columns: Layout[] }

/** Returns the median, or 0 for an empty list. */
export const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0

const CONTRAST = 24
/** The shortest edge that counts as a border, in pixels. No letter on a screen has such a long stroke. */
const BORDER = 40
/**
 * The narrowest gap between columns, in heights of a line. It is wider than the space between two words, because in a
 * table of numbers that space can be in the same place on every line.
 */
const GUTTER_IN_LINES = 1.3
const NARROWEST_GUTTER = 10
const NARROWEST = 50
/**
 * The largest block that isn't split between two lines, in pixels of its lines. With larger blocks, one worker would
 * still read when all others have finished. Only lines count, so that a nearly empty screen stays whole: the engine
 * misses single lines.
 */
const LARGEST = 240_000
/** The smallest distance between a cut and the edge of a block, in pixels. */
const MARGIN = 30
/** The smallest share of a block's width or height that a border must have to split the block. */
const LONG_SIDE = 0.25
/** The height of the lowest line that can be read, in pixels. */
const LOWEST_LINE = 6
/** In heights of a line: a smaller gap than `CLOSE` joins two rows, and a line lower than `LOW` is dropped. */
const CLOSE = 0.3
const LOW = 0.4

/** The kinds of edges that a pixel belongs to. They are combined as bits. */
const LETTER = 1
const UPRIGHT_BORDER = 2
const LEVEL_BORDER = 4

/**
 * Marks each pixel that differs from the one before it in its row or column. A long run of such pixels is a border, not
 * a letter. Gaps of up to two pixels don't end a run, because another border may cross it.
 */
function markEdges({ pixels, width, height }: Grey): Uint8Array {
  const marks = new Uint8Array(pixels.length)
  const mark = (first: number, step: number, length: number, border: number) => {
    const kind = length < BORDER ? LETTER : border
    for (let i = 0, at = first; i <= length; i++, at += step) marks[at] = (marks[at] ?? 0) | kind
  }
  // Both directions are handled row by row, because going down the columns would take several times as long.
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

/** Returns the sections with ink or, when `filled` is 0, those without. */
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

/** Joins accents and underscores with the line that they belong to, and drops separate dashes. */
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

/**
 * Splits the picture at the gaps between columns, and large blocks between two lines, so that no line is cut. Returns
 * undefined when the picture has no text.
 */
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

  /** Returns where the longest border is, such as the side of a window, if the block can be split there. */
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
      // There may be no gap, because a photograph surrounds a window. The window's side splits the block then.
      const side = sideIn(area)
      if (side) return split(side)
    }
    const lineHeight = median(heightsOf(inked))
    if (lineHeight === 0) return undefined
    heights.push(...heightsOf(inked))
    // The first and the last letter may fade out over one or two pixels.
    const from = Math.max(0, left - 2)
    const to = Math.min(width, left + wide + 2)
    return { block: { x: x + from, y, width: to - from, height, lineHeight, lines: linesIn(inked, lineHeight) } }
  }

  const whole = { x: 0, y: 0, width: grey.width, height: grey.height }
  const first = cut(whole)
  // Only single columns show how high a line is, because lines of neighbouring columns overlap. The first pass
  // therefore splits at narrow gaps to measure the lines, and the second one at gaps that fit their height.
  const wider = median(heights) * GUTTER_IN_LINES
  if (wider <= narrowest) return first
  narrowest = wider
  return cut(whole)
}

/** Combines parts into one layout. Three columns are always one list, whichever gap was found first. */
function join(way: 'rows' | 'columns', ...parts: (Layout | undefined)[]): Layout | undefined {
  const all = parts.filter((part) => part !== undefined)
  if (all.length < 2) return all[0]
  const members = all.flatMap((part) => (part as Partial<Record<typeof way, Layout[]>>)[way] ?? [part])
  return way === 'rows' ? { rows: members } : { columns: members }
}
