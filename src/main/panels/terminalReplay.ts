/** How many characters of the output are kept. */
const MAX_REPLAY = 256 * 1024

/** Matches an escape sequence that switches a mode on or off, selects the keypad mode, or resets the terminal. */
const MODE = /\x1b(?:\[\?(\d{1,4}(?:;\d{1,4}){0,15})([hl])|([=>])|(c))/g
/** Matches an incomplete escape sequence at the end of a chunk. The next chunk contains the rest. */
const CUT_SEQUENCE = /\x1b(?:\[[?\d;]{0,50})?$/
const FULL_SCREEN = '1049'
/** Modes that replace each other, so that only the last change counts: full screen, mouse reports and their format. */
const SAME_MODE = [
  [FULL_SCREEN, '1047', '47'],
  ['1000', '1002', '1003', '9'],
  ['1006', '1005', '1015', '1016'],
]

/** The latest output of a terminal, from which a new view rebuilds the screen. */
export class TerminalReplay {
  readonly #chunks: string[] = []
  #length = 0
  /** The modes that programs set in dropped output, such as the full-screen mode or bracketed paste. */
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

  /** True when a full-screen program runs and a part of its output was dropped, so that the screen can't be rebuilt. */
  get lacksScreen(): boolean {
    if (this.#isWhole) return false
    const modes = new Map(this.#modes)
    for (const chunk of this.#chunks) noteModes(modes, chunk)
    return modes.get(FULL_SCREEN)?.endsWith('h') === true
  }
}

function noteModes(modes: Map<string, string>, output: string): void {
  for (const [sequence, numbers, state, keypad, reset] of output.matchAll(MODE)) {
    if (reset) modes.clear()
    if (keypad) modes.set('keypad', sequence)
    for (const number of numbers?.match(/\d+/g) ?? []) {
      const [name = number] = SAME_MODE.find((numbers) => numbers.includes(number)) ?? []
      modes.set(name, `\x1b[?${number}${state}`)
    }
  }
}
