import { diffOps } from '../../shared/core/lineDiff.ts'

/** The lines `start` to `end` of a text (without `end`), and the lines that replace them in another version. */
interface Change {
  readonly start: number
  readonly end: number
  readonly lines: readonly string[]
}

export function changedLines(before: readonly string[], after: readonly string[]): Change[] {
  const changes: Change[] = []
  let open: { start: number; end: number; lines: string[] } | undefined
  for (const { type, a, b } of diffOps(before, after)) {
    if (type === 'same') {
      open = undefined
      continue
    }
    if (!open) {
      open = { start: a, end: a, lines: [] }
      changes.push(open)
    }
    if (type === 'del') open.end = a + 1
    else open.lines.push(after[b] ?? '')
  }
  return changes
}

const LINE_END = /\r\n|\r|\n/

/** Returns the lines of a text. The last one is empty when the text ends with a line break. */
const linesOf = (text: string) => text.split(LINE_END)

/** Returns the line break of a text: `\r\n` if at least one line has it. */
export const lineEndOf = (text: string) => (text.includes('\r\n') ? '\r\n' : '\n')

/**
 * Restores the line breaks of a file that mixes them, because the editor component gives all lines the same one. A new
 * line gets the line break of the line above it.
 */
export function withOwnLineEnds(before: string, text: string): string {
  const ends = before.match(new RegExp(LINE_END, 'g')) ?? []
  if (ends.every((end) => end === ends[0] && end !== '\r')) return text
  const lines = linesOf(text)
  const parts: string[] = []
  const add = (line: string, older: number) => {
    const isLast = parts.length === lines.length - 1
    const end = isLast ? '' : (ends[Math.max(0, Math.min(older, ends.length - 1))] ?? '')
    // After a lone `\r`, the `\n` of an empty line would belong to the line above, and the empty line would be lost.
    const wouldJoin = line === '' && end === '\n' && parts.at(-1)?.endsWith('\r')
    parts.push(line + (wouldJoin ? '\r\n' : end))
  }
  const old = linesOf(before)
  let at = 0
  for (const { start, end, lines: changed } of changedLines(old, lines)) {
    for (; at < start; at++) add(old[at] ?? '', at)
    for (const [index, line] of changed.entries()) add(line, Math.min(start + index, end - 1))
    at = end
  }
  for (; at < old.length; at++) add(old[at] ?? '', at)
  return parts.join('')
}

/**
 * Merges two changed versions of a text. Returns undefined when they changed the same or adjacent lines differently, so
 * that the person must choose.
 */
export function mergeWithDisk(base: string, mine: string, theirs: string): string | undefined {
  const old = linesOf(base)
  const changes = [mine, theirs].flatMap((text, side) =>
    changedLines(old, linesOf(text)).map((change) => ({ ...change, side })),
  )
  changes.sort((a, b) => a.start - b.start || a.end - b.end)

  const parts: (readonly string[])[] = []
  let at = 0
  for (let next = 0; next < changes.length; ) {
    const first = next
    const start = changes[first]?.start ?? 0
    let end = start
    // Changes that touch each other are merged as one.
    for (; next < changes.length && (next === first || (changes[next]?.start ?? 0) <= end); next++) {
      end = Math.max(end, changes[next]?.end ?? 0)
    }
    const group = changes.slice(first, next)
    const versions = [0, 1].flatMap((side) => {
      const own = group.filter((change) => change.side === side)
      return own.length > 0 ? [applied(old, start, end, own)] : []
    })
    const [version = [], other] = versions
    if (other && !sameLines(version, other)) return undefined
    parts.push(old.slice(at, start), version)
    at = end
  }
  parts.push(old.slice(at))
  return parts.flat().join(lineEndOf(mine))
}

/** Returns the lines `start` to `end` with these changes applied. */
function applied(old: readonly string[], start: number, end: number, changes: readonly Change[]): readonly string[] {
  const parts: (readonly string[])[] = []
  let at = start
  for (const change of changes) {
    parts.push(old.slice(at, change.start), change.lines)
    at = change.end
  }
  return [...parts, old.slice(at, end)].flat()
}

function sameLines(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((line, at) => line === b[at])
}
