import { PROTOCOL } from '../config.ts'

/** Checks every URL that comes from outside the application. A value that is not a text is refused without an error. */

export const MAX_URL_LENGTH = 4096
const MAX_PATH_LENGTH = 2048
/** The limit for a link with the application's own scheme, in characters. */
export const MAX_LINK_LENGTH = 512

/** `URL.parse` silently drops or changes these characters, so they are searched in the raw text. */
export const UNSAFE_CHARS = /[\0-\x20\x7f\\]/

/** The only schemes that may be passed to the operating system. */
const EXTERNAL_PROTOCOLS: readonly string[] = ['https:', 'http:', 'mailto:']

/** The first path segments that the site's server answers itself. A main window never shows these as a page. */
const SERVER_PATH: ReadonlySet<string> = new Set([
  'api',
  'oauth',
  'ws',
  'static',
  '_app',
  'openai',
  'ollama',
  'cache',
  'manifest.json',
  'opensearch.xml',
  'health',
  'kivo-push-sw',
])

const RELAY_RETURN = new RegExp(`^${PROTOCOL}://app-relay/?(?:[?#]\\S*)?$`, 'i')

export function parse(raw: unknown): URL | undefined {
  if (typeof raw !== 'string' || raw === '' || raw.length > MAX_URL_LENGTH || UNSAFE_CHARS.test(raw)) return undefined
  return URL.parse(raw) ?? undefined
}

/** Parses a web URL. One with a user name is refused, because the name could be mistaken for the host. */
function parseWeb(raw: unknown): URL | undefined {
  const url = parse(raw)
  return url && isWeb(url) && !hasUser(url) ? url : undefined
}

const isWeb = (url: URL) => url.protocol === 'https:' || url.protocol === 'http:'
const hasUser = (url: URL) => url.username !== '' || url.password !== ''

/** Returns path, query and fragment. `/.` is put before a leading `//`, which a page would read as a host. */
function pathOf({ pathname, search, hash }: URL): string {
  return (pathname.startsWith('//') ? '/.' : '') + pathname + search + hash
}

export function originOf(raw: unknown): string | undefined {
  return parseWeb(raw)?.origin
}

export function isAppUrl(raw: unknown, allowedOrigins: readonly string[]): boolean {
  const origin = originOf(raw)
  return origin !== undefined && allowedOrigins.includes(origin)
}

/** Returns the normalised URL when it may be opened in the system's browser or mail program. */
export function externalUrl(raw: unknown): string | undefined {
  const url = parse(raw)
  if (!url || !EXTERNAL_PROTOCOLS.includes(url.protocol)) return undefined
  return url.protocol === 'mailto:' || !hasUser(url) ? url.href : undefined
}

export function classifyNavigation(raw: unknown, allowedOrigins: readonly string[]): 'app' | 'external' | 'blocked' {
  if (isAppUrl(raw, allowedOrigins)) return 'app'
  return externalUrl(raw) ? 'external' : 'blocked'
}

/**
 * Returns true when the server would answer this path itself. Escapes, double slashes and dot segments are resolved
 * first, so that `/x%2F..%2Fapi` isn't mistaken for a page.
 */
function isServerPath(path: string): boolean {
  const plain = path.replace(/%([2-7][0-9a-f])/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
  const segments: string[] = []
  for (const segment of plain.split('/')) {
    if (segment === '..') segments.pop()
    else if (segment !== '' && segment !== '.') segments.push(segment)
  }
  return SERVER_PATH.has(segments[0] ?? '')
}

/** Returns path, query and fragment of a page that a main window may show. Accepts a full URL or a path. */
export function appPath(raw: unknown, origin: string): string | undefined {
  if (typeof raw !== 'string' || raw === '' || raw.length > MAX_PATH_LENGTH || UNSAFE_CHARS.test(raw)) return undefined
  const url = URL.parse(raw, origin)
  // A `blob:` URL has the origin of the page that created it, but its path is not one of the site.
  if (!url || !isWeb(url) || url.origin !== origin || hasUser(url) || isServerPath(url.pathname)) return undefined
  return pathOf(url)
}

type WindowOpenDecision =
  | { readonly kind: 'deny' }
  | { readonly kind: 'navigate'; readonly path: string }
  | { readonly kind: 'viewer' | 'external'; readonly url: string }

/** Decides what happens when a site page opens a new window. */
export function windowOpenDecision(
  raw: unknown,
  origin: string,
  allowedOrigins: readonly string[],
): WindowOpenDecision {
  const site = parseWeb(raw)
  if (site && allowedOrigins.includes(site.origin)) {
    const isPage = site.origin === origin && !isServerPath(site.pathname)
    return isPage ? { kind: 'navigate', path: pathOf(site) } : { kind: 'viewer', url: site.href }
  }
  const url = externalUrl(raw)
  return url ? { kind: 'external', url } : { kind: 'deny' }
}

/** Returns the port on this computer to which the agent's sign-in page will redirect. */
export function loopbackCallbackPort(authorizeUrl: unknown): number | undefined {
  const callback = parseWeb(parse(authorizeUrl)?.searchParams.get('redirect_uri'))
  // An empty query or fragment leaves `search` and `hash` empty, so "?" and "#" are searched in the URL.
  if (!callback || /[?#]/.test(callback.href)) return undefined
  const port = Number(callback.port)
  return port >= 1024 && isLoopbackCallback(callback.href, port) ? port : undefined
}

export function isLoopbackCallback(raw: unknown, port: number): boolean {
  const url = parseWeb(raw)
  return url?.origin === `http://127.0.0.1:${port}` && url.pathname === '/callback'
}

/** Returns true when a sign-in in the browser may open this URL. URLs of the site and its subdomains are refused. */
export function authSessionUrlAllowed(raw: unknown, allowedOrigins: readonly string[]): boolean {
  const url = parseWeb(raw)
  if (url?.protocol !== 'https:') return false
  // "site.example." is the same host as "site.example".
  const host = url.hostname.replace(/\.+$/, '')
  return !allowedOrigins.some((origin) => {
    const siteHost = URL.parse(origin)?.hostname
    return host === siteHost || host.endsWith(`.${siteHost}`)
  })
}

/** Returns true for the link that brings the person back after a sign-in in the browser. */
export function isRelayReturnUrl(link: unknown): boolean {
  return typeof link === 'string' && link.length <= MAX_LINK_LENGTH && RELAY_RETURN.test(link.trim())
}

export function isCodePath(raw: unknown, allowedOrigins: readonly string[]): boolean {
  const url = parseWeb(raw)
  return url !== undefined && allowedOrigins.includes(url.origin) && /^\/code(?:\/|$)/.test(url.pathname)
}
