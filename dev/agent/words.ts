const { KIVO_DEV_LANGUAGE, LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env
const names = [KIVO_DEV_LANGUAGE, LANGUAGE, LC_ALL, LC_MESSAGES, LANG]
const language = names.find((name) => /^[a-z]{2}/.test(name ?? '')) ?? 'fr'

/** Returns the agent's text in the application's language. */
export function words(french: string, english: string): string {
  return language.startsWith('fr') ? french : english
}

/** Returns a number with its noun. French uses the singular for 0 and 1, English only for 1. */
export function count(number: number, french: string, english: string): string {
  return words(`${number} ${french}${number > 1 ? 's' : ''}`, `${number} ${english}${number === 1 ? '' : 's'}`)
}
