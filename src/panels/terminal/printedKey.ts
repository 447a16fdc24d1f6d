/** The key that opens a terminal lies left of the 1; this is what most keyboards have on it. */
export const USUAL_KEY = '`'

/** As that key is printed, if the character helps to find it: letters and digits lie elsewhere too. */
export function printedKey(character: string | undefined): string {
  const isOne = character !== undefined && [...character].length === 1
  if (!isOne || /[\p{C}\p{Z}\p{M}0-9]/u.test(character)) return USUAL_KEY
  if (/\p{Script=Latin}/u.test(character) && character.toLowerCase() !== character.toUpperCase()) return USUAL_KEY
  return character.toUpperCase()
}

interface KeyboardLayout {
  get(code: string): string | undefined
}

/** Asks the browser for the person's keyboard. */
export async function readPrintedKey(): Promise<string> {
  const { keyboard } = navigator as { keyboard?: { getLayoutMap(): Promise<KeyboardLayout> } }
  try {
    return printedKey((await keyboard?.getLayoutMap())?.get('Backquote'))
  } catch {
    return USUAL_KEY
  }
}
