import { PROTOCOL } from '../config.ts'
import { isRelayReturnUrl, MAX_LINK_LENGTH, UNSAFE_CHARS } from '../site/urls.ts'

/** What a link with the application's own scheme requests. */
type DeepLink =
  | { readonly kind: 'open' }
  | { readonly kind: 'new' }
  | { readonly kind: 'chat'; readonly id: string }
  /** The return from a sign-in in the browser, with the whole link. */
  | { readonly kind: 'relay'; readonly url: string }

export const CHAT_ID = /^[A-Za-z0-9_-]{1,64}$/

const SCHEME = `${PROTOCOL}:`
const DOT_SEGMENT = /(?:^|\/)\.{1,2}(?=[/?#]|$)|%2e/i

const isLink = (text: string) => text.slice(0, SCHEME.length).toLowerCase() === SCHEME

export function parseDeepLink(raw: unknown): DeepLink | undefined {
  if (typeof raw !== 'string') return undefined
  const text = raw.trim()
  if (text.length > MAX_LINK_LENGTH || !isLink(text) || UNSAFE_CHARS.test(text)) return undefined
  // `URL.parse` resolves dot segments, so they must be found in the raw text.
  const rest = text.slice(SCHEME.length)
  if (DOT_SEGMENT.test(rest.startsWith('//') ? rest.slice(1) : text)) return undefined
  if (isRelayReturnUrl(text)) return { kind: 'relay', url: text }

  const url = URL.parse(text)
  if (!url || url.username || url.password || url.port) return undefined
  const host = url.hostname.toLowerCase()
  const path = url.pathname.replace(/\/+$/, '')
  if (path === '' && (host === '' || host === 'open')) return { kind: 'open' }
  if (path === '' && host === 'new') return { kind: 'new' }
  const id = path.slice(1)
  return host === 'c' && CHAT_ID.test(id) ? { kind: 'chat', id } : undefined
}

/** Returns the site's page that a link opens, or undefined when the link only shows the application. */
export function deepLinkPath(link: DeepLink): string | undefined {
  if (link.kind === 'new') return '/'
  return link.kind === 'chat' ? `/c/${link.id}` : undefined
}

/** Returns the first launch argument with the application's scheme. `parseDeepLink` validates it. */
export function deepLinkFromArgv(args: readonly unknown[]): string | undefined {
  return args.map((argument) => (typeof argument === 'string' ? argument.trim() : '')).find(isLink)
}
