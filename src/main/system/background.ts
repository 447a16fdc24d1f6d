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
import { RateLimit } from '../core/rateLimit.ts'
import type { SettingsStore } from '../core/settingsStore.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { NotificationCenter } from '../site/notifications.ts'

/** How long an activity must be missing from its page's list before it counts as finished. */
const FINISH_DELAY_MS = 1500
const TICK_MS = 2000
/** The shortest time between two updates of the tray and the taskbar, however often the pages report. */
const SHOW_MS = 100

/** Limits the notices of all pages together, because a page could keep starting and ending activities. */
const FINISH_RATE = { withGesture: 10, withoutGesture: 10, windowMs: 60_000 }

/** A window whose taskbar button can show a progress bar. */
export interface ProgressWindow {
  isDestroyed(): boolean
  setProgressBar(value: number, options: { mode: ActivityProgress['mode'] }): void
}

export interface BackgroundWorkDeps {
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  readonly notifications: Pick<NotificationCenter, 'notice' | 'siteNotified'>
  readonly settings: Pick<SettingsStore, 'get'>
  readonly windows: { readonly all: readonly { readonly win: ProgressWindow }[] }
  /** Shows a line in the tray's menu, or removes it with `null`. */
  showLine(line: string | null): void
  /** Returns true when a window of the application is focused. */
  appFocused(): boolean
  /** Returns true when an agent works or waits, or a meeting is recorded. */
  codeBusy(): boolean
  openPage(path: string): void
  announceUpdate(version: string): void
}

/**
 * Shows the site's running activities in the tray and the taskbar, and notifies the person when one has finished.
 * Announces an update only when the person would not have to interrupt anything for it.
 */
export class BackgroundWork {
  readonly #deps: BackgroundWorkDeps
  readonly #board = new ActivityBoard()
  /** The value of each window's progress bar. A window without an entry shows no bar. */
  readonly #bars = new WeakMap<ProgressWindow, number>()
  readonly #finishRate = new RateLimit(FINISH_RATE)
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

  /** Replaces a page's list of running activities. */
  update(owner: number, items: readonly ActivityItem[]): void {
    const now = steadyNow()
    const finished = this.#board.update(owner, items, now)
    if (this.#board.busy) this.#lastBusyAt = now
    for (const work of finished) {
      // An activity that is too short for a notice needs no timer.
      if (shouldNotifyFinish(work, false)) setTimeout(() => this.#tellOfEnd(work), FINISH_DELAY_MS).unref()
    }
    this.#showSoon()
  }

  forget(owner: number): void {
    this.#board.forget(owner, steadyNow())
    this.#showSoon()
  }

  /** The tray's line about the running activities. */
  get line(): string | null {
    return activityLine(this.#deps.lang, this.#board.summary())
  }

  /** The version of the update that was announced to the person. */
  get announcedUpdate(): string | undefined {
    return this.#announced
  }

  /** Announces an update that can be installed, at the next quiet moment. */
  updateReady(version: string): void {
    if (version === this.#announced) return
    this.#waitingUpdate = { version, readyAt: steadyNow() }
    this.#tick()
  }

  /** Shows a window's bar again after Windows removed it with the taskbar button, or a download used it. */
  restoreBar(window: ProgressWindow): void {
    this.#bars.delete(window)
    if (this.#board.busy) this.#showSoon()
  }

  #tellOfEnd(work: FinishedWork): void {
    const { id, kind, durationMs } = work
    const { appFocused, lang, notifications, openPage, settings } = this.#deps
    const path = `/c/${id}`
    if (kind === 'call' || this.#board.has(id) || !shouldNotifyFinish(work, appFocused())) return
    if (!settings.get().notifications || notifications.siteNotified(path)) return
    if (!this.#finishRate.allow(0, false)) {
      log.warn('Kivo a fini : trop de notifications, ignorée')
      return
    }
    log.info('Kivo a fini :', kind, Math.round(durationMs / 1000), 's')
    notifications.notice({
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
    for (const { win } of this.#deps.windows.all) {
      if (win.isDestroyed() || (this.#bars.get(win) ?? -1) === value) continue
      try {
        win.setProgressBar(value, { mode })
        this.#bars.set(win, value)
      } catch {
        // The bar is only a hint. The other windows still get theirs.
      }
    }
  }

  #tick(): void {
    // The bar's value grows with time, and new windows need a bar.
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
