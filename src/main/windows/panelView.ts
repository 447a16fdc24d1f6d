import { type Session, type WebContents, WebContentsView } from 'electron'
import { PANEL_IPC } from '../../shared/panels/channels.ts'
import { PANELS_ORIGIN } from '../../shared/panels/contract.ts'
import type { Rect } from '../../shared/site/desktop.ts'
import type { KeyPress } from '../../shared/windows/keys.ts'
import type { ViewInput } from '../core/gestures.ts'
import type { MainWindow } from './mainWindow.ts'
import { PAGE_RIGHTS } from './pageRights.ts'
import { pageOf } from './windowState.ts'

/** Chromium counts zoom in levels. Each level is larger than the previous one by this factor. */
const ZOOM_STEP = 1.2

interface PanelViewOptions {
  readonly session: Session
  readonly bridgeScript: string
  readonly devtools: boolean
  readonly background: string
}

interface PanelViewListeners {
  onInput(input: ViewInput & { readonly y?: number }): void
  onKey(press: KeyPress): boolean
  onBlur(): void
  onCrash(reason: string): void
  onAstray(): void
}

/** Creates the view of a code panel above the site. It stays hidden until `place` gives it bounds. */
export function createPanelView(window: MainWindow, options: PanelViewOptions, listeners: PanelViewListeners) {
  const view = new WebContentsView({
    webPreferences: {
      ...PAGE_RIGHTS,
      session: options.session,
      preload: options.bridgeScript,
      spellcheck: false,
      devTools: options.devtools,
    },
  })
  const { webContents } = view
  const host = window.previewHost()
  const { id } = webContents
  // Otherwise all panels would share one zoom, because they have the same origin.
  webContents.setZoomMode('isolated')
  let zoom = 1
  const applyZoom = () => pageOf(view)?.setZoomLevel(Math.log(zoom) / Math.log(ZOOM_STEP))
  // Chromium may start a page with the zoom that it saved for the address.
  webContents.on('did-finish-load', applyZoom)
  view.setVisible(false)
  view.setBackgroundColor(options.background)
  listen(webContents, listeners)
  window.attachAboveSite(view)

  return {
    id,
    contents: webContents,
    on: webContents.on.bind(webContents) as WebContents['on'],
    once: webContents.once.bind(webContents) as WebContents['once'],
    get gone() {
      return pageOf(view) === undefined
    },
    get focused() {
      return pageOf(view)?.isFocused() === true
    },
    get zoom() {
      return zoom
    },
    load: (kind: string, query: Readonly<Record<string, string>>) => {
      webContents.loadURL(`${PANELS_ORIGIN}/${kind}.html?${new URLSearchParams(query)}`).catch(() => {})
    },
    send: (event: unknown) => pageOf(view)?.send(PANEL_IPC.event, event),
    setBackground: (color: string) => view.setBackgroundColor(color),
    setRadius: (pixels: number) => {
      // An error here would leave the window's panels half laid out. Without rounded corners they still work.
      try {
        view.setBorderRadius(pixels)
      } catch {}
    },
    setZoom: (factor: number) => {
      zoom = factor
      applyZoom()
    },
    place: (bounds: Rect | null) => {
      if (bounds) view.setBounds(bounds)
      view.setVisible(bounds !== null)
      if (!bounds) host.letGo(view)
    },
    focus: () => pageOf(view)?.focus(),
    close: () => {
      host.detach(view)
      pageOf(view)?.close()
    },
  }
}

function listen(contents: WebContents, listeners: PanelViewListeners): void {
  const isOwn = (address: string) => address.startsWith(`${PANELS_ORIGIN}/`)
  const keepOwn = (event: { readonly url: string; preventDefault(): void }) => {
    if (!isOwn(event.url)) event.preventDefault()
  }
  contents.on('will-navigate', keepOwn)
  contents.on('will-redirect', keepOwn)
  contents.setWindowOpenHandler(() => ({ action: 'deny' }))
  contents.on('will-attach-webview', (event) => event.preventDefault())
  contents.on('input-event', (_event, input) => listeners.onInput(input))
  contents.on('before-input-event', (event, press) => {
    if (listeners.onKey(press)) event.preventDefault()
  })
  contents.on('blur', () => listeners.onBlur())
  contents.on('render-process-gone', (_event, { reason }) => listeners.onCrash(reason))
  contents.on('did-finish-load', () => {
    if (!isOwn(contents.getURL())) listeners.onAstray()
  })
}
