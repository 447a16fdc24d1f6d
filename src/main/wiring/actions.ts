import { app } from 'electron'

import { log } from '../core/log.ts'
import type { Slots } from '../slots.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

/** What menus, keys, pages and the system ask of the whole application. */

/** The window to act on now, or a new one; none while the application ends, which a new window would keep from ending. */
export function mainWindow({ quitting, windows }: Slots): MainWindow | undefined {
  return quitting ? undefined : (windows.current() ?? windows.open())
}

export function showMain(slots: Slots): void {
  mainWindow(slots)?.showAndFocus()
}

/** Whether that is the site's page of a main window or of the quick window, and no other page of the site. */
export function isMainSite({ quickWindow, windows }: Slots, page: number): boolean {
  return windows.windowOf(page) !== undefined || quickWindow?.isQuickSite(page) === true
}

/** Whether that page may make something open now. */
export function allowPageOpen({ gestures, pageOpens }: Slots, page: number): boolean {
  if (pageOpens.allow(page, gestures.recent(page))) return true
  log.warn('ouverture refusée : trop d’ouvertures sans geste de la personne')
  return false
}

export async function reloadWindow({ leave, reloadedAt }: Slots, window: MainWindow, hard = false): Promise<void> {
  if (!(await leave.confirmLeave('reload', window))) return
  const owner = window.siteContentsId
  if (owner !== undefined) reloadedAt.set(owner, Date.now())
  window.reload(hard)
}

/** From now on every window closes for good, without asking. */
export function prepareQuit(slots: Slots): void {
  slots.quitting = true
  for (const window of slots.windows.all) window.prepareQuit()
}

export async function quit(slots: Slots): Promise<void> {
  if (!(await slots.leave.confirmLeave('quit'))) return
  prepareQuit(slots)
  app.quit()
}

export async function installUpdate({ leave, updater }: Slots): Promise<void> {
  if (updater?.readyVersion && (await leave.confirmLeave('update'))) updater.install()
}

/** Shows the number of unread conversations wherever the system has a place for it. */
export function refreshBadge({ basis: { settings }, siteBadge, tray }: Slots): void {
  tray?.setBadge(settings.get().badge ? siteBadge : 0)
}
