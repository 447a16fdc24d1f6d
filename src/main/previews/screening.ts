import { isIPv6 } from 'node:net'
import { networkInterfaces } from 'node:os'

import { consoleText, MAX_CONSOLE_EVENTS, type PreviewEvent } from '../../shared/previews/preview.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { FolderMap } from './folderMap.ts'
import type { Preview } from './preview.ts'
import {
  addressesZone,
  blockedRequestNotice,
  canonicalAddress,
  hostTarget,
  type OwnAddresses,
  type RequestTarget,
  requestTarget,
  requestVerdict,
  serviceQuestion,
  subframeRefused,
  targetZone,
  type Verdict,
  withOrigin,
  type Zone,
} from './previewGuard.ts'
import type { Route } from './route.ts'

const SECURE_PORT = 443
const DIRECT = 'DIRECT'
const OWN_ADDRESSES_MS = 10_000
const MAX_REFUSED = 32
const MAX_REFUSED_UNSEEN = 64
const MAX_QUESTIONS = 5
const QUESTION_GAP_MS = 3000
const MAX_REFUSED_KEYS = 64

export interface PortQuestion {
  readonly owner: number
  readonly connId: string
  readonly folder: string
  readonly address: string
  readonly kind: 'local' | 'private'
  /** Whether the preview that the question is about is still completely visible. */
  isSeen(): boolean
}

export interface ScreenedRequest {
  readonly url: string
  /** The page that sent the request. Undefined for shared workers. */
  readonly page: number | undefined
  readonly isFrame: boolean
}

export interface ScreeningDeps {
  readonly lang: Lang
  /** Resolves a name in the previews' session. */
  resolve(name: string): Promise<readonly string[]>
  /** Returns the system's proxies for an address on the internet. */
  resolveProxy(url: string): Promise<string>
  /** Returns the addresses of this computer. */
  localAddresses?(): readonly string[]
  /** Returns the person's answer, or undefined if the question was not shown. */
  askPort(question: PortQuestion): Promise<boolean | undefined>
  previewWith(page: number): Preview | undefined
  /** Whether the preview is open and completely visible. */
  isSeen(preview: Preview): boolean
  tell(preview: Preview, event: PreviewEvent): void
  reload(preview: Preview): void
}

interface Asked {
  count: number
  readonly refused: Set<string>
}

const systemAddresses = () =>
  Object.values(networkInterfaces()).flatMap((addresses) => (addresses ?? []).map(({ address }) => address))

/**
 * Decides what the previews' pages may reach besides the internet: servers that the person opened in a preview of the
 * same folder, and services that they allowed when a page requested them. The decisions are kept until the application
 * quits.
 */
export class Screening {
  readonly #deps: ScreeningDeps
  /** The origins that previews of the folder may show. */
  readonly #opened = new FolderMap<string[]>()
  /** The local origins and private services that the folder's pages may only send requests to, not show. */
  readonly #requests = new FolderMap<string[]>()
  readonly #services = new FolderMap<string[]>()
  readonly #asked = new FolderMap<Asked>()
  #asking = false
  #askedAt = Number.NEGATIVE_INFINITY
  #own: OwnAddresses = new Set()
  #ownAt = Number.NEGATIVE_INFINITY
  readonly #refusedUnseen = new Set<string>()

  constructor(deps: ScreeningDeps) {
    this.#deps = deps
  }

  opened(folder: string): readonly string[] {
    return this.#opened.get(folder) ?? []
  }

  /** Allows previews of the folder to show the origin. Must only be called after the person agreed. */
  open(folder: string, origin: string): void {
    this.#opened.set(folder, withOrigin(this.opened(folder), origin))
  }

  #ownAddresses(): OwnAddresses {
    if (steadyNow() - this.#ownAt < OWN_ADDRESSES_MS) return this.#own
    this.#ownAt = steadyNow()
    let found: readonly string[] = []
    try {
      found = (this.#deps.localAddresses ?? systemAddresses)()
    } catch {}
    this.#own = new Set(found.map(canonicalAddress).filter((address) => address !== undefined))
    return this.#own
  }

  /** Returns the addresses to which a request would connect, and their zone. */
  async #locate(target: RequestTarget): Promise<{ addresses: readonly string[]; zone: Zone | 'unresolved' }> {
    const own = this.#ownAddresses()
    const zone = targetZone(target, own)
    // In the order in which browsers try them, because two servers may share a port.
    if (target.kind === 'localhost') return { addresses: ['::1', '127.0.0.1'], zone: 'local' }
    if (target.kind === 'ip') return { addresses: [target.host], zone: zone ?? 'unresolved' }
    const addresses = await this.#deps.resolve(target.host).catch(() => [])
    return { addresses, zone: addressesZone(addresses, own) }
  }

