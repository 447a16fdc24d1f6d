import type { DocKind } from '../../shared/documents/kinds.ts'
import { decodeText } from '../../shared/panels/text.ts'
import { readCsv } from './csv.ts'
import { readDocx } from './docx.ts'
import { cut, DOC_LIMITS, type DocModel } from './model.ts'
import { type Bools, readXlsx } from './xlsx.ts'

/**
 * What there is to draw of a file. It throws when the file cannot be read. Files come from anywhere: only the sandboxed page
 * that shows one may call this.
 */
export function readDocument(kind: DocKind, bytes: Uint8Array, bools: Bools): DocModel {
  if (kind === 'docx') return readDocx(bytes)
  if (kind === 'xlsx') return readXlsx(bytes, bools)
  if (kind === 'csv') return readCsv(textOf(bytes))
  return readText(bytes)
}

/** Many programs still write in the encodings that came before UTF-8. */
function textOf(bytes: Uint8Array): string {
  const decoded = decodeText(bytes)
  if (decoded.kind === 'text' && decoded.encoding !== 'latin1') return decoded.text
  const utf8 = new TextDecoder().decode(bytes)
  return decoded.kind === 'binary' || isMostlyUtf8(utf8) ? utf8 : decoded.text
}

/** A log may be cut in the middle of a letter; that makes the others no less readable. */
function isMostlyUtf8(text: string): boolean {
  let sound = 0
  let broken = 0
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code === 0xfffd) broken++
    else if (code > 0x7f) sound++
  }
  return sound > broken
}

/** Markdown too is shown as it is written. */
export function readText(bytes: Uint8Array): DocModel {
  const text = textOf(bytes).replace(/^\ufeff/, '')
  return { kind: 'text', text: cut(text, DOC_LIMITS.text), truncated: text.length > DOC_LIMITS.text }
}
