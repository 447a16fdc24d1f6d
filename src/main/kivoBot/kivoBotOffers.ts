import { offerForcesAsk } from '../../shared/approvals/details.ts'
import type { Lifecycle } from '../app/lifecycle.ts'
import type { ApprovalQueue } from '../approvals/approvalQueue.ts'
import { log } from '../core/log.ts'
import { offerHash } from './kivoBotKeys.ts'
import type { OfferRunner } from './kivoBotRun.ts'
import { baseName, type FailureCode, type NodeFrame, type NodeOffer } from './nodeMessages.ts'

/** The windows, folders and trust of the application, as far as the offers need them. */
export interface OfferSurroundings {
  /** Returns the site's page in the window that the person used last. */
  owner(): number | undefined
  readonly lifecycle: Pick<Lifecycle, 'showMain'>
  windowFocused(): boolean
  /** Brings the window of that page to the front. */
  showWindow(owner: number): void
  pickFolder(owner: number): Promise<string | undefined>
  /** Returns the real path of a folder, or nothing if no task may run in it. */
  checkFolder(path: string): Promise<string | undefined>
  /** Asks the person whether they trust the folder, unless they already do. */
  ensureTrust(owner: number, folder: string): Promise<'trusted' | 'refused' | 'unanswered'>
  notify(): void
}

export interface KivoBotOffersDeps extends OfferSurroundings {
  readonly approvals: Pick<ApprovalQueue, 'offer' | 'dropConn'>
  readonly runner: Pick<OfferRunner, 'busy' | 'run' | 'cancel'>
  send(frame: NodeFrame): boolean
  /** Notifies the person why a task is not done. `isReply` is true when this answers what they have just clicked. */
  tell(why: NotDone, isReply: boolean): void
  onChange(): void
}

/** Why a task is not done. With `offline` and `busy`, the offer stays and the person can launch it later. */
export type NotDone = Exclude<FailureCode, 'cancelled' | 'not_trusted'> | 'expired' | 'offline'

interface OfferEntry {
  readonly offer: NodeOffer
  cancelled: boolean
  /** True from the person's acceptance until the task has ended. */
  busy: boolean
  /** The page whose window showed the offer last. */
  owner?: number
}

/**
 * What happens to an offer after the person saw it. `over`: it is removed. `again`: its question ended without an
 * answer and is asked again soon. `later`: it waits for a window, for the service or for the end of another task.
 */
type Ending = 'over' | 'again' | 'later'

type EndFrame = Extract<NodeFrame, { t: 'result' | 'failed' }>

/** The task that the person launched, until it ends. */
interface ActiveTask {
  readonly offerId: string
  readonly folder: string
  /** True when the person stopped the task, or no longer trusts its folder. */
  isStopped: boolean
  /** True when the service doesn't want the result any more. */
  isForgotten: boolean
}

const WAITING_MAX = 3
const GO_WAIT_MS = 15_000
const FOLDER_LABEL_MAX = 128
/** The delay before a question is asked again. A page that reloads removes its question and needs time to come back. */
const AGAIN_MS = 500

/** Takes the tasks that the service offers, asks the person about each, and runs those that they accept. */
export class KivoBotOffers {
  readonly #deps: KivoBotOffersDeps
  readonly #entries = new Map<string, OfferEntry>()
  readonly #goes = new Map<string, (go: boolean) => void>()
  #active: ActiveTask | undefined
  /** The offer that the person is deciding on. */
  #onScreen: OfferEntry | undefined
  /** The result of the last task, until the service has certainly received it. */
  #ending: { readonly frame: EndFrame; isSent: boolean } | undefined

  constructor(deps: KivoBotOffersDeps) {
    this.#deps = deps
  }

  get active(): string | undefined {
    return this.#active?.offerId
  }

  /** The folder of the active task, which may not have started yet. */
  get folder(): string | undefined {
    return this.#active?.folder
  }

  /** How many offers wait for the person. */
  get count(): number {
    return [...this.#entries.values()].filter((entry) => !entry.busy).length
  }

  #isExpired({ expiresAt }: NodeOffer): boolean {
    return expiresAt * 1000 <= Date.now()
  }

