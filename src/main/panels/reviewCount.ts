import { countLines, reviewHunks } from '../../shared/panels/hunks.ts'
import { decodeText, type TextEncoding } from '../../shared/panels/text.ts'

/** A larger version of a file is not read for the list of changed files. */
export const MAX_REVIEW_BYTES = 8 * 1024 * 1024
/** What one list reads in all. */
export const MAX_REVIEW_TOTAL = 64 * 1024 * 1024
/** How many files the list names. */
export const MAX_REVIEW_FILES = 200

/** One file in both versions; null where there was none. */
export interface ReviewItem {
  readonly base: Uint8Array | null
  readonly current: Uint8Array | null
}

export interface ReviewCount {
  /** Nothing is left of the change. */
  readonly same: boolean
  readonly added: number
  readonly removed: number
  /** The lines could not be counted. */
  readonly unknown?: true
}

export const UNKNOWN_COUNT: ReviewCount = { same: false, added: 0, removed: 0, unknown: true }

/** Whether a version of that size may be read, which then takes its part of the budget. */
export function shouldRead(size: number | undefined, budget: { left: number }): boolean {
  const bytes = size ?? 0
  if (bytes > MAX_REVIEW_BYTES || bytes > budget.left) return false
  budget.left -= bytes
  return true
}

interface ReviewText {
  readonly text: string
  /** None for a file that is not there. */
  readonly encoding: TextEncoding | undefined
}

/** A version as text that can be written back; nothing for any other content. */
export function reviewText(bytes: Uint8Array | null | undefined): ReviewText | undefined {
  if (!bytes) return { text: '', encoding: undefined }
  const decoded = decodeText(bytes)
  return decoded.kind === 'text' && !decoded.readOnly ? decoded : undefined
}

/** Whether two versions are the same. An empty file is not the same as none. */
export function isSame(one: Uint8Array | null, other: Uint8Array | null): boolean {
  if (!one || !other) return one === other
  if (one.length !== other.length) return false
  for (let at = 0; at < one.length; at++) if (one[at] !== other[at]) return false
  return true
}

export function countReview(base: Uint8Array | null, current: Uint8Array | null): ReviewCount {
  // Another encoding is a change without a changed line.
  if (isSame(base, current)) return { same: true, added: 0, removed: 0 }
  const [old, young] = [reviewText(base), reviewText(current)]
  const hunks = old && young && reviewHunks(old.text, young.text)
  if (!hunks) return UNKNOWN_COUNT
  return { same: false, ...countLines(hunks) }
}
