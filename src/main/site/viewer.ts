import { BrowserWindow, nativeTheme, type Session } from 'electron'

import { PRODUCT_NAME } from '../../shared/config.ts'
import { colorsFromSite } from '../../shared/windows/palette.ts'
import { log } from '../core/log.ts'
import type { SettingsStore } from '../core/settingsStore.ts'
import { showWithFirstDocument } from './firstDocument.ts'

const MAX_VIEWERS = 10
/** The background for documents that have none of their own. */
const PAPER = '#ffffff'

export interface ViewerOptions {
  readonly siteSession: Session
  readonly settings: Pick<SettingsStore, 'get'>
  readonly devtools: boolean
  readonly icon: string | undefined
}

const viewers = new Set<BrowserWindow>()

/** Opens an address of the site that is not one of its pages, such as a file, in a window without the site's bridge. */
export function openViewer(address: string, { siteSession, settings, devtools, icon }: ViewerOptions): void {
  if (viewers.size >= MAX_VIEWERS) {
    log.warn('fenêtre de lecture refusée : trop de fenêtres')
    return
  }
  const viewer = new BrowserWindow({
    width: 1000,
    height: 760,
    title: PRODUCT_NAME,
    backgroundColor: colorsFromSite(settings.get().siteTheme, nativeTheme.shouldUseDarkColors).background,
    show: false,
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
  viewer.webContents.once('did-navigate', () => viewer.setBackgroundColor(PAPER))
  showWithFirstDocument(viewer)
  viewer.loadURL(address).catch(() => {})
}
