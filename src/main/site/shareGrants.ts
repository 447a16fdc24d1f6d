const SHARE_TAKE_MS = 5000

/** The screen or window that the person chose to show. */
export interface ShareChoice {
  readonly source: { readonly id: string; readonly name: string }
  /** The computer's sound goes with it. */
  readonly audio: boolean
}

/** The page may hear the computer, and sees only itself. */
export const MEETING_SOUND = 'meeting-sound'

interface Grant {
  readonly choice: ShareChoice | typeof MEETING_SOUND
  readonly at: number
  readonly number: number
}

/** Choices that wait to be claimed by the page they were made for, one a page. */
export class ShareGrants {
  readonly #waiting = new Map<number, Grant>()
  #lastNumber = 0

  /** `displaced` when the page had not claimed the one before. */
  give(owner: number, choice: Grant['choice'], now: number): { number: number; displaced: boolean } {
    const displaced = this.#waiting.has(owner)
    this.#lastNumber += 1
    this.#waiting.set(owner, { choice, at: now, number: this.#lastNumber })
    return { number: this.#lastNumber, displaced }
  }

  /** Gives the page's choice once, unless it is too old. */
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