  #fail(offerId: string, code: FailureCode): void {
    this.#deps.send({ t: 'failed', offer_id: offerId, code })
  }

  /**
   * Sends the result of a task and keeps it for a retry, because a dead connection may not have reported its end yet.
   */
  #tellEnd(frame: EndFrame): void {
    this.#ending = { frame, isSent: this.#deps.send(frame) }
  }

  /** Sends a pending result again when the connection is back, and shows the next offer. */
  onReady(): void {
    if (this.#ending) this.#ending.isSent = this.#deps.send(this.#ending.frame)
    this.#openIfSeen()
  }

  /** Drops the result that was sent: an answer of the service proves that earlier messages have arrived. */
  onHeard(): void {
    if (this.#ending?.isSent) this.#ending = undefined
  }

  onOffer(offer: NodeOffer): void {
    const { offerId } = offer
    // The service has not received the result yet.
    if (this.#ending?.frame.offer_id === offerId) return
    // Expired offers are removed, because they would keep new ones out.
    for (const [id, entry] of this.#entries) {
      if (entry.busy || entry === this.#onScreen || !this.#isExpired(entry.offer)) continue
      this.#entries.delete(id)
      this.#deps.onChange()
    }
    if (this.#entries.has(offerId) || this.#isExpired(offer) || this.count >= WAITING_MAX) return
    if (offerHash(offer) !== offer.sha256) {
      log.warn('PC relié : une offre dont l’empreinte ne correspond pas a été refusée')
      this.#fail(offerId, 'hash_mismatch')
      return
    }
    this.#entries.set(offerId, { offer, cancelled: false, busy: false })
    this.#deps.onChange()
    this.#deps.notify()
    this.#openIfSeen()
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
    if (entry !== this.#onScreen && !entry.busy) this.#entries.delete(offerId)
    this.#deps.onChange()
  }

  /** Reports the running task as cancelled while there is a connection, and drops all offers. */
  shutdown(): void {
    if (this.#active) this.#fail(this.#active.offerId, 'cancelled')
    this.forget()
  }

  /** Cancels all offers and the running task, because the service doesn't want their results any more. */
  forget(): void {
    this.#ending = undefined
    if (this.#active) this.#active.isForgotten = true
    for (const offerId of [...this.#entries.keys()]) this.onCancel(offerId)
  }

  stopActive(): void {
    const task = this.#active
    if (!task) return
    task.isStopped = true
    // The task may still wait for the service's permission to start. It must not start after that.
    this.#goes.get(task.offerId)?.(false)
    this.#deps.runner.cancel(task.offerId)
  }

  #openIfSeen(): void {
    if (this.#deps.windowFocused()) void this.openNext()
  }

  /** Brings the window with the offer to the front. If no offer is on screen, shows the first one that waits. */
  async show(): Promise<void> {
    const owner = this.#onScreen?.owner
    if (owner === undefined) this.#deps.lifecycle.showMain()
    else this.#deps.showWindow(owner)
    await this.#open(true)
  }

  /** Shows the first offer that waits, but not during a task, because the person could not launch it then. */
  async openNext(): Promise<void> {
    if (!this.#active) await this.#open()
  }

  async #open(isReply = false): Promise<void> {
    const entry = [...this.#entries.values()].find((one) => !one.busy && !one.cancelled)
    if (this.#onScreen || !entry) return
    const { offerId } = entry.offer
    this.#onScreen = entry
    let ending: Ending = 'over'
    try {
      ending = await this.#present(entry, isReply)
    } catch (error) {
      log.warn('PC relié : une offre a échoué', error)
      this.#fail(offerId, 'error')
      this.#deps.tell('error', false)
    }
    // The next offer may have come on screen since this task began.
    if (this.#onScreen === entry) this.#onScreen = undefined
    entry.busy = false
    if (ending === 'over' || entry.cancelled) this.#entries.delete(offerId)
    this.#deps.onChange()
    if (ending === 'over') this.#openIfSeen()
    if (ending === 'again') setTimeout(() => this.#openIfSeen(), AGAIN_MS).unref()
  }

  async #present(entry: OfferEntry, isReply: boolean): Promise<Ending> {
    const { offer } = entry
    const { offerId } = offer
    const { approvals, checkFolder, lifecycle, pickFolder, send } = this.#deps
    if (this.#deps.owner() === undefined) lifecycle.showMain()
    const owner = this.#deps.owner()
    if (owner === undefined) return 'later'
    entry.owner = owner
    for (let folder: string | undefined, hasAnswered = isReply; ; hasAnswered = true) {
      if (entry.cancelled) return 'over'
      if (this.#isExpired(offer)) return this.#expired(hasAnswered)
      const answer = await approvals.offer({ owner, offerId, offer, folder })
      if (entry.cancelled) return 'over'
      if (answer === 'unanswered') return this.#isExpired(offer) ? this.#expired(false) : 'again'
      if (answer === 'refuse') {
        send({ t: 'refused', offer_id: offerId })
        return 'over'
      }
      if (answer === 'launch' && folder !== undefined) return this.#launch(entry, owner, folder)
      if (answer === 'repick') folder = undefined
      if (answer !== 'pick') continue
      const chosen = await pickFolder(owner)
      folder = chosen === undefined ? undefined : await checkFolder(chosen)
    }
  }

  #expired(isReply: boolean): Ending {
    this.#deps.tell('expired', isReply)
    return 'over'
  }

  /** Reports to the service and to the person that an accepted task can't be done. */
  #giveUp(offerId: string, code: Exclude<FailureCode, 'cancelled' | 'not_trusted'>, isReply = true): Ending {
    this.#fail(offerId, code)
    this.#deps.tell(code, isReply)
    return 'over'
  }

  async #launch(entry: OfferEntry, owner: number, chosen: string): Promise<Ending> {
    const { offer } = entry
    const { offerId } = offer
    const { checkFolder, ensureTrust, tell } = this.#deps
    if (offerHash(offer) !== offer.sha256) return this.#giveUp(offerId, 'hash_mismatch')
    // The offer may have expired while its question was on screen.
    if (this.#isExpired(offer)) return this.#expired(true)
    const folder = await checkFolder(chosen)
    if (entry.cancelled) return 'over'
    if (folder === undefined) return this.#giveUp(offerId, 'folder_missing')
    const trust = this.#isBusy ? undefined : await ensureTrust(owner, folder)
    if (entry.cancelled) return 'over'
    if (trust === 'refused') {
      this.#fail(offerId, 'not_trusted')
      return 'over'
    }
    if (this.#isExpired(offer)) return this.#expired(trust !== 'unanswered')
    if (trust === 'unanswered') return 'again'
    if (this.#isBusy) {
      // The offer is shown again when the other task has ended.
      tell('busy', true)
      return 'later'
    }
    return this.#perform(entry, owner, folder)
  }

  /** True while a task runs. A cancelled task counts until its agent has ended. */
  get #isBusy(): boolean {
    return this.#active !== undefined || this.#deps.runner.busy
  }

  async #perform(entry: OfferEntry, owner: number, folder: string): Promise<Ending> {
    const { offer } = entry
    const { offerId, account, prompt, sha256, workspaceId } = offer
    const { onChange, runner, tell } = this.#deps
    entry.busy = true
    const task: ActiveTask = { offerId, folder, isStopped: false, isForgotten: false }
    this.#active = task
    // The person can decide on the next offer while this task runs.
    this.#onScreen = undefined
    onChange()
    try {
      const label = baseName(folder, FOLDER_LABEL_MAX)
      const go = await this.#waitForGo({ t: 'accepted', offer_id: offerId, sha256, folder_label: label })
      if (entry.cancelled) return 'over'
      if (go === 'unsent') {
        tell('offline', true)
        return 'later'
      }
      if (task.isStopped) {
        this.#fail(offerId, 'cancelled')
        return 'over'
      }
      if (go === 'no') return this.#giveUp(offerId, 'error', false)
      const askOnly = offerForcesAsk(offer)
      const outcome = await runner.run({ offerId, owner, folder, prompt, askOnly, workspaceId, account })
      if (task.isForgotten) return 'over'
      if (outcome.ok) {
        this.#tellEnd({ t: 'result', offer_id: offerId, text: outcome.text, files: outcome.files })
        return 'over'
      }
      this.#tellEnd({ t: 'failed', offer_id: offerId, code: outcome.code })
      if (outcome.code !== 'cancelled' && outcome.code !== 'not_trusted') tell(outcome.code, false)
      return 'over'
    } finally {
      this.#active = undefined
    }
  }

  /** Reports that the person accepted, and waits for the service: it may have cancelled the task or given it away. */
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
