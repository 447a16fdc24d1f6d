import { DESKTOP_IPC } from '../../shared/channels.ts'
import { platformName } from '../../shared/core/desktopSettings.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { readQuietHours } from '../../shared/core/settingsGuard.ts'
import { RUNTIME_NAME } from '../../shared/site/siteBridge.ts'
import { appPath } from '../../shared/site/urls.ts'
import { readActivity } from '../../shared/system/activity.ts'
import { readPinned } from '../../shared/system/pinned.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { all, type Checks, found } from './checks.ts'
import { BridgeError, type Check, type Ipc, refused } from './ipc.ts'

const UPDATE_TEXTS = {
  up_to_date: 'update.upToDate',
  // A version was found but not downloaded, because the person has turned updates off.
  available: 'update.waits',
  downloading: 'update.downloading',
  ready: 'update.ready',
  unavailable: 'update.unavailable',
} as const

/** Registers the desktop features that the site's pages can use. */
export function registerDesktopRoutes(ipc: Ipc, application: Application, checks: Checks): void {
  const { context, folders, gestures, iconMenu, pages, quietHours, settingsFlow, trustedFolders, windows } = application
  const { background, lifecycle, updater } = application
  const { lang } = context
  const clickedToOpen: Check = ({ owner }) => {
    if (gestures.recent(owner) && pages.mayOpen(owner)) return
    log.warn('nouvelle fenêtre refusée : aucun geste récent de la personne dans la page')
    throw refused()
  }

  ipc.handle(DESKTOP_IPC.openWindow, {
    page: 'any',
    read: (payload) =>
      found(appPath(readMembers(payload)?.path ?? '/', context.site.origin), 'invalid', 'Adresse invalide.'),
    person: clickedToOpen,
    run: (path) => {
      if (folders.focusWindowOf(path)) return
      if (windows.isFull) throw new BridgeError('too_many', t(lang, 'window.tooMany'))
      windows.open(path).showAndFocus()
    },
  })
  ipc.handle(DESKTOP_IPC.info, {
    page: 'any',
    run: () => ({
      appVersion: context.appVersion,
      platform: platformName(process.platform),
      [RUNTIME_NAME]: process.versions[RUNTIME_NAME] ?? '',
      updateReady: background.announcedUpdate ?? null,
    }),
  })
  ipc.handle(DESKTOP_IPC.settingsGet, { page: 'any', run: () => settingsFlow.view() })
  ipc.handle(DESKTOP_IPC.settingsSet, {
    page: 'any',
    run: (_, { payload, owner }) => settingsFlow.changeFromPage(payload, owner),
  })
  ipc.handle(DESKTOP_IPC.setPinned, {
    page: 'any',
    read: readPinned,
    run: (list, { owner }) => {
      if (pages.isInMainWindow(owner)) iconMenu.setPinned(list)
    },
  })
  ipc.handle(DESKTOP_IPC.setActivity, {
    page: 'any',
    read: readActivity,
    run: (works, { owner }) => background.update(owner, works),
  })
  ipc.handle(DESKTOP_IPC.checkUpdates, {
    page: 'any',
    run: async () => {
      const found = await updater.status()
      const version = 'version' in found ? { version: found.version } : {}
      const text = 'failed' in found ? 'update.failed' : UPDATE_TEXTS[found.status]
      return { status: found.status, ...version, message: t(lang, text) }
    },
  })
  ipc.handle(DESKTOP_IPC.installUpdate, {
    page: 'any',
    person: checks.clicked(),
    run: () => {
      if (!background.announcedUpdate) throw new BridgeError('unavailable', t(lang, 'update.upToDate'))
      return lifecycle.installUpdate()
    },
  })
  ipc.handle(DESKTOP_IPC.setQuietHours, {
    page: 'any',
    read: (payload) => readQuietHours(payload, Date.now()),
    run: (state, { owner }) => {
      if (!pages.isInMainWindow(owner)) return
      const before = quietHours.quiet(Date.now())
      quietHours.set(owner, state)
      const after = quietHours.quiet(Date.now())
      if (after !== before) log.info('heures calmes', after ? 'commencées' : 'finies')
    },
  })
  ipc.handle(DESKTOP_IPC.trustedOpen, {
    page: all(checks.mainWindow, checks.settingsPage),
    person: checks.clickedFor('trusted-open', 'settings.noGesture', 'refused'),
    run: () => trustedFolders.open(),
  })
}
