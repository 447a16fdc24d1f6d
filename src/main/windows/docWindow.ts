import { BaseWindow, type Session, type WebContents, WebContentsView } from 'electron'

import type { DocState } from '../../shared/windows/localPage.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import { loadLocalPage, localPagePreferences, pushState } from './localView.ts'
import { pageOf } from './windowState.ts'

const BAR_HEIGHT = 56
/** The page is drawn a moment after it has its state. */
const SHOW_AFTER_MS = 30
/** A page that does not come must not keep the window away. */
const SHOW_ANYWAY_MS = 3000

/** Where a PDF is, and the session that answers there. */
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
  /** The page was made in which the person clicks: their input there must be followed. */
  onTrustedView(contents: WebContents): void
  onClosed(): void
}

/** Holds a page to the one document that it was made for. */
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
      // The viewer is one.
      plugins: true,
      // A PDF can ask to show messages as soon as it opens.
      disableDialogs: true,
      spellcheck: false,
      devTools: devtools,
    },
  })
  view.setBackgroundColor(state.colors.background)
  lockDown(view.webContents)
  view.webContents.on('will-attach-webview', (event) => event.preventDefault())
  const load = () => void view.webContents.loadURL(address).catch(() => {})
  // The viewer follows a link without asking, and the refused request leaves an error in place of the document.
  view.webContents.on('did-fail-load', (_event, code, _description, url, isMainFrame) => {
    if (isMainFrame && code !== ABORTED && url !== address) load()
  })
  load()
  return view
}

/** Opens a window with a document, which the application's own page draws; a PDF stands in a view of its own below its bar. */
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
    // On macOS a child would move with its parent.
    ...(parent && process.platform !== 'darwin' && { parent }),
  })
  win.removeMenu()

  const preferences = localPagePreferences(shellSession, bridgeScript, devtools)
  // A bar that loads again would take the keyboard from the PDF below.
  const bar = new WebContentsView({ webPreferences: { ...preferences, focusOnNavigation: false } })
  bar.setBackgroundColor(colors.background)
  lockDown(bar.webContents)
  onTrustedView(bar.webContents)
  win.contentView.addChildView(bar)
  const pdf = options.pdf && createPdfView(options, options.pdf)
  if (pdf) win.contentView.addChildView(pdf)
  // The browser's own viewer has the keyboard there. The bar's page closes the window itself.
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
    // With the same document it would only end the same way.
    const { bytes, ...rest } = now
    now = bytes ? { ...rest, failed: true } : rest
    pageOf(bar)?.reload()
  })
  win.on('closed', () => {
    // Views outlive their window.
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
