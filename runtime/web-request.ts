import type { OnBeforeRequestListenerDetails } from 'electron'

type ResourceType = OnBeforeRequestListenerDetails['resourceType']

/** The details of a request that the application gets before it is sent. Shared workers have no `webContentsId`. */
export interface RequestDetails {
  url: string
  method: string
  resourceType: ResourceType
  referrer: string
  /** The origin of the document or worker that sent the request. Undefined for a request for a document. */
  initiatorOrigin?: string
  webContentsId?: number
}

/** Electron's names for the types that Chromium names differently. */
const TYPES: Record<string, ResourceType> = { Fetch: 'xhr', CSPViolationReport: 'cspReport', XHR: 'xhr' }
const SAME = /^(Stylesheet|Script|Image|Font|Ping|Media)$/

export function resourceTypeOf(name: string, isMainFrame: boolean): ResourceType {
  if (name === 'Document') return isMainFrame ? 'mainFrame' : 'subFrame'
  return TYPES[name] ?? (SAME.test(name) ? (name.toLowerCase() as ResourceType) : 'other')
}

type Listener = (details: RequestDetails, answer: (verdict: { cancel?: boolean }) => void) => void

function matches(pattern: string, url: string): boolean {
  if (pattern === '<all_urls>') return true
  const [scheme = '', rest = ''] = pattern.split('://')
  const text = (part: string) => part.split('*').map(RegExp.escape).join('.*')
  return new RegExp(`^${scheme === '*' ? '(https?|wss?)' : scheme}://${text(rest)}$`).test(url)
}

/** Lets the application refuse the requests and sockets of a session's pages. */
export class WebRequest {
  #urls: readonly string[] = []
  #listener: Listener | undefined

  /** Sets the listener, which replaces the previous one. */
  onBeforeRequest(filter: { urls: string[] }, listener: Listener | null): void {
    this.#urls = filter.urls
    this.#listener = listener ?? undefined
  }

  get isFiltered(): boolean {
    return this.#listener !== undefined
  }

  async allows(details: RequestDetails): Promise<boolean> {
    const listener = this.#listener
    if (!listener || !this.#urls.some((pattern) => matches(pattern, details.url))) return true
    return new Promise((resolve) => listener(details, ({ cancel }) => resolve(!cancel)))
  }
}
