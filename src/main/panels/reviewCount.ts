import { countLines, reviewHunks } from '../../shared/panels/hunks.ts'
import { decodeText, type TextEncoding } from '../../shared/panels/text.ts'

/** The largest version of a file that is read for the list of changed files, in bytes. */
export const MAX_REVIEW_BYTES = 8 * 1024 * 1024
/** How many bytes are read for one list in total. */
export const MAX_REVIEW_TOTAL = 64 * 1024 * 1024
/** How many files the list names. */
export const MAX_REVIEW_FILES = 200

/** The baseline and the current content of a file. Null means that the file doesn't exist in that version. */
export interface ReviewItem {
  readonly base: Uint8Array | null
  readonly current: Uint8Array | null
}

export interface ReviewCount {
  /** True when the current content equals the baseline. */
  readonly same: boolean
  readonly added: number
  readonly removed: number
  /** True when the lines could not be counted. */
  readonly unknown?: true
}

export const UNKNOWN_COUNT: ReviewCount = { same: false, added: 0, removed: 0, unknown: true }

/** Returns true if the budget allows reading a version of this size, and subtracts the size from the budget. */
export function shouldRead(size: number | undefined, budget: { left: number }): boolean {
  const bytes = size ?? 0
  if (bytes > MAX_REVIEW_BYTES || bytes > budget.left) return false
  budget.left -= bytes
  return true
}

interface ReviewText {
  readonly text: string
  /** Undefined when the file doesn't exist. */
  readonly encoding: TextEncoding | undefined
}

/**
 * Decodes a version of a file, or returns undefined if the text can't be written back. A missing file has empty text.
 */
export function reviewText(bytes: Uint8Array | null | undefined): ReviewText | undefined {
  if (!bytes) return { text: '', encoding: undefined }
  const decoded = decodeText(bytes)
  return decoded.kind === 'text' && !decoded.readOnly ? decoded : undefined
}

/** Returns true when two versions are equal. An empty file differs from a missing one. */
export function isSame(one: Uint8Array | null, other: Uint8Array | null): boolean {
  if (!one || !other) return one === other
  if (one.length !== other.length) return false
  for (let at = 0; at < one.length; at++) if (one[at] !== other[at]) return false
  return true
}

export function countReview(base: Uint8Array | null, current: Uint8Array | null): ReviewCount {
  // The bytes are compared, not the lines: a new encoding is a change even if no line has changed.
  if (isSame(base, current)) return { same: true, added: 0, removed: 0 }
  const [old, young] = [reviewText(base), reviewText(current)]
  const hunks = old && young && reviewHunks(old.text, young.text)
  if (!hunks) return UNKNOWN_COUNT
  return { same: false, ...countLines(hunks) }
}
