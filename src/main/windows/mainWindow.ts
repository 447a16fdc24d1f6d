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
 * A window with the chat site under the application's own title strip. It is built hidden and loads the site at once. Once
 * it is closed every operation does nothing and answers none or false. Each area of what it does has a file of its own; they
 * share one `WindowState`.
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
      // Another window may have the keyboard by now: two that take it back from each other would never end.
      if (win.isFocused()) this.#stack.takeKeyboard()
      options.onFocus()
      rearm()
    })
    win.on('blur', rearm)

    const page = this.site.webContents
    // Read now: a page that is destroyed has nothing to tell any more.
    const owner = page.id
    let hasCrashed = false
    const onGone = () => {
      this.strip.setPageBar(null)
      options.onSitePageGone(owner, hasCrashed)
    }
    page.on('did-navigate', onGone)
    onErrorPage(page, onGone)
    page.on('render-process-gone', () => {
      hasCrashed = true
      onGone()
    })
    page.on('did-finish-load', () => {
      if (!this.#window.isErrorPage) hasCrashed = false
    })
    page.on('destroyed', () => {
      hasCrashed = false
      onGone()
      // The first page of a window may close itself. Nothing could be shown in its place.
      this.close()
    })
    page.on('will-prevent-unload', (event) => {
      if (this.#frame.allowsClose) event.preventDefault()
    })
  }

  #onClosed(cleanups: readonly (() => void)[]): void {
    const { overlay, approval, options } = this.#window
    // The platform leaves the pages of a closed window running.
    for (const view of [this.site, this.title, overlay, approval]) pageOf(view)?.close()
    this.#window.overlay = undefined
    for (const cleanUp of cleanups) cleanUp()
    options.onClosed()
  }

  get visible(): boolean {
    return !this.win.isDestroyed() && this.win.isVisible() && !this.win.isMinimized()
  }

  /** Gone from the screen with all that runs in it; not for a picture, nor into the taskbar or the Dock. */
  get closedAway(): boolean {
    return !this.win.isDestroyed() && !this.win.isVisible() && !this.win.isMinimized() && !isAside(this.win)
  }

  get focused(): boolean {
    return !this.win.isDestroyed() && this.win.isFocused()
  }

  /** Where the window stands when it is not maximised. */
  get bounds(): Rect | undefined {
    return this.#frame.bounds
  }

  get isPrimary(): boolean {
    return this.#frame.primary
  }

  setPrimary(on: boolean): void {
    this.#frame.primary = on
  }

  /** Shows the window unless it was shown before. */
  firstShow(): void {
    this.#frame.firstShow()
  }

  /** The same for when nobody asked for the window: after a start in the background that is no reason to appear. */
  showByItself(): void {
    this.#frame.showByItself()
  }

  showAndFocus(): void {
    // A hidden window has its site turned off, and one that was only about to hide is not shown anew.
    if (!this.win.isDestroyed()) this.site.setVisible(true)
    this.#frame.bringForward()
    this.#stack.takeKeyboard()
  }

  /** Goes to its saved place. */
  goToPlace(): void {
    this.#frame.goToPlace()
  }

  hide(): void {
    this.#frame.hide()
  }

  /** Closes for good, whatever the close rules say. */
  close(): void {
    this.#frame.close()
  }

  /** From now on the close button closes for good. */
  prepareQuit(): void {
    this.#frame.prepareQuit()
  }

  /** Gives the keyboard to the question on screen, else to the problem that covers the site, else to who had it there. */
  focusContent(): void {
    this.#stack.focusContent()
  }

  /** The same when the person is done with what lies over the site. */
  focusPage(): void {
    this.#stack.focusPage()
  }

  /** Gives the content of the window the keyboard that a click or a menu left in the title strip. */
  handKeyboardBack(): void {
    if (pageOf(this.title)?.isFocused()) this.focusContent()
  }

  colors(): Palette {
    return paletteOf(this.#window)
  }

  /** The id under which everything of the site's page is kept; none when the page is gone. */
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

  /** Lays a view above the site and its previews, under the title strip. */
  attachAboveSite(view: WebContentsView): void {
    this.#stack.attachAboveSite(view)
  }

  /** Shows or updates the question, or removes it with `null`. */
  showApproval(state: ApprovalViewState | null): void {
    this.#approval.show(state)
  }

  approvalShown(): boolean {
    return isQuestionShown(this.#window)
  }

  /** The site's address, as long as the site is what the page shows. */
  currentAppUrl(): string | undefined {
    return this.#loader.currentAppUrl()
  }

  /** The last load failed: what the page says now, it does not say for the site. */
  get showsErrorPage(): boolean {
    return this.#window.isErrorPage
  }

  /**
   * The window loads the site again though nobody asked. Where a network sends it elsewhere then, that address must not
   * open in the browser each time.
   */
  get loadsUnasked(): boolean {
    return this.#loader.loadsUnasked
  }

  /** The site says that its own start screen is gone. */
  siteReady(): void {
    this.#loader.siteReady()
  }

  /** A page of the application in this window has mounted and wants its state. */
  shellReady(senderId: number): void {
    if (this.isOverlayContents(senderId)) this.#overlay.ready()
    if (this.isTitleContents(senderId)) this.strip.push()
  }

  /** Loads again what could not be loaded. */
  retry(): void {
    this.#loader.retry()
  }

  /** Opens a path or address of the site, without a reload where the site can change page by itself. */
  async navigate(raw: string): Promise<void> {
    const path = this.#navigation.pathOf(raw)
    if (path === undefined) return
    this.showAndFocus()
    await this.#navigation.open(path)
  }

  /** Opens it only without a reload, and says whether that worked. */
  async openInPage(raw: string): Promise<boolean> {
    const path = this.#navigation.pathOf(raw)
    this.showAndFocus()
    return path !== undefined && this.#navigation.openInPage(path)
  }

  /** The caller has asked the person when something runs. */
  reload(hard: boolean): void {
    this.#navigation.reload(hard)
  }

  /** One step in or out, or back to the normal size with 0. */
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

  /** Title strip and start screen follow the system's colours by themselves. */
  applyTheme(): void {
    this.#approval.applyTheme()
  }

  /** The page shows a window of its own, and the title strip does nothing else for it. */
  get pageModal(): boolean {
    return this.#window.pageBar?.modal === true
  }

  /** Does what a click in the title strip asks of the window, and answers what the site's page must be told. */
  titleClick(click: TitleClick): TitleAction | null {
    if (this.pageModal) return null
    if (click.kind === 'back') this.goBack()
    if (click.kind === 'forward') this.goForward()
    if (this.approvalShown()) return null
    return titleEventFor(click, this.#window.pageBar, pageOf(this.site)?.getZoomFactor() ?? 1)
  }
}
