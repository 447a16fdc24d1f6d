import { extensionOf } from './files.ts'

/** The kinds of documents that the application can show, and how it recognises them. */

export const MAX_DOC_BYTES = 50 * 1024 * 1024

export type DocKind = 'pdf' | 'docx' | 'xlsx' | 'csv' | 'image' | 'markdown' | 'text'

const KINDS: ReadonlyMap<string, DocKind> = new Map([
  ['pdf', 'pdf'],
  ['docx', 'docx'],
  ['xlsx', 'xlsx'],
  ['csv', 'csv'],
  ['png', 'image'],
  ['jpg', 'image'],
  ['jpeg', 'image'],
  ['gif', 'image'],
  ['webp', 'image'],
  ['md', 'markdown'],
  ['markdown', 'markdown'],
  ['txt', 'text'],
  ['log', 'text'],
])

const IMAGE_TYPES: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
])

const PDF_MARK = '%PDF-'
/** Some programs write a few lines before the mark. */
const PDF_MARK_WITHIN = 1024
const ZIP_MARK = [0x50, 0x4b, 0x03, 0x04]

export function docKindOf(name: string): DocKind | undefined {
  return KINDS.get(extensionOf(name))
}

export function imageType(name: string): string | undefined {
  return IMAGE_TYPES.get(extensionOf(name))
}

/** Returns true when the content can be of that kind. Only some kinds begin with a fixed mark. */
export function looksLike(kind: DocKind, bytes: Uint8Array): boolean {
  if (kind === 'pdf') return String.fromCharCode(...bytes.subarray(0, PDF_MARK_WITHIN)).includes(PDF_MARK)
  if (kind === 'docx' || kind === 'xlsx') return ZIP_MARK.every((byte, at) => bytes[at] === byte)
  return true
}
