import { PREVIEW_SCHEME } from '../core/shellFiles.ts'
import { validZoom } from '../panels/arming.ts'
import type { Rect, Size } from '../site/desktop.ts'

/** What a preview may show, where it stands, and what its page is told: the rules without any state. */

export const PREVIEW_ID = /^v_[0-9a-f]{24}$/
const FOLDER_ID = /^f_[0-9a-f]{24}$/
const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]']
const MAX_ADDRESS = 2048
const MAX_PATH = 1024

export type PreviewTarget =
  | { readonly kind: 'url'; readonly url: string }
  /** The empty path is the folder itself. */
  | { readonly kind: 'file'; readonly folderId: string; readonly path: string }

export type Device = 'desktop' | 'tablet' | 'phone'

/** In pixels of the page; a desktop's screen is as large as the page wants it. */
export const DEVICE_SIZES: Readonly<Record<Exclude<Device, 'desktop'>, Size>> = {
  tablet: { width: 820, height: 1180 },
  phone: { width: 390, height: 844 },
}

/** How many of its page's errors and warnings a preview tells for each document. */
export const MAX_CONSOLE_EVENTS = 100

export type FailureReason = 'refused' | 'timeout' | 'unreachable' | 'blocked' | 'other' | 'crashed'

export type PreviewEvent =
  | { readonly type: 'loaded'; readonly url: string; readonly title: string }
  | { readonly type: 'failed'; readonly reason: FailureReason; readonly message: string; readonly detail?: string }
  | {
      readonly type: 'console'
      readonly level: 'error' | 'warning'
      readonly message: string
      readonly source?: string
    }

/** The normalised address of a server of this computer. */
export function loopbackUrl(raw: unknown): string | undefined {
  if (typeof raw !== 'string' || raw.length > MAX_ADDRESS || /[\0-\x20\\]/.test(raw)) return undefined
  const url = URL.parse(raw)
  if (url?.protocol !== 'http:' || url.username || url.password) return undefined
  return LOOPBACK_HOSTS.includes(url.hostname) ? url.href : undefined
}

export function loopbackOrigin(raw: unknown): string | undefined {
  const url = loopbackUrl(raw)
  return url && new URL(url).origin
}

function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

/** The path of a file inside a folder, as an address of a preview writes it. */
export function relativePreviewPath(raw: unknown): string | undefined {
  if (typeof raw !== 'string' || raw.length > MAX_PATH || /[\0-\x1f]/.test(raw)) return undefined
  const written = raw.replaceAll('\\', '/')
  if (/^(?:[a-z]:|\/|~)/i.test(written)) return undefined
  const path = decoded(written)
  if (path === undefined || /[\0-\x1f\\]|^[a-z]:|^\//i.test(path)) return undefined
  const segments = path.split('/').filter((segment) => segment !== '' && segment !== '.')
  return segments.includes('..') ? undefined : segments.join('/')
}

export function readPreviewTarget(raw: unknown): PreviewTarget | undefined {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return undefined
  const members = raw as Readonly<Record<string, unknown>>
  const names = Object.keys(members).sort().join()
  if (names === 'url') {
    const url = loopbackUrl(members.url)
    return url === undefined ? undefined : { kind: 'url', url }
  }
  const { folderId } = members
  if (names !== 'folderId,path' || typeof folderId !== 'string' || !FOLDER_ID.test(folderId)) return undefined
  const path = relativePreviewPath(members.path)
  return path === undefined ? undefined : { kind: 'file', folderId, path }
}

export function readBounds(raw: unknown): Rect | undefined {
  if (typeof raw !== 'object' || raw === null) return undefined
  const { x, y, width, height } = raw as Readonly<Record<string, unknown>>
  const within = (value: unknown, least: number): value is number =>
    typeof value === 'number' && value >= least && value <= 20_000
  if (!within(x, -20_000) || !within(y, -20_000) || !within(width, 0) || !within(height, 0)) return undefined
  return { x, y, width, height }
}

export function readDevice(raw: unknown): Device | undefined {
  return raw === 'desktop' || raw === 'tablet' || raw === 'phone' ? raw : undefined
}

/** Where a preview stands in its window, from where the page wants it; without a size it is to be hidden. */
export function placePreview(page: Rect, site: Rect, zoom: number, device: Device): Rect {
  const k = validZoom(zoom)
  const wanted = page.width * k
  const width = device === 'desktop' ? wanted : Math.min(wanted, DEVICE_SIZES[device].width * k)
  const x = site.x + page.x * k + (wanted - width) / 2
  const y = site.y + page.y * k
  const left = Math.max(x, site.x)
  const top = Math.max(y, site.y)
  const right = Math.min(x + width, site.x + site.width)
  const bottom = Math.min(y + page.height * k, site.y + site.height)
  return {
    x: Math.round(left),
    y: Math.round(top),
    width: Math.max(0, Math.round(right - left)),
    height: Math.max(0, Math.round(bottom - top)),
  }
}

/** Large enough for the person to know what they see of it. */
export function capturable(visible: boolean, { width, height }: Size): boolean {
  return visible && width >= 160 && height >= 100
}

export function fileAddress(previewId: string, path: string): string {
  return `${PREVIEW_SCHEME}://${previewId}/${path.split('/').map(encodeURIComponent).join('/')}`
}

/** The files of folders have addresses without an origin: scheme and host are compared. */
function isFileOf(url: URL, previewId: string): boolean {
  return url.protocol === `${PREVIEW_SCHEME}:` && url.host === previewId
}

/** What becomes of an address to which a preview's page leads; `opened` tells whether a server's origin may be shown. */
export function previewNavigation(
  address: unknown,
  previewId: string,
  opened: (origin: string) => boolean = () => true,
): 'allow' | 'external' | 'block' {
  if (typeof address !== 'string') return 'block'
  const origin = loopbackOrigin(address)
  if (origin) return opened(origin) ? 'allow' : 'external'
  const url = URL.parse(address)
  if (!url) return 'block'
  if (isFileOf(url, previewId)) return 'allow'
  if (url.protocol === 'mailto:') return 'external'
  const isWeb = url.protocol === 'http:' || url.protocol === 'https:'
  return isWeb && url.hostname && !url.username && !url.password ? 'external' : 'block'
}

/** What the Code page is told that a preview shows: of a file its path in the folder. */
export function shownUrl(address: string, previewId: string): string {
  const url = URL.parse(address)
  const path = url && isFileOf(url, previewId) ? decoded(url.pathname) : undefined
  return path === undefined ? address.slice(0, MAX_ADDRESS) : path || '/'
}

/** A text of a previewed page, as the Code page gets it. */
export function consoleText(text: string | undefined, max = 2000): string {
  return (text ?? '').replace(/[\0-\x08\x0b-\x1f\x7f]/g, '').slice(0, max)
}
