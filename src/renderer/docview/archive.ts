import { unzipSync } from 'fflate'

import { DOC_LIMITS } from './model.ts'

/** The bytes that may still be unpacked from an archive, however often it is read. */
export interface Budget {
  left: number
}

/** The wanted parts of an office document, as text. What would unpack to too much is left out; a broken archive throws. */
export function readParts(bytes: Uint8Array, wanted: (name: string) => boolean, budget: Budget): Map<string, string> {
  const files = unzipSync(bytes, {
    filter: ({ name, originalSize, size, compression }) => {
      // What is stored as it is comes out as long as it went in, whatever the archive says.
      const length = compression === 0 ? Math.max(originalSize, size) : originalSize
      if (!wanted(name) || length > DOC_LIMITS.part || length > budget.left) return false
      budget.left -= length
      return true
    },
  })
  const decoder = new TextDecoder()
  return new Map(Object.entries(files).map(([name, content]) => [name, decoder.decode(content)]))
}
