/** Removes metadata from pictures that leave the computer, such as where and how they were made. */

export const PNG_SIGNATURE: readonly number[] = [137, 80, 78, 71, 13, 10, 26, 10]

const KEPT_CHUNKS: ReadonlySet<string> = new Set(['IHDR', 'PLTE', 'tRNS', 'IDAT', 'IEND'])

/** The bytes of a chunk besides its data: length, type and checksum. */
const FRAME_BYTES = 12
const MAX_LENGTH = 2 ** 31 - 1

interface PngChunk {
  readonly type: string
  /** The offset of the chunk's length field. */
  readonly start: number
  /** The offset after the chunk's checksum, which is not verified. */
  readonly end: number
}

/** Returns the chunks of a PNG up to its end chunk. Undefined if the file is not a PNG or is incomplete. */
export function pngChunks(bytes: Uint8Array): PngChunk[] | undefined {
  if (!PNG_SIGNATURE.every((byte, at) => bytes[at] === byte)) return undefined
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const chunks: PngChunk[] = []
  for (let start = PNG_SIGNATURE.length; start + FRAME_BYTES <= bytes.length; ) {
    const length = view.getUint32(start)
    const end = start + FRAME_BYTES + length
    const type = String.fromCharCode(...bytes.subarray(start + 4, start + 8))
    if (length > MAX_LENGTH || end > bytes.length || !/^[A-Za-z]{4}$/.test(type)) return undefined
    chunks.push({ type, start, end })
    if (type === 'IEND') return chunks[0]?.type === 'IHDR' ? chunks : undefined
    start = end
  }
  return undefined
}

/** Returns the picture without texts, times, places, profiles, and data after its end. Undefined if it is not a PNG. */
export function stripPngMetadata(bytes: Uint8Array): Uint8Array | undefined {
  const kept = pngChunks(bytes)?.filter(({ type }) => KEPT_CHUNKS.has(type))
  if (!kept) return undefined
  const size = kept.reduce((sum, { start, end }) => sum + end - start, PNG_SIGNATURE.length)
  const bare = new Uint8Array(size)
  bare.set(PNG_SIGNATURE)
  let at = PNG_SIGNATURE.length
  for (const { start, end } of kept) {
    bare.set(bytes.subarray(start, end), at)
    at += end - start
  }
  return bare
}

export function pngIsBare(bytes: Uint8Array): boolean {
  return pngChunks(bytes)?.every(({ type }) => KEPT_CHUNKS.has(type)) ?? false
}
