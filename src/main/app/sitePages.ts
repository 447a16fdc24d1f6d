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

  isInMainWindow(owner: number): boolean {
    return this.#application.windows.windowOf(owner) !== undefined
  }

  /** Whether that is the site's page of a main window or of the quick window, and no other page of the site. */
  isSite(page: number): boolean {
    return this.isInMainWindow(page) || this.#application.quickWindow.isQuickSite(page)
  }

  /** Whether a main window shows the Code page there now. */
  showsCode(owner: number): boolean {
    const { context, platform } = this.#application
    return this.isInMainWindow(owner) && isCodePath(platform.addressOf(owner), context.site.allowedOrigins)
  }

  /** Whether a main window shows the settings of this application there now. */
  showsSettings(owner: number): boolean {
    return this.isInMainWindow(owner) && isSettingsPage(this.#application.platform.addressOf(owner))
  }

  /** The window to which a question about that page belongs. */
  windowFor(owner: number) {
    const { platform, quickWindow, windows } = this.#application
    const quick = quickWindow.isQuickSite(owner) ? quickWindow.window : undefined
    return windows.windowOf(owner)?.win ?? quick ?? platform.windowAround(owner) ?? windows.current()?.win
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

  /** True once after the person reloaded the page: what it shows then, they wanted to see again. */
  takeReload(owner: number): boolean {
    const at = this.#reloadedAt.get(owner)
    const isRecent = at !== undefined && steadyNow() - at < RELOAD_INVITE_MS
    if (isRecent) this.#reloadedAt.delete(owner)
    return isRecent
  }

  /** The page is gone for good. */
  forget(page: number): void {
    this.#opens.forget(page)
    this.#agentStarts.forget(page)
    this.#reloadedAt.delete(page)
  }
}
