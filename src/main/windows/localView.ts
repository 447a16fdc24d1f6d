import { type BrowserWindow, type Session, WebContentsView, type WebPreferences } from 'electron'

import type { ApprovalViewState } from '../../shared/approvals/kinds.ts'
import { SHELL } from '../../shared/channels.ts'
import { SHELL_ORIGIN } from '../../shared/config.ts'
import type { LocalPageState } from '../../shared/windows/localPage.ts'
import { pageOf } from './windowState.ts'

/** How long after a crash the page reloads. Without its title strip, the person could not even move the window. */
const CRASH_RELOAD_MS = 1000

interface LocalViewOptions {
  readonly shellSession: Session
  readonly paths: { readonly shellBridgeScript: string }
  readonly devtools: boolean
}

/** The web preferences of all the application's own pages. */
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

/** Creates a view for one of the application's own pages. The page reloads after a crash. */
export function createLocalView({ shellSession, paths, devtools }: LocalViewOptions, background: string) {
  const view = new WebContentsView({
    // The person may type in another page of the same window. This page must not take the focus when it loads.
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

/** Loads one of the application's own pages. Load errors are ignored: such a page never requests its state. */
export function loadLocalPage(
  { webContents }: WebContentsView | BrowserWindow,
  page: string,
  query: Readonly<Record<string, string>>,
): void {
  webContents.loadURL(`${SHELL_ORIGIN}/${page}.html?${new URLSearchParams(query)}`).catch(() => {})
}

/** Sends a state to one of the application's own pages, which draws it. */
export function pushState(view: WebContentsView | undefined, state: LocalPageState | ApprovalViewState): void {
  pageOf(view)?.send(SHELL.state, state)
}
