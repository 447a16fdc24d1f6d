import { CODE_STARTS } from '../../shared/agent/codeBridge.ts'
import { isSettingsPage } from '../../shared/core/settingsGuard.ts'
import { isCodePath } from '../../shared/site/urls.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { RateLimit } from '../core/rateLimit.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

/** How long after a reload by the person the page may open its folders without another question. */
const RELOAD_INVITE_MS = 15_000

/** The pages of the site: which ones belong to the application's windows, what they show, and what they may open. */
export class SitePages {
  readonly #application: Application
  /** Limits how often a page may open something. */
  readonly #opens = new RateLimit({ withGesture: 6, withoutGesture: 1, windowMs: 10_000 })
  readonly #agentStarts = new RateLimit(CODE_STARTS)
  /** When the person last reloaded each page through the application. */
  readonly #reloadedAt = new Map<number, number>()

  constructor(application: Application) {
    this.#application = application
  }

  isInMainWindow(owner: number): boolean {
    return this.#application.windows.windowOf(owner) !== undefined
  }

  /** Whether this is the site's page of a main window or of the quick window. Other windows may show the site too. */
  isSite(page: number): boolean {
    return this.isInMainWindow(page) || this.#application.quickWindow.isQuickSite(page)
  }

  /** Whether this page is in a main window and shows the Code page. */
  showsCode(owner: number): boolean {
    const { context, platform } = this.#application
    return this.isInMainWindow(owner) && isCodePath(platform.addressOf(owner), context.site.allowedOrigins)
  }

  /** Whether this page is in a main window and shows the application's settings. */
  showsSettings(owner: number): boolean {
    return this.isInMainWindow(owner) && isSettingsPage(this.#application.platform.addressOf(owner))
  }

  /** Returns the window in which a question about the page is shown. */
  windowFor(owner: number) {
    const { platform, quickWindow, windows } = this.#application
    const quick = quickWindow.isQuickSite(owner) ? quickWindow.window : undefined
    return windows.windowOf(owner)?.win ?? quick ?? platform.windowAround(owner) ?? windows.current()?.win
  }

  /** Whether the page may open something. Counts as one use of its limit. */
  mayOpen(page: number): boolean {
    if (this.#opens.allow(page, this.#application.gestures.recent(page))) return true
    log.warn('ouverture refusée : trop d’ouvertures sans geste de la personne')
    return false
  }

  /**
   * Whether the page may bring a window forward. Only a page that the person is using may do that. Otherwise the window
   * would get what they type in another program.
   */
  mayComeForward(owner: number): boolean {
    if (this.#application.gestures.recent(owner) || this.#application.platform.hasKeyboard(owner)) return true
    log.warn('fenêtre non montrée : la personne n’est pas dans la page qui la demande')
    return false
  }

  mayStartAgent(owner: number): boolean {
    return this.#agentStarts.allow(owner, this.#application.gestures.recent(owner))
  }

  async reload(window: MainWindow, hard = false): Promise<void> {
    if (!(await this.#application.leave.confirmLeave('reload', window))) return
    const owner = window.siteContentsId
    if (owner !== undefined) this.#reloadedAt.set(owner, steadyNow())
    window.reload(hard)
  }

  /** Returns true once after the person reloaded the page, because they want to see its folders again. */
  takeReload(owner: number): boolean {
    const at = this.#reloadedAt.get(owner)
    const isRecent = at !== undefined && steadyNow() - at < RELOAD_INVITE_MS
    if (isRecent) this.#reloadedAt.delete(owner)
    return isRecent
  }

  /** Must be called when the page is destroyed. */
  forget(page: number): void {
    this.#opens.forget(page)
    this.#agentStarts.forget(page)
    this.#reloadedAt.delete(page)
  }
}
