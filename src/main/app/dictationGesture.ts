/** Recognises when the dictation shortcut is pressed and released. */

/** The longest gap between two reports of a held shortcut. */
export const REPEAT_GAP_MS = 700

export class DictationGesture {
  #lastAt = 0
  #down = false

  /** Must be called each time the system reports the shortcut. It does so repeatedly while the keys are held. */
  press(now: number): 'press' | 'repeat' {
    const isRepeat = this.#down && now - this.#lastAt < REPEAT_GAP_MS
    this.#down = true
    this.#lastAt = now
    return isRepeat ? 'repeat' : 'press'
  }

  get holding(): boolean {
    return this.#down
  }

  /** Ends the press. Returns true if the shortcut was held. */
  release(): boolean {
    const wasDown = this.#down
    this.#down = false
    return wasDown
  }
}

/** The names of the keys that a keyboard may report for each modifier. */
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

/** Returns the `KeyboardEvent.code` values that a shortcut's main key can have. */
function codeOf(key: string): readonly string[] {
  if (/^[A-Z]$/.test(key)) return [`Key${key}`]
  if (/^\d$/.test(key)) return [`Digit${key}`, `Numpad${key}`]
  if (/^F\d{1,2}$/.test(key)) return [key]
  return (Object.hasOwn(KEY_CODES, key) && KEY_CODES[key]) || []
}

/** Whether the event releases a key of the shortcut. Any key counts, because people rarely release all at once. */
export function isShortcutKeyUp(
  { type, key, code }: { type: string; key: string; code: string },
  accelerator: string | null,
): boolean {
  if (accelerator === null || type !== 'keyUp') return false
  const names = accelerator.split('+')
  const main = names.pop() ?? ''
  if (codeOf(main).includes(code)) return true
  // Another keyboard layout has the letter on another key.
  if (main.length === 1 && key.toUpperCase() === main) return true
  return names.some((name) => Object.hasOwn(MODIFIER_KEYS, name) && MODIFIER_KEYS[name]?.includes(key))
}
