/** The maximum number of deleted and added lines in a shortest edit script. Larger changes get a coarse one. */
export const MAX_EDIT = 2000

/** The default limit for the lines in the hunks of one diff. */
const MAX_DIFF_LINES = 4000

/** The maximum number of equal lines that one search follows. Very repetitive texts would otherwise take seconds. */
const MAX_FOLLOWED = 30_000_000

/** For `del`, `b` is the position in the new lines; for `add`, `a` is the position in the old lines. */
export interface EditOp {
  type: 'same' | 'del' | 'add'
  a: number
  b: number
}

export interface DiffLine {
  type: 'same' | 'del' | 'add'
  text: string
  oldNo?: number
  newNo?: number
}

export interface DiffHunk {
  oldStart: number
  newStart: number
  lines: DiffLine[]
}

export interface LineDiff {
  hunks: DiffHunk[]
  /** `added` and `removed` count all lines of the diff, including those that are not in a hunk. */
  added: number
  removed: number
  truncated: boolean
}

/** A run of `count` operations of one type. Neighbouring runs always have different types. */
interface Run extends EditOp {
  count: number
}

/** Splits a text into lines. The kind of line ending and a final line ending make no difference. */
export function split(text: string | null | undefined): string[] {
  if (!text) return []
  const lines = (text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text).split('\n')
  if (lines.at(-1) === '') lines.pop()
  return lines
}

/** Returns the shortest edit script, or undefined when it needs more than `MAX_EDIT` edits. */
export function myers(a: readonly string[], b: readonly string[]): EditOp[] | undefined {
  const runs = shortestRuns(a, b)
  return runs && expand(runs)
}

/** Returns a simple edit script: everything between the common start and the common end is deleted, then added. */
export function coarse(a: readonly string[], b: readonly string[]): EditOp[] {
  return expand(coarseRuns(a, b))
}

export function diffOps(a: readonly string[], b: readonly string[]): EditOp[] {
  return expand(shortestRuns(a, b) ?? coarseRuns(a, b))
}

export function diffText(
  oldText: string | null | undefined,
  newText: string | null | undefined,
  context = 3,
  maxLines = MAX_DIFF_LINES,
): LineDiff {
  const a = split(oldText)
  const b = split(newText)
  const runs = shortestRuns(a, b) ?? coarseRuns(a, b)
  const diff: LineDiff = { hunks: [], added: 0, removed: 0, truncated: false }
  for (const run of runs) {
    if (run.type === 'add') diff.added += run.count
    if (run.type === 'del') diff.removed += run.count
  }

  let hunk: DiffHunk | undefined
  let left = maxLines
  /** Adds the lines `from` to `to` of a run to the current hunk. Returns false when the limit is reached. */
  const show = (run: Run, from: number, to: number): boolean => {
    for (let i = from; i < to; i++) {
      if (left <= 0) {
        diff.truncated = true
        return false
      }
      left--
      const line = lineOf(run, i, a, b)
      if (!hunk) {
        hunk = {
          oldStart: position(run.a, run.type !== 'add', i),
          newStart: position(run.b, run.type !== 'del', i),
          lines: [],
        }
        diff.hunks.push(hunk)
      }
      hunk.lines.push(line)
    }
    return true
  }
  for (const [index, run] of runs.entries()) {
    if (run.type !== 'same') {
      if (!show(run, 0, run.count)) break
      continue
    }
    const after = index > 0 ? Math.min(context, run.count) : 0
    const before = index < runs.length - 1 ? Math.max(run.count - context, after) : run.count
    if (!show(run, 0, after)) break
    if (before > after) hunk = undefined
    if (!show(run, before, run.count)) break
  }
  return diff
}

/** Returns the 1-based line number of the `i`th operation of a run. */
function position(start: number, moves: boolean, i: number): number {
  return start + (moves ? i : 0) + 1
}

function lineOf(run: Run, i: number, a: readonly string[], b: readonly string[]): DiffLine {
  if (run.type === 'add') return { type: 'add', text: b[run.b + i] ?? '', newNo: run.b + i + 1 }
  const text = a[run.a + i] ?? ''
  if (run.type === 'del') return { type: 'del', text, oldNo: run.a + i + 1 }
  return { type: 'same', text, oldNo: run.a + i + 1, newNo: run.b + i + 1 }
}

function expand(runs: readonly Run[]): EditOp[] {
  const ops: EditOp[] = []
  for (const { type, a, b, count } of runs) {
    for (let i = 0; i < count; i++) ops.push({ type, a: type === 'add' ? a : a + i, b: type === 'del' ? b : b + i })
  }
  return ops
}

/** Gives equal lines equal numbers, because the search compares numbers faster than texts. */
function numberLines(a: readonly string[], b: readonly string[]): [Int32Array, Int32Array] {
  const known = new Map<string, number>()
  const numbers = (lines: readonly string[]) => {
    const result = new Int32Array(lines.length)
    for (let i = 0; i < lines.length; i++) {
      const line = lines[i] ?? ''
      let number = known.get(line)
      if (number === undefined) {
        number = known.size
        known.set(line, number)
      }
      result[i] = number
    }
    return result
  }
  return [numbers(a), numbers(b)]
}

