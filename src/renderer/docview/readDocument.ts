import type { DocKind } from '../../shared/documents/kinds.ts'
import { decodeText } from '../../shared/panels/text.ts'
import { readCsv } from './csv.ts'
import { readDocx } from './docx.ts'
import { cut, DOC_LIMITS, type DocModel } from './model.ts'
import { type Bools, readXlsx } from './xlsx.ts'

/**
 * Reads a file for display. Throws when the file can't be read. Files are untrusted, so only the sandboxed page that
 * shows them may call this function.
 */
export function readDocument(kind: DocKind, bytes: Uint8Array, bools: Bools): DocModel {
  if (kind === 'docx') return readDocx(bytes)
  if (kind === 'xlsx') return readXlsx(bytes, bools)
  if (kind === 'csv') return readCsv(textOf(bytes))
  return readText(bytes)
}

/** Decodes a text. Many programs still write encodings that are older than UTF-8. */
function textOf(bytes: Uint8Array): string {
  const decoded = decodeText(bytes)
  if (decoded.kind === 'text' && decoded.encoding !== 'latin1') return decoded.text
  const utf8 = new TextDecoder().decode(bytes)
  return decoded.kind === 'binary' || isMostlyUtf8(utf8) ? utf8 : decoded.text
}

/** Returns true when most characters beyond ASCII are valid. A log may be cut in the middle of a character. */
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

/** Reads a plain text. Markdown is also shown as it is written. */
export function readText(bytes: Uint8Array): DocModel {
  const text = textOf(bytes).replace(/^\ufeff/, '')
  return { kind: 'text', text: cut(text, DOC_LIMITS.text), truncated: text.length > DOC_LIMITS.text }
}
