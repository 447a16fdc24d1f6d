import { TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import type { PanelKind } from '../../shared/panels/contract.ts'
import type { KeyAction } from '../../shared/windows/keys.ts'
import type { Application } from '../application.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

const MENU_X = 8

type Contents = MainWindow['site']['webContents']

/** The keys that a panel uses itself, to edit text or to close its tabs. */
const KEPT_BY_PANELS: readonly KeyAction[] = ['close-window', 'back', 'forward']
/** The only keys that the window takes from a terminal. Programs in a shell use all others. */
const TAKEN_FROM_TERMINALS: readonly KeyAction[] = ['zoom-in', 'zoom-out', 'zoom-reset', 'fullscreen', 'settings']

/** Maps the application's keys to actions, depending on the focused page. */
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
      // Acts like the close button, which may only hide the window.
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

  /** Returns the action of a key while a code panel has the focus, or undefined to leave the key to the panel. */
  inPanel(window: MainWindow, kind: PanelKind, action: KeyAction): (() => void) | undefined {
    const isTaken = kind === 'terminal' ? TAKEN_FROM_TERMINALS.includes(action) : !KEPT_BY_PANELS.includes(action)
    return isTaken ? () => this.inMainWindow(window, action) : undefined
  }

  /**
   * Returns the action of a key while a preview has the focus. Reload, back and forward act on the preview's page.
   * Ctrl+W is left to that page, because it would close the window with the message that the person is writing.
   */
  inPreview(window: MainWindow, contents: Contents, action: KeyAction): (() => void) | undefined {
    const history = contents.navigationHistory
    if (action === 'close-window') return undefined
    if (action === 'reload' || action === 'reload-hard') return () => contents.reloadIgnoringCache()
    if (action === 'back') return () => history.canGoBack() && history.goBack()
    if (action === 'forward') return () => history.canGoForward() && history.goForward()
    return () => this.inMainWindow(window, action)
  }

  /** Returns the action of a key in the quick window. All keys without an action are left to its page. */
  inQuickWindow(contents: Contents, action: KeyAction): (() => void) | undefined {
    const { lifecycle, quickWindow } = this.#application
    if (action === 'reload' || action === 'reload-hard') return () => quickWindow.reload()
    if (action === 'close-window') return () => quickWindow.hide()
    if (action === 'devtools') return () => contents.openDevTools({ mode: 'detach' })
    return action === 'quit' ? () => void lifecycle.quit() : undefined
  }

  /** Runs the action of a key in a viewer or in the window of the agent's sign-in. */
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
