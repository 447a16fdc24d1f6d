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

/** `come first`: the press is ignored, because the person must first move to the button. The page then says how. */
export type Verdict = 'answer' | 'ignore' | 'come first'

/**
 * Decides which presses answer a question. The question may appear while the person clicks or types in the site's page.
 * A press therefore accepts only if it began after a calm moment, and after the whole question had been visible. Events
 * that scripts created never count.
 */
export class Guard {
  readonly #now: () => number
  readonly #writing = new Writing()
  #details: ApprovalDetails | undefined
  #armedAt = Number.POSITIVE_INFINITY
  #pointerAt = NEVER
  #byFinger = false
  /** When the person last pressed Enter or Space, if that press may accept, and if it may refuse. */
  #keyAt = NEVER
  #refusalKeyAt = NEVER
  /** True when the last Enter or Space can't accept, although the person may have meant it for the question. */
  #keyInVain = false
  #tabAt = NEVER
  #wasTab = false
  /** True after the pointer was outside the accepting button, and `#hasEntered` after it came in from there. */
  #wasOutside = false
  #hasEntered = false
  /** When the person moved the focus to the accepting button with Tab. */
  #reachedAt = NEVER
  /** True after the whole question has been visible. */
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

  /** Starts again for another question. */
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

  /** Records that the person typed outside the question, `msAgo` milliseconds ago. */
  wrote(msAgo: number): void {
    this.#writing.elsewhere('', this.#now() - msAgo)
  }

  /** Returns when a press began. A busy page may get it only when another question is there. */
  #beginOf({ timeStamp }: Pick<Event, 'timeStamp'>): number {
    return Math.min(timeStamp, this.#now())
  }

  pointerDown(event: Pick<PointerEvent, 'isTrusted' | 'pointerType' | 'timeStamp'>): void {
    const at = this.#beginOf(event)
    this.#pointerAt = event.isTrusted ? at : NEVER
    this.#byFinger = event.pointerType === 'touch'
    if (event.isTrusted && at >= this.#armedAt) this.#writing.click(at)
  }

  /** Returns true when the press began after the question was armed. */
  keyDown(event: Pick<KeyboardEvent, 'key' | 'isTrusted' | 'repeat' | 'timeStamp'>): boolean {
    const { key, isTrusted, repeat } = event
    const at = this.#beginOf(event)
    const beganArmed = at >= this.#armedAt
    const mayBeMeant = this.#wasTab || this.#writing.hasPaused(at)
    this.#wasTab = key === 'Tab'
    // Before the question is armed, the person can't have read it, so Tab still belongs to the text.
    if (isTrusted && !beganArmed && this.#writing.goesOn) this.#writing.elsewhere(key, at)
    else if (isTrusted) this.#writing.inQuestion(key, at)
    if (key === 'Tab') this.#tabAt = isTrusted ? at : NEVER
    if (key !== 'Enter' && key !== ' ') return beganArmed
    const isPress = isTrusted && !repeat
    const counts = isPress && !this.#writing.hasLast
    this.#keyAt = counts ? at : NEVER
    this.#refusalKeyAt = isPress && this.#writing.mayRefuse ? at : NEVER
    this.#keyInVain = isPress && !counts && mayBeMeant && beganArmed
    return beganArmed
  }

  /** Records where the pointer went. Returns true after it has moved onto the accepting button from outside. */
  pointerMove(places: readonly Place[], button: Box): boolean {
    for (const { x, y } of places) {
      const inside = x >= button.left && x <= button.right && y >= button.top && y <= button.bottom
      if (!inside) this.#wasOutside = true
      else if (this.#wasOutside) this.#hasEntered = true
    }
    return this.#hasEntered
  }

  /** Records that the accepting button got the focus. */
  reached(): void {
    if (this.armed && this.#tabAt >= this.#armedAt) this.#reachedAt = this.#now()
  }

  /** Decides what a press of a button does. */
  press(accepts: boolean, byKeyboard: boolean): Verdict {
    if (!accepts) return !byKeyboard || this.#refusalKeyAt >= this.#armedAt ? 'answer' : 'ignore'
    const beganArmed = (byKeyboard ? this.#keyAt : this.#pointerAt) >= this.#armedAt
    if (byKeyboard && !beganArmed) return this.#keyInVain ? 'come first' : 'ignore'
    if (!beganArmed || !this.seenAll) return 'ignore'
    const came = byKeyboard ? this.#reachedAt >= this.#armedAt : this.#byFinger || this.#hasEntered
    return came || !this.#details || !mustBeComeTo(this.#details) ? 'answer' : 'come first'
  }
}
