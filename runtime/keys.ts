import type { Modifiers } from './desk/model.ts'

/** The key codes of Windows, which pages read as `keyCode`. */
const NUMBERS: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  NumpadEnter: 13,
  ShiftLeft: 16,
  ShiftRight: 16,
  ControlLeft: 17,
  ControlRight: 17,
  AltLeft: 18,
  AltRight: 18,
  Pause: 19,
  CapsLock: 20,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  MetaLeft: 91,
  MetaRight: 92,
  ContextMenu: 93,
  NumpadMultiply: 106,
  NumpadAdd: 107,
  NumpadSubtract: 109,
  NumpadDecimal: 110,
  NumpadDivide: 111,
  Semicolon: 186,
  Equal: 187,
  Comma: 188,
  Minus: 189,
  Period: 190,
  Slash: 191,
  Backquote: 192,
  BracketLeft: 219,
  Backslash: 220,
  BracketRight: 221,
  Quote: 222,
}

/** Returns a key code. Letters and digits depend on what the key types, all other keys on their position. */
export function keyNumber(key: string, code: string): number {
  if (/^[a-z0-9]$/i.test(key)) return key.toUpperCase().charCodeAt(0)
  const functionKey = /^F(\d+)$/.exec(key)?.[1]
  if (functionKey) return 111 + Number(functionKey)
  const digit = /^(?:Digit|Numpad)(\d)$/.exec(code)?.[1]
  if (digit) return (code.startsWith('Numpad') ? 96 : 48) + Number(digit)
  return NUMBERS[code] ?? NUMBERS[key] ?? 0
}

/**
 * Returns a combination in the spelling of global shortcuts. Modifiers can change what a key types, so its position
 * counts for digits and signs.
 */
export function acceleratorOf({
  key,
  code,
  control,
  alt,
  shift,
  meta,
}: Modifiers & { key: string; code: string }): string {
  const held = [control && 'Ctrl', alt && 'Alt', shift && 'Shift', meta && 'Super'].filter(Boolean)
  const isLetter = /^[a-z]$/i.test(key)
  const name =
    !isLetter && /^(Key|Digit|Space$)/.test(code) ? code.replace(/^Key|^Digit/, '') : key.replace('Arrow', '')
  return [...held, name].join('+')
}
