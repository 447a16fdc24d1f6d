import { diffOps } from '../core/lineDiff.ts'

/** A text with more lines is kept or abandoned only as a whole. */
const MAX_REVIEW_LINES = 50_000
const MAX_HUNK_ID = 128

/** One run of changed lines between an earlier text and a current one. Lines count from 0. */
export interface ReviewHunk {
  /** Names the hunk as long as its lines and their places stay the same, whatever changes elsewhere. */
  readonly id: string
  readonly oldStart: number
  readonly oldCount: number
  readonly newStart: number
  readonly newCount: number
  readonly added: number
  readonly removed: number
}

/** The lines of a text, each with its line end: a changed line end is a changed line. */
export function splitLines(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? []
}

function hashOf(text: string): string {
  let hash = 0x811c9dc5
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  return (hash >>> 0).toString(16).padStart(8, '0')
}

/** What changed from one text to the other; nothing when they are too long to tell. */
export function reviewHunks(base: string, current: string): ReviewHunk[] | undefined {
  const [old, young] = [splitLines(base), splitLines(current)]
  if (Math.max(old.length, young.length) > MAX_REVIEW_LINES) return undefined
  const hunks: ReviewHunk[] = []
  let run: { a: number; b: number; removed: number; added: number } | undefined
  const close = () => {
    if (run) hunks.push(hunkOf(old, young, run))
    run = undefined
  }
  for (const { type, a, b } of diffOps(old, young)) {
    if (type === 'same') {
      close()
      continue
    }
    run ??= { a, b, removed: 0, added: 0 }
    run[type === 'del' ? 'removed' : 'added'] += 1
  }
  close()
  return hunks
}

function hunkOf(
  old: readonly string[],
  young: readonly string[],
  { a, b, removed, added }: { a: number; b: number; removed: number; added: number },
): ReviewHunk {
  const hashes = hashOf(old.slice(a, a + removed).join('')) + hashOf(young.slice(b, b + added).join(''))
  const id = `${a}.${b}.${removed}.${added}.${hashes}`
  return { id, oldStart: a, oldCount: removed, newStart: b, newCount: added, added, removed }
}

export function findHunk(base: string, current: string, id: unknown): ReviewHunk | undefined {
  if (typeof id !== 'string' || id.length > MAX_HUNK_ID) return undefined
  return reviewHunks(base, current)?.find((hunk) => hunk.id === id)
}

/** The earlier text with that one hunk accepted. */
export function keepHunk(base: string, current: string, hunk: ReviewHunk): string {
  const { oldStart, oldCount, newStart, newCount } = hunk
  return splitLines(base)
    .toSpliced(oldStart, oldCount, ...splitLines(current).slice(newStart, newStart + newCount))
    .join('')
}

/** The current text with that one hunk undone. */
export function revertHunk(base: string, current: string, hunk: ReviewHunk): string {
  const { oldStart, oldCount, newStart, newCount } = hunk
  return splitLines(current)
    .toSpliced(newStart, newCount, ...splitLines(base).slice(oldStart, oldStart + oldCount))
    .join('')
}

/**
 * The earlier text with what somebody else changed in the current one since. Where they changed lines of a hunk, or lines that
 * touch one, the earlier text stays.
 */
export function carryEdits(base: string, current: string, edited: string): string {
  const hunks = reviewHunks(base, current)
  const edits = reviewHunks(current, edited)
  if (!hunks || !edits) return base
  const lines = splitLines(base)
  const editedLines = splitLines(edited)
  // From the end, so that the places of those before stay right.
  for (const { oldStart: start, oldCount, newStart, newCount } of edits.toReversed()) {
    if (hunks.some((hunk) => hunk.newStart <= start + oldCount && start <= hunk.newStart + hunk.newCount)) continue
    const before = countLines(hunks.filter((hunk) => hunk.newStart < start))
    lines.splice(start + before.removed - before.added, oldCount, ...editedLines.slice(newStart, newStart + newCount))
  }
  return lines.join('')
}

export function countLines(hunks: readonly ReviewHunk[]): { added: number; removed: number } {
  const sum = (field: 'added' | 'removed') => hunks.reduce((total, hunk) => total + hunk[field], 0)
  return { added: sum('added'), removed: sum('removed') }
}
