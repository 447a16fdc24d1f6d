import { join } from 'node:path'
import { app, BaseWindow, nativeTheme, type Session, session, WebContentsView } from 'electron'

import { PRODUCT_NAME, SHELL_PARTITION, SITE_PARTITION } from '../shared/config.ts'
import type { Launched } from './core/launch.ts'
import { initLog, log } from './core/log.ts'
import { appPaths, windowIconPath } from './core/paths.ts'
import { emptySlots, type MainWindow, type Slots } from './slots.ts'
import { refusePermissions, serveShell } from './system/shellPages.ts'

/**
 * Builds every long-lived component once, in an order that others rely on. There is no `await` in here: the messages of
 * the first page, further launches and system events are handled after this pass, when all that answers them stands.
 */
export function start({ installed, site, handOver }: Launched): void {
  const slots = emptySlots()
  const paths = appPaths(app.getAppPath())

  initLog(join(app.getPath('userData'), 'logs'))
  const build = installed ? 'empaquetée' : 'développement'
  log.info('démarrage', app.getVersion(), process.platform, process.arch, site.origin, build)
  nativeTheme.themeSource = 'system'

  const siteSession = session.fromPartition(SITE_PARTITION)
  const shellSession = session.fromPartition(SHELL_PARTITION)
  serveShell(shellSession, paths.renderer)
  refusePermissions(siteSession)

  const openWindow = () => openSiteWindow(slots, siteSession, site.origin, windowIconPath(paths, process.platform))
  const showMain = () => (slots.windows.current() ?? openWindow()).showAndFocus()
  handOver.showMain = showMain
  app.on('activate', showMain)
  openWindow().showAndFocus()
}

/** One window with the site's page in it. */
function openSiteWindow(slots: Slots, siteSession: Session, address: string, icon: string | undefined): MainWindow {
  const base = new BaseWindow({ title: PRODUCT_NAME, width: 1200, height: 820, show: false, ...(icon ? { icon } : {}) })
  const view = new WebContentsView({ webPreferences: { session: siteSession } })
  const { webContents } = view
  const window: MainWindow = {
    isWindowSite: (id) => !webContents.isDestroyed() && webContents.id === id,
    showAndFocus() {
      if (base.isDestroyed()) return
      if (base.isMinimized()) base.restore()
      base.show()
      webContents.focus()
    },
  }
  const layOut = () => {
    const { width, height } = base.getContentBounds()
    view.setBounds({ x: 0, y: 0, width, height })
  }
  webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  base.contentView.addChildView(view)
  base.on('resize', layOut)
  base.on('focus', () => {
    slots.windows.lastFocused = window
  })
  base.on('closed', () => {
    slots.windows.remove(window)
    // The platform leaves the pages of a closed window running.
    if (!webContents.isDestroyed()) webContents.close()
  })
  layOut()
  slots.windows.add(window)
  webContents.loadURL(address).catch((error) => log.warn('page du site non chargée', error))
  return window
}
