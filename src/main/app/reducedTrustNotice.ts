/*
 * Words a notice about folders from their paths: a single folder is named in the text, while
 * several are counted and at most three of them quoted.
 */
import { folderName } from '../../shared/approvals/details.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'

/** Returns the one-time notice that trust in broad folders doesn't include their subfolders. */
export function reducedTrustNotice(
  lang: Lang,
  paths: readonly string[],
): { title: string; body: string; short: string } {
  const title = t(lang, 'trust.reducedTitle')
  const names = paths.map((path) => folderName(path).text)
  const [name = '', ...others] = names
  if (others.length === 0) {
    return { title, body: t(lang, 'trust.reducedOne', { name }), short: t(lang, 'trust.reducedShortOne', { name }) }
  }
  const quoted = names.slice(0, 3).map((each) => (lang === 'fr' ? `« ${each} »` : `“${each}”`))
  // Five folders give three quoted names followed by “, …”, while n still says 5. With exactly
  // three, nothing is added.
  const list = `${quoted.join(', ')}${names.length > 3 ? ', …' : ''}`
  const n = names.length
  return {
    title,
    body: t(lang, 'trust.reducedMany', { n, names: list }),
    short: t(lang, 'trust.reducedShortMany', { n }),
  }
}
