import type { Rows } from './model.ts'

/**
 * Draws a sheet as a grid. The browser needs seconds to lay out a table of 2,000 rows and 60 columns, and scrolls it
 * badly. Every few rows are therefore a table of their own, which is laid out only when it comes near the window. All
 * tables have the same column widths, which are measured beforehand.
 */

const ROWS_TOGETHER = 5
const MAX_WIDTH_PX = 420
const MIN_WIDTH_PX = 64
/** The space to the left and right of a text, and the line beside the column. */
const AROUND_PX = 22
const FONT = '13px Inter'
/** More than the width of any letter. A text that can't be the widest even with such letters isn't measured. */
const WIDEST_LETTER_PX = 18
const NUMBER = /^-?\d+(?:[.,]\d+)?(?:e[+-]?\d+)?$/i

export function isNumber(text: string): boolean {
  return NUMBER.test(text.trim())
}

/** Returns the name of a column: A, B … Z, AA, AB … The index starts at 0. */
export function columnName(index: number): string {
  const letter = String.fromCharCode(65 + (index % 26))
  return index < 26 ? letter : columnName(Math.floor(index / 26) - 1) + letter
}

/** Loads the grid's font. Column widths can be measured only after that. */
export function loadGridFont(): Promise<unknown> {
  return document.fonts.load(FONT).catch(() => {})
}

function columnWidths(rows: Rows): number[] {
  const pen = document.createElement('canvas').getContext('2d')
  if (pen) pen.font = FONT
  // In the grid all digits are as wide as the widest one.
  const widthOf = (text: string) => pen?.measureText(text.replace(/\d/g, '0')).width ?? 0
  const widths = (rows[0] ?? []).map(() => MIN_WIDTH_PX - AROUND_PX)
  for (const row of rows) {
    for (const [column, text] of row.entries()) {
      const widest = widths[column] ?? 0
      if (widest >= MAX_WIDTH_PX || text.length * WIDEST_LETTER_PX <= widest) continue
      widths[column] = Math.max(widest, widthOf(text))
    }
  }
  return [widthOf(String(rows.length)), ...widths].map((width) => Math.min(MAX_WIDTH_PX, Math.ceil(width) + AROUND_PX))
}

/**
 * Returns a function that clones a cell, because a sheet may have 120,000 of them. The role is set explicitly, because
 * the tables have the role `presentation`.
 */
function mould(tag: 'td' | 'th', role: string): (text: string) => HTMLElement {
  const empty = document.createElement(tag)
  empty.setAttribute('role', role)
  return (text) => {
    const cell = empty.cloneNode() as HTMLElement
    cell.textContent = text
    return cell
  }
}

export function drawSheet(rows: Rows): HTMLElement {
  const widths = columnWidths(rows)
  const columns = document.createElement('colgroup')
  for (const width of widths) {
    const column = document.createElement('col')
    column.style.width = `${width}px`
    columns.append(column)
  }
  const wholeWidth = `${widths.reduce((sum, width) => sum + width, 0)}px`
  const tableOf = (group: 'thead' | 'tbody', lines: readonly (readonly HTMLElement[])[]) => {
    const table = document.createElement('table')
    table.role = 'presentation'
    table.style.width = wholeWidth
    const body = document.createElement(group)
    body.setAttribute('role', 'rowgroup')
    for (const cells of lines) {
      const line = document.createElement('tr')
      line.setAttribute('role', 'row')
      line.append(...cells)
      body.append(line)
    }
    table.append(columns.cloneNode(true), body)
    const part = document.createElement('div')
    part.className = group
    part.style.width = wholeWidth
    part.append(table)
    return part
  }

  const columnHead = mould('th', 'columnheader')
  const rowHead = mould('th', 'rowheader')
  const cell = mould('td', 'cell')
  const lines = rows.map((row, index) => [
    rowHead(String(index + 1)),
    ...row.map((text, column) => {
      const made = cell(text)
      // Only long texts are clipped, because a cell that clips takes much longer to draw.
      const classes = [isNumber(text) && 'number', widths[column + 1] === MAX_WIDTH_PX && 'long'].filter(Boolean)
      if (classes.length > 0) made.className = classes.join(' ')
      return made
    }),
  ])
  const names = (rows[0] ?? []).map((_, index) => columnHead(columnName(index)))
  const grid = document.createElement('div')
  grid.className = 'grid'
  grid.role = 'table'
  grid.append(tableOf('thead', [[columnHead(''), ...names]]))
  for (let at = 0; at < lines.length; at += ROWS_TOGETHER) {
    grid.append(tableOf('tbody', lines.slice(at, at + ROWS_TOGETHER)))
  }
  return grid
}
