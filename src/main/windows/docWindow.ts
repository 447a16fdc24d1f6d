import { BaseWindow, type Session, type WebContents, WebContentsView } from 'electron'

import type { DocState } from '../../shared/windows/localPage.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import { loadLocalPage, localPagePreferences, pushState } from './localView.ts'
import { pageOf } from './windowState.ts'

const BAR_HEIGHT = 56
/** How long the page gets to draw its state before the window is shown. */
const SHOW_AFTER_MS = 30
/** When the window is shown even if its page has not loaded. */
const SHOW_ANYWAY_MS = 3000

/** The address of a PDF, and the session that serves it. */
interface PdfSource {
  readonly address: string
  readonly session: Session
}

interface DocWindowOptions {
  readonly title: string
  readonly bounds: { readonly width: number; readonly height: number; readonly x?: number; readonly y?: number }
  readonly parent: BaseWindow | undefined
  readonly state: DocState
  readonly shellSession: Session
  readonly bridgeScript: string
  readonly devtools: boolean
  readonly icon: string | undefined
  readonly pdf: PdfSource | undefined
  /** Called with the page in which the person clicks, so that the application can track their input there. */
  onTrustedView(contents: WebContents): void
  onClosed(): void
}

/** Keeps the page on its document: blocks navigation, redirects and new windows. */
function lockDown(contents: WebContents): void {
  contents.on('will-navigate', (event) => event.preventDefault())
  contents.on('will-redirect', (event) => event.preventDefault())
  contents.setWindowOpenHandler(() => ({ action: 'deny' }))
}

const ABORTED = -3

function createPdfView({ devtools, state }: DocWindowOptions, { address, session }: PdfSource): WebContentsView {
  const view = new WebContentsView({
    webPreferences: {
      session,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
      // Chromium's PDF viewer is a plugin.
      plugins: true,
      // A PDF can show message boxes as soon as it opens.
      disableDialogs: true,
      spellcheck: false,
      devTools: devtools,
    },
  })
  view.setBackgroundColor(state.colors.background)
  lockDown(view.webContents)
  view.webContents.on('will-attach-webview', (event) => event.preventDefault())
  const load = () => void view.webContents.loadURL(address).catch(() => {})
  // The viewer follows a link in the PDF. The navigation is blocked, and an error page replaces the document.
  view.webContents.on('did-fail-load', (_event, code, _description, url, isMainFrame) => {
    if (isMainFrame && code !== ABORTED && url !== address) load()
  })
  load()
  return view
}

/** Opens a window with a document, drawn by the application's own page. A PDF gets its own view below the bar. */
export function openDocWindow(options: DocWindowOptions) {
  const { title, bounds, parent, state, shellSession, bridgeScript, devtools, icon, onTrustedView, onClosed } = options
  const { lang, colors } = state
  const win = new BaseWindow({
    ...bounds,
    minWidth: 420,
    minHeight: 320,
    title,
    show: false,
    autoHideMenuBar: true,
    backgroundColor: colors.background,
    ...(icon && { icon }),
    // On macOS a child window moves with its parent.
    ...(parent && process.platform !== 'darwin' && { parent }),
  })
  win.removeMenu()

  const preferences = localPagePreferences(shellSession, bridgeScript, devtools)
  // A bar that reloads would take the focus from the PDF below.
  const bar = new WebContentsView({ webPreferences: { ...preferences, focusOnNavigation: false } })
  bar.setBackgroundColor(colors.background)
  lockDown(bar.webContents)
  onTrustedView(bar.webContents)
  win.contentView.addChildView(bar)
  const pdf = options.pdf && createPdfView(options, options.pdf)
  if (pdf) win.contentView.addChildView(pdf)
  // The focus is in Chromium's PDF viewer, so the main process handles Escape. The bar's page handles it itself.
  pdf?.webContents.on('before-input-event', (_event, { type, key, isAutoRepeat }) => {
    if (type === 'keyDown' && key === 'Escape' && !isAutoRepeat) win.close()
  })

  const layOut = () => {
    const [width = 0, height = 0] = win.getContentSize()
    bar.setBounds({ x: 0, y: 0, width, height: pdf ? BAR_HEIGHT : height })
    pdf?.setBounds({ x: 0, y: BAR_HEIGHT, width, height: Math.max(0, height - BAR_HEIGHT) })
  }
  layOut()
  win.on('resize', layOut)

  let shown = false
  const show = () => {
    if (shown || win.isDestroyed()) return
    shown = true
    win.show()
    win.focus()
    pageOf(pdf ?? bar)?.focus()
  }
  setTimeout(show, SHOW_ANYWAY_MS).unref()

  let now = state
  bar.webContents.on('did-finish-load', () => {
    pushState(bar, now)
    setTimeout(show, SHOW_AFTER_MS)
  })
  bar.webContents.on('render-process-gone', (_event, { reason }) => {
    if (reason === 'clean-exit') return
    // The document probably crashed the page and would do so again, so the page reloads without it.
    const { bytes, ...rest } = now
    now = bytes ? { ...rest, failed: true } : rest
    pageOf(bar)?.reload()
  })
  win.on('closed', () => {
    // Electron doesn't close the pages of a closed window.
    for (const view of [bar, pdf]) pageOf(view)?.close()
    onClosed()
  })

  loadLocalPage(bar, 'docview', { lang, dark: colors.dark ? '1' : '0' })
  const { id } = bar.webContents
  return {
    isPage: (page: number) => page === id,
    paint: (colors: Palette) => {
      if (win.isDestroyed()) return
      now = { ...now, colors }
      for (const part of [win, bar, pdf]) part?.setBackgroundColor(colors.background)
      pushState(bar, { kind: 'docColors', colors })
    },
    close: () => {
      if (!win.isDestroyed()) win.close()
    },
  }
}
