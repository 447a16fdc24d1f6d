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
  /** While the application ends, a new window would keep it from ending. */
  mayOpen(): boolean
  /** Whether the window is kept for the next time once it is hidden. */
  staysHidden(): boolean
  /** The page that the window showed is over; everything kept under its id must go. */
  onSitePageGone(owner: number): void
}

interface Parts {
  readonly win: BaseWindow
  /** By which the person moves the window. */
  readonly bar: WebContentsView
  readonly page: QuickPage
  readonly fade: Fade
}

const isSame = (a: Rectangle | undefined, b: Rectangle) =>
  a?.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height

/**
 * The small window that is at hand in every program. It is made when it is first asked for, and only hidden afterwards, with
 * all that the person wrote there. What is handed to it waits until its page takes it.
 */
export class QuickWindow {
  readonly #options: QuickWindowOptions
  #parts: Parts | undefined
  #pending: QuickPending | undefined
  /** Where the window was put without the person: that is no place to come back to. */
  #placed: Rectangle | undefined
  #saveTimer: NodeJS.Timeout | undefined
  /** It is fading out. */
  #leaving = false

  constructor(options: QuickWindowOptions) {
    this.#options = options
  }

  /** None before the window was first shown, and after it was closed. */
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
    // There a window comes forward only with its application.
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
      parts.win.hide()
      this.closeUnseen()
    })
  }

  toggle(): void {
    if (this.visible && this.focused && !this.#leaving) this.hide()
    else this.show()
  }

  /** Ends a hidden window that nobody keeps: the application would go on for it alone. */
  closeUnseen(): void {
    if (!this.visible && !this.#options.staysHidden()) this.destroy()
  }

  /** Tells the page something at once; false when it is not there to hear it. */
  signal(type: DesktopEvent): boolean {
    if (type === 'dictate-release') this.#forgetDictation()
    return this.#parts?.page.tell(type) ?? false
  }

  /** The person stopped before the page began: it must not begin to listen later. */
  #forgetDictation(): void {
    if (!this.#pending?.dictate) return
    const { dictate: _, ...left } = this.#pending
    this.#pending = Object.keys(left).length > 0 ? left : undefined
  }

  /** What was handed over, once. */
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

  /** Has the grip and the window take the colours that hold now. */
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
      // It may have gone to another window by now, which would take it back.
      if (win.isFocused()) pageOf(page.view)?.focus()
    })
    win.on('closed', () => this.#forget(parts))
    bar.webContents.on('did-finish-load', () => this.pushBar())
    const site = page.view.webContents
    site.on('page-title-updated', (_event, title) => {
      if (!win.isDestroyed()) win.setTitle(title || PRODUCT_NAME)
    })
    // The page hides the window itself, but only once it is there.
    site.on('before-input-event', (_event, { type, key }) => {
      if (type === 'keyDown' && key === 'Escape' && !page.ready) this.hide()
    })
    // A page may close itself. The next time the window is made anew.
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

  /** The platform leaves the pages of a closed window running. */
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