  /** Whether a request must be blocked. The person may be asked afterwards, but the request doesn't wait for that. */
  async refuses({ url, page, isFrame }: ScreenedRequest): Promise<boolean> {
    const target = requestTarget(url)
    if (!target) return false
    const preview = page === undefined ? undefined : this.#deps.previewWith(page)
    const { zone } = await this.#locate(target)
    const verdict = requestVerdict(target, zone, ...this.#open(preview?.folder, isFrame))
    if (verdict === 'allow') return false
    this.#note(preview, url, verdict)
    if (preview && !isFrame && verdict !== 'unresolved') {
      this.#ask(preview, target, verdict).catch((error) => log.warn('aperçu : question en échec', error))
    }
    return true
  }

  /** Returns what is open to the previews of a folder, or to any preview if the folder is unknown. */
  #open(folder: string | undefined, isFrame: boolean): [origins: readonly string[], services: readonly string[]] {
    const listed = (map: FolderMap<string[]>) => (folder === undefined ? map.all().flat() : (map.get(folder) ?? []))
    const opened = listed(this.#opened)
    return isFrame ? [opened, []] : [[...opened, ...listed(this.#requests)], listed(this.#services)]
  }

  /**
   * Returns the route for a connection, or undefined if it is not allowed. The relay knows neither the page nor the
   * scheme. It allows what the request filter could allow for any page, and connects only to the addresses that were
   * checked here.
   */
  async reach(host: string, port: number): Promise<Route | undefined> {
    const plain = hostTarget(host, port, false)
    const { addresses, zone } = await this.#locate(plain)
    const open = this.#open(undefined, false)
    const isOpen = [plain, { ...plain, secure: true }].some(
      (target) => requestVerdict(target, zone, ...open) === 'allow',
    )
    if (!isOpen) return undefined
    const url = `${port === SECURE_PORT ? 'https' : 'http'}://${isIPv6(host) ? `[${host}]` : host}:${port}/`
    const proxies = zone === 'public' ? await this.#deps.resolveProxy(url).catch(() => DIRECT) : DIRECT
    return { addresses, proxies }
  }

  refusesFrame(preview: Preview, address: string): boolean {
    if (!subframeRefused(address, this.opened(preview.folder), this.#ownAddresses())) return false
    log.warn('aperçu : sous-cadre vers un service de cette machine ou d’un réseau privé, refusé')
    return true
  }

  #note(preview: Preview | undefined, url: string, why: Exclude<Verdict, 'allow'>): void {
    const origin = URL.parse(url)?.origin ?? ''
    const noted = preview?.refused ?? this.#refusedUnseen
    if (noted.has(origin) || noted.size >= (preview ? MAX_REFUSED : MAX_REFUSED_UNSEEN)) return
    noted.add(origin)
    const sender = preview ? 'requête' : 'requête sans vue'
    log.warn(`aperçu : ${sender} vers un service de cette machine non ouvert, refusée`, why)
    if (!preview || !origin || preview.consoleCount >= MAX_CONSOLE_EVENTS) return
    preview.consoleCount += 1
    const message = consoleText(blockedRequestNotice(consoleText(origin, 300), why, this.#deps.lang))
    this.#deps.tell(preview, { type: 'console', level: 'warning', message })
  }

  /** Asks the person whether the folder's previews may reach the service. Not too often, and never again after a no. */
  async #ask(preview: Preview, target: RequestTarget, kind: 'local' | 'private'): Promise<void> {
    const question = serviceQuestion(target, kind)
    if (!question || this.#asking || !this.#deps.isSeen(preview)) return
    const { folder, owner, connId, page } = preview
    const asked = this.#asked.get(folder) ?? { count: 0, refused: new Set() }
    const isEnough = asked.refused.has(question.key) || asked.count >= MAX_QUESTIONS
    if (isEnough || steadyNow() - this.#askedAt < QUESTION_GAP_MS) return
    if (!this.#asked.get(folder)) this.#asked.set(folder, asked)
    asked.count += 1
    this.#asking = true
    log.info('aperçu : question pour un service', kind, target.port)
    const shown = page.address
    const isSeen = () => this.#deps.isSeen(preview)
    const { address } = question
    const answer = await this.#deps
      .askPort({ owner, connId, folder, address, kind, isSeen })
      .catch(() => false)
      .finally(() => {
        this.#asking = false
      })

    if (answer === undefined) {
      asked.count -= 1
      log.info('aperçu : question pas posée')
      return
    }
    this.#askedAt = steadyNow()
    if (!answer) {
      if (asked.refused.size < MAX_REFUSED_KEYS) asked.refused.add(question.key)
      log.info('aperçu : service refusé')
      return
    }
    const list = kind === 'local' ? this.#requests : this.#services
    list.set(folder, withOrigin(list.get(folder) ?? [], question.grant))
    asked.refused.delete(question.key)
    log.info('aperçu : service autorisé pour les requêtes de ce dossier')
    if (this.#deps.previewWith(page.id) !== preview || page.address !== shown) return
    this.#deps.reload(preview)
    log.info('aperçu : rechargé après l’autorisation d’un service')
  }
}
