import { diffOps } from '../core/lineDiff.ts'

/** How many lines a text may have to be reviewed by hunks. Changes to a longer one are kept or reverted as a whole. */
const MAX_REVIEW_LINES = 50_000
const MAX_HUNK_ID = 128

/** One run of changed lines between a baseline and the current text. Line numbers start at 0. */
export interface ReviewHunk {
  /** Stays the same as long as the hunk's lines and their positions do, whatever changes elsewhere in the file. */
  readonly id: string
  readonly oldStart: number
  readonly oldCount: number
  readonly newStart: number
  readonly newCount: number
  readonly added: number
  readonly removed: number
}

/** Splits a text into lines that include their line ends, so that a changed line end counts as a change. */
function splitLines(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? []
}

function hashOf(text: string): string {
  let hash = 0x811c9dc5
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  return (hash >>> 0).toString(16).padStart(8, '0')
}

/** Returns the changes from one text to the other, or undefined when a text is too long. */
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

/** Returns the baseline with this one hunk accepted. */
export function keepHunk(base: string, current: string, hunk: ReviewHunk): string {
  const { oldStart, oldCount, newStart, newCount } = hunk
  return splitLines(base)
    .toSpliced(oldStart, oldCount, ...splitLines(current).slice(newStart, newStart + newCount))
    .join('')
}

/** Returns the current text with this one hunk undone. */
export function revertHunk(base: string, current: string, hunk: ReviewHunk): string {
  const { oldStart, oldCount, newStart, newCount } = hunk
  return splitLines(current)
    .toSpliced(newStart, newCount, ...splitLines(base).slice(oldStart, oldStart + oldCount))
    .join('')
}

/**
 * Applies edits by the person or another program, from `current` to `edited`, to the baseline. Returns undefined when a
 * text is too long. Inserted lines are always carried over. Where an edit changed lines of one of the agent's hunks,
 * the baseline's lines stay.
 */
export function carryEdits(base: string, current: string, edited: string): string | undefined {
  const lineEnd = current.includes('\r\n') ? '\r\n' : '\n'
  // Without a final line end, the last line would count as changed when another line is added after it.
  const [old, young, next] = [base, current, edited].map((text) => (isOpen(text) ? text + lineEnd : text)) as Texts
  const hunks = reviewHunks(old, young)
  const edits = reviewHunks(young, next)
  if (!hunks || !edits) return undefined
  const nextLines = splitLines(next)
  const lines: (string | readonly string[])[] = splitLines(old)
  /** The inserted lines, by the baseline's line that follows them; in a hunk, by the line where the hunk starts. */
  const written = new Map<number, string[]>()
  const isOver = (edit: ReviewHunk) => hunks.some((hunk) => overlap(hunk, edit))
  for (const edit of edits.flatMap((one) => (isOver(one) ? lineByLine(one) : one))) {
    const { oldStart: start, oldCount, newStart, newCount } = edit
    const text = nextLines.slice(newStart, newStart + newCount)
    const before = countLines(hunks.filter((hunk) => hunk.newStart + hunk.newCount <= start))
    const at = start + before.removed - before.added
    if (oldCount === 0) {
      const hunk = hunks.find((one) => one.newStart <= start && start <= one.newStart + one.newCount)
      const place = hunk?.oldStart ?? at
      written.set(place, [...(written.get(place) ?? []), ...text])
    } else if (!isOver(edit)) {
      lines.splice(at, oldCount, text, ...Array.from({ length: oldCount - 1 }, () => []))
    }
  }
  for (const [at, text] of [...written].sort(([a], [b]) => b - a)) {
    const count = hunks.find(({ oldStart }) => oldStart === at)?.oldCount ?? 0
    lines.splice(at, count, joined(lines.slice(at, at + count).flat(), text))
  }
  const carried = lines.flat().join('')
  const endsOpen = isOpen(current) === isOpen(edited) ? isOpen(base) : isOpen(edited)
  return endsOpen ? carried.replace(/\r?\n$/, '') : carried
}

type Texts = [string, string, string]

/** Returns true when the edit changes lines that the hunk added, or lines on both sides of those that it removed. */
function overlap(hunk: ReviewHunk, edit: ReviewHunk): boolean {
  const [from, to] = [edit.oldStart, edit.oldStart + edit.oldCount]
  if (hunk.newCount === 0) return from < hunk.newStart && hunk.newStart < to
  return hunk.newStart < to && from < hunk.newStart + hunk.newCount && edit.oldCount > 0
}

const isOpen = (text: string) => text !== '' && !text.endsWith('\n')

/** Splits an edit that replaces lines by the same number of lines into one edit for each line. */
function lineByLine(edit: ReviewHunk): ReviewHunk[] {
  const { oldStart, oldCount, newStart, newCount } = edit
  if (oldCount !== newCount) return [edit]
  return Array.from({ length: oldCount }, (_, at) => {
    return { ...edit, oldStart: oldStart + at, oldCount: 1, newStart: newStart + at, newCount: 1 }
  })
}

/** Merges two lists of lines. Lines that both contain appear once. */
function joined(old: readonly string[], young: readonly string[]): string[] {
  return diffOps(old, young).map(({ type, a, b }) => (type === 'add' ? young[b] : old[a]) ?? '')
}

export function countLines(hunks: readonly ReviewHunk[]): { added: number; removed: number } {
  const sum = (field: 'added' | 'removed') => hunks.reduce((total, hunk) => total + hunk[field], 0)
  return { added: sum('added'), removed: sum('removed') }
}
