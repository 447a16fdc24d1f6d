/** The keys that site windows take for themselves on Windows and Linux, before the page sees them. */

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

/** A key as the platform reports it. */
export interface KeyPress {
  readonly type: string
  /** What the layout makes of the key: `a`, `F5`, `,`. */
  readonly key: string
  /** Where the key lies, named after a US keyboard: `KeyA`, `Digit0`. */
  readonly code: string
  readonly control: boolean
  readonly alt: boolean
  readonly shift: boolean
  readonly meta: boolean
  readonly isAutoRepeat: boolean
}

/** One letter of the Latin script that has a capital form; "ª" and "º" have none. */
export function isLatinLetter(key: string): boolean {
  return /^\p{Script=Latin}$/u.test(key) && key.toLowerCase() !== key.toUpperCase()
}

/** The letter printed on the key or, where the layout has no Latin letters, the one that a US keyboard has there. */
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

/** A held key does these once: nobody wants a window for every repeat. */
const ONCE: Readonly<Record<string, KeyAction>> = { n: 'new-window', w: 'close-window', q: 'quit' }

function controlAction(press: KeyPress, devtoolsAllowed: boolean): KeyAction | undefined {
  const { key, code, shift, isAutoRepeat } = press
  if (key === 'F5') return 'reload-hard'
  const letter = shortcutLetter(key, code) ?? ''
  if (!shift) {
    // Before the letters: on a Dvorak keyboard the comma lies where others have W, and must not close the window.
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

/** What a key press in a site window asks of the application; on macOS the menu has the keys. */
export function keyAction(press: KeyPress, platform: NodeJS.Platform, devtoolsAllowed: boolean): KeyAction | undefined {
  if (platform === 'darwin' || press.type !== 'keyDown' || press.meta) return undefined
  // AltGr arrives as both together: there the person types a character.
  if (press.control && press.alt) return undefined
  if (press.control) return controlAction(press, devtoolsAllowed)
  return press.alt ? altAction(press) : plainAction(press, devtoolsAllowed)
}

const ZOOM_LEVELS = [-3, -2.5, -2, -1.5, -1, -0.5, 0, 0.5, 1, 1.5, 2, 2.5, 3]
/** Levels come back from the platform through a factor, so an equal one may differ in its last digits. */
const ZOOM_TOLERANCE = 0.000_001

/** The next step above the current zoom level for a direction above 0, else the next below; the ends hold. */
export function nextZoomLevel(current: number, direction: number): number {
  const level = Number.isFinite(current) ? current : 0
  if (direction > 0) return ZOOM_LEVELS.find((step) => step > level + ZOOM_TOLERANCE) ?? 3
  return ZOOM_LEVELS.findLast((step) => step < level - ZOOM_TOLERANCE) ?? -3
}
