import type { BaseWindow, WebContentsView } from 'electron'
import type { ApprovalViewState } from '../../shared/approvals/kinds.ts'
import type { Rect } from '../../shared/site/desktop.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import { type TitleAction, type TitleClick, titleEventFor } from '../../shared/windows/titleBar.ts'
import { ApprovalHost } from './approvalHost.ts'
import { isAside } from './hideWindows.ts'
import { HistoryDocs } from './historyDocs.ts'
import { createLocalView, loadLocalPage } from './localView.ts'
import type { MainWindowOptions, PreviewHost } from './options.ts'
import { SiteLoader } from './siteLoader.ts'
import { SiteNavigation } from './siteNavigation.ts'
import { SiteOverlay } from './siteOverlay.ts'
import { createSiteView, onErrorPage } from './siteView.ts'
import { TitleStrip } from './titleStrip.ts'
import { ViewStack } from './viewStack.ts'
import { paletteOf } from './windowColors.ts'
import { WindowFrame } from './windowFrame.ts'
import { isQuestionShown, pageOf, type WindowState } from './windowState.ts'

/**
 * A window with the chat site below the application's own title strip. It is created hidden and loads the site at once.
 * After it is closed, its methods do nothing and return undefined or false. Each area of its behaviour has a file of
 * its own; they share one `WindowState`.
 */
export class MainWindow {
  readonly win: BaseWindow
  readonly site: WebContentsView
  readonly title: WebContentsView
  readonly #window: WindowState
  readonly #frame: WindowFrame
  readonly #stack: ViewStack
  readonly #loader: SiteLoader
  readonly #overlay: SiteOverlay
  readonly strip: TitleStrip
  readonly #approval: ApprovalHost
  readonly #navigation: SiteNavigation
  /** True from a crash of the site's page until the next page is ready. What the person runs there goes on. */
  #hasCrashed = false

