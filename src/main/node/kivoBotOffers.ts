import { offerForcesAsk } from '../../shared/approvals/details.ts'
import { baseName, type FailureCode, type NodeFrame, type NodeOffer } from '../../shared/node/kivoBotNode.ts'
import { log } from '../core/log.ts'
import { offerHash } from './kivoBotKeys.ts'
import type { OfferRunner } from './kivoBotRun.ts'

type Answer = 'pick' | 'launch' | 'repick' | 'refuse'

/** What the application does for the offers: the windows, the folders, the trust. */
export interface OfferSurroundings {
  /** The site's page in the window that the person used last. */
  owner(): number | undefined
  reveal(): void
  windowFocused(): boolean
  pickFolder(owner: number): Promise<string | undefined>
  /** The real path of a folder in which a task may run. */
  checkFolder(path: string): Promise<string | undefined>
  ensureTrust(owner: number, folder: string): Promise<boolean>
  notify(): void
}

export interface KivoBotOffersDeps extends OfferSurroundings {
  readonly approvals: {
    offer(request: { owner: number; offerId: string; offer: NodeOffer; folder?: string | undefined }): Promise<Answer>
    dropConn(connId: string): void
  }
  readonly runner: Pick<OfferRunner<never>, 'busy' | 'run' | 'cancel'>
  send(frame: NodeFrame): boolean
  onChange(): void
  now?(): number
  readonly goWaitMs?: number
}

interface OfferEntry {
  readonly offer: NodeOffer
  cancelled: boolean
  /** Accepted by the person, until its end. */
  busy: boolean
  presenting: boolean
}

const WAITING_MAX = 3
const GO_WAIT_MS = 15_000
const FOLDER_LABEL_MAX = 128

/** The tasks that the service offers to this computer, on their way through the person's decision. */
export class KivoBotOffers {
  readonly #deps: KivoBotOffersDeps
  readonly #entries = new Map<string, OfferEntry>()
  readonly #goes = new Map<string, (go: boolean) => void>()
  #active: string | undefined
  #opening = false
  /** The end of a task that could not be told. */
  #untold: NodeFrame | undefined

  constructor(deps: KivoBotOffersDeps) {
    this.#deps = deps
  }

  get active(): string | undefined {
    return this.#active
  }

  /** Those that wait for the person. */
  get count(): number {
    return [...this.#entries.values()].filter((entry) => !entry.busy).length
  }

  #isExpired({ expiresAt }: NodeOffer): boolean {
    return expiresAt * 1000 <= (this.#deps.now?.() ?? Date.now())
  }

  #fail(offerId: string, code: FailureCode): void {
    this.#tell({ t: 'failed', offer_id: offerId, code })
  }

  /** What ends a task is kept until the service can hear it: the work is done. */
  #tell(frame: NodeFrame): void {
    if (!this.#deps.send(frame)) this.#untold = frame
  }

