/** A key as a keyboard sends it. */
export interface Key {
  key: string
  code: string
  text?: string
}

/**
 * Short names and the key names that the browser expects. A longer name that isn't listed, such as
 * `Tab`, is used unchanged.
 */
const NAMED: Record<string, string> = {
  Esc: 'Escape',
  Left: 'ArrowLeft',
  Right: 'ArrowRight',
  Up: 'ArrowUp',
  Down: 'ArrowDown',
}
const SIGNS: Record<string, string> = {
  ' ': 'Space',
  '-': 'Minus',
  '=': 'Equal',
  ',': 'Comma',
  '.': 'Period',
  '/': 'Slash',
  ';': 'Semicolon',
  "'": 'Quote',
  '[': 'BracketLeft',
  ']': 'BracketRight',
  '\\': 'Backslash',
  '`': 'Backquote',
}

export function keyOf(name: string): Key {
  if (name === '\n' || name === 'Enter') return { key: 'Enter', code: 'Enter', text: '\r' }
  if (name === 'Space') return { key: ' ', code: 'Space', text: ' ' }
  // Counts code points, so an emoji of one code point is still a character to type and not the
  // name of a key.
  if ([...name].length > 1) return { key: NAMED[name] ?? name, code: NAMED[name] ?? name }
  const upper = name.toUpperCase()
  // `a` gives `KeyA`, `7` gives `Digit7` and `-` gives `Minus`. Other characters, such as `é`, get
  // an empty code but keep their text.
  const code = /^[A-Z]$/.test(upper) ? `Key${upper}` : /^\d$/.test(name) ? `Digit${name}` : (SIGNS[name] ?? '')
  return { key: name, code, text: name }
}

export interface Chord extends Key {
  shift: boolean
  control: boolean
  alt: boolean
  meta: boolean
}

/** Parses a combination such as `Ctrl+Shift+O`. A key that is held with Ctrl, Alt or Meta types nothing. */
export function chordOf(combination: string): Chord {
  // The lookbehind spares a `+` at the very start, so `+` alone stays one key.
  const names = combination.split(/(?<=.)\+/)
  const held = names.slice(0, -1)
  const { text, ...key } = keyOf(names.at(-1) ?? '')
  const control = held.includes('Ctrl')
  const alt = held.includes('Alt')
  const meta = held.includes('Meta')
  const shift = held.includes('Shift')
  const types = text !== undefined && !control && !alt && !meta
  return { ...key, ...(types && { text }), shift, control, alt, meta }
}
