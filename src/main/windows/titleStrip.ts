/*
 * Collects what the title strip shows, from the shared window state and from private fields, and
 * sends it as one full state to the strip's page. Setters store their value first and then push,
 * either at once or merged with other changes into one push per frame. New colours go through
 * `repaint`, which also colours the native frame, both views and the overlay. Events are followed
 * only after `start`, and the function it returns also stops the timers.
 */
import { type NativeImage, nativeImage, nativeTheme } from 'electron'
import type { RemoteIndicator } from '../../shared/agent/codeRemote.ts'
import { type KivoActivity, sameActivity } from '../../shared/agent/kivoActivity.ts'
import { PRODUCT_NAME } from '../../shared/config.ts'
import type { SiteTheme } from '../../shared/site/siteReaders.ts'
import type { RecordingLight, TitleState } from '../../shared/windows/localPage.ts'
import { type PageTitleBar, samePageBar } from '../../shared/windows/titleBar.ts'
import { pushState } from './localView.ts'
import type { SiteOverlay } from './siteOverlay.ts'
import { onErrorPage } from './siteView.ts'
import type { ViewStack } from './viewStack.ts'
import { paletteOf } from './windowColors.ts'
import type { WindowFrame } from './windowFrame.ts'
import { isQuestionShown, pageOf, type WindowState } from './windowState.ts'
import { displayTitle, titleLabels, windowTitle } from './windowTitle.ts'

/** The duration of one frame. The strip is redrawn at most once per frame, however often a page reports changes. */
const PUSH_MS = 16
const STORE_THEME_MS = 2000
/**
 * Counted in characters of the data URL. Base64 needs four characters for three bytes, so a PNG of
 * about 37 kB is the largest that passes.
 */
const MAX_BADGE_IMAGE = 50_000

/** The title strip of a main window: keeps its state and sends it to the strip's page. */
export class TitleStrip {
  readonly #window: WindowState
  readonly #frame: WindowFrame
  readonly #stack: ViewStack
  readonly #overlay: SiteOverlay
  #pageTitle: string = PRODUCT_NAME
  #kivo: KivoActivity | null = null
  #recording: RecordingLight | null = null
  #remote: TitleState['remote'] = null
  #notice: string | null = null
  #updateVersion: string | null = null
  #menuOpen = false
  #pushTimer: NodeJS.Timeout | undefined
  #noticeTimer: NodeJS.Timeout | undefined

  constructor(window: WindowState, frame: WindowFrame, stack: ViewStack, overlay: SiteOverlay) {
    this.#window = window
    this.#frame = frame
    this.#stack = stack
    this.#overlay = overlay
  }

