import { type BrowserWindow, type Session, WebContentsView, type WebPreferences } from 'electron'

import type { ApprovalViewState } from '../../shared/approvals/kinds.ts'
import { SHELL } from '../../shared/channels.ts'
import { SHELL_ORIGIN } from '../../shared/config.ts'
import type { LocalPageState } from '../../shared/windows/localPage.ts'
import { pageOf } from './windowState.ts'

/** A page that crashed comes back after this; without its title strip a window could not even be moved. */
const CRASH_RELOAD_MS = 1000

interface LocalViewOptions {
  readonly shellSession: Session
  readonly paths: { readonly shellBridgeScript: string }
  readonly devtools: boolean
}

/** What each of the application's own pages may do, whatever shows it. */
export function localPagePreferences(session: Session, bridgeScript: string, devTools: boolean): WebPreferences {
  return {
    session,
    preload: bridgeScript,
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
    webSecurity: true,
    spellcheck: false,
    devTools,
  }
}

/** A view for one of the application's own pages. */
export function createLocalView({ shellSession, paths, devtools }: LocalViewOptions, background: string) {
  const view = new WebContentsView({
    // Other pages share the window, and the person may type in one of them.
    webPreferences: {
      ...localPagePreferences(shellSession, paths.shellBridgeScript, devtools),
      focusOnNavigation: false,
    },
  })
  view.setBackgroundColor(background)
  view.webContents.on('render-process-gone', (_event, { reason }) => {
    if (reason !== 'clean-exit') setTimeout(() => pageOf(view)?.reload(), CRASH_RELOAD_MS)
  })
  return view
}

/** Opens one of the application's own pages. A page that does not load never asks for its state, so nothing waits for it. */
export function loadLocalPage(
  { webContents }: WebContentsView | BrowserWindow,
  page: string,
  query: Readonly<Record<string, string>>,
): void {
  webContents.loadURL(`${SHELL_ORIGIN}/${page}.html?${new URLSearchParams(query)}`).catch(() => {})
}

/** The one message that pages of the application get: all they draw, each time. */
export function pushState(view: WebContentsView | undefined, state: LocalPageState | ApprovalViewState): void {
  pageOf(view)?.send(SHELL.state, state)
}
