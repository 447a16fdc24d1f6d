import { TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import type { PanelKind } from '../../shared/panels/contract.ts'
import type { KeyAction } from '../../shared/windows/keys.ts'
import type { Application } from '../application.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

const MENU_X = 8

type Contents = MainWindow['site']['webContents']

/** What writing in a panel, or closing its tabs, needs for itself. */
const KEPT_BY_PANELS: readonly KeyAction[] = ['close-window', 'back', 'forward']
/** Programs in a shell use all other keys. */
const TAKEN_FROM_TERMINALS: readonly KeyAction[] = ['zoom-in', 'zoom-out', 'zoom-reset', 'fullscreen', 'settings']

/** What a key of the application does, depending on the window that has the keyboard. */
export class WindowKeys {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  inMainWindow(window: MainWindow, action: KeyAction): void {
    const { folders, lifecycle, menus, pages } = this.#application
    const acts: Record<KeyAction, () => unknown> = {
      'new-window': () => folders.openWindow(),
      reload: () => pages.reload(window),
      'reload-hard': () => pages.reload(window, true),
      'zoom-in': () => window.zoom(1),
      'zoom-out': () => window.zoom(-1),
      'zoom-reset': () => window.zoom(0),
      fullscreen: () => window.toggleFullscreen(),
      // As its close button does, not for good.
      'close-window': () => window.win.close(),
      quit: () => lifecycle.quit(),
      devtools: () => window.openDevTools(),
      back: () => window.goBack(),
      forward: () => window.goForward(),
      menu: () => menus.popup(window, MENU_X, TITLE_BAR_HEIGHT),
      settings: () => window.openInPage('/settings'),
    }
    acts[action]()
  }

  /** A code panel has the keyboard. */
  inPanel(window: MainWindow, kind: PanelKind, action: KeyAction): (() => void) | undefined {
    const isTaken = kind === 'terminal' ? TAKEN_FROM_TERMINALS.includes(action) : !KEPT_BY_PANELS.includes(action)
    return isTaken ? () => this.inMainWindow(window, action) : undefined
  }

  /**
   * A preview has the keyboard: what concerns a page is meant for the one that it shows. That page also gets Ctrl+W, which
   * would close the window with the message that the person is writing.
   */
  inPreview(window: MainWindow, contents: Contents, action: KeyAction): (() => void) | undefined {
    const history = contents.navigationHistory
    if (action === 'close-window') return undefined
    if (action === 'reload' || action === 'reload-hard') return () => contents.reloadIgnoringCache()
    if (action === 'back') return () => history.canGoBack() && history.goBack()
    if (action === 'forward') return () => history.canGoForward() && history.goForward()
    return () => this.inMainWindow(window, action)
  }

  /** The quick window keeps few keys for itself; its page has the others. */
  inQuickWindow(contents: Contents, action: KeyAction): (() => void) | undefined {
    const { lifecycle, quickWindow } = this.#application
    if (action === 'reload' || action === 'reload-hard') return () => quickWindow.reload()
    if (action === 'close-window') return () => quickWindow.hide()
    if (action === 'devtools') return () => contents.openDevTools({ mode: 'detach' })
    return action === 'quit' ? () => void lifecycle.quit() : undefined
  }

  /** Windows that only read a page of the site, and the one with the agent's sign-in, act on themselves. */
  inViewer(contents: Contents, action: KeyAction): void {
    const { folders, lifecycle, platform } = this.#application
    const window = platform.windowAround(contents.id)
    const history = contents.navigationHistory
    const zoomBy = (step: number) => contents.setZoomLevel(contents.getZoomLevel() + step)
    const acts: Record<KeyAction, () => unknown> = {
      'new-window': () => folders.openWindow(),
      reload: () => contents.reload(),
      'reload-hard': () => contents.reload(),
      'zoom-in': () => zoomBy(0.5),
      'zoom-out': () => zoomBy(-0.5),
      'zoom-reset': () => contents.setZoomLevel(0),
      fullscreen: () => window?.setFullScreen(!window.isFullScreen()),
      'close-window': () => window?.close(),
      quit: () => lifecycle.quit(),
      devtools: () => contents.openDevTools({ mode: 'detach' }),
      back: () => history.canGoBack() && history.goBack(),
      forward: () => history.canGoForward() && history.goForward(),
      menu: () => {},
      settings: () => {},
    }
    acts[action]()
  }
}
