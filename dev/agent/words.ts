const { KIVO_DEV_LANGUAGE, LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env
const names = [KIVO_DEV_LANGUAGE, LANGUAGE, LC_ALL, LC_MESSAGES, LANG]
const language = names.find((name) => /^[a-z]{2}/.test(name ?? '')) ?? 'fr'

/** What the agent says, in the language that the application has. */
export function words(french: string, english: string): string {
  return language.startsWith('fr') ? french : english
}

/** A number with its noun. French takes the singular up to one, English for one alone. */
export function count(number: number, french: string, english: string): string {
  return words(`${number} ${french}${number > 1 ? 's' : ''}`, `${number} ${english}${number === 1 ? '' : 's'}`)
}
