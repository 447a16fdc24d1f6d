const NEVER = Number.NEGATIVE_INFINITY

/** After a pause of this length, Tab or a click in a question no longer counts as part of the text. */
export const WRITING_PAUSE_MS = 1000
/** A person who typed within this time before a question appeared may still be typing without having seen it. */
const JUST_BEFORE_MS = 5000

/** Keys that write nothing alone. People also press them to switch windows or to silence a screen reader. */
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])
/** The keys that scroll or answer a question, unless the person is in the middle of a text. */
const QUESTION_KEYS = new Set([...['Enter', ' '], ...['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End']])

/**
 * Tells typing apart from answering. A question can take the focus while the person types a command or a sentence, and
 * keys meant for that text must not answer it. The person counts as typing until they pause and then press Tab or click
 * in the question. Escape always answers, and after a pause Enter and Space may refuse.
 */
export class Writing {
  readonly #pauseMs: number
  #at = NEVER
  #goesOn = false
  /** True when the person's last key press or click belongs to the text. */
  hasLast = false
  /** True when that key press or click may refuse a question: it belongs to no text, or it came after a pause. */
  mayRefuse = true

  constructor(pauseMs = WRITING_PAUSE_MS) {
    this.#pauseMs = pauseMs
  }

  /** The time of the last key press that belongs to a text. */
  get at(): number {
    return this.#at
  }

  get goesOn(): boolean {
    return this.#goesOn
  }

  hasPaused(at: number): boolean {
    return at - this.#at >= this.#pauseMs
  }

  /** Handles a key press outside a question. */
  elsewhere(key: string, at: number): void {
    if (!MODIFIERS.has(key) && key !== 'Escape') this.#write(at)
  }

  /** Handles a key press in a question. */
  inQuestion(key: string, at: number): void {
    if (MODIFIERS.has(key)) return
    const hasPaused = this.hasPaused(at)
    if (key === 'Tab' && hasPaused) this.#goesOn = false
    const answers = key === 'Escape' || (!this.#goesOn && (key === 'Tab' || QUESTION_KEYS.has(key)))
    if (answers) this.hasLast = false
    // The person is asked to press Tab first. This Enter must not restart the pause that Tab needs.
    else if (key === 'Enter' && hasPaused) this.hasLast = true
    else this.#write(at)
    this.mayRefuse = answers || hasPaused
  }

  /** Handles a click in a question, which always counts as meant for it. */
  click(at: number): void {
    if (this.hasPaused(at)) this.#goesOn = false
    this.hasLast = false
    this.mayRefuse = true
  }

  /** Forgets typing that ended well before the question appeared. */
  questionAppears(at: number): void {
    if (at - this.#at <= JUST_BEFORE_MS) return
    this.#goesOn = false
    this.hasLast = false
  }

  #write(at: number): void {
    this.#at = Math.max(this.#at, at)
    this.#goesOn = true
    this.hasLast = true
  }
}
