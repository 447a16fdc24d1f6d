import type { Application } from '../application.ts'
import { trayIconPath } from '../core/paths.ts'
import { codeFolderItems, settingsItems, startItems } from '../menus/appMenu.ts'
import type { IconMenuDeps } from '../menus/iconMenu.ts'
import type { AppTrayDeps } from '../menus/tray.ts'
import { desktopShowsTrays } from '../system/trayHost.ts'

export function trayDeps(application: Application): AppTrayDeps {
  const { codeBridge, context, lifecycle, meetingNotes, menus, windows } = application
  return {
    lang: context.lang,
    icon: trayIconPath(context.paths, process.platform),
    // The desk of a development run has a tray without the bus that tells of it.
    isShown: async () => (!context.installed && process.env.KIVOAI_DESKTOP_TRAY === '1') || desktopShowsTrays(),
    actions: {
      open: () => lifecycle.showMain(),
      newChat: () => void lifecycle.mainWindow()?.navigate('/'),
      meeting: () => meetingNotes.open(),
      quit: () => void lifecycle.quit(),
      stopRecording: () => application.meetings.stopRecording(),
      stopRemote: () => {
        for (const { siteContentsId: page } of windows.all)
          if (page !== undefined) codeBridge.remote.stopRemotesFor(page)
      },
      installUpdate: () => void lifecycle.installUpdate(),
      startItems: () => startItems(menus.context()),
      settingsItems: () => settingsItems(menus.context()),
      codeItems: () => codeFolderItems(menus.context()),
      kivoBotItems: () => application.kivoBotPc.trayItems(),
      pinnedItems: () => application.iconMenu.trayItems(),
    },
  }
}

export function iconMenuDeps(application: Application): IconMenuDeps {
  const { context, lifecycle } = application
  return {
    lang: context.lang,
    writable: context.installed,
    showTitles: () => context.settings.get().pinnedTitles,
    newChat: () => void lifecycle.mainWindow()?.navigate('/'),
    quickWindow: () => application.quickWindow.show(),
    openChat: (id) => void lifecycle.mainWindow()?.navigate(`/c/${id}`),
    onChange: () => application.tray.rebuild(),
  }
}
