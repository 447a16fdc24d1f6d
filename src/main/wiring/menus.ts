/*
 * Feeds the tray and the icon menu from the same menu context. The two depend on each other: the
 * tray takes in the items of the icon menu, and a change there rebuilds the tray.
 */
import type { Application } from '../application.ts'
import { trayIconPath } from '../core/paths.ts'
import type { IconMenuDeps } from '../menus/iconMenu.ts'
import type { AppTrayDeps } from '../menus/tray.ts'
import { desktopShowsTrays } from '../system/trayHost.ts'

export function trayDeps(application: Application): AppTrayDeps {
  const { context } = application
  return {
    lang: context.lang,
    icon: trayIconPath(context.paths, process.platform),
    // A development run may have a tray without the D-Bus service that `desktopShowsTrays` asks.
    isShown: async () => (!context.installed && process.env.KIVOAI_DESKTOP_TRAY === '1') || desktopShowsTrays(),
    context: () => application.menus.context(),
    // Two separate groups, read at each call, so a rebuild picks up the current items.
    more: () => [application.kivoBotPc.trayItems(), application.iconMenu.trayItems()],
  }
}

export function iconMenuDeps(application: Application): IconMenuDeps {
  const { context, lifecycle } = application
  return {
    writable: context.installed,
    context: () => application.menus.context(),
    openChat: (id) => void lifecycle.mainWindow()?.navigate(`/c/${id}`),
    // Without this, the tray would keep showing the old items of the icon menu.
    onChange: () => application.tray.rebuild(),
  }
}
