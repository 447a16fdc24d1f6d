import { CONTROL_CHARS, clamp, isFiniteNumber, readMembers, toNumber } from '../core/payload.ts'

/**
 * Reads the messages that the site's pages and the application's own pages send on the basic channels. Each reader
 * returns a clean value or undefined. Unknown members are ignored.
 */

const MAX_ADDRESS_LENGTH = 4096
const MAX_NOTIFICATION_URL_LENGTH = 2048
const MAX_LANG_LENGTH = 35

const NOTIFICATION_ID = /^[A-Za-z0-9_-]{8,64}$/

export interface NotifyPayload {
  readonly id: string
  readonly title: string
  readonly body: string
  readonly tag: string
  readonly silent: boolean
  readonly url: string
}

export interface SiteTheme {
  /** In the form `#rrggbb`, in lower case. */
  readonly color: string | null
  readonly mode: 'dark' | 'light' | 'other'
}

/** Cleans a text from a page. It is trimmed before it is cut, unlike in `desktop.ts`. */
export function cleanText(value: unknown, max: number): string {
  return typeof value === 'string' ? value.replace(CONTROL_CHARS, '').trim().slice(0, max) : ''
}

export function readUrlPayload(payload: unknown): string | undefined {
  const url = readMembers(payload)?.url
  if (typeof url !== 'string') return undefined
  const address = url.trim()
  return address !== '' && address.length <= MAX_ADDRESS_LENGTH ? address : undefined
}

export function readBadge(payload: unknown): number | undefined {
  const count = toNumber(readMembers(payload)?.count)
  return isFiniteNumber(count) ? clamp(Math.trunc(count), 0, 9999) : undefined
}

export function readNotify(payload: unknown): NotifyPayload | undefined {
  const members = readMembers(payload)
  const id = readNotificationId(members)
  if (!members || id === undefined) return undefined
  const title = cleanText(members.title, 200)
  const body = cleanText(members.body, 1000)
  if (title === '' && body === '') return undefined
  const { url } = members
  return {
    id,
    title,
    body,
    tag: cleanText(members.tag, 128),
    silent: members.silent === true,
    url: typeof url === 'string' && url.length <= MAX_NOTIFICATION_URL_LENGTH ? url : '',
  }
}

export function readNotificationId(payload: unknown): string | undefined {
  const id = readMembers(payload)?.id
  return typeof id === 'string' && NOTIFICATION_ID.test(id) ? id : undefined
}

export function readTheme(payload: unknown): SiteTheme | undefined {
  const members = readMembers(payload)
  if (!members) return undefined
  const { color, mode } = members
  return { color: readColor(color), mode: mode === 'dark' || mode === 'light' ? mode : 'other' }
}

function readColor(value: unknown): string | null {
  const color = typeof value === 'string' ? value.trim().toLowerCase() : ''
  if (/^#[0-9a-f]{6}$/.test(color)) return color
  return /^#[0-9a-f]{3}$/.test(color) ? color.replace(/[0-9a-f]/g, '$&$&') : null
}

export function readMenuPoint(payload: unknown): { x: number; y: number } | undefined {
  const members = readMembers(payload)
  const x = toNumber(members?.x)
  const y = toNumber(members?.y)
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) return undefined
  return { x: clamp(Math.round(x), 0, 10_000), y: clamp(Math.round(y), 0, 10_000) }
}

export function readSiteLang(payload: unknown): 'fr' | 'en' | undefined {
  const lang = readMembers(payload)?.lang
  if (typeof lang !== 'string' || lang.length > MAX_LANG_LENGTH) return undefined
  const [language] = lang.toLowerCase().split('-')
  return language === 'fr' || language === 'en' ? language : undefined
}
