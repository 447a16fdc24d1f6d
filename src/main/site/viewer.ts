import { BrowserWindow, type Session } from 'electron'

import { log } from '../core/log.ts'

const MAX_VIEWERS = 10

export interface ViewerOptions {
  readonly siteSession: Session
  readonly devtools: boolean
  readonly icon: string | undefined
}

const viewers = new Set<BrowserWindow>()

/** Opens a window that only reads an address of the site which is no page of it, such as a file. */
export function openViewer(address: string, { siteSession, devtools, icon }: ViewerOptions): void {
  if (viewers.size >= MAX_VIEWERS) {
    log.warn('fenêtre de lecture refusée : trop de fenêtres')
    return
  }
  const viewer = new BrowserWindow({
    width: 1000,
    height: 760,
    autoHideMenuBar: true,
    ...(icon && { icon }),
    webPreferences: {
      session: siteSession,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
      spellcheck: true,
      devTools: devtools,
    },
  })
  viewers.add(viewer)
  viewer.once('closed', () => viewers.delete(viewer))
  viewer.loadURL(address).catch(() => {})
}
