import { CODE_STARTS } from '../../shared/agent/codeBridge.ts'
import { isSettingsPage } from '../../shared/core/settingsGuard.ts'
import { isCodePath } from '../../shared/site/urls.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { RateLimit } from '../core/rateLimit.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

/** For so long after the person reloaded a page, its folders need no further question. */
const RELOAD_INVITE_MS = 15_000

/** The pages of the site: which are the application's own, what they show, and how often they may make something happen. */
export class SitePages {
  readonly #application: Application
  /** How often a page may make something open. */
  readonly #opens = new RateLimit({ withGesture: 6, withoutGesture: 1, windowMs: 10_000 })
  readonly #agentStarts = new RateLimit(CODE_STARTS)
  /** When the person last reloaded each page through the application. */
  readonly #reloadedAt = new Map<number, number>()

  constructor(application: Application) {
    this.#application = application
  }

  isInMainWindow(page: number): boolean {
    return this.#application.windows.windowOf(page) !== undefined
  }

  /** Whether that is the site's page of a main window or of the quick window, and no other page of the site. */
  isSite(page: number): boolean {
    return this.isInMainWindow(page) || this.#application.quickWindow.isQuickSite(page)
  }

  /** Whether a main window shows the Code page there now. */
  showsCode(page: number): boolean {
    const { context, platform } = this.#application
    return this.isInMainWindow(page) && isCodePath(platform.addressOf(page), context.site.allowedOrigins)
  }

  /** Whether a main window shows the settings of this application there now. */
  showsSettings(page: number): boolean {
    return this.isInMainWindow(page) && isSettingsPage(this.#application.platform.addressOf(page))
  }

  /** The window to which a question about that page belongs. */
  windowFor(page: number) {
    const { platform, quickWindow, windows } = this.#application
    const quick = quickWindow.isQuickSite(page) ? quickWindow.window : undefined
    return windows.windowOf(page)?.win ?? quick ?? platform.windowAround(page) ?? windows.current()?.win
  }

  /** Whether the page may make something open now. */
  mayOpen(page: number): boolean {
    if (this.#opens.allow(page, this.#application.gestures.recent(page))) return true
    log.warn('ouverture refusée : trop d’ouvertures sans geste de la personne')
    return false
  }

  /**
   * Whether the page may bring a window forward: one that nobody is using would otherwise get what the person types in
   * another program, or in a terminal.
   */
  mayComeForward(page: number): boolean {
    if (this.#application.gestures.recent(page) || this.#application.platform.hasKeyboard(page)) return true
    log.warn('fenêtre non montrée : la personne n’est pas dans la page qui la demande')
    return false
  }

  mayStartAgent(page: number): boolean {
    return this.#agentStarts.allow(page, this.#application.gestures.recent(page))
  }

  async reload(window: MainWindow, hard = false): Promise<void> {
    if (!(await this.#application.leave.confirmLeave('reload', window))) return
    const page = window.siteContentsId
    if (page !== undefined) this.#reloadedAt.set(page, steadyNow())
    window.reload(hard)
  }

  /** True once after the person reloaded the page: what it shows then, they wanted to see again. */
  takeReload(page: number): boolean {
    const at = this.#reloadedAt.get(page)
    const isRecent = at !== undefined && steadyNow() - at < RELOAD_INVITE_MS
    if (isRecent) this.#reloadedAt.delete(page)
    return isRecent
  }

  /** The page is gone for good. */
  forget(page: number): void {
    this.#opens.forget(page)
    this.#agentStarts.forget(page)
    this.#reloadedAt.delete(page)
  }
}
