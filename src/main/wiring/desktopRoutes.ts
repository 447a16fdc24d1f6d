/*
 * Connects the desktop routes to windows, gestures, quiet hours and settings pages. The routes
 * identify a page by its id, and these functions turn the id into answers about its window or
 * address at the moment of the call.
 */
import { webContents } from 'electron'

import { isSettingsPage } from '../../shared/core/settingsGuard.ts'
import { log } from '../core/log.ts'
import type { DesktopRoutesDeps } from '../routes/desktop.ts'
import type { Slots } from '../slots.ts'
import { allowPageOpen } from './actions.ts'
import { focusFolderWindow } from './openFolder.ts'

export function desktopRoutesDeps(slots: Slots): DesktopRoutesDeps {
  const { basis, gestures, quietHours, windows } = slots
  return {
    lang: basis.lang,
    siteOrigin: basis.site.origin,
    appVersion: basis.appVersion,
    isMainPage: (owner) => windows.windowOf(owner) !== undefined,
    // A page that is already gone has no address; the empty string stands in for it.
    isSettingsPage: (owner) => isSettingsPage(webContents.fromId(owner)?.getURL() ?? ''),
    recentGesture: (owner) => gestures.recent(owner),
    takeGesture: (owner, purpose) => gestures.take(owner, purpose),
    allowPageOpen: (owner) => allowPageOpen(slots, owner),
    canOpenWindow: () => !windows.isFull,
    focusWindowOf: (path) => focusFolderWindow(slots, path),
    openWindow: (path) => windows.open(path).showAndFocus(),
    // The background work may not exist yet, in which case no update is reported as ready.
    updateReady: () => slots.background?.updateReady,
    openTrustedFolders: () => slots.trustedFolders.open(),
    setQuietHours: (owner, state) => {
      // One page sets its own state, but the question is put for the application as a whole.
      // Comparing before and after logs only real changes: false then true logs the start, while
      // true then true logs nothing.
      const before = quietHours.quiet(Date.now())
      quietHours.set(owner, state)
      const after = quietHours.quiet(Date.now())
      if (after !== before) log.info('heures calmes', after ? 'commencées' : 'finies')
    },
  }
}
