import { type Session, type WebContents, WebContentsView } from 'electron'

import { bridgeArgument } from '../../shared/site/siteBridge.ts'
import { PAGE_RIGHTS } from './pageRights.ts'

/** The platform's code for a load that was stopped or replaced by another: the page stays. */
const ABORTED = -3
/** Answers from here on come from whoever stands before the site's server and does not reach it. */
const FIRST_GATEWAY_ERROR = 502

interface SiteViewOptions {
  readonly session: Session
  readonly bridgeScript: string
  readonly allowedOrigins: readonly string[]
  readonly appVersion: string
  /** The setting as it is now; the page is told of later changes. */
  readonly notifications: boolean
  readonly devtools: boolean
}

/** A view for the chat site: a page from outside, with the site's bridge and nothing else of the system. */
export function createSiteView(options: SiteViewOptions): WebContentsView {
  const { allowedOrigins: allowed, appVersion, notifications } = options
  const view = new WebContentsView({
    webPreferences: {
      ...PAGE_RIGHTS,
      session: options.session,
      preload: options.bridgeScript,
      additionalArguments: [bridgeArgument({ allowed, os: process.platform, appVersion, notifications })],
      spellcheck: true,
      devTools: options.devtools,
    },
  })
  // Otherwise all windows on the site would share one zoom, and only one of them would lay its views out for it.
  view.webContents.setZoomMode('isolated')
  return view
}

/** Calls back when an error page has taken the place of the site's page: the platform's own, or that of a gateway. */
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
