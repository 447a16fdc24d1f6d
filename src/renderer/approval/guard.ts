import { type ApprovalDetails, mustBeComeTo } from '../../shared/approvals/kinds.ts'
import { Writing } from '../../shared/approvals/writing.ts'

const NEVER = Number.NEGATIVE_INFINITY

interface Place {
  readonly x: number
  readonly y: number
}
interface Box {
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
}

/** `come first`: the person must first come to the button, and is told how. */
export type Verdict = 'answer' | 'ignore' | 'come first'

/**
 * Knows what the person did since the question appeared. It may appear under a hand that clicks or types in the site: only
 * a press that began after a time of calm accepts, and only once all of the question was in sight. It is told only of what
 * the platform says comes from the person.
 */
export class Guard {
  readonly #now: () => number
  readonly #writing = new Writing()
  #details: ApprovalDetails | undefined
  #armedAt = Number.POSITIVE_INFINITY
  #pointerAt = NEVER
  #byFinger = false
  #keyAt = NEVER
  /** The key that was last pressed was ignored, though the person may have meant it. */
  #keyInVain = false
  #tabAt = NEVER
  #wasTab = false
  /** The pointer was beside the accepting button; then, that it came in from there. */
  #wasOutside = false
  #hasEntered = false
  /** When Tab brought the keyboard to the accepting button. */
  #reachedAt = NEVER
  /** All of the question has been in sight. */
  seenAll = false

  constructor(now: () => number) {
    this.#now = now
  }

  get armed(): boolean {
    return this.#armedAt !== Number.POSITIVE_INFINITY
  }

  get canAccept(): boolean {
    return this.armed && this.seenAll
  }

  /** Another question appears. */
  show(details: ApprovalDetails): void {
    this.disarm()
    this.#details = details
    this.#wasOutside = false
    this.#hasEntered = false
    this.seenAll = false
    this.#writing.questionAppears(this.#now())
  }

  arm(): void {
    this.#armedAt = this.#now()
  }

  disarm(): void {
    this.#armedAt = Number.POSITIVE_INFINITY
    this.#reachedAt = NEVER
  }

  /** The person was writing elsewhere, so long ago. */
  wrote(msAgo: number): void {
    this.#writing.elsewhere('', this.#now() - msAgo)
  }

  pointerDown(isPerson: boolean, byFinger = false): void {
    this.#pointerAt = isPerson ? this.#now() : NEVER
    this.#byFinger = byFinger
    if (isPerson && this.armed) this.#writing.click(this.#now())
  }

  keyDown({ key, isTrusted, repeat }: Pick<KeyboardEvent, 'key' | 'isTrusted' | 'repeat'>): void {
    const now = this.#now()
    const mayBeMeant = this.#wasTab || this.#writing.hasPaused(now)
    this.#wasTab = key === 'Tab'
    // Nobody has read the question yet: Tab goes on with the text.
    if (isTrusted && !this.armed && this.#writing.goesOn) this.#writing.elsewhere(key, now)
    else if (isTrusted) this.#writing.inQuestion(key, now)
    if (key === 'Tab') this.#tabAt = isTrusted ? now : NEVER
    if (key !== 'Enter' && key !== ' ') return
    const counts = isTrusted && !repeat && !this.#writing.hasLast
    this.#keyAt = counts ? now : NEVER
    this.#keyInVain = isTrusted && !repeat && !counts && mayBeMeant && this.armed
  }

  /** Where the pointer went, and where the accepting button is. True once the person came to it. */
  pointerMove(places: readonly Place[], button: Box): boolean {
    for (const { x, y } of places) {
      const inside = x >= button.left && x <= button.right && y >= button.top && y <= button.bottom
      if (!inside) this.#wasOutside = true
      else if (this.#wasOutside) this.#hasEntered = true
    }
    return this.#hasEntered
  }

  /** The accepting button has the keyboard now. */
  reached(): void {
    if (this.armed && this.#tabAt >= this.#armedAt) this.#reachedAt = this.#now()
  }

  /** What a press of a button does. */
  press(accepts: boolean, byKeyboard: boolean): Verdict {
    const beganArmed = (byKeyboard ? this.#keyAt : this.#pointerAt) >= this.#armedAt
    if (byKeyboard && !beganArmed) return this.#keyInVain ? 'come first' : 'ignore'
    if (!accepts) return 'answer'
    if (!beganArmed || !this.seenAll) return 'ignore'
    const came = byKeyboard ? this.#reachedAt >= this.#armedAt : this.#byFinger || this.#hasEntered
    return came || !this.#details || !mustBeComeTo(this.#details) ? 'answer' : 'come first'
  }
}
