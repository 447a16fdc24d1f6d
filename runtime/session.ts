import { lookup } from 'node:dns/promises'
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import type {
  DisplayMediaRequestHandlerHandlerRequest,
  MediaAccessPermissionRequest,
  PermissionCheckHandlerHandlerDetails,
  ProxyConfig,
  ResolvedHost,
  Streams,
} from 'electron'
import { app } from './app.ts'
import { browser } from './chromium/browser.ts'
import { fetchIn } from './chromium/fetcher.ts'
import { Cookies } from './cookies.ts'
import type { WebFrameMain } from './frames.ts'
import { isOwnScheme } from './protocol.ts'
import { system } from './system.ts'
import { defaultUserAgent } from './user-agent.ts'
import type { WebContents } from './web-contents.ts'
import { WebRequest } from './web-request.ts'

type SchemeHandler = (request: Request) => Response | Promise<Response>

type PermissionCheck = (
  contents: WebContents | null,
  permission: string,
  origin: string,
  details: PermissionCheckHandlerHandlerDetails,
) => boolean

type PermissionRequest = (
  contents: WebContents,
  permission: string,
  callback: (allowed: boolean) => void,
  details: MediaAccessPermissionRequest,
) => void

type DisplayMediaRequest = (
  request: Omit<DisplayMediaRequestHandlerHandlerRequest, 'frame'> & { frame: WebFrameMain | null },
  callback: (streams: Streams | null) => void,
) => void

const sessions = new Map<string, Session>()
let persistent: string | undefined

/** Files come into a folder of the runtime's first, each under a name that nobody chose. */
function keepDownloads(browserContextId: string | undefined): void {
  const downloadPath = join(app.getPath('sessionData'), 'Chromium', 'Unfinished downloads')
  const behavior = { behavior: 'allowAndName', downloadPath, eventsEnabled: true, browserContextId }
  browser.tell('Browser.setDownloadBehavior', behavior)
}

function createContext(proxy: object = {}): Promise<string> {
  const created = browser
    .ask<{ browserContextId: string }>('Target.createBrowserContext', { disposeOnDetach: true, ...proxy })
    .then(({ browserContextId }) => browserContextId)
  created.catch(() => {})
  return created
}

/** Cookies, storage and rules that some pages share. */
export class Session extends EventEmitter {
  /** Chromium's name for it; the profile itself has none. */
  context: Promise<string | undefined>
  readonly schemes = new Map<string, SchemeHandler>()
  readonly webRequest = new WebRequest()
  readonly cookies = new Cookies(() => this.context)
  #userAgent = defaultUserAgent()

  constructor(persists: boolean) {
    super()
    this.context = persists ? Promise.resolve(undefined) : createContext()
    this.context.then(keepDownloads).catch(() => {})
  }

  /** Only before the session's first page: Chromium learns of a proxy when it makes a context, so there is a new one. */
  async setProxy({ proxyRules: proxyServer, proxyBypassRules: proxyBypassList }: ProxyConfig): Promise<void> {
    const before = this.context
    this.context = createContext({ proxyServer, proxyBypassList })
    browser.tell('Target.disposeBrowserContext', { browserContextId: await before })
    keepDownloads(await this.context)
  }

  async resolveHost(host: string): Promise<ResolvedHost> {
    const found = await lookup(host, { all: true })
    return { endpoints: found.map(({ address, family }) => ({ address, family: family === 6 ? 'ipv6' : 'ipv4' })) }
  }

  /** The browser here takes its proxy from the same variables. */
  async resolveProxy(url: string): Promise<string> {
    const name = `${new URL(url).protocol.slice(0, -1)}_proxy`
    const proxy = URL.parse(process.env[name] ?? process.env[name.toUpperCase()] ?? '')
    return proxy ? `PROXY ${proxy.host}` : 'DIRECT'
  }

  readonly protocol = {
    handle: (scheme: string, handler: SchemeHandler): void => {
      if (!isOwnScheme(scheme))
        throw new Error(`The scheme ${scheme} was not registered before the application was ready`)
      if (this.schemes.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`)
      this.schemes.set(scheme, handler)
    },
    unhandle: (scheme: string): void => {
      this.schemes.delete(scheme)
    },
    isProtocolHandled: (scheme: string): boolean => this.schemes.has(scheme),
  }

  /** Asked for every permission that a page wants to use. */
  permissionCheck: PermissionCheck | undefined
  permissionRequest: PermissionRequest | undefined

  setPermissionCheckHandler(handler: PermissionCheck | null): void {
    this.permissionCheck = handler ?? undefined
  }

  setPermissionRequestHandler(handler: PermissionRequest | null): void {
    this.permissionRequest = handler ?? undefined
  }

  /** Asked what to show when a page may see the screen. */
  displayMediaRequest: DisplayMediaRequest | undefined

  setDisplayMediaRequestHandler(handler: DisplayMediaRequest | null): void {
    this.displayMediaRequest = handler ?? undefined
  }

  setDevicePermissionHandler(_handler: (() => boolean) | null): void {
    // No page gets as far as a device: Chromium would have to show a list of them, and has no window for it.
  }

  readonly availableSpellCheckerLanguages = ['en-GB', 'en-US', 'fr']

  setSpellCheckerLanguages(languages: string[]): void {
    const unknown = languages.find((language) => !this.availableSpellCheckerLanguages.includes(language))
    if (unknown) throw new Error(`Invalid language code provided: "${unknown}" is not a valid language code`)
    // Chromium underlines nothing without a window of its own.
  }

  /** Without `credentials: 'include'` no cookies go or come. */
  async fetch(url: string, init: RequestInit = {}): Promise<Response> {
    if (!system.online) throw new TypeError('Failed to fetch')
    return fetchIn(this.context, this.#userAgent, url, { credentials: 'omit', ...init })
  }

  setUserAgent(userAgent: string): void {
    this.#userAgent = userAgent
  }

  getUserAgent(): string {
    return this.#userAgent
  }
}

/** The same object for the same name. Names with `persist:` are kept on disk; one browser can keep one such name. */
function fromPartition(name: string): Session {
  const found = sessions.get(name)
  if (found) return found
  const persists = name.startsWith('persist:')
  if (persists && persistent) throw new Error(`${persistent} is kept on disk already: ${name} would share its cookies`)
  if (persists) persistent = name
  const made = new Session(persists)
  sessions.set(name, made)
  return made
}

/** Every session but the one that is kept on disk has a name for Chromium. */
export async function sessionOfContext(context: string | undefined): Promise<Session | undefined> {
  let kept: Session | undefined
  for (const one of sessions.values()) {
    const name = await one.context
    if (name === context) return one
    if (name === undefined) kept = one
  }
  return kept
}

export const session = {
  fromPartition,
  get defaultSession(): Session {
    return fromPartition('')
  },
}
