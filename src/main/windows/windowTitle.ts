import { PRODUCT_NAME } from '../../shared/config.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { RecordingLight, TitleState } from '../../shared/windows/localPage.ts'

const MAX_TITLE = 120

/** What the site calls the page, without the site's own name around it. */
export function displayTitle(raw: unknown): string {
  if (typeof raw !== 'string') return PRODUCT_NAME
  const title = raw.replace(/\s+/g, ' ').trim()
  if (/^kivo ai ?[-–—] ?plateforme/i.test(title)) return PRODUCT_NAME
  const own = title.replace(/ ?[•·|–—-] ?kivo ai$/i, '').trim()
  if (own === '' || /^kivo ai$/i.test(own)) return PRODUCT_NAME
  return [...own].slice(0, MAX_TITLE).join('')
}

/** The title that the system shows for the window. */
export function windowTitle(raw: unknown): string {
  const title = displayTitle(raw)
  return title === PRODUCT_NAME ? PRODUCT_NAME : `${title} · ${PRODUCT_NAME}`
}

const LABELS = [
  'menu',
  'update',
  'updateShort',
  'back',
  'forward',
  'sidebarShow',
  'sidebarHide',
  'surface',
  'chat',
  'code',
  'kivoWorking',
  'kivoWaiting',
  'kivoFolders',
  'kivoPlaceWorking',
  'kivoPlaceWaiting',
  'kivoAwake',
  'remoteWaiting',
  'remoteAttached',
  'remoteAttachedBy',
  'remoteReconnecting',
  'remoteStop',
  'remoteHint',
  'remoteConfirming',
] as const

/** The texts of the title strip; its page fills their placeholders. */
export function titleLabels(lang: Lang, light: RecordingLight | null): TitleState['labels'] {
  const isSound = light === 'sound'
  return {
    ...(Object.fromEntries(LABELS.map((key) => [key, t(lang, `title.${key}`)])) as Record<
      (typeof LABELS)[number],
      string
    >),
    recording: t(lang, isSound ? 'meeting.sound' : 'meeting.recording'),
    recordingStop: t(lang, isSound ? 'meeting.turnOff' : 'meeting.stopShort'),
  }
}
