import { BaseWindow, BrowserWindow, type Rectangle, type Session } from 'electron'

import { SHELL_ORIGIN } from '../../shared/config.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { localPagePreferences } from './localView.ts'

interface CaptureOverlayOptions {
  readonly lang: Lang
  readonly shellSession: Session
  readonly bridgeScript: string
  readonly devtools: boolean
}

interface OverlayEvents {
  onLoaded(): void
  onClosed(): void
}

const overlays = new WeakSet<BaseWindow>()

/** Under Wayland, only a full-screen window covers a display. A window must be resizable for that. */
const isWayland = () => process.platform === 'linux' && process.env.XDG_SESSION_TYPE === 'wayland'

/** Creates a hidden window that covers one display and stays above all other windows. The caller shows it. */
export function openCaptureOverlay(
  { lang, shellSession, bridgeScript, devtools }: CaptureOverlayOptions,
  bounds: Rectangle,
  { onLoaded, onClosed }: OverlayEvents,
) {
  const fillsScreen = isWayland()
  const window = new BrowserWindow({
    ...bounds,
    frame: false,
    show: false,
    resizable: fillsScreen,
    movable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: fillsScreen,
    skipTaskbar: true,
    hasShadow: false,
    alwaysOnTop: true,
    enableLargerThanScreen: true,
    backgroundColor: '#000000',
    webPreferences: localPagePreferences(shellSession, bridgeScript, devtools),
  })
  const page = window.webContents
  // Without a working page, the person could not close the window with Escape.
  const giveUp = () => {
    if (!window.isDestroyed()) window.destroy()
  }
  const takeKeyboard = () => {
    window.focus()
    page.focus()
  }
  window.setAlwaysOnTop(true, 'screen-saver')
  // Some systems first move a new window below their menu bar.
  window.setBounds(bounds)
  overlays.add(window)
  window.on('closed', onClosed)
  // A link or another start of the application can focus a window below, where the person would type unseen.
  window.on('blur', () =>
    setImmediate(() => {
      const other = BaseWindow.getFocusedWindow()
      if (other && !overlays.has(other) && !window.isDestroyed()) takeKeyboard()
    }),
  )
  page.on('render-process-gone', giveUp)
  page.once('did-finish-load', onLoaded)
  page.loadURL(`${SHELL_ORIGIN}/capture.html?${new URLSearchParams({ lang })}`).catch(giveUp)
  return {
    page: page.id,
    get isAlive() {
      return !window.isDestroyed()
    },
    get isVisible() {
      return window.isVisible()
    },
    send: (channel: string, payload: unknown) => page.send(channel, payload),
    show() {
      window.show()
      if (fillsScreen) window.setFullScreen(true)
      window.focus()
    },
    focus: takeKeyboard,
    destroy: () => window.destroy(),
  }
}
