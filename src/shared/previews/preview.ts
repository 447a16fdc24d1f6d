import { PREVIEW_SCHEME } from '../core/shellFiles.ts'
import { validZoom } from '../panels/arming.ts'
import type { Rect, Size } from '../site/desktop.ts'

/** The rules for what a preview may show, where it is placed, and what its page may open. */

export const PREVIEW_ID = /^v_[0-9a-f]{24}$/
const FOLDER_ID = /^f_[0-9a-f]{24}$/
const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]']
const MAX_ADDRESS = 2048
const MAX_PATH = 1024

export type PreviewTarget =
  | { readonly kind: 'url'; readonly url: string }
  /** An empty path stands for the folder itself. */
  | { readonly kind: 'file'; readonly folderId: string; readonly path: string }

export type Device = 'desktop' | 'tablet' | 'phone'

/** The sizes in pixels of the page. A desktop is as large as the page requests. */
export const DEVICE_SIZES: Readonly<Record<Exclude<Device, 'desktop'>, Size>> = {
  tablet: { width: 820, height: 1180 },
  phone: { width: 390, height: 844 },
}

/** How many errors and warnings of its page a preview reports for each document. */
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

/** Returns the normalised address of a server on this computer, or undefined for any other address. */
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

/** Returns the path of a file inside a folder, decoded from a preview's address. */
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

/** Returns the preview's place in the window, from the place that the page requests. It is hidden when a side is 0. */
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

/** Returns true when the preview is visible and large enough for the person to see what is captured. */
export function capturable(visible: boolean, { width, height }: Size): boolean {
  return visible && width >= 160 && height >= 100
}

export function fileAddress(previewId: string, path: string): string {
  return `${PREVIEW_SCHEME}://${previewId}/${path.split('/').map(encodeURIComponent).join('/')}`
}

/** Addresses of a folder's files have no usable origin, so the scheme and the host are compared. */
function isFileOf(url: URL, previewId: string): boolean {
  return url.protocol === `${PREVIEW_SCHEME}:` && url.host === previewId
}

/** Decides what happens when a preview's page opens an address. `opened` says which servers may be shown. */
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

/** Returns the address that the Code page gets for a preview. For a file it is the path in the folder. */
export function shownUrl(address: string, previewId: string): string {
  const url = URL.parse(address)
  const path = url && isFileOf(url, previewId) ? decoded(url.pathname) : undefined
  return path === undefined ? address.slice(0, MAX_ADDRESS) : path || '/'
}

/** Returns a console message of a previewed page without control characters, cut to `max` characters. */
export function consoleText(text: string | undefined, max = 2000): string {
  return (text ?? '').replace(/[\0-\x08\x0b-\x1f\x7f]/g, '').slice(0, max)
}
