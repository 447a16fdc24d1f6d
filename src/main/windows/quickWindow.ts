import { app, BaseWindow, type Rectangle, type Session, screen, type WebContents, type WebContentsView } from 'electron'

import { mergePending } from '../../shared/app/quickPending.ts'
import type { DesktopEvent } from '../../shared/channels.ts'
import { PRODUCT_NAME } from '../../shared/config.ts'
import { placeQuickWindow } from '../../shared/site/desktop.ts'
import type { QuickPending } from '../../shared/site/kivoAI.ts'
import type { Site } from '../../shared/site/site.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { type AppPaths, windowIconPath } from '../core/paths.ts'
import type { SettingsStore } from '../core/settingsStore.ts'
import { hideForGood } from './hideWindows.ts'
import { createLocalView, loadLocalPage, pushState } from './localView.ts'
import { Fade } from './quickWindowFade.ts'
import { QuickPage } from './quickWindowPage.ts'
import { paletteOf } from './windowColors.ts'
import { pageOf } from './windowState.ts'

const QUICK_BAR_HEIGHT = 12
const MIN = { width: 420, height: 320 }
const SAVE_BOUNDS_MS = 400
const STORE_BOUNDS_MS = 500

const isMac = process.platform === 'darwin'

export interface QuickWindowOptions {
  readonly lang: Lang
  readonly site: Site
  readonly settings: Pick<SettingsStore, 'get' | 'set'>
  readonly paths: AppPaths
  readonly appVersion: string
  readonly devtools: boolean
  readonly siteSession: Session
  readonly shellSession: Session
  /** False while the application quits, because a new window would keep it running. */
  mayOpen(): boolean
  /** Whether a hidden window is kept for the next use. */
  staysHidden(): boolean
  /** Called when the page was replaced, crashed or destroyed. Everything stored under its id must be removed. */
  onSitePageGone(owner: number): void
}

interface Parts {
  readonly win: BaseWindow
  /** The grip with which the person moves the window. */
  readonly bar: WebContentsView
  readonly page: QuickPage
  readonly fade: Fade
}

const isSame = (a: Rectangle | undefined, b: Rectangle) =>
  a?.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height

/**
 * The small window that the person can open from every program. It is created when it is first shown. `hide` keeps it
 * with all that the person wrote there. Pending input waits until the page takes it.
 */
export class QuickWindow {
  readonly #options: QuickWindowOptions
  #parts: Parts | undefined
  #pending: QuickPending | undefined
  /** The bounds that the application gave the window. Only bounds that the person chose are saved. */
  #placed: Rectangle | undefined
  #saveTimer: NodeJS.Timeout | undefined
  /** True while the window fades out. */
  #leaving = false

  constructor(options: QuickWindowOptions) {
    this.#options = options
  }

