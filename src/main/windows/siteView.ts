import { type Session, type WebContents, WebContentsView } from 'electron'

import { bridgeArgument, type Surface } from '../../shared/site/siteBridge.ts'
import { PAGE_RIGHTS } from './pageRights.ts'

/** Chromium's error code for a load that was stopped or replaced by another one. The page stays. */
const ABORTED = -3
/** From this status on, an answer comes from a gateway that can't reach the site's server. */
const FIRST_GATEWAY_ERROR = 502

interface SiteViewOptions {
  readonly session: Session
  readonly bridgeScript: string
  readonly allowedOrigins: readonly string[]
  readonly appVersion: string
  /** The current value of the setting. The page is notified of later changes. */
  readonly notifications: boolean
  readonly devtools: boolean
  readonly surface: Surface
}

/** Creates a view for the chat site. Its page is untrusted: it is sandboxed and gets only the site's bridge. */
export function createSiteView(options: SiteViewOptions): WebContentsView {
  const { allowedOrigins: allowed, appVersion, notifications, surface } = options
  const view = new WebContentsView({
    webPreferences: {
      ...PAGE_RIGHTS,
      session: options.session,
      preload: options.bridgeScript,
      additionalArguments: [bridgeArgument({ allowed, os: process.platform, appVersion, notifications, surface })],
      spellcheck: true,
      devTools: options.devtools,
    },
  })
  // Otherwise all windows of the site would share one zoom, but only one window would adapt its layout to a change.
  view.webContents.setZoomMode('isolated')
  return view
}

/** Calls back when an error page has replaced the site's page: Chromium's own, or the one of a gateway. */
export function onErrorPage(
  contents: WebContents,
  act: (code: number, description: string, url: string) => void,
): void {
  contents.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
    if (isMainFrame && code !== ABORTED) act(code, description, url)
  })
  contents.on('did-navigate', (_event, url, status, description) => {
    if (status >= FIRST_GATEWAY_ERROR) act(status, description, url)
  })
}
