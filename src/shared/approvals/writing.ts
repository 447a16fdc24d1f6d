const NEVER = Number.NEGATIVE_INFINITY

/** After so long without a key, Tab or a click no longer belongs to the text. */
export const WRITING_PAUSE_MS = 1000
/** Who wrote so shortly before a question appeared may go on without having seen it. */
const JUST_BEFORE_MS = 5000

/** Alone they write nothing: who switches windows or silences a screen reader presses them too. */
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])
/** In a question these read or answer it, unless the person is in the middle of a text. */
const QUESTION_KEYS = new Set([...['Enter', ' '], ...['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End']])

/**
 * Tells who writes from who answers. A question takes the keyboard at any moment, in the middle of a command or a sentence:
 * what was meant for the text must not answer it. The person goes on writing until, after a pause, they press Tab or click
 * in the question. Escape always answers.
 */
export class Writing {
  readonly #pauseMs: number
  #at = NEVER
  #goesOn = false
  /** The last thing that the person did belongs to the text. */
  hasLast = false

  constructor(pauseMs = WRITING_PAUSE_MS) {
    this.#pauseMs = pauseMs
  }

  /** When the last key of a text was pressed. */
  get at(): number {
    return this.#at
  }

  get goesOn(): boolean {
    return this.#goesOn
  }

  hasPaused(at: number): boolean {
    return at - this.#at >= this.#pauseMs
  }

  /** A key anywhere but in a question. */
  elsewhere(key: string, at: number): void {
    if (!MODIFIERS.has(key) && key !== 'Escape') this.#write(at)
  }

  /** A key in a question. */
  inQuestion(key: string, at: number): void {
    if (MODIFIERS.has(key)) return
    if (key === 'Tab' && this.hasPaused(at)) this.#goesOn = false
    const answers = key === 'Escape' || (!this.#goesOn && (key === 'Tab' || QUESTION_KEYS.has(key)))
    if (answers) this.hasLast = false
    // The person is then told to press Tab first, which must not need another pause.
    else if (key === 'Enter' && this.hasPaused(at)) this.hasLast = true
    else this.#write(at)
  }

  /** A click in a question always means it. */
  click(at: number): void {
    if (this.hasPaused(at)) this.#goesOn = false
    this.hasLast = false
  }

  /** What was written long before a question has nothing to do with it. */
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
