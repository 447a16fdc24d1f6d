import type { OnBeforeRequestListenerDetails } from 'electron'

type ResourceType = OnBeforeRequestListenerDetails['resourceType']

/** What the application is told of a request before it leaves. Workers that several pages share belong to no contents. */
export interface RequestDetails {
  url: string
  method: string
  resourceType: ResourceType
  referrer: string
  /** Whose document or worker sent it; nobody's when it brings the document itself. */
  initiatorOrigin?: string
  webContentsId?: number
}

/** Chromium's names where Electron has others. */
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

/** Lets the application refuse requests of a session's pages, their sockets included. */
export class WebRequest {
  #urls: readonly string[] = []
  #listener: Listener | undefined

  /** The last listener is the only one. */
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
