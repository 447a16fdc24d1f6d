const SHARE_TAKE_MS = 5000

/** The screen or window that the person chose to share. */
export interface ShareChoice {
  readonly source: { readonly id: string; readonly name: string }
  /** Whether the computer's sound is shared too. */
  readonly audio: boolean
}

/** The choice for meeting notes: the page gets the computer's sound, and its own picture instead of the screen's. */
export const MEETING_SOUND = 'meeting-sound'

interface Grant {
  readonly choice: ShareChoice | typeof MEETING_SOUND
  readonly at: number
  readonly number: number
}

/** The choices that pages have not claimed yet, at most one per page. */
export class ShareGrants {
  readonly #waiting = new Map<number, Grant>()
  #lastNumber = 0

  /** Stores a page's choice. `displaced` is true if the page had not claimed its previous one. */
  give(owner: number, choice: Grant['choice'], now: number): { number: number; displaced: boolean } {
    const displaced = this.#waiting.has(owner)
    this.#lastNumber += 1
    this.#waiting.set(owner, { choice, at: now, number: this.#lastNumber })
    return { number: this.#lastNumber, displaced }
  }

  /** Removes and returns the page's choice, unless it is too old. */
  take(owner: number, now: number): Grant['choice'] | undefined {
    const grant = this.#waiting.get(owner)
    this.#waiting.delete(owner)
    return grant && now - grant.at <= SHARE_TAKE_MS ? grant.choice : undefined
  }

  unclaimed(owner: number, number: number): boolean {
    return this.#waiting.get(owner)?.number === number
  }

  drop(owner: number): void {
    this.#waiting.delete(owner)
  }
}
