import { PRODUCT_NAME } from '../../shared/config.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { type RecordingLight, TITLE_LABELS, type TitleLabel, type TitleState } from '../../shared/windows/localPage.ts'

const MAX_TITLE = 120

/** Returns the title of the site's page without the site's own name in it. */
export function displayTitle(raw: unknown): string {
  if (typeof raw !== 'string') return PRODUCT_NAME
  const title = raw.replace(/\s+/g, ' ').trim()
  if (/^kivo ai ?[-–—] ?plateforme/i.test(title)) return PRODUCT_NAME
  const own = title.replace(/ ?[•·|–—-] ?kivo ai$/i, '').trim()
  if (own === '' || /^kivo ai$/i.test(own)) return PRODUCT_NAME
  return [...own].slice(0, MAX_TITLE).join('')
}

/** Returns the title that the system shows for the window. */
export function windowTitle(raw: unknown): string {
  const title = displayTitle(raw)
  return title === PRODUCT_NAME ? PRODUCT_NAME : `${title} · ${PRODUCT_NAME}`
}

/** Returns the texts of the title strip. The strip's page fills their placeholders. */
export function titleLabels(lang: Lang, light: RecordingLight | null): TitleState['labels'] {
  const isSound = light === 'sound'
  const labels: Partial<Record<TitleLabel, string>> = {
    recording: t(lang, isSound ? 'meeting.sound' : 'meeting.recording'),
    recordingStop: t(lang, isSound ? 'meeting.turnOff' : 'meeting.stopShort'),
  }
  for (const key of TITLE_LABELS) labels[key] = t(lang, `title.${key}`)
  return labels as TitleState['labels']
}
