import { type Session, WebContentsView } from 'electron'

import { type BridgeFacts, bridgeArgument } from './bridgeArgument.ts'

export interface SiteViewOptions extends BridgeFacts {
  readonly session: Session
  readonly bridgeScript: string
  readonly devtools: boolean
}

/** A view for the chat site: a page from outside, with the site's bridge and nothing else of the system. */
export function createSiteView(options: SiteViewOptions): WebContentsView {
  const view = new WebContentsView({
    webPreferences: {
      session: options.session,
      preload: options.bridgeScript,
      additionalArguments: [bridgeArgument(options, process.platform)],
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      nodeIntegrationInSubFrames: false,
      webSecurity: true,
      allowRunningInsecureContent: false,
      webviewTag: false,
      spellcheck: true,
      safeDialogs: true,
      navigateOnDragDrop: false,
      devTools: options.devtools,
    },
  })
  // Otherwise all windows on the site would share one zoom, and only one of them would lay its views out for it.
  view.webContents.setZoomMode('isolated')
  return view
}