  /** The link is there again. */
  onReady(): void {
    const frame = this.#untold
    if (frame && this.#deps.send(frame)) this.#untold = undefined
  }

  onOffer(offer: NodeOffer): void {
    const { offerId } = offer
    // Nobody looked at them in time; they must not keep new ones away.
    for (const [id, { offer: waiting, busy, presenting }] of this.#entries) {
      if (!busy && !presenting && this.#isExpired(waiting)) this.#entries.delete(id)
    }
    if (this.#entries.has(offerId) || this.#isExpired(offer) || this.count >= WAITING_MAX) return
    if (offerHash(offer) !== offer.sha256) {
      log.warn('PC relié : une offre dont l’empreinte ne correspond pas a été refusée')
      this.#fail(offerId, 'hash_mismatch')
      return
    }
    this.#entries.set(offerId, { offer, cancelled: false, busy: false, presenting: false })
    this.#deps.onChange()
    this.#deps.notify()
    if (this.#deps.windowFocused()) void this.openNext()
  }

  onGo(offerId: string): void {
    this.#goes.get(offerId)?.(true)
  }

  onCancel(offerId: string): void {
    const entry = this.#entries.get(offerId)
    if (!entry) return
    entry.cancelled = true
    this.#deps.approvals.dropConn(`kivobot-offer:${offerId}`)
    this.#deps.runner.cancel(offerId)
    this.#goes.get(offerId)?.(false)
    if (!entry.presenting && !entry.busy) this.#entries.delete(offerId)
    this.#deps.onChange()
  }

  clear(): void {
    for (const offerId of [...this.#entries.keys()]) this.onCancel(offerId)
  }

  /** The application ends: the running task is told as stopped while somebody still listens. */
  shutdown(): void {
    if (this.#active !== undefined) this.#fail(this.#active, 'cancelled')
    this.clear()
  }

  /** Nobody may hear what is kept any more. */
  forget(): void {
    this.#untold = undefined
    this.clear()
  }

  stopActive(): void {
    const offerId = this.#active
    if (offerId === undefined) return
    const go = this.#goes.get(offerId)
    if (go) {
      // The service has not said yet that the task may begin: it must not begin any more.
      this.#stopped = offerId
      go(false)
    } else this.#deps.runner.cancel(offerId)
  }

  #stopped: string | undefined

  async openNext(): Promise<void> {
    const entry = [...this.#entries.values()].find((one) => !one.presenting && !one.busy && !one.cancelled)
    if (this.#opening || !entry) return
    const { offerId } = entry.offer
    this.#opening = true
    entry.presenting = true
    let isOver = true
    try {
      if (this.#deps.owner() === undefined) this.#deps.reveal()
      const owner = this.#deps.owner()
      if (owner === undefined) isOver = false
      else await this.#present(entry, owner)
    } catch (error) {
      log.warn('PC relié : une offre a échoué', error)
      this.#fail(offerId, 'error')
    }
    entry.presenting = false
    this.#opening = false
    if (isOver || entry.cancelled) this.#entries.delete(offerId)
    this.#deps.onChange()
    if (isOver && this.count > 0 && this.#deps.windowFocused()) void this.openNext()
  }

  async #present(entry: OfferEntry, owner: number): Promise<void> {
    const { offer } = entry
    const { offerId } = offer
    const { approvals, checkFolder, pickFolder } = this.#deps
    for (let folder: string | undefined; ; ) {
      if (entry.cancelled || this.#isExpired(offer)) return
      const answer = await approvals.offer({ owner, offerId, offer, folder })
      if (entry.cancelled) return
      if (answer === 'refuse') {
        this.#deps.send({ t: 'refused', offer_id: offerId })
        return
      }
      if (answer === 'launch' && folder !== undefined) {
        await this.#launch(entry, owner, folder)
        return
      }
      if (answer === 'repick') folder = undefined
      if (answer !== 'pick') continue
      const chosen = await pickFolder(owner)
      folder = chosen === undefined ? undefined : await checkFolder(chosen)
    }
  }

  async #launch(entry: OfferEntry, owner: number, chosen: string): Promise<void> {
    const { offer } = entry
    const { offerId, account, prompt, workspaceId } = offer
    const { checkFolder, ensureTrust, onChange, runner } = this.#deps
    const sha256 = offerHash(offer)
    if (sha256 !== offer.sha256) {
      this.#fail(offerId, 'hash_mismatch')
      return
    }
    if (this.#isExpired(offer)) return
    const folder = await checkFolder(chosen)
    const refusal = folder === undefined ? 'folder_missing' : runner.busy ? 'busy' : undefined
    if (folder === undefined || refusal) {
      this.#fail(offerId, refusal ?? 'folder_missing')
      return
    }
    if (!(await ensureTrust(owner, folder))) {
      if (!entry.cancelled) this.#fail(offerId, 'not_trusted')
      return
    }
    if (entry.cancelled || this.#isExpired(offer)) return

    entry.busy = true
    this.#active = offerId
    this.#stopped = undefined
    onChange()
    try {
      const label = baseName(folder, FOLDER_LABEL_MAX)
      const go = await this.#waitForGo({ t: 'accepted', offer_id: offerId, sha256, folder_label: label })
      if (go === 'unsent' || entry.cancelled) return
      if (this.#stopped === offerId) this.#fail(offerId, 'cancelled')
      else if (go === 'no') this.#fail(offerId, 'error')
      else {
        const askOnly = offerForcesAsk(offer)
        const outcome = await runner.run({ offerId, owner, folder, prompt, askOnly, workspaceId, account })
        if (outcome.ok) this.#tell({ t: 'result', offer_id: offerId, text: outcome.text, files: outcome.files })
        else this.#fail(offerId, outcome.code)
      }
    } finally {
      this.#active = undefined
    }
  }

  /** The service decides last: it may have taken the task back, or given it to another computer. */
  async #waitForGo(accepted: Extract<NodeFrame, { t: 'accepted' }>): Promise<'go' | 'no' | 'unsent'> {
    const offerId = accepted.offer_id
    const { promise, resolve } = Promise.withResolvers<boolean>()
    this.#goes.set(offerId, resolve)
    const timer = setTimeout(() => resolve(false), this.#deps.goWaitMs ?? GO_WAIT_MS).unref()
    try {
      if (!this.#deps.send(accepted)) return 'unsent'
      return (await promise) ? 'go' : 'no'
    } finally {
      clearTimeout(timer)
      this.#goes.delete(offerId)
    }
  }
}
