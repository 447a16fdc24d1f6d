/** The shortcut that one holds to dictate: when it was really pressed, and when it is let go. */

/** A system repeats a held shortcut faster than that. */
export const REPEAT_GAP_MS = 700

export class DictationGesture {
  #lastAt = 0
  #down = false

  /** To be called each time the system reports the shortcut, which it does again and again while the keys are down. */
  press(now: number): 'press' | 'repeat' {
    const isRepeat = this.#down && now - this.#lastAt < REPEAT_GAP_MS
    this.#down = true
    this.#lastAt = now
    return isRepeat ? 'repeat' : 'press'
  }

  get holding(): boolean {
    return this.#down
  }

  /** True for the first key that is let go after a press. */
  release(): boolean {
    const wasDown = this.#down
    this.#down = false
    return wasDown
  }
}

/** The keys that may have stood for a modifier, by the names that a keyboard reports. */
const MODIFIER_KEYS: Readonly<Record<string, readonly string[]>> = {
  Alt: ['Alt', 'AltGraph'],
  AltGr: ['AltGraph', 'Alt'],
  Shift: ['Shift'],
  Control: ['Control'],
  CommandOrControl: ['Control', 'Meta'],
  Command: ['Meta'],
  Super: ['Meta', 'OS'],
}

const KEY_CODES: Readonly<Record<string, readonly string[]>> = {
  Space: ['Space'],
  Enter: ['Enter', 'NumpadEnter'],
  Tab: ['Tab'],
  Up: ['ArrowUp'],
  Down: ['ArrowDown'],
  Left: ['ArrowLeft'],
  Right: ['ArrowRight'],
  '.': ['Period'],
  ',': ['Comma'],
  '-': ['Minus'],
  '=': ['Equal'],
  ';': ['Semicolon'],
  '/': ['Slash'],
}

/** Where the main key of a shortcut lies on the keyboard. */
function codeOf(key: string): readonly string[] {
  if (/^[A-Z]$/.test(key)) return [`Key${key}`]
  if (/^\d$/.test(key)) return [`Digit${key}`, `Numpad${key}`]
  if (/^F\d{1,2}$/.test(key)) return [key]
  return (Object.hasOwn(KEY_CODES, key) && KEY_CODES[key]) || []
}

/** Whether any key of the shortcut is let go: a hand seldom leaves all of them at once. */
export function isShortcutKeyUp(
  { type, key, code }: { type: string; key: string; code: string },
  accelerator: string | null,
): boolean {
  if (accelerator === null || type !== 'keyUp') return false
  const names = accelerator.split('+')
  const main = names.pop() ?? ''
  if (codeOf(main).includes(code)) return true
  // Another keyboard has the letter elsewhere.
  if (main.length === 1 && key.toUpperCase() === main) return true
  return names.some((name) => Object.hasOwn(MODIFIER_KEYS, name) && MODIFIER_KEYS[name]?.includes(key))
}