function shortestRuns(a: readonly string[], b: readonly string[]): Run[] | undefined {
  if (Math.abs(a.length - b.length) > MAX_EDIT) return undefined
  const [allOld, allYoung] = numberLines(a, b)
  // A line that the other text doesn't contain is certainly deleted or added, so the search skips it.
  const oldAt = shared(allOld, allYoung)
  const youngAt = shared(allYoung, allOld)
  const certain = a.length - oldAt.length + b.length - youngAt.length
  if (certain > MAX_EDIT) return undefined
  const old = oldAt.map((at) => allOld[at] as number)
  const young = youngAt.map((at) => allYoung[at] as number)
  const found = search(old, young, MAX_EDIT - certain)
  if (!found || certain === 0) return found

  const runs: Run[] = []
  const push = (type: Run['type'], x: number, y: number, count: number) => {
    const last = runs.at(-1)
    if (count === 0) return
    if (last?.type === type) last.count += count
    else runs.push({ type, a: x, b: y, count })
  }
  let [x, y] = [0, 0]
  const skipTo = (toX: number, toY: number) => {
    push('del', x, y, toX - x)
    push('add', toX, y, toY - y)
    x = toX
    y = toY
  }
  for (const { type, a: from, b: to, count } of found) {
    for (let i = 0; type === 'same' && i < count; i++) {
      skipTo(oldAt[from + i] as number, youngAt[to + i] as number)
      push('same', x++, y++, 1)
    }
  }
  skipTo(a.length, b.length)
  return runs
}

/** Returns the positions of the lines that the other text contains too. */
function shared(lines: Int32Array, others: Int32Array): Int32Array {
  const known = new Set(others)
  const at = new Int32Array(lines.length)
  let count = 0
  for (let i = 0; i < lines.length; i++) if (known.has(lines[i] as number)) at[count++] = i
  return at.subarray(0, count)
}

/**
 * Runs Myers' greedy search, forward. `furthest` holds the furthest old line reached on each diagonal (old minus new
 * line). Each pass saves only the diagonals that it can reach, so the memory depends on the number of edits and not on
 * the size of the texts.
 */
function search(old: Int32Array, young: Int32Array, maxEdit: number): Run[] | undefined {
  const [x1, y1] = [old.length, young.length]
  const zero = Math.min(x1 + y1, maxEdit) + 1
  const furthest = new Int32Array(2 * zero + 1)
  const saved: Int32Array[] = []
  let followed = 0
  for (let d = 0; d <= maxEdit; d++) {
    saved.push(furthest.slice(zero - d, zero + d + 1))
    for (let k = -d; k <= d; k += 2) {
      const right = furthest[zero + k - 1] as number
      const down = furthest[zero + k + 1] as number
      const start = goesDown(right, down, k, d) ? down : right + 1
      let x = start
      while (x < x1 && x - k < y1 && old[x] === young[x - k]) x++
      furthest[zero + k] = x
      if (x >= x1 && x - k >= y1) return wayBack(saved, x1, y1)
      followed += x - start
      if (followed > MAX_FOLLOWED) return undefined
    }
  }
  return undefined
}

/** Returns true when pass `d` reaches diagonal `k` by an addition (from `k + 1`), not by a deletion (from `k - 1`). */
function goesDown(right: number, down: number, k: number, d: number): boolean {
  return k === -d || (k !== d && right < down)
}

function wayBack(saved: readonly Int32Array[], x1: number, y1: number): Run[] {
  const runs: Run[] = []
  const push = (type: Run['type'], a: number, b: number, count: number) => {
    const last = runs.at(-1)
    if (count === 0) return
    if (last?.type === type) Object.assign(last, { a, b, count: last.count + count })
    else runs.push({ type, a, b, count })
  }
  let [x, y] = [x1, y1]
  for (let d = saved.length - 1; d > 0; d--) {
    const furthest = saved[d] as Int32Array
    const k = x - y
    const down = goesDown(furthest[d + k - 1] as number, furthest[d + k + 1] as number, k, d)
    const fromK = down ? k + 1 : k - 1
    const fromX = furthest[d + fromK] as number
    const fromY = fromX - fromK
    const equal = x - (down ? fromX : fromX + 1)
    push('same', x - equal, y - equal, equal)
    push(down ? 'add' : 'del', fromX, fromY, 1)
    x = fromX
    y = fromY
  }
  push('same', 0, 0, x)
  return runs.reverse()
}

function coarseRuns(a: readonly string[], b: readonly string[]): Run[] {
  const shorter = Math.min(a.length, b.length)
  let start = 0
  while (start < shorter && a[start] === b[start]) start++
  let end = 0
  while (end < shorter - start && a[a.length - 1 - end] === b[b.length - 1 - end]) end++
  const runs: Run[] = [
    { type: 'same', a: 0, b: 0, count: start },
    { type: 'del', a: start, b: start, count: a.length - end - start },
    { type: 'add', a: a.length - end, b: start, count: b.length - end - start },
    { type: 'same', a: a.length - end, b: b.length - end, count: end },
  ]
  return runs.filter((run) => run.count > 0)
}
