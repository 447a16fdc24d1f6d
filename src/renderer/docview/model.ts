/** What is drawn of a document, in a form that doesn't depend on the program that wrote it, and the limits for it. */

export const DOC_LIMITS = {
  /** Blocks of a text document, and characters of each paragraph and of all blocks together. */
  blocks: 5000,
  blockText: 20_000,
  totalChars: 5_000_000,
  /** Sheets, rows and columns of tables, and characters of a cell. */
  sheets: 30,
  rows: 2000,
  cols: 60,
  cell: 1000,
  /** Cells in all tables of a text document. Empty cells have no characters, but take as much space as others. */
  cells: 120_000,
  /** Characters of a plain text. */
  text: 2_000_000,
  /** Bytes that one part of an archive may unpack to, and all parts that are read. */
  part: 64 * 1024 * 1024,
  unzipped: 128 * 1024 * 1024,
} as const

export type Rows = readonly (readonly string[])[]

export type DocBlock =
  | { readonly type: 'heading'; readonly level: number; readonly text: string }
  | { readonly type: 'paragraph'; readonly text: string }
  | { readonly type: 'item'; readonly level: number; readonly text: string }
  | { readonly type: 'table'; readonly rows: Rows }

export interface DocSheet {
  readonly name: string
  /** All rows have the same length. */
  readonly rows: Rows
  readonly truncated: boolean
}

/**
 * What is drawn of a document. `truncated` is true when a limit left something out, and `hasMore` when there is content
 * that a text can't show, such as pictures.
 */
export type DocModel = {
  readonly truncated: boolean
} & (
  | { readonly kind: 'blocks'; readonly blocks: readonly DocBlock[]; readonly hasMore: boolean }
  | { readonly kind: 'sheets'; readonly sheets: readonly DocSheet[] }
  | { readonly kind: 'text'; readonly text: string }
)

/** Returns the text, or its beginning with an ellipsis when it is too long. */
export function cut(text: string, max: number): string {
  return text.length > max ? `${text.slice(0, max - 1)}…` : text
}

/** Fills shorter rows with empty cells, so that all rows have the same length. */
export function padRows(rows: string[][]): Rows {
  const width = rows.reduce((most, row) => Math.max(most, row.length), 0)
  for (const row of rows) while (row.length < width) row.push('')
  return rows
}
