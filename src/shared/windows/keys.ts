/** The keyboard shortcuts that site windows handle on Windows and Linux before the page receives the keys. */

export type KeyAction =
  | 'new-window'
  | 'reload'
  | 'reload-hard'
  | 'zoom-in'
  | 'zoom-out'
  | 'zoom-reset'
  | 'fullscreen'
  | 'close-window'
  | 'quit'
  | 'devtools'
  | 'back'
  | 'forward'
  | 'menu'
  | 'settings'

/** A key press as Electron reports it. */
export interface KeyPress {
  readonly type: string
  /** The character or name that the keyboard layout gives the key: `a`, `F5`, `,`. */
  readonly key: string
  /** The physical key, named after a US keyboard: `KeyA`, `Digit0`. */
  readonly code: string
  readonly control: boolean
  readonly alt: boolean
  readonly shift: boolean
  readonly meta: boolean
  readonly isAutoRepeat: boolean
}

/** Returns true for one Latin letter that has an upper case form, which "ª" and "º" don't. */
export function isLatinLetter(key: string): boolean {
  return /^\p{Script=Latin}$/u.test(key) && key.toLowerCase() !== key.toUpperCase()
}

/** Returns the letter on the key. If the layout has no Latin letters, the letter of a US keyboard is used. */
export function shortcutLetter(key: string, code: string): string | undefined {
  if (isLatinLetter(key)) return key.toLowerCase()
  return /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase()
}

function plainAction({ key, shift }: KeyPress, devtoolsAllowed: boolean): KeyAction | undefined {
  if (key === 'F5') return shift ? 'reload-hard' : 'reload'
  if (shift) return undefined
  if (key === 'F11') return 'fullscreen'
  if (key === 'F10') return 'menu'
  return key === 'F12' && devtoolsAllowed ? 'devtools' : undefined
}

function altAction({ key, shift, isAutoRepeat }: KeyPress): KeyAction | undefined {
  if (shift || isAutoRepeat) return undefined
  if (key === 'ArrowLeft') return 'back'
  return key === 'ArrowRight' ? 'forward' : undefined
}

/** The actions that a held key triggers only once. Otherwise each repeat would open another window. */
const ONCE: Readonly<Record<string, KeyAction>> = { n: 'new-window', w: 'close-window', q: 'quit' }

function controlAction(press: KeyPress, devtoolsAllowed: boolean): KeyAction | undefined {
  const { key, code, shift, isAutoRepeat } = press
  if (key === 'F5') return 'reload-hard'
  const letter = shortcutLetter(key, code) ?? ''
  if (!shift) {
    // The comma is checked before the letters: on a Dvorak keyboard it is on the W key and must not close the window.
    if (key === ',') return isAutoRepeat ? undefined : 'settings'
    if (letter === 'r') return 'reload'
    const once = ONCE[letter]
    if (once) return isAutoRepeat ? undefined : once
    if (key === '0' || code === 'Digit0' || code === 'Numpad0') return 'zoom-reset'
  }
  if (key === '=' || key === '+' || code === 'NumpadAdd' || (code === 'Equal' && !shift)) return 'zoom-in'
  if (key === '-' || key === '_' || code === 'NumpadSubtract' || code === 'Minus') return 'zoom-out'
  if (shift && letter === 'r') return 'reload-hard'
  return shift && letter === 'i' && devtoolsAllowed ? 'devtools' : undefined
}

/** Returns the action of a key press in a site window. On macOS the menu handles the shortcuts. */
export function keyAction(press: KeyPress, platform: NodeJS.Platform, devtoolsAllowed: boolean): KeyAction | undefined {
  if (platform === 'darwin' || press.type !== 'keyDown' || press.meta) return undefined
  // AltGr is reported as Control and Alt together, and types a character.
  if (press.control && press.alt) return undefined
  if (press.control) return controlAction(press, devtoolsAllowed)
  return press.alt ? altAction(press) : plainAction(press, devtoolsAllowed)
}

const ZOOM_LEVELS = [-3, -2.5, -2, -1.5, -1, -0.5, 0, 0.5, 1, 1.5, 2, 2.5, 3]
/** Electron converts zoom levels to factors and back, so equal levels can differ in their last digits. */
const ZOOM_TOLERANCE = 0.000_001

/**
 * Returns the next zoom level above the current one when `direction` is positive, otherwise the next below. The first
 * and last level are the limits.
 */
export function nextZoomLevel(current: number, direction: number): number {
  const level = Number.isFinite(current) ? current : 0
  if (direction > 0) return ZOOM_LEVELS.find((step) => step > level + ZOOM_TOLERANCE) ?? 3
  return ZOOM_LEVELS.findLast((step) => step < level - ZOOM_TOLERANCE) ?? -3
}
