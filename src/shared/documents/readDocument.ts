import { readCsv } from './csv.ts'
import { readDocx } from './docx.ts'
import type { DocKind } from './kinds.ts'
import { cut, DOC_LIMITS, type DocModel } from './model.ts'
import { type Bools, readXlsx } from './xlsx.ts'

/**
 * What there is to draw of a file. It throws when the file cannot be read. Files come from anywhere: only the sandboxed page
 * that shows one may call this.
 */
export function readDocument(kind: DocKind, bytes: Uint8Array, bools: Bools): DocModel {
  if (kind === 'docx') return readDocx(bytes)
  if (kind === 'xlsx') return readXlsx(bytes, bools)
  if (kind === 'csv') return readCsv(new TextDecoder().decode(bytes))
  return readText(bytes)
}

/** Markdown too is shown as it is written. */
export function readText(bytes: Uint8Array): DocModel {
  const text = new TextDecoder().decode(bytes).replace(/^\ufeff/, '')
  return { kind: 'text', text: cut(text, DOC_LIMITS.text), truncated: text.length > DOC_LIMITS.text }
}
