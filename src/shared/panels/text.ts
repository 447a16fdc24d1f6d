/** Decodes project files for the editor, and encodes its text for the disk. */

/** `latin1` stands for every other encoding: such a file is shown as windows-1252 and is read-only. */
export type TextEncoding = 'utf8' | 'utf8bom' | 'utf16le' | 'utf16be' | 'latin1'

type DecodedText =
  | { readonly kind: 'text'; readonly text: string; readonly encoding: TextEncoding; readonly readOnly: boolean }
  | { readonly kind: 'binary' }

const MARKS = { utf8bom: [0xef, 0xbb, 0xbf], utf16le: [0xff, 0xfe], utf16be: [0xfe, 0xff] } as const

/** How many bytes from the start are searched for a zero byte, which marks a binary file. */
const BINARY_TEST_BYTES = 8192

function startsWith(bytes: Uint8Array, mark: readonly number[]): boolean {
  return mark.every((byte, at) => bytes[at] === byte)
}

function looksBinary(bytes: Uint8Array): boolean {
  if (startsWith(bytes, MARKS.utf16le) || startsWith(bytes, MARKS.utf16be)) return false
  return bytes.subarray(0, BINARY_TEST_BYTES).includes(0)
}

function strictUtf8(bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return undefined
  }
}

export function decodeText(bytes: Uint8Array): DecodedText {
  const writable = (text: string, encoding: TextEncoding) =>
    ({ kind: 'text', text, encoding, readOnly: false }) as const
  if (startsWith(bytes, MARKS.utf8bom)) {
    const text = strictUtf8(bytes.subarray(3))
    if (text !== undefined) return writable(text, 'utf8bom')
  }
  if (startsWith(bytes, MARKS.utf16le))
    return writable(new TextDecoder('utf-16le').decode(bytes.subarray(2)), 'utf16le')
  if (startsWith(bytes, MARKS.utf16be))
    return writable(new TextDecoder('utf-16be').decode(bytes.subarray(2)), 'utf16be')
  if (looksBinary(bytes)) return { kind: 'binary' }
  const text = strictUtf8(bytes)
  if (text !== undefined) return writable(text, 'utf8')
  return { kind: 'text', text: new TextDecoder('windows-1252').decode(bytes), encoding: 'latin1', readOnly: true }
}

function encodeUtf16(text: string, mark: readonly number[], littleEndian: boolean): Uint8Array {
  const bytes = new Uint8Array(2 + 2 * text.length)
  bytes.set(mark)
  const view = new DataView(bytes.buffer)
  for (let at = 0; at < text.length; at++) view.setUint16(2 + 2 * at, text.charCodeAt(at), littleEndian)
  return bytes
}

/** Encodes text for the disk. Throws for `latin1`, which is read-only, so callers check the encoding first. */
export function encodeText(text: string, encoding: TextEncoding): Uint8Array {
  switch (encoding) {
    case 'utf8':
      return new TextEncoder().encode(text)
    case 'utf8bom':
      return new TextEncoder().encode(`\ufeff${text}`)
    case 'utf16le':
      return encodeUtf16(text, MARKS.utf16le, true)
    case 'utf16be':
      return encodeUtf16(text, MARKS.utf16be, false)
    default:
      throw new Error('encodage non pris en charge')
  }
}

/** Returns the stamp of a file's content: its length and an FNV-1a hash. A save names the content that it replaces. */
export function fingerprint(bytes: Uint8Array): string {
  let hash = 0x811c9dc5
  for (let at = 0; at < bytes.length; at++) hash = Math.imul(hash ^ (bytes[at] as number), 0x01000193)
  return `${bytes.length.toString(16)}-${(hash >>> 0).toString(16).padStart(8, '0')}`
}

/** Returns true when the fingerprint can belong to content of `size` bytes. */
export function isOfSize(stamp: string, size: number): boolean {
  return stamp.startsWith(`${size.toString(16)}-`)
}
