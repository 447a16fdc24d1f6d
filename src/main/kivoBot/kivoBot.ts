import { hostname } from 'node:os'
import { platformName } from '../../shared/core/desktopSettings.ts'
import { isRecord } from '../../shared/core/json.ts'
import type { KivoBotState } from '../../shared/site/desktop.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import type { ApprovalQueue } from '../approvals/approvalQueue.ts'
import { log } from '../core/log.ts'
import type { keychainVault } from '../system/keychain.ts'
import { NodeKeyStore } from './kivoBotKeys.ts'
import { KivoBotNodeClient, type LinkStatus, type NodeClientDeps } from './kivoBotNode.ts'
import { KivoBotOffers, type OfferSurroundings } from './kivoBotOffers.ts'
import { OfferRunner, type OfferRunnerDeps } from './kivoBotRun.ts'
import { baseName, cleanComputerName, isUuid, type NodeFrame, nodeUrl, pairStartUrl } from './nodeMessages.ts'

export interface KivoBotPcDeps {
  readonly lang: Lang
  readonly origin: string
  readonly appVersion: string
  /** The file that holds this computer's key. */
  readonly file: string
  readonly vault: typeof keychainVault
  readonly openSocket: NodeClientDeps['openSocket']
  postJson(url: string, body: unknown): Promise<{ status: number; json: unknown }>
  readonly approvals: Pick<ApprovalQueue, 'pcLink' | 'pcUnlink' | 'pcCode' | 'offer' | 'permission' | 'dropConn'>
  readonly offers: OfferSurroundings
  readonly runner: Omit<OfferRunnerDeps, 'approvals' | 'onProgress'>
  /** Shows a notice. With `always`, it is shown even in quiet hours or when notifications are off. */
  notice(text: string, always: boolean): void
  openPage(path: string): void
  /** Called when the entries of the tray's menu have changed. */
  onChange(): void
}

interface PairResult {
  readonly started: boolean
  readonly nodeId: string | null
  readonly error?: 'cancelled' | 'unavailable' | 'keychain' | 'refused' | 'failed'
}

/** An entry of the tray's menu. */
interface BotItem {
  readonly label?: string
  readonly type?: 'separator'
  readonly enabled?: boolean
  click?(): void
  readonly submenu?: BotItem[]
}

const PROGRESS_EVERY_MS = 30_000
const BOT_PAGE = '/agents/kivo-bot'
const SNOOZE_PATH = '/api/v1/kivo-bot/watch/snooze'
const CODE = /^[A-Z2-9]{6}$/

/**
 * Lets the service give tasks to this computer: pairs and connects it, takes the offers and runs the agent for them.
 */
export class KivoBotPc {
  readonly offers: KivoBotOffers
  readonly #deps: KivoBotPcDeps
  readonly #keys: NodeKeyStore
  readonly #client: KivoBotNodeClient
  readonly #runner: OfferRunner
  #state: KivoBotState | undefined
  #timer: NodeJS.Timeout | undefined
  #pairs = false
  #unlinking: Promise<boolean> | undefined
  /** The entries that the tray last showed, as JSON. The service sends its state more often than they change. */
  #shown = ''