  /** Starts to follow the site's page and the system's colours. The returned function stops that. */
  start(): () => void {
    const { site, title, win } = this.#window
    title.webContents.on('did-finish-load', () => this.push())
    const setTitle = (pageTitle: string) => {
      this.#pageTitle = pageTitle
      if (!win.isDestroyed()) win.setTitle(windowTitle(pageTitle))
      this.push()
    }
    site.webContents.on('page-title-updated', (_event, pageTitle) => {
      // The overlay covers an error page, whose title is only the server's name.
      if (!this.#window.isErrorPage) setTitle(pageTitle)
    })
    // The listener above ignores titles while an error page is shown, so without this the title of
    // the replaced page would stay.
    onErrorPage(site.webContents, () => setTitle(PRODUCT_NAME))
    const onSystemColors = () => {
      const { siteTheme } = this.#window
      if (!siteTheme || siteTheme.mode === 'other') this.repaint()
    }
    nativeTheme.on('updated', onSystemColors)
    return () => {
      // `nativeTheme` lives as long as the app and would keep a closed window's strip in memory
      // through this listener.
      nativeTheme.off('updated', onSystemColors)
      clearTimeout(this.#pushTimer)
      clearTimeout(this.#noticeTimer)
    }
  }

  /**
   * Sends everything, not a difference, so repeated or merged calls do no harm. State must be
   * changed before the call. While a question hides a page bar, `page` is null but `chrome` stays
   * true.
   */
  push(): void {
    const { win, title, site, options, pageBar } = this.#window
    if (win.isDestroyed()) return
    const history = pageOf(site)?.navigationHistory
    pushState(title, {
      kind: 'title',
      lang: options.lang,
      colors: paletteOf(this.#window),
      title: displayTitle(this.#pageTitle),
      fullscreen: win.isFullScreen(),
      menuButton: process.platform !== 'darwin',
      menuOpen: this.#menuOpen,
      update: this.#updateVersion,
      notice: this.#notice,
      nav: { back: history?.canGoBack() ?? false, forward: history?.canGoForward() ?? false },
      // While an approval question is shown, the strip shows nothing that the site's page controls.
      page: isQuestionShown(this.#window) ? null : pageBar,
      chrome: pageBar !== null,
      kivo: this.#kivo,
      recording: this.#recording,
      remote: this.#remote,
      labels: titleLabels(options.lang, this.#recording),
    })
  }

  pushSoon(): void {
    // The first timer keeps running: calls after 0, 5 and 15 ms give one push at about 16 ms, with
    // the newest state. Restarting it would delay the push as long as changes keep coming.
    this.#pushTimer ??= setTimeout(() => {
      this.#pushTimer = undefined
      this.push()
    }, PUSH_MS)
  }

  repaint(): void {
    const { win, site, title, pageBar } = this.#window
    if (win.isDestroyed()) return
    const colors = paletteOf(this.#window)
    const strip = pageBar ? colors.side : colors.background
    this.#frame.paint(strip, colors)
    title.setBackgroundColor(strip)
    site.setBackgroundColor(colors.background)
    this.push()
    // The overlay's page holds its own copy of the palette.
    this.#overlay.push()
  }

  setSiteTheme(theme: SiteTheme): void {
    // Must come before `repaint`, which derives the palette from it.
    this.#window.siteTheme = theme
    this.#window.options.settings.set('siteTheme', theme, { quiet: true, delayMs: STORE_THEME_MS })
    this.repaint()
  }

  setPageBar(bar: PageTitleBar | null): void {
    const before = this.#window.pageBar
    if (samePageBar(before, bar)) return
    this.#window.pageBar = bar
    // True only when the bar appears or disappears. That changes the strip's colour and, in full
    // screen, its height, which is 0 without a bar. Replacing one bar with another needs just a
    // push.
    if (!before !== !bar) {
      this.repaint()
      this.#stack.layOut()
    }
    this.pushSoon()
  }

  /** Shows a short text, which disappears after `ms`. */
  showNotice(text: string, ms: number): void {
    const show = (notice: string | null) => {
      this.#notice = notice
      this.push()
    }
    // Otherwise the timer of an earlier notice would remove the new text too soon.
    clearTimeout(this.#noticeTimer)
    this.#noticeTimer = setTimeout(() => show(null), ms)
    this.#noticeTimer.unref()
    show(text)
  }

  setMenuOpen(open: boolean): void {
    this.#menuOpen = open
    this.push()
  }

  setUpdateReady(version: string): void {
    this.#updateVersion = version
    this.push()
  }

  setRecording(light: RecordingLight | null): void {
    if (this.#recording === light) return
    this.#recording = light
    this.pushSoon()
  }

  setRemote({ state, client, notice }: RemoteIndicator): void {
    // An empty `client` or `notice` is left out, so it compares equal to a missing one. The fixed
    // order of the keys makes the JSON comparison below reliable.
    const remote = state === '' ? null : { state, ...(client && { client }), ...(notice && { notice }) }
    if (JSON.stringify(this.#remote) === JSON.stringify(remote)) return
    this.#remote = remote
    this.pushSoon()
  }

  setKivoActivity(activity: KivoActivity): void {
    // Reports with neither flag set all become null, whatever else they contain.
    const kivo = activity.working || activity.waiting ? activity : null
    if (sameActivity(this.#kivo, kivo)) return
    this.#kivo = kivo
    this.pushSoon()
  }

  /** Returns the image of the number on the taskbar button. The strip's page draws it, so its answer is validated. */
  async badgeImage(text: string): Promise<NativeImage | null> {
    // A destroyed page gives undefined, which fails the type check, and a failing script ends in
    // the catch. Both return null.
    try {
      const drawn: unknown = await pageOf(this.#window.title)?.executeJavaScript(
        `window.__kivoaiBadge(${JSON.stringify(text)})`,
      )
      if (typeof drawn !== 'string' || drawn.length > MAX_BADGE_IMAGE) return null
      if (!drawn.startsWith('data:image/png;base64,')) return null
      const image = nativeImage.createFromDataURL(drawn)
      return image.isEmpty() ? null : image
    } catch {
      return null
    }
  }
}