  constructor(options: MainWindowOptions) {
    const { siteTheme, notifications } = options.settings.get()
    const colors = paletteOf({ siteTheme })
    this.#frame = new WindowFrame(options, colors)
    this.win = this.#frame.win
    this.title = createLocalView(options, colors.background)
    this.site = createSiteView({
      session: options.siteSession,
      bridgeScript: options.paths.siteBridgeScript,
      allowedOrigins: options.site.allowedOrigins,
      appVersion: options.appVersion,
      notifications,
      devtools: options.devtools,
      surface: 'main',
    })
    this.site.setBackgroundColor(colors.background)
    this.#window = {
      options,
      win: this.win,
      site: this.site,
      title: this.title,
      history: new HistoryDocs(),
      isErrorPage: false,
      mode: 'splash',
      retrying: false,
      overlay: undefined,
      approval: undefined,
      question: undefined,
      siteTheme,
      pageBar: null,
    }
    this.#stack = new ViewStack(this.#window)
    this.#overlay = new SiteOverlay(this.#window, this.#stack)
    this.#loader = new SiteLoader(this.#window, this.#stack, this.#overlay, () => this.#frame.showByItself())
    this.strip = new TitleStrip(this.#window, this.#frame, this.#stack, this.#overlay)
    this.#approval = new ApprovalHost(this.#window, this.#stack, this.strip)
    this.#navigation = new SiteNavigation(this.#window, this.#stack, this.#loader, this.strip)

    this.win.contentView.addChildView(this.site)
    this.win.contentView.addChildView(this.title)
    this.#listen()
    this.#navigation.start()
    const cleanups = [this.strip.start(), this.#loader.start()]
    loadLocalPage(this.title, 'title', { os: process.platform, lang: options.lang })
    this.win.on('closed', () => this.#onClosed(cleanups))
  }

  #listen(): void {
    const { win } = this
    const { options } = this.#window
    const layOut = () => this.#stack.layOut()
    win.on('resize', layOut)
    win.on('maximize', layOut)
    win.on('unmaximize', layOut)
    win.on('restore', layOut)
    const onFullScreen = () => {
      this.#stack.layOut()
      this.strip.push()
    }
    win.on('enter-full-screen', onFullScreen)
    win.on('leave-full-screen', onFullScreen)
    const rearm = () => {
      if (this.#window.approval) options.onApprovalRearm()
    }
    win.on('focus', () => {
      // Another window may have the focus by now. Two windows that take it back from each other would never stop.
      if (win.isFocused()) this.#stack.takeKeyboard()
      options.onFocus()
      rearm()
    })
    win.on('blur', rearm)

    const page = this.site.webContents
    // Read here because a destroyed page no longer has its id.
    const owner = page.id
    const onGone = () => {
      this.strip.setPageBar(null)
      options.onSitePageGone(owner, this.#hasCrashed)
    }
    page.on('did-navigate', onGone)
    onErrorPage(page, onGone)
    page.on('render-process-gone', () => {
      this.#hasCrashed = true
      onGone()
    })
    page.on('did-finish-load', () => {
      if (!this.#window.isErrorPage) this.#hasCrashed = false
    })
    page.on('destroyed', () => {
      this.#hasCrashed = false
      onGone()
      // Chromium lets a script close the first page of a window. The window would then stay empty.
      this.close()
    })
    page.on('will-prevent-unload', (event) => {
      if (this.#frame.allowsClose) event.preventDefault()
    })
  }

  #onClosed(cleanups: readonly (() => void)[]): void {
    const { overlay, approval, options } = this.#window
    // Electron doesn't close the pages of a closed window.
    for (const view of [this.site, this.title, overlay, approval]) pageOf(view)?.close()
    this.#window.overlay = undefined
    for (const cleanUp of cleanups) cleanUp()
    options.onClosed()
  }

  get visible(): boolean {
    return !this.win.isDestroyed() && this.win.isVisible() && !this.win.isMinimized()
  }

  /** Whether the window is hidden while its page goes on running. False if it is hidden only for a picture. */
  get closedAway(): boolean {
    return !this.win.isDestroyed() && !this.win.isVisible() && !this.win.isMinimized() && !isAside(this.win)
  }

  get focused(): boolean {
    return !this.win.isDestroyed() && this.win.isFocused()
  }

  /** The window's position and size when it is not maximised. */
  get bounds(): Rect | undefined {
    return this.#frame.bounds
  }

  get isPrimary(): boolean {
    return this.#frame.primary
  }

  setPrimary(on: boolean): void {
    this.#frame.primary = on
  }

  /** Shows the window if it was never shown before. */
  firstShow(): void {
    this.#frame.firstShow()
  }

  /** Shows the window the first time, without a request of the person. A start in the background keeps it hidden. */
  showByItself(): void {
    this.#frame.showByItself()
  }

  showAndFocus(): void {
    // Hiding turns the site's view off. A window that is still visible gets no `show` event to turn it on again.
    if (!this.win.isDestroyed()) this.site.setVisible(true)
    this.#frame.bringForward()
    this.#stack.takeKeyboard()
  }

  /** Moves the window to its saved place. */
  goToPlace(): void {
    this.#frame.goToPlace()
  }

  hide(): void {
    this.#frame.hide()
  }

  /** Closes the window without asking the person, and never hides or minimises it instead. */
  close(): void {
    this.#frame.close()
  }

  /** Saves the window's place. After this call the close button closes the window instead of hiding it. */
  prepareQuit(): void {
    this.#frame.prepareQuit()
  }

  /** Focuses the approval question if there is one, else the screen over the site, else the last focused view. */
  focusContent(): void {
    this.#stack.focusContent()
  }

  /** Focuses the site's page, even if a view above it had the focus last. An approval question keeps priority. */
  focusPage(): void {
    this.#stack.focusPage()
  }

  /** Focuses the window's content if a click or a menu left the focus in the title strip. */
  handKeyboardBack(): void {
    if (pageOf(this.title)?.isFocused()) this.focusContent()
  }

  colors(): Palette {
    return paletteOf(this.#window)
  }

  /** The owner id of the site's page. Undefined when the page is destroyed. */
  get siteContentsId(): number | undefined {
    return pageOf(this.site)?.id
  }

  isWindowSite(id: number): boolean {
    return this.siteContentsId === id
  }

  isOverlayContents(id: number): boolean {
    return pageOf(this.#window.overlay)?.id === id
  }

  isTitleContents(id: number): boolean {
    return pageOf(this.title)?.id === id
  }

  isApprovalContents(id: number): boolean {
    return pageOf(this.#window.approval)?.id === id
  }

  previewHost(): PreviewHost {
    return this.#stack.previewHost()
  }

  /** Adds a view above the site and its previews, below the title strip. */
  attachAboveSite(view: WebContentsView): void {
    this.#stack.attachAboveSite(view)
  }

  /** Shows or updates the approval question; `null` removes it. */
  showApproval(state: ApprovalViewState | null): void {
    this.#approval.show(state)
  }

  approvalShown(): boolean {
    return isQuestionShown(this.#window)
  }

  /** The address of the site's page, or undefined when the page shows something else. */
  currentAppUrl(): string | undefined {
    return this.#loader.currentAppUrl()
  }

  /** Whether the last load failed. Messages of this page then don't come from the site. */
  get showsErrorPage(): boolean {
    return this.#window.isErrorPage
  }

  /**
   * True while the window reloads the site by itself. If a network redirects that load to another address, the address
   * must not open in the browser at each retry.
   */
  get loadsUnasked(): boolean {
    return this.#loader.loadsUnasked
  }

  /** Removes the start screen. Called when the site reports that its page is ready. */
  siteReady(): void {
    // Parts of the page may still load, or never end loading.
    if (!this.#window.isErrorPage) this.#hasCrashed = false
    this.#loader.siteReady()
  }

  /** Sends an application page of this window its state. Called when the page has mounted. */
  shellReady(senderId: number): void {
    if (this.isOverlayContents(senderId)) this.#overlay.ready()
    if (this.isTitleContents(senderId)) this.strip.push()
  }

  /** Loads the site again after a failed load. */
  retry(): void {
    this.#loader.retry()
  }

  /** Opens a path or address of the site, without a reload if the site can change page by itself. */
  async navigate(raw: string): Promise<void> {
    const path = this.#navigation.pathOf(raw)
    if (path === undefined) return
    this.showAndFocus()
    await this.#navigation.open(path)
  }

  /** Opens a path or address of the site only if that needs no reload. Returns whether it worked. */
  async openInPage(raw: string): Promise<boolean> {
    const path = this.#navigation.pathOf(raw)
    this.showAndFocus()
    return path !== undefined && this.#navigation.openInPage(path)
  }

  /** Reloads the site's page without asking. If something runs in it, the caller must ask the person first. */
  reload(hard: boolean): void {
    this.#navigation.reload(hard)
  }

  /** Zooms one step in (1) or out (-1), or resets the zoom (0). */
  zoom(direction: -1 | 0 | 1): void {
    this.#navigation.zoom(direction)
  }

  goBack(): void {
    this.#navigation.step(-1)
  }

  goForward(): void {
    this.#navigation.step(1)
  }

  toggleFullscreen(): void {
    if (!this.win.isDestroyed()) this.win.setFullScreen(!this.win.isFullScreen())
  }

  openDevTools(): void {
    if (this.#window.options.devtools) pageOf(this.site)?.openDevTools({ mode: 'detach' })
  }

  /** Updates the approval view after a theme change. The title strip and the start screen update themselves. */
  applyTheme(): void {
    this.#approval.applyTheme()
  }

  /** Whether the site's page shows a modal dialog. The title strip then ignores all clicks. */
  get pageModal(): boolean {
    return this.#window.pageBar?.modal === true
  }

  /** Handles a click in the title strip. Returns the action that must be reported to the site's page, if any. */
  titleClick(click: TitleClick): TitleAction | null {
    if (this.pageModal) return null
    if (click.kind === 'back') this.goBack()
    if (click.kind === 'forward') this.goForward()
    if (this.approvalShown()) return null
    return titleEventFor(click, this.#window.pageBar, pageOf(this.site)?.getZoomFactor() ?? 1)
  }
}
