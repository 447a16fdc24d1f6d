import { cut, DOC_LIMITS, type DocModel, padRows } from './model.ts'

const SEPARATORS = [',', ';', '\t']

function countOf(letter: string, line: string): number {
  let count = 0
  for (let at = line.indexOf(letter); at >= 0; at = line.indexOf(letter, at + 1)) count++
  return count
}

/** Returns the separator that occurs most often in the first line. */
export function separatorOf(line: string): string {
  const counts = SEPARATORS.map((separator) => countOf(separator, line))
  return SEPARATORS[counts.indexOf(Math.max(...counts))] ?? ','
}

/** Reads a table in plain text, and stops at the limits of what is shown. */
export function readCsv(content: string): DocModel {
  const text = content.replace(/^\ufeff/, '')
  const firstEnd = text.indexOf('\n')
  const separator = separatorOf(firstEnd < 0 ? text : text.slice(0, firstEnd))
  const rows: string[][] = []
  let truncated = false
  let row: string[] = []
  let field = ''
  let quoted = false

  // One item more than the limit is stored, to know that something is missing. A row may have as many fields as the
  // file has characters, and a field may be as long as the file.
  const endField = () => {
    if (row.length <= DOC_LIMITS.cols) row.push(cut(field, DOC_LIMITS.cell))
    field = ''
  }
  const endRow = () => {
    endField()
    if (rows.length < DOC_LIMITS.rows) rows.push(row.slice(0, DOC_LIMITS.cols))
    else truncated = true
    truncated ||= row.length > DOC_LIMITS.cols
    row = []
  }
  const add = (letter: string) => {
    if (field.length <= DOC_LIMITS.cell) field += letter
  }

  for (let at = 0; at < text.length && !truncated; at++) {
    const letter = text.charAt(at)
    if (quoted) {
      if (letter !== '"') add(letter)
      else if (text[at + 1] === '"') {
        add('"')
        at++
      } else quoted = false
    } else if (letter === '"' && field === '') quoted = true
    else if (letter === separator) endField()
    else if (letter === '\n' || letter === '\r') {
      if (letter === '\r' && text[at + 1] === '\n') at++
      endRow()
    } else add(letter)
  }
  if (!truncated && (field !== '' || row.length > 0)) endRow()
  return { kind: 'sheets', sheets: [{ name: '', rows: padRows(rows), truncated }], truncated }
}
