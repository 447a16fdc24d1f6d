const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env
const language = [LANGUAGE, LC_ALL, LC_MESSAGES, LANG].find((name) => /^[a-z]{2}/.test(name ?? ''))

/** What the agent says, in French to those whose system speaks it. */
export function words(french: string, english: string): string {
  return language?.startsWith('fr') ? french : english
}
