/*
 * Maps each key action to what it does in one main window. The window does most of them itself,
 * while opening, reloading, quitting and the menu go through the slots.
 */
import { TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import type { KeyAction } from '../../shared/windows/keys.ts'
import type { Slots } from '../slots.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { quit, reloadWindow } from './actions.ts'

const MENU_X = 8

/** Does in a main window what a key asks there. */
export function windowKey(slots: Slots, window: MainWindow, action: KeyAction): void {
  // The Record type makes the compiler reject this table when a new KeyAction has no entry.
  const acts: Record<KeyAction, () => unknown> = {
    'new-window': () => slots.windows.open(),
    reload: () => reloadWindow(slots, window),
    'reload-hard': () => reloadWindow(slots, window, true),
    'zoom-in': () => window.zoom(1),
    'zoom-out': () => window.zoom(-1),
    'zoom-reset': () => window.zoom(0),
    fullscreen: () => window.toggleFullscreen(),
    // As its close button does, not for good.
    'close-window': () => window.win.close(),
    quit: () => quit(slots),
    devtools: () => window.openDevTools(),
    back: () => window.goBack(),
    forward: () => window.goForward(),
    // Opens below the title bar, near its left edge. Nothing happens while there are no menus.
    menu: () => slots.menus?.popup(window, MENU_X, TITLE_BAR_HEIGHT),
    settings: () => window.openInPage('/settings'),
  }
  acts[action]()
}
