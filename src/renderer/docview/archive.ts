import { unzipSync } from 'fflate'

import { DOC_LIMITS } from './model.ts'

/** How many bytes may still be unpacked from an archive, in all calls together. */
export interface Budget {
  left: number
}

/** Returns the wanted parts of an office document as text, except those that are too large. A broken archive throws. */
export function readParts(bytes: Uint8Array, wanted: (name: string) => boolean, budget: Budget): Map<string, string> {
  const files = unzipSync(bytes, {
    filter: ({ name, originalSize, size, compression }) => {
      // An entry that isn't compressed is as long as its data, whatever size the archive claims.
      const length = compression === 0 ? Math.max(originalSize, size) : originalSize
      if (!wanted(name) || length > DOC_LIMITS.part || length > budget.left) return false
      budget.left -= length
      return true
    },
  })
  const decoder = new TextDecoder()
  return new Map(Object.entries(files).map(([name, content]) => [name, decoder.decode(content)]))
}