  constructor(deps: KivoBotPcDeps) {
    this.#deps = deps
    this.#keys = new NodeKeyStore(deps.file, deps.vault)
    const onChange = () => this.#onChange()
    this.#runner = new OfferRunner({
      ...deps.runner,
      approvals: deps.approvals,
      onProgress: () => this.sayProgress(),
    })
    this.offers = new KivoBotOffers({
      ...deps.offers,
      approvals: deps.approvals,
      runner: this.#runner,
      send: (frame: NodeFrame) => this.#client.send(frame),
      tell: (why, isReply) => this.#notice(`kivobot.notDone.${why}`, isReply),
      onChange,
    })
    this.#client = new KivoBotNodeClient({
      origin: deps.origin,
      appVersion: deps.appVersion,
      keys: this.#keys,
      openSocket: deps.openSocket,
      offers: this.offers,
      onReady: () => this.sayProgress(),
      onChange,
    })
  }

  #onChange(): void {
    const shows = JSON.stringify(this.trayItems())
    if (shows === this.#shown) return
    this.#shown = shows
    this.#deps.onChange()
  }

  start(): void {
    this.#client.start()
    this.#timer ??= setInterval(() => this.sayProgress(), PROGRESS_EVERY_MS).unref()
  }

  /** Reports how far the running task is. The service cancels the task in reply if it isn't wanted any more. */
  sayProgress(): void {
    const { active } = this.offers
    if (active !== undefined) this.#client.send({ t: 'progress', offer_id: active, state: this.#runner.state })
  }

  shutdown(): void {
    this.offers.shutdown()
    clearInterval(this.#timer)
    this.#timer = undefined
    this.#client.stop()
  }

  /** Stops the running task if the person no longer trusts its folder. */
  checkTrust(isTrusted: (folder: string) => boolean): void {
    const { folder } = this.offers
    if (folder !== undefined && !isTrusted(folder)) this.offers.stopActive()
  }

  killNow(): void {
    this.#runner.killNow()
  }

  setBot(state: KivoBotState): void {
    this.#state = state
    this.#onChange()
  }

  /** Returns the state of the link for the page that shows it, and reconnects if there is no connection. */
  status(): LinkStatus {
    // `shutdown` clears the timer. The connection must stay closed after that.
    if (this.#timer) this.#client.nudge()
    return this.#client.status()
  }

  get taskRuns(): boolean {
    return this.offers.active !== undefined
  }

  /** The name of the folder in which the running task waits for the person's permission. */
  get waitingFolder(): string | undefined {
    const { folder } = this.offers
    return folder !== undefined && this.#runner.state === 'waiting_permission' ? baseName(folder) : undefined
  }

  #notice(key: MessageKey, always = true): void {
    this.#deps.notice(t(this.#deps.lang, key), always)
  }

  async pair(owner: number): Promise<PairResult> {
    const failed = (error: NonNullable<PairResult['error']>) => ({ started: false, nodeId: null, error }) as const
    const { origin } = this.#deps
    const url = pairStartUrl(origin)
    if (this.#pairs) return failed('cancelled')
    if (!url || !nodeUrl(origin)) return failed('unavailable')
    this.#pairs = true
    try {
      if (!(await this.#keys.available())) {
        this.#notice('kivobot.keychain')
        return failed('keychain')
      }
      const linked = this.#client.linked()
      if (linked) return { started: true, nodeId: linked.nodeId }
      if (!(await this.#deps.approvals.pcLink({ owner }))) return failed('cancelled')
      return await this.#pairAt(url, owner, failed)
    } finally {
      this.#pairs = false
    }
  }

  async #pairAt(url: string, owner: number, failed: (error: 'refused' | 'failed') => PairResult): Promise<PairResult> {
    const { appVersion, approvals, origin, postJson } = this.#deps
    const key = this.#keys.generate()
    const name = cleanComputerName(hostname())
    const body = { public_key: key.publicKey, name, os: platformName(process.platform), app_version: appVersion }
    const answer = await postJson(url, body).catch((error) => {
      log.warn('PC relié : la demande de liaison n’a pas abouti', error)
      return undefined
    })
    if (answer?.status === 401 || answer?.status === 403) {
      this.#notice('kivobot.linkRefused')
      return failed('refused')
    }
    const { node_id: nodeId, code } = answer?.status === 200 && isRecord(answer.json) ? answer.json : {}
    if (!isUuid(nodeId) || typeof code !== 'string' || !CODE.test(code)) {
      this.#notice('kivobot.linkFailed')
      return failed('failed')
    }
    await this.#keys.save(key, { nodeId, name, origin })
    this.#client.start()
    void approvals.pcCode({ owner, code })
    this.#onChange()
    return { started: true, nodeId }
  }

  /** Asks the person and unlinks this computer. Calls that arrive before the answer share it. */
  unlink(owner: number | undefined): Promise<boolean> {
    this.#unlinking ??= this.#unlink(owner).finally(() => {
      this.#unlinking = undefined
    })
    return this.#unlinking
  }

  async #unlink(owner: number | undefined): Promise<boolean> {
    if (owner === undefined || !(await this.#deps.approvals.pcUnlink({ owner }))) return false
    this.offers.forget()
    await this.#client.unlink()
    // Drops the offers that arrived before the service knew that this computer is unlinked.
    this.offers.forget()
    this.#onChange()
    return true
  }

  /** Unlinks this computer from the tray's menu. Shows the main window first, because the question appears in it. */
  async #unlinkFromMenu(): Promise<void> {
    const { lifecycle, owner } = this.#deps.offers
    lifecycle.showMain()
    // `unlink` rejects when too many questions wait already. The window shows them.
    await this.unlink(owner()).catch(() => {})
  }

  #snooze(): void {
    const { origin, postJson } = this.#deps
    postJson(new URL(SNOOZE_PATH, origin).href, {}).catch((error) => {
      log.warn('Kivo Bot : pause de la veille refusée', error)
    })
  }

  /** Returns the bot's part of the tray's menu, which is empty while there is neither a bot nor a link. */
  trayItems(): BotItem[] {
    const { lang, openPage } = this.#deps
    const { state: link, connected } = this.#client.status()
    const bot = this.#state
    if (!bot && link === 'unlinked') return []
    const { server } = this.#client
    const n = this.offers.count
    const paused = (server?.bot ?? bot?.status) === 'paused'
    const unread = bot?.unread ?? server?.unread ?? 0
    const text = (key: MessageKey, values?: { n: number }) => t(lang, key, values as never)
    const note = (label: string): BotItem => ({ label, enabled: false })
    const openBot = () => openPage(BOT_PAGE)
    const pc = {
      unlinked: 'kivobot.pcUnlinked',
      pairing: 'kivobot.pcPairing',
      linked: connected ? 'kivobot.pcLinked' : 'kivobot.pcOffline',
    } as const
    const submenu: (BotItem | false)[] = [
      note(text(paused ? 'kivobot.state.paused' : 'kivobot.state.active')),
      unread > 0 && note(text('kivobot.unread', { n: unread })),
      { type: 'separator' },
      n > 0
        ? { label: text('kivobot.pending', { n }), click: () => void this.offers.show() }
        : { label: text('kivobot.pendingNone'), click: openBot },
      { label: text('kivobot.write'), click: openBot },
      { label: text('kivobot.pauseWatch'), enabled: !paused, click: () => this.#snooze() },
      { type: 'separator' },
      this.taskRuns && note(text('kivobot.taskRunning')),
      this.taskRuns && { label: text('kivobot.taskStop'), click: () => this.offers.stopActive() },
      note(text(pc[link])),
      link === 'unlinked' && bot?.pc === true && { label: text('kivobot.link'), click: openBot },
      link !== 'unlinked' && { label: text('kivobot.unlink'), click: () => void this.#unlinkFromMenu() },
    ]
    const title = text('kivobot.title')
    return [{ label: n > 0 ? `${title} (${n})` : title, submenu: submenu.filter((item) => item !== false) }]
  }
}
