import { offerForcesAsk } from '../../shared/approvals/details.ts'
import type { Lifecycle } from '../app/lifecycle.ts'
import type { ApprovalQueue } from '../approvals/approvalQueue.ts'
import { log } from '../core/log.ts'
import { offerHash } from './kivoBotKeys.ts'
import type { OfferRunner } from './kivoBotRun.ts'
import { baseName, type FailureCode, type NodeFrame, type NodeOffer } from './nodeMessages.ts'

/** The windows, folders and trust that the offers need of the application. */
export interface OfferSurroundings {
  /** The site's page in the window that the person used last. */
  owner(): number | undefined
  readonly lifecycle: Pick<Lifecycle, 'showMain'>
  windowFocused(): boolean
  pickFolder(owner: number): Promise<string | undefined>
  /** The real path of a folder in which a task may run. */
  checkFolder(path: string): Promise<string | undefined>
  ensureTrust(owner: number, folder: string): Promise<boolean>
  notify(): void
}

export interface KivoBotOffersDeps extends OfferSurroundings {
  readonly approvals: Pick<ApprovalQueue, 'offer' | 'dropConn'>
  readonly runner: Pick<OfferRunner, 'busy' | 'run' | 'cancel'>
  send(frame: NodeFrame): boolean
  onChange(): void
}

interface OfferEntry {
  readonly offer: NodeOffer
  cancelled: boolean
  /** Accepted by the person, until its end. */
  busy: boolean
  presenting: boolean
}

type EndFrame = Extract<NodeFrame, { t: 'result' | 'failed' }>

/** The task that the person launched, until its end. */
interface ActiveTask {
  readonly offerId: string
  readonly folder: string
  /** The person took it back, or its folder. */
  isStopped: boolean
  /** Nobody will want to hear how it ended. */
  isForgotten: boolean
}

const WAITING_MAX = 3
const GO_WAIT_MS = 15_000
const FOLDER_LABEL_MAX = 128

/** The tasks that the service offers to this computer, on their way through the person's decision. */
export class KivoBotOffers {
  readonly #deps: KivoBotOffersDeps
  readonly #entries = new Map<string, OfferEntry>()
  readonly #goes = new Map<string, (go: boolean) => void>()
  #active: ActiveTask | undefined
  #opening = false
  /** The end of a task, until the service has surely heard it. */
  #ending: { readonly frame: EndFrame; isSent: boolean } | undefined

  constructor(deps: KivoBotOffersDeps) {
    this.#deps = deps
  }

  get active(): string | undefined {
    return this.#active?.offerId
  }

  /** Where the active task works, or will. */
  get folder(): string | undefined {
    return this.#active?.folder
  }

  /** The offers that wait for the person. */
  get count(): number {
    return [...this.#entries.values()].filter((entry) => !entry.busy).length
  }

  #isExpired({ expiresAt }: NodeOffer): boolean {
    return expiresAt * 1000 <= Date.now()
  }

  #fail(offerId: string, code: FailureCode): void {
    this.#deps.send({ t: 'failed', offer_id: offerId, code })
  }

  /** The work is done: its end must not be lost with a connection, which may be dead without having been told so. */
  #tellEnd(frame: EndFrame): void {
    this.#ending = { frame, isSent: this.#deps.send(frame) }
  }

  /** The link is there again. */
  onReady(): void {
    if (this.#ending) this.#ending.isSent = this.#deps.send(this.#ending.frame)
  }

  /** The service answers, so it has what was sent before. */
  onHeard(): void {
    if (this.#ending?.isSent) this.#ending = undefined
  }

  onOffer(offer: NodeOffer): void {
    const { offerId } = offer
    // The service does not know yet that it is done.
    if (this.#ending?.frame.offer_id === offerId) return
    // Nobody looked at them in time; they must not keep new ones away.
    for (const [id, { offer: waiting, busy, presenting }] of this.#entries) {
      if (busy || presenting || !this.#isExpired(waiting)) continue
      this.#entries.delete(id)
      this.#deps.onChange()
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

  /** The application ends: the running task is told as stopped while somebody still listens. */
  shutdown(): void {
    if (this.#active) this.#fail(this.#active.offerId, 'cancelled')
    this.forget()
  }

  /** The service is no longer there for any of them. */
  forget(): void {
    this.#ending = undefined
    if (this.#active) this.#active.isForgotten = true
    for (const offerId of [...this.#entries.keys()]) this.onCancel(offerId)
  }

  stopActive(): void {
    const task = this.#active
    if (!task) return
    task.isStopped = true
    // The service may not have said yet that the task may begin: it must not begin any more.
    this.#goes.get(task.offerId)?.(false)
    this.#deps.runner.cancel(task.offerId)
  }

  async openNext(): Promise<void> {
    const entry = [...this.#entries.values()].find((one) => !one.presenting && !one.busy && !one.cancelled)
    if (this.#opening || !entry) return
    const { offerId } = entry.offer
    this.#opening = true
    entry.presenting = true
    let isOver = true
    try {
      if (this.#deps.owner() === undefined) this.#deps.lifecycle.showMain()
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
    if (entry.cancelled) return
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
    const task: ActiveTask = { offerId, folder, isStopped: false, isForgotten: false }
    this.#active = task
    onChange()
    try {
      const label = baseName(folder, FOLDER_LABEL_MAX)
      const go = await this.#waitForGo({ t: 'accepted', offer_id: offerId, sha256, folder_label: label })
      if (go === 'unsent' || entry.cancelled) return
      if (go === 'no' || task.isStopped) {
        this.#fail(offerId, task.isStopped ? 'cancelled' : 'error')
        return
      }
      const askOnly = offerForcesAsk(offer)
      const outcome = await runner.run({ offerId, owner, folder, prompt, askOnly, workspaceId, account })
      if (task.isForgotten) return
      if (outcome.ok) this.#tellEnd({ t: 'result', offer_id: offerId, text: outcome.text, files: outcome.files })
      else this.#tellEnd({ t: 'failed', offer_id: offerId, code: outcome.code })
    } finally {
      this.#active = undefined
    }
  }

  /** The service decides last: it may have taken the task back, or given it to another computer. */
  async #waitForGo(accepted: Extract<NodeFrame, { t: 'accepted' }>): Promise<'go' | 'no' | 'unsent'> {
    const offerId = accepted.offer_id
    const { promise, resolve } = Promise.withResolvers<boolean>()
    this.#goes.set(offerId, resolve)
    const timer = setTimeout(() => resolve(false), GO_WAIT_MS).unref()
    try {
      if (!this.#deps.send(accepted)) return 'unsent'
      return (await promise) ? 'go' : 'no'
    } finally {
      clearTimeout(timer)
      this.#goes.delete(offerId)
    }
  }
}
