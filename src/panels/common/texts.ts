import type { PanelTextKey, PanelTexts } from '../../shared/panels/strings.ts'
import { fillText, frenchSpaces, keepNames, type Lang, type Values } from '../../shared/texts/language.ts'

let texts: PanelTexts = {}
let lang: Lang = 'fr'

export function setTexts(given: PanelTexts, language: Lang): void {
  texts = given
  lang = language
  document.documentElement.lang = language
}

/** The text that the page shows under that name. `n` chooses among its plural forms. */
export function translatePanelText(key: PanelTextKey | (string & {}), values: Values = {}): string {
  const text = fillText(stored(key, values.n), values)
  return keepNames(lang === 'fr' ? frenchSpaces(text) : text)
}

export const t = translatePanelText

function stored(key: string, n: unknown): string {
  if (texts[key] !== undefined || typeof n !== 'number') return texts[key] ?? key
  const form = new Intl.PluralRules(lang).select(n)
  return texts[`${key}_${form}`] ?? texts[`${key}_other`] ?? key
}
