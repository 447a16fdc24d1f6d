import { EventEmitter } from 'node:events'
import type { MediaAccessPermissionRequest, PermissionCheckHandlerHandlerDetails } from 'electron'
import { browser } from './chromium/browser.ts'
import { fetchIn } from './chromium/fetcher.ts'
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

const sessions = new Map<string, Session>()
let persistent: string | undefined

/** Cookies, storage and rules that some pages share. */
export class Session extends EventEmitter {
  /** Chromium's name for it; the profile itself has none. */
  readonly context: Promise<string | undefined>
  readonly schemes = new Map<string, SchemeHandler>()
  readonly webRequest = new WebRequest()
  #userAgent = defaultUserAgent()

  constructor(persists: boolean) {
    super()
    this.context = persists
      ? Promise.resolve(undefined)
      : browser
          .ask<{ browserContextId: string }>('Target.createBrowserContext', { disposeOnDetach: true })
          .then(({ browserContextId }) => browserContextId)
    this.context.catch(() => {})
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

export const session = {
  fromPartition,
  get defaultSession(): Session {
    return fromPartition('')
  },
}
