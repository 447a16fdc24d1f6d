/** Kept of the output, in characters. */
const MAX_REPLAY = 256 * 1024

/** A mode that a program switches on or off, the kind of keypad, or a terminal that starts anew. */
const MODE = /\x1b(?:\[\?((?:\d{1,4};?){1,16})([hl])|([=>])|(c))/g
/** The beginning of a sequence whose rest stands in the next piece of output. */
const CUT_SEQUENCE = /\x1b(?:\[[?\d;]{0,50})?$/
const FULL_SCREEN = ['1049', '1047', '47']

/** The latest output of a terminal, for views that are built anew. */
export class TerminalReplay {
  readonly #chunks: string[] = []
  #length = 0
  /** What programs set in output that is no longer kept, such as the full screen or marks around pasted text. */
  readonly #modes = new Map<string, string>()
  #isWhole = true

  add(text: string): void {
    this.#chunks.push(text)
    this.#length += text.length
    while (this.#length > MAX_REPLAY && this.#chunks.length > 1) this.#dropOldest()
  }

  #dropOldest(): void {
    const oldest = this.#chunks.shift() ?? ''
    const [cut = ''] = CUT_SEQUENCE.exec(oldest) ?? []
    if (cut !== '') this.#chunks[0] = cut + (this.#chunks[0] ?? '')
    this.#length -= oldest.length - cut.length
    this.#isWhole = false
    noteModes(this.#modes, oldest)
  }

  get text(): string {
    return [...this.#modes.values(), ...this.#chunks].join('')
  }

  /** A program fills the screen, and some of what it drew there is missing. */
  get lacksScreen(): boolean {
    if (this.#isWhole) return false
    const modes = new Map(this.#modes)
    for (const chunk of this.#chunks) noteModes(modes, chunk)
    return modes.get('screen')?.endsWith('h') === true
  }
}

function noteModes(modes: Map<string, string>, output: string): void {
  for (const [sequence, numbers, state, keypad, reset] of output.matchAll(MODE)) {
    if (reset) modes.clear()
    if (keypad) modes.set('keypad', sequence)
    for (const number of numbers?.match(/\d+/g) ?? []) {
      modes.set(FULL_SCREEN.includes(number) ? 'screen' : number, `\x1b[?${number}${state}`)
    }
  }
}
