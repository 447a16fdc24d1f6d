import { carryEdits } from '../../shared/panels/hunks.ts'
import { renamedPath } from '../../shared/panels/tabs.ts'
import { encodeText } from '../../shared/panels/text.ts'
import type { Baseline } from './baselines.ts'
import { isSame, MAX_REVIEW_TOTAL, reviewText } from './reviewCount.ts'

/** What edits by the person or by git mean for a file that the agent changed. */

/**
 * Returns the baseline after an edit that turned `before` into `after`: the old baseline with the same edit. The
 * agent's changes are then still the difference between the baseline and the file. Returns undefined if a content that
 * it needs is unknown, too long or not text.
 */
export function carriedBaseline(base: Baseline, before: Baseline, after: Baseline): Baseline {
  if (base === undefined || after === undefined) return undefined
  if (isSame(base, after)) return base
  if (before === undefined) return undefined
  if (isSame(before, after)) return base
  if (isSame(base, before)) return after
  const [old, current, edited] = [reviewText(base), reviewText(before), reviewText(after)]
  const text = old && current && edited && carryEdits(old.text, current.text, edited.text)
  if (text === undefined) return undefined
  if (text === old?.text) return base
  return base === null && text.trim() === '' ? null : encodeText(text, old?.encoding ?? edited?.encoding ?? 'utf8')
}

/** A file from which the agent's changes were taken away. */
interface Aside {
  readonly base: Uint8Array | null
  /** The content with the agent's changes. */
  readonly left: Uint8Array | null
}

const MAX_FILES = 2000
/** Two versions of every file that one review can read. */
const MAX_BYTES = 2 * MAX_REVIEW_TOTAL

/**
 * Keeps the agent's changes that the person or git took away as a whole, for example with `git stash`. If `git stash
 * pop` brings them back, they are recognised as the agent's. Drops the oldest files when there are too many.
 */
export class AsideChanges {
  readonly #maxFiles: number
  readonly #maxBytes: number
  readonly #files = new Map<string, Aside>()
  #bytes = 0

  constructor(maxFiles = MAX_FILES, maxBytes = MAX_BYTES) {
    this.#maxFiles = maxFiles
    this.#maxBytes = maxBytes
  }

  has(path: string): boolean {
    return this.#files.has(path)
  }

  add(path: string, aside: Aside): void {
    this.delete(path)
    this.#files.set(path, aside)
    this.#bytes += sizeOf(aside)
    for (const oldest of this.#files.keys()) {
      if (this.#files.size <= this.#maxFiles && this.#bytes <= this.#maxBytes) return
      this.delete(oldest)
    }
  }

  delete(path: string): void {
    const aside = this.#files.get(path)
    if (!aside) return
    this.#files.delete(path)
    this.#bytes -= sizeOf(aside)
  }

  /** Adds the changes that another connection leaves behind, except in files that this one already has. */
  takeOver(left: AsideChanges): void {
    for (const [path, aside] of left.#files) if (!this.has(path)) this.add(path, aside)
  }

  /** Moves the changes to the new names after the person renamed a file or folder. */
  renamed(from: string, to: string): void {
    for (const [path, aside] of [...this.#files]) {
      const now = renamedPath(path, from, to)
      if (now === path) continue
      this.delete(path)
      this.add(now, aside)
    }
  }

  /**
   * Returns true if an edit that turned `before` into `after` brought the agent's changes back, also into a newer text.
   */
  isBack(path: string, before: Baseline, after: Baseline): boolean {
    const aside = this.#files.get(path)
    if (!aside || before === undefined || after === undefined) return false
    const { base, left } = aside
    if (isSame(before, base)) return isSame(after, left)
    const [now, was, then, next] = [before, base, left, after].map((bytes) => bytes && reviewText(bytes)?.text)
    return now != null && was != null && then != null && next != null && carryEdits(now, was, then) === next
  }
}

function sizeOf({ base, left }: Aside): number {
  return (base?.length ?? 0) + (left?.length ?? 0)
}
