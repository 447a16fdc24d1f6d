import { visibleName } from '../../shared/approvals/visible.ts'
import type { PanelTextKey, PanelTexts } from '../../shared/panels/strings.ts'
import { fillText, frenchSpaces, keepNames, type Lang, type Values } from '../../shared/texts/language.ts'

let texts: PanelTexts = {}
let lang: Lang = 'fr'

export function setTexts(given: PanelTexts, language: Lang): void {
  texts = given
  lang = language
  document.documentElement.lang = language
}

/**
 * Returns the text of a key in the page's language. `n` selects the plural form. Characters that could disguise a text
 * are shown by their codes in the values, so that the name of a file or branch can't change what a question says.
 */
function translatePanelText(key: PanelTextKey | `git.status.${string}`, values: Values = {}): string {
  const shown = Object.entries(values).map(([name, value]) => [name, visibleName(value)])
  const text = fillText(stored(key, values.n), Object.fromEntries(shown))
  return keepNames(lang === 'fr' ? frenchSpaces(text) : text)
}

export const t = translatePanelText

function stored(key: string, n: unknown): string {
  if (texts[key] !== undefined || typeof n !== 'number') return texts[key] ?? key
  const form = new Intl.PluralRules(lang).select(n)
  return texts[`${key}_${form}`] ?? texts[`${key}_other`] ?? key
}
