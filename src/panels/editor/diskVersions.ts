/** What a file held on the disk. The fingerprint is null when there was no file, or when nobody knows it any more. */
export interface DiskVersion {
  readonly text: string
  readonly fingerprint: string | null
}

/** A version that holds for every state of the text after this one. */
interface Entry extends DiskVersion {
  readonly after: number
}

/** The texts of earlier versions are kept up to this size. An open log that keeps growing would fill the memory. */
const MAX_CHARACTERS = 32 * 1024 * 1024

const FIRST = -1
const UNKNOWN: Entry = { text: '', fingerprint: null, after: FIRST }

/**
 * The versions of the disk that a document's text is based on, one for each state of the text. A save replaces only the
 * version of the current state. Undo also takes back what came from the disk: the text is then based on the version before,
 * and the save asks the person. States are the editor component's version numbers, which undo and redo restore.
 */
export class DiskVersions {
  #entries: readonly Entry[]

  constructor(first: DiskVersion) {
    this.#entries = [{ ...first, after: FIRST }]
  }

  at(state: number): DiskVersion {
    return this.#entries.findLast(({ after }) => after < state) ?? UNKNOWN
  }

  /** The person saved this state of the text, or chose it over what the disk holds. */
  settle(state: number, { text, fingerprint }: DiskVersion): void {
    const past = this.#entries.filter(({ after }) => after < state)
    this.#entries = [...past.slice(0, -1), { text, fingerprint, after: past.at(-1)?.after ?? FIRST }]
  }

  /** A change from the disk was put into the text, which was in this state before. */
  merged(state: number, { text, fingerprint }: DiskVersion): void {
    const entries = [...this.#entries, { text, fingerprint, after: state }]
    let room = MAX_CHARACTERS
    const cut = entries.findLastIndex((entry) => {
      room -= entry.text.length
      return room < 0
    })
    this.#entries = cut < 0 ? entries : [UNKNOWN, ...entries.slice(cut + 1)]
  }

  /** The text was changed in this state, so what was undone before can't be redone any more. */
  edited(state: number): void {
    this.#entries = this.#entries.filter(({ after }) => after < state)
  }
}