  /** Undefined before the window was first shown, and after it was closed. */
  get #live(): Parts | undefined {
    return this.#parts?.win.isDestroyed() ? undefined : this.#parts
  }

  show(pending?: QuickPending): void {
    if (pending) this.#pending = mergePending(this.#pending, pending)
    if (!this.#options.mayOpen()) return
    const before = this.#live
    const parts = before ?? this.#create()
    const { win, page, fade } = parts
    this.#parts = parts
    this.#leaving = false
    page.load()
    if (!win.isVisible()) {
      if (before) win.setBounds(this.#place())
      this.#placed = win.getBounds()
      fade.begin()
      win.show()
    }
    fade.to(1)
    // On macOS a window only comes to the front together with its application.
    if (isMac) app.focus({ steal: true })
    win.focus()
    pageOf(page.view)?.focus()
    if (pending) page.tell('pending')
    page.tell('shown')
  }

  hide(): void {
    const parts = this.#live
    if (!parts?.win.isVisible() || this.#leaving) return
    this.#leaving = true
    this.#forgetDictation()
    parts.page.tell('hidden')
    parts.fade.to(0, () => {
      this.#leaving = false
      hideForGood(parts.win)
      this.closeUnseen()
    })
  }

  toggle(): void {
    if (this.visible && this.focused && !this.#leaving) this.hide()
    else this.show()
  }

  /** Destroys a hidden window that must not be kept. Otherwise the application would go on running for it. */
  closeUnseen(): void {
    if (!this.visible && !this.#options.staysHidden()) this.destroy()
  }

  /** Sends the page an event. Returns false if the page is not ready; the event is then dropped. */
  signal(type: DesktopEvent): boolean {
    if (type === 'dictate-release') this.#forgetDictation()
    return this.#parts?.page.tell(type) ?? false
  }

  /** Drops a pending request to dictate. The person has stopped it, so the page must not start to listen later. */
  #forgetDictation(): void {
    if (!this.#pending?.dictate) return
    const { dictate: _, ...left } = this.#pending
    this.#pending = Object.keys(left).length > 0 ? left : undefined
  }

  /** Returns the pending input and clears it. */
  takePending(): QuickPending | undefined {
    const pending = this.#pending
    this.#pending = undefined
    return pending
  }

  get ready(): boolean {
    return this.#parts?.page.ready ?? false
  }

  get visible(): boolean {
    return this.#live?.win.isVisible() ?? false
  }

  get focused(): boolean {
    return this.#live?.win.isFocused() ?? false
  }

  get window(): BaseWindow | undefined {
    return this.#live?.win
  }

  get siteContents(): WebContents | undefined {
    return pageOf(this.#parts?.page.view)
  }

  isQuickSite(id: number): boolean {
    return this.siteContents?.id === id
  }

  isQuickBar(id: number): boolean {
    return pageOf(this.#parts?.bar)?.id === id
  }

  setAlwaysOnTop(on: boolean): void {
    this.#live?.win.setAlwaysOnTop(on, 'floating')
    this.pushBar()
  }

  applyTheme(): void {
    this.pushBar()
  }

  /** Updates the colours of the window, its grip and its page. */
  pushBar(): void {
    if (!this.#live) return
    const { win, bar, page } = this.#live
    const { lang, settings } = this.#options
    const colors = paletteOf(settings.get())
    pushState(bar, { kind: 'quickbar', lang, colors })
    for (const part of [bar, page.view, win]) part.setBackgroundColor(colors.background)
  }

  reload(): void {
    this.siteContents?.reload()
  }

  destroy(): void {
    const parts = this.#parts
    if (!parts) return
    this.#forget(parts)
    parts.win.destroy()
  }

  #place(): Rectangle {
    const areas = screen.getAllDisplays().map(({ workArea }) => workArea)
    const { workArea } = screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
    return placeQuickWindow(this.#options.settings.get().quickBounds, areas, workArea)
  }

  #create(): Parts {
    const { lang, paths, settings } = this.#options
    const { background } = paletteOf(settings.get())
    const icon = windowIconPath(paths, process.platform)
    const win = new BaseWindow({
      ...this.#place(),
      minWidth: MIN.width,
      minHeight: MIN.height,
      title: `${t(lang, 'quick.title')} · ${PRODUCT_NAME}`,
      show: false,
      frame: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      skipTaskbar: true,
      roundedCorners: true,
      backgroundColor: background,
      ...(icon && { icon }),
    })
    if (settings.get().quickAlwaysOnTop) win.setAlwaysOnTop(true, 'floating')
    const page = new QuickPage(this.#options, {
      onReady: () => {
        if (this.#pending) page.tell('pending')
      },
      isSeen: () => this.visible,
    })
    page.view.setBackgroundColor(background)
    const bar = createLocalView(this.#options, background)
    win.contentView.addChildView(page.view)
    win.contentView.addChildView(bar)
    const parts = { win, bar, page, fade: new Fade(win) }
    this.#layOut(parts)
    this.#listen(parts)
    loadLocalPage(bar, 'quickbar', { os: process.platform, lang })
    return parts
  }

  #layOut({ win, bar, page }: Parts): void {
    const [width = 0, height = 0] = win.getContentSize()
    bar.setBounds({ x: 0, y: 0, width, height: QUICK_BAR_HEIGHT })
    page.view.setBounds({ x: 0, y: QUICK_BAR_HEIGHT, width, height: Math.max(0, height - QUICK_BAR_HEIGHT) })
  }

  #listen(parts: Parts): void {
    const { win, bar, page } = parts
    const saveLater = () => {
      clearTimeout(this.#saveTimer)
      this.#saveTimer = setTimeout(() => this.#saveBounds(), SAVE_BOUNDS_MS)
    }
    win.on('resize', () => {
      this.#layOut(parts)
      saveLater()
    })
    win.on('move', saveLater)
    win.on('focus', () => {
      // Another window may have the focus by now and would take it back.
      if (win.isFocused()) pageOf(page.view)?.focus()
    })
    win.on('closed', () => this.#forget(parts))
    bar.webContents.on('did-finish-load', () => this.pushBar())
    const site = page.view.webContents
    site.on('page-title-updated', (_event, title) => {
      if (!win.isDestroyed()) win.setTitle(title || PRODUCT_NAME)
    })
    // The page handles Escape itself, but only after it has loaded.
    site.on('before-input-event', (event, { type, key }) => {
      if (type !== 'keyDown' || key !== 'Escape' || page.loaded) return
      // A busy page would get the key later, and hide a window that is shown again by then.
      event.preventDefault()
      this.hide()
    })
    // The page can close itself. The next `show` creates a new window.
    site.on('destroyed', () => {
      if (this.#parts === parts) this.destroy()
    })
  }

  #saveBounds(): void {
    if (!this.#live?.win.isVisible()) return
    const bounds = this.#live.win.getBounds()
    if (isSame(this.#placed, bounds)) return
    this.#placed = undefined
    this.#options.settings.set('quickBounds', bounds, { quiet: true, delayMs: STORE_BOUNDS_MS })
  }

  /** Closes the pages as well, because Electron doesn't close the pages of a closed window. */
  #forget({ fade, bar, page }: Parts): void {
    if (this.#parts?.page === page) {
      this.#parts = undefined
      this.#leaving = false
      clearTimeout(this.#saveTimer)
    }
    fade.stop()
    for (const view of [bar, page.view]) pageOf(view)?.close()
  }
}
