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

/** Makes the browser store downloads in a folder of the runtime first, each under a generated name. */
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

/** The cookies, storage and rules that several pages share. */
export class Session extends EventEmitter {
  /** The id of the session's browser context in Chromium. Undefined for the one that is stored on disk. */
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

  /**
   * Sets the proxy. Chromium needs it when it creates a browser context, so this makes a new one, and must happen
   * before the session's first page.
   */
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

  /** Returns the proxy that the environment variables name. The browser reads the same variables. */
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

  /** The application's handlers. A page that only queries a permission gets the answer of `permissionCheck`. */
  permissionCheck: PermissionCheck | undefined
  permissionRequest: PermissionRequest | undefined

  setPermissionCheckHandler(handler: PermissionCheck | null): void {
    this.permissionCheck = handler ?? undefined
  }

  setPermissionRequestHandler(handler: PermissionRequest | null): void {
    this.permissionRequest = handler ?? undefined
  }

  /** The application's handler that chooses what a page sees of the screen. */
  displayMediaRequest: DisplayMediaRequest | undefined

  setDisplayMediaRequestHandler(handler: DisplayMediaRequest | null): void {
    this.displayMediaRequest = handler ?? undefined
  }

  setDevicePermissionHandler(_handler: (() => boolean) | null): void {
    // No page can get a device, because Chromium has no window here in which the person could choose one.
  }

  readonly availableSpellCheckerLanguages = ['en-GB', 'en-US', 'fr']

  setSpellCheckerLanguages(languages: string[]): void {
    const unknown = languages.find((language) => !this.availableSpellCheckerLanguages.includes(language))
    if (unknown) throw new Error(`Invalid language code provided: "${unknown}" is not a valid language code`)
    // Chromium marks no spelling errors without a window of its own.
  }

  /** Sends a request. Without `credentials: 'include'`, it neither sends nor stores cookies. */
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

/**
 * Returns the session with this name, always the same object. A name with `persist:` is stored on disk, and a browser
 * can have only one of them.
 */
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

/** Finds the session of a browser context. An unknown context is that of the session that is stored on disk. */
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
