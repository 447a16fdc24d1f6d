/*
 * Creates the native window hidden, at a place taken from the settings or from the window it
 * cascades from, and then controls how it shows, hides and closes. Private flags connect the
 * methods with the window's events: a close request may become a question, a minimise or a hide,
 * and hiding may have to wait for the end of full screen. The place is saved shortly after a move
 * or resize, on a close request and before quitting, but only for the primary window.
 */
import { app, BaseWindow, screen } from 'electron'

import { PRODUCT_NAME, TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import { closeAction } from '../../shared/core/leave.ts'
import type { Rect } from '../../shared/site/desktop.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import { windowIconPath } from '../core/paths.ts'
import type { MainWindowOptions } from './options.ts'
import { cascadedFrom, MIN_SIZE, placeWindow } from './windowPlace.ts'

const SAVE_BOUNDS_MS = 600
const STORE_BOUNDS_MS = 300

const isMac = process.platform === 'darwin'

const allWorkAreas = () => screen.getAllDisplays().map((display) => display.workArea)

/**
 * `color` is separate from the palette because the buttons lie over the strip, which has the side
 * colour while the page shows a bar.
 */
const captionButtons = (color: string, { text }: Palette) => ({ color, symbolColor: text, height: TITLE_BAR_HEIGHT })

/** The native window of a main window: its place on the screen, and how it shows, hides and closes. */
export class WindowFrame {
  readonly win: BaseWindow
  /**
   * Read again at each save, so a change takes effect with the next one.
   */
  primary: boolean
  readonly #options: MainWindowOptions
  /**
   * Kept until the first show, because `maximize()` would make the hidden window visible.
   */
  readonly #startMaximized: boolean
  #shown = false
  /**
   * Once true it stays true.
   */
  #allowClose = false
  /** True while the window leaves full screen in order to hide. */
  #hidesSoon = false
  #saveTimer: NodeJS.Timeout | undefined

  constructor(options: MainWindowOptions, colors: Palette) {
    this.#options = options
    this.primary = options.primary
    // A window that is neither primary nor cascaded gets null here, and so the default size
    // without a position.
    const saved = options.primary ? options.settings.get().window : null
    const workAreas = allWorkAreas()
    const { cascadeFrom } = options
    const { maximized, ...place } = placeWindow(cascadeFrom ? cascadedFrom(cascadeFrom, workAreas) : saved, workAreas)
    this.#startMaximized = maximized
    const icon = windowIconPath(options.paths, process.platform)
    this.win = new BaseWindow({
      ...place,
      minWidth: MIN_SIZE.width,
      minHeight: MIN_SIZE.height,
      title: PRODUCT_NAME,
      show: false,
      backgroundColor: colors.background,
      ...(icon ? { icon } : {}),
      titleBarStyle: 'hidden',
      ...(isMac
        ? { trafficLightPosition: { x: 14, y: 11 } }
        : { titleBarOverlay: captionButtons(colors.background, colors) }),
    })
    this.#listen()
  }

  #listen(): void {
    const { win } = this
    const saveLater = () => {
      // Dragging fires many events. Each restarts the wait, so the place is saved 600 ms after the
      // last one.
      clearTimeout(this.#saveTimer)
      this.#saveTimer = setTimeout(() => this.#saveBounds(), SAVE_BOUNDS_MS)
    }
    win.on('resize', saveLater)
    win.on('move', saveLater)
    win.on('maximize', saveLater)
    win.on('unmaximize', saveLater)
    win.on('close', (event) => this.#onClose(event))
    // Completes a `hide()` that had to leave full screen first. If the window was shown again in
    // the meantime, `#show` has cleared the flag and it stays visible.
    win.on('leave-full-screen', () => {
      if (this.#hidesSoon) win.hide()
      this.#hidesSoon = false
    })
    win.on('session-end', () => {
      this.#allowClose = true
    })
    win.on('closed', () => clearTimeout(this.#saveTimer))
  }

  get allowsClose(): boolean {
    return this.#allowClose
  }

  get bounds(): Rect | undefined {
    return this.win.isDestroyed() ? undefined : this.win.getNormalBounds()
  }

  firstShow(): void {
    if (!this.#shown) this.#show()
  }

  showByItself(): void {
    if (!this.#options.hiddenStart && !this.#shown) this.#show(this.#options.comesQuietly())
  }

  #show(quietly = false): void {
    const { win } = this
    if (win.isDestroyed()) return
    // Only at the first show. Later the window keeps the state that the person gave it.
    if (!this.#shown && this.#startMaximized) win.maximize()
    this.#shown = true
    this.#hidesSoon = false
    if (quietly) win.showInactive()
    else win.show()
  }

  bringForward(): void {
    const { win } = this
    if (win.isDestroyed()) return
    if (win.isMinimized()) win.restore()
    // Windows doesn't let a background program bring a window forward. An always-on-top window comes forward anyway.
    const isWindows = process.platform === 'win32'
    if (isWindows) win.setAlwaysOnTop(true)
    this.#show()
    win.focus()
    if (isWindows) win.setAlwaysOnTop(false)
    if (isMac) app.focus({ steal: true })
  }

  hide(): void {
    const { win } = this
    if (win.isDestroyed()) return
    // macOS shows a black screen in place of a hidden window that is in full screen.
    this.#hidesSoon = isMac && win.isFullScreen()
    if (this.#hidesSoon) win.setFullScreen(false)
    else win.hide()
  }

  /**
   * The window must not be destroyed. The title strip's `repaint` checks this before it calls.
   */
  paint(strip: string, colors: Palette): void {
    this.win.setBackgroundColor(colors.background)
    if (isMac) return
    try {
      this.win.setTitleBarOverlay(captionButtons(strip, colors))
    } catch {
      // Some systems draw no buttons over the content, so there is nothing to colour.
    }
  }

  /** Moves the window to its saved place. Called when the settings could only be read after the window had opened. */
  goToPlace(): void {
    const { win } = this
    if (win.isDestroyed()) return
    const { maximized, ...place } = placeWindow(this.#options.settings.get().window, allWorkAreas())
    // Without a saved position only the size changes. This comes before `maximize()`, so that
    // leaving the maximised state leads back to this place.
    win.setBounds(place)
    if (maximized) win.maximize()
  }

  close(): void {
    // Must be set first, because `win.close()` triggers `#onClose`, which reads it.
    this.#allowClose = true
    if (!this.win.isDestroyed()) this.win.close()
  }

  prepareQuit(): void {
    this.#allowClose = true
    // Saved directly, as the delayed save might not run any more.
    this.#saveBounds()
  }

  #saveBounds(): void {
    const { win } = this
    // In these states nothing is written, so the place saved before remains.
    if (!this.primary || win.isDestroyed() || win.isFullScreen() || win.isMinimized()) return
    // A window is only maximised when it is first shown.
    const maximized = this.#shown ? win.isMaximized() : this.#startMaximized
    this.#options.settings.set(
      'window',
      { ...win.getNormalBounds(), maximized },
      { quiet: true, delayMs: STORE_BOUNDS_MS },
    )
  }

  #onClose(event: { preventDefault(): void }): void {
    this.#saveBounds()
    const { win } = this
    const options = this.#options
    const action = closeAction({
      allowClose: this.#allowClose,
      minimizeOnClose: options.minimizeOnClose(),
      hideOnClose: options.hideOnClose(),
    })
    if (action === 'close') return
    if (action === 'ask') {
      const answer = options.beforeClose()
      if (answer === true) return
      // The event can't wait for a promise, so this close is stopped in any case. A later yes
      // starts a new one through `close()`, while a no or a rejection leaves the window open.
      event.preventDefault()
      if (answer) answer.then((yes) => yes && this.close()).catch(() => {})
      return
    }
    event.preventDefault()
    if (action === 'minimize') {
      win.minimize()
      return
    }
    this.hide()
    // Also called when the window is still leaving full screen and hides a moment later.
    options.onHiddenByClose()
  }
}
