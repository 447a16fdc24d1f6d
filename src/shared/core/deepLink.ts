import { PROTOCOL } from '../config.ts'
import { isRelayReturnUrl, MAX_LINK_LENGTH, UNSAFE_CHARS } from '../site/urls.ts'

/** What a link of the application's own scheme asks for. */
type DeepLink =
  | { readonly kind: 'open' }
  | { readonly kind: 'new' }
  | { readonly kind: 'chat'; readonly id: string }
  /** The return of an external sign-in, with the whole link. */
  | { readonly kind: 'relay'; readonly url: string }

export const CHAT_ID = /^[A-Za-z0-9_-]{1,64}$/

const SCHEME = `${PROTOCOL}:`
const DOT_SEGMENT = /(?:^|\/)\.{1,2}(?=[/?#]|$)|%2e/i

const isLink = (text: string) => text.slice(0, SCHEME.length).toLowerCase() === SCHEME

export function parseDeepLink(raw: unknown): DeepLink | undefined {
  if (typeof raw !== 'string') return undefined
  const text = raw.trim()
  if (text.length > MAX_LINK_LENGTH || !isLink(text) || UNSAFE_CHARS.test(text)) return undefined
  // The parser resolves dot segments, so they are looked for before it reads the link.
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

/** The page of the site that a link opens, or nothing when it only shows the application. */
export function deepLinkPath(link: DeepLink): string | undefined {
  if (link.kind === 'new') return '/'
  return link.kind === 'chat' ? `/c/${link.id}` : undefined
}

/** The first launch argument that means to be a link; whether it is a sound one is for `parseDeepLink` to say. */
export function deepLinkFromArgv(args: readonly unknown[]): string | undefined {
  return args.map((argument) => (typeof argument === 'string' ? argument.trim() : '')).find(isLink)
}
