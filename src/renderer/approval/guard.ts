import { type ApprovalDetails, isThirdPartyQuestion, takesOnlyTab } from '../../shared/approvals/kinds.ts'

const NEVER = Number.NEGATIVE_INFINITY

/** Alone they write nothing: who switches windows or silences a screen reader presses them too. */
const SILENT_KEYS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock', 'Escape'])
const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End'])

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
 * Knows what the person did since the question could be judged. A question may appear under a hand that is about to click
 * or type in the site: only a press that began after arming accepts, and only once all of the question was in sight.
 * It is told only of what the platform says comes from the person.
 */
export class Guard {
  readonly #now: () => number
  #details: ApprovalDetails | undefined
  #armedAt = Number.POSITIVE_INFINITY
  #pointerAt = NEVER
  #keyAt = NEVER
  #tabAt = NEVER
  /** The pointer was beside the accepting button; then, when it came in from there. */
  #wasOutside = false
  #enteredAt = NEVER
  /** When Tab brought the keyboard to the accepting button. */
  #reachedAt = NEVER
  /** The person types: that Tab and Enter come by in the text means nothing. */
  #typing = false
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

  /** Another question is drawn, or the same one again. */
  show(details: ApprovalDetails, isNew: boolean): void {
    this.disarm()
    this.#details = details
    this.seenAll = false
    if (isNew) this.#typing = false
  }

  arm(): void {
    this.#armedAt = this.#now()
  }

  disarm(): void {
    this.#armedAt = Number.POSITIVE_INFINITY
    this.#wasOutside = false
    this.#enteredAt = NEVER
    this.#reachedAt = NEVER
  }

  pointerDown(isPerson: boolean): void {
    this.#pointerAt = isPerson ? this.#now() : NEVER
  }

  /** `reads`: the question's text has the keyboard, which scrolls it. */
  keyDown({ key, isTrusted, repeat }: Pick<KeyboardEvent, 'key' | 'isTrusted' | 'repeat'>, reads = false): void {
    if (key === 'Enter' || key === ' ') this.#keyAt = isTrusted && !repeat ? this.#now() : NEVER
    else if (key === 'Tab') this.#tabAt = isTrusted ? this.#now() : NEVER
    else if (isTrusted && !SILENT_KEYS.has(key) && !(reads && SCROLL_KEYS.has(key)) && this.#reachedAt === NEVER) {
      if (this.#details && takesOnlyTab(this.#details)) this.#typing = true
    }
  }

  /** Where the pointer went, and where the accepting button is. */
  pointerMove(places: readonly Place[], button: Box): void {
    if (!this.armed) return
    for (const { x, y } of places) {
      const inside = x >= button.left && x <= button.right && y >= button.top && y <= button.bottom
      if (!inside) this.#wasOutside = true
      else if (this.#wasOutside && this.#enteredAt < this.#armedAt) this.#enteredAt = this.#now()
    }
  }

  /** The accepting button has the keyboard now. */
  reached(): void {
    if (this.armed && this.#tabAt >= this.#armedAt && !this.#typing) this.#reachedAt = this.#now()
  }

  /** What a press of a button does. */
  press(accepts: boolean, byKeyboard: boolean): Verdict {
    const beganArmed = (byKeyboard ? this.#keyAt : this.#pointerAt) >= this.#armedAt
    if (!accepts) return beganArmed || !byKeyboard ? 'answer' : 'ignore'
    if (!beganArmed || !this.seenAll) return 'ignore'
    const came = (byKeyboard ? this.#reachedAt : this.#enteredAt) >= this.#armedAt
    return came || !this.#details || !isThirdPartyQuestion(this.#details) ? 'answer' : 'come first'
  }
}
