import { columnName } from './sheet.ts'

const MAX_COLUMNS = 16_384
const MAX_ROWS = 1_048_576
const LOST = '#REF!'
/** Texts, names of sheets and of tables, which only look like places; then a cell, whole columns or whole rows. */
const PLACES =
  /"[^"]*"|'[^']*'|\[[^\]]*\]|(?<![\w.$])(?:\$?[A-Z]{1,3}\$?\d+|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\w.(!])/g

/** The column of its letters, from 0. */
export function columnAt(letters: string): number {
  return [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1
}

/** A formula as it holds so many rows further down and columns further right. What has a `$` stays. */
export function moveFormula(formula: string, down: number, right: number): string {
  return formula.replace(PLACES, (place) => {
    if (/^["'[]/.test(place)) return place
    const moved = place.replace(/\$?(?:([A-Z]+)|\d+)/g, (part, letters?: string) => {
      if (part.startsWith('$')) return part
      const to = letters ? columnAt(letters) + right : Number(part) + down
      if (letters) return to >= 0 && to < MAX_COLUMNS ? columnName(to) : LOST
      return to >= 1 && to <= MAX_ROWS ? String(to) : LOST
    })
    return moved.includes(LOST) ? LOST : moved
  })
}
