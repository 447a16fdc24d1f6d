import { columnName } from './sheet.ts'

const MAX_COLUMNS = 16_384
const MAX_ROWS = 1_048_576
const LOST = '#REF!'
/**
 * Matches references to cells, columns and rows. Quoted texts and names match too, so that they are skipped. A quote that
 * never closes matches up to the end, because searching for its end again and again would take very long.
 */
const PLACES =
  /"[^"]*"?|'[^']*'?|\[[^\]]*\]?|(?<![\w.$])(?:\$?[A-Z]{1,3}\$?\d+|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\w.(!])/g

/** Returns the index of a column from its letters. The index starts at 0. */
export function columnAt(letters: string): number {
  return [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1
}

/** Returns a formula as it is when copied `down` rows and `right` columns. Parts with a `$` stay the same. */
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
