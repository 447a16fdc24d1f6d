import {
  ActivityBoard,
  type ActivityItem,
  type ActivityProgress,
  activityLine,
  activityProgress,
  type FinishedWork,
  shouldNotifyFinish,
  updateAnnounceDue,
} from '../../shared/system/activity.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'

/** A page that loses sight of a work for a moment has not finished it. */
const FINISH_DELAY_MS = 1500
const TICK_MS = 2000
/** However often pages report, tray and taskbar are drawn no faster. */
const SHOW_MS = 100

/** A window whose taskbar button can show a bar. */
export interface ProgressWindow {
  isDestroyed(): boolean
  setProgressBar(value: number, options: { mode: ActivityProgress['mode'] }): void
}

export interface BackgroundWorkDeps {
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  windows(): readonly ProgressWindow[]
  /** The line in the tray; `null` for none. */
  showLine(line: string | null): void
  /** Whether any window of the application has the keyboard. */
  appFocused(): boolean
  /** Whether an agent works or waits in some window. */
  codeBusy(): boolean
  notificationsOn(): boolean
  notify(notice: { title: string; body: string; silent: boolean; onClick: () => void }): void
  /** Whether the site itself has just told of that page. */
  siteNotified(path: string): boolean
  openPage(path: string): void
  announceUpdate(version: string): void
}

/**
 * Shows outside of the pages what the site works on, tells the person when it is done, and keeps an update to itself as
 * long as they would have to interrupt something for it.
 */
export class BackgroundWork {
  readonly #deps: BackgroundWorkDeps
  readonly #board = new ActivityBoard()
  /** What the bars of the windows show; a window without an entry has none. */
  readonly #bars = new WeakMap<ProgressWindow, number>()
  #lastBusyAt = 0
  #waitingUpdate: { readonly version: string; readonly readyAt: number } | undefined
  #announced: string | undefined
  #showTimer: NodeJS.Timeout | undefined

  constructor(deps: BackgroundWorkDeps) {
    this.#deps = deps
  }

  start(): void {
    setInterval(() => this.#tick(), TICK_MS).unref()
  }

  /** All that a page works on from now on. */
  update(page: number, items: readonly ActivityItem[]): void {
    const now = steadyNow()
    const finished = this.#board.update(page, items, now)
    if (this.#board.busy) this.#lastBusyAt = now
    for (const work of finished) {
      // What is too short for a notice needs no timer either.
      if (shouldNotifyFinish(work, false)) setTimeout(() => this.#tellOfEnd(work), FINISH_DELAY_MS).unref()
    }
    this.#showSoon()
  }

  forget(page: number): void {
    this.#board.forget(page, steadyNow())
    this.#showSoon()
  }

  /** What the tray says of the work now. */
  get line(): string | null {
    return activityLine(this.#deps.lang, this.#board.summary())
  }

  /** The version of an update that the person was told of. */
  get announcedUpdate(): string | undefined {
    return this.#announced
  }

  /** An update can be installed; the person learns of it at a quiet moment. */
  updateReady(version: string): void {
    if (version === this.#announced) return
    this.#waitingUpdate = { version, readyAt: steadyNow() }
    this.#tick()
  }

  #tellOfEnd(work: FinishedWork): void {
    const { id, kind, durationMs } = work
    const { appFocused, lang, notificationsOn, notify, openPage, siteNotified } = this.#deps
    const path = `/c/${id}`
    if (kind === 'call' || this.#board.has(id) || !shouldNotifyFinish(work, appFocused())) return
    if (!notificationsOn() || siteNotified(path)) return
    log.info('Kivo a fini :', kind, Math.round(durationMs / 1000), 's')
    notify({
      title: t(lang, 'finish.title'),
      body: t(lang, `finish.${kind}`),
      silent: false,
      onClick: () => openPage(path),
    })
  }

  #showSoon(): void {
    this.#showTimer ??= setTimeout(() => {
      this.#showTimer = undefined
      this.#show()
    }, SHOW_MS).unref()
  }

  #show(): void {
    this.#deps.showLine(this.line)
    const now = steadyNow()
    const { value, mode } = activityProgress(this.#board.busy, this.#board.oldestStart, now, this.#deps.platform)
    for (const window of this.#deps.windows()) {
      if (window.isDestroyed() || (this.#bars.get(window) ?? -1) === value) continue
      try {
        window.setProgressBar(value, { mode })
        this.#bars.set(window, value)
      } catch {
        // A bar is no more than a hint, and the other windows still get theirs.
      }
    }
  }

  #tick(): void {
    // The curve moves on, and a window that was opened meanwhile gets its bar.
    if (this.#board.busy) this.#show()
    const update = this.#waitingUpdate
    if (!update) return
    const now = steadyNow()
    const busy = this.#board.busy || this.#deps.codeBusy()
    if (busy) this.#lastBusyAt = now
    if (!updateAnnounceDue({ ...update, lastBusyAt: this.#lastBusyAt, busy }, now)) return
    this.#waitingUpdate = undefined
    this.#announced = update.version
    log.info('mise à jour proposée, hors d’un moment de travail', update.version)
    this.#deps.announceUpdate(update.version)
  }
}
