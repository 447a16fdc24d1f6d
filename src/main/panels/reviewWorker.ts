import { isRecord } from '../../shared/core/json.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { countReview, type ReviewCount, UNKNOWN_COUNT } from './reviewCount.ts'

/**
 * The script of the review worker process. It counts changed lines there, because that could block the main process.
 */

const MAX_ITEMS = 500

const versionOf = (value: unknown) => (value instanceof Uint8Array ? value : null)

function count(item: unknown): ReviewCount {
  if (!isRecord(item)) return UNKNOWN_COUNT
  try {
    return countReview(versionOf(item.base), versionOf(item.current))
  } catch {
    return UNKNOWN_COUNT
  }
}

process.parentPort.on('message', ({ data }) => {
  const { id, items } = readMembers(data) ?? {}
  if (typeof id !== 'number' || !Array.isArray(items)) return
  process.parentPort.postMessage({ id, results: items.slice(0, MAX_ITEMS).map(count) })
})
