/** The content of a file on the disk. The fingerprint is null when there was no file or when it is unknown. */
export interface DiskVersion {
  readonly text: string
  readonly fingerprint: string | null
}

/** A version that applies to all states of the text after `after`, up to the next entry. */
interface Entry extends DiskVersion {
  readonly after: number
}

/** The limit for the texts of all versions, because an open log file that keeps growing would fill the memory. */
const MAX_CHARACTERS = 32 * 1024 * 1024

const FIRST = -1
const UNKNOWN: Entry = { text: '', fingerprint: null, after: FIRST }

/**
 * The versions of the file that a document's text is based on, one for each state of the text. A save may replace only
 * the version that belongs to the current state. When the person undoes a change that came from the disk, the text is
 * based on the previous version again, so the save asks them first. A state is the editor component's alternative
 * version id, which undo and redo restore.
 */
export class DiskVersions {
  #entries: readonly Entry[]
  /** The last known fingerprint on the disk. As long as it stays, a change that the person undid isn't merged again. */
  latest: string | null

  constructor(first: DiskVersion) {
    this.latest = first.fingerprint
    this.#entries = [{ ...first, after: FIRST }]
  }

  at(state: number): DiskVersion {
    return this.#entries.findLast(({ after }) => after < state) ?? UNKNOWN
  }

  /** Records the version for a state that the person has saved or preferred to the file on the disk. */
  settle(state: number, { text, fingerprint }: DiskVersion): void {
    this.latest = fingerprint
    const past = this.#entries.filter(({ after }) => after < state)
    this.#entries = [...past.slice(0, -1), { text, fingerprint, after: past.at(-1)?.after ?? FIRST }]
  }

  /** Records that a version from the disk was merged into the text. `state` is the state before the merge. */
  merged(state: number, { text, fingerprint }: DiskVersion): void {
    this.latest = fingerprint
    const entries = [...this.#entries, { text, fingerprint, after: state }]
    let room = MAX_CHARACTERS
    const cut = entries.findLastIndex((entry) => {
      room -= entry.text.length
      return room < 0
    })
    this.#entries = cut < 0 ? entries : [UNKNOWN, ...entries.slice(cut + 1)]
  }

  /** Records an edit that started from this state. Drops the versions of undone changes, which no redo can restore. */
  edited(state: number): void {
    this.#entries = this.#entries.filter(({ after }) => after < state)
  }
}
