/** The character that most keyboards have on the key left of the 1, which opens a terminal. */
export const USUAL_KEY = '`'

/**
 * Returns the character that is printed on the key, if it helps to find the key. Digits and Latin letters don't,
 * because they are also on other keys.
 */
export function printedKey(character: string | undefined): string {
  const isOne = character !== undefined && [...character].length === 1
  if (!isOne || /[\p{C}\p{Z}\p{M}0-9]/u.test(character)) return USUAL_KEY
  if (/\p{Script=Latin}/u.test(character) && character.toLowerCase() !== character.toUpperCase()) return USUAL_KEY
  return character.toUpperCase()
}

interface KeyboardLayout {
  get(code: string): string | undefined
}

/** Reads the character from the person's keyboard layout. */
export async function readPrintedKey(): Promise<string> {
  const { keyboard } = navigator as { keyboard?: { getLayoutMap(): Promise<KeyboardLayout> } }
  try {
    return printedKey((await keyboard?.getLayoutMap())?.get('Backquote'))
  } catch {
    return USUAL_KEY
  }
}
