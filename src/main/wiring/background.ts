/*
 * Gives the background work its view of the application: whether it has the focus, whether
 * something is running, and ways to show a line, open a page or announce an update.
 */
import { BaseWindow } from 'electron'

import { announceUpdate } from '../app/updateOffer.ts'
import type { Application } from '../application.ts'
import type { BackgroundWorkDeps } from '../system/background.ts'

export function backgroundWorkDeps(application: Application): BackgroundWorkDeps {
  const { codeBridge, context, lifecycle, notifications, windows } = application
  return {
    lang: context.lang,
    platform: process.platform,
    notifications,
    settings: context.settings,
    windows,
    // The tray is read at each call, so one that is set after these options are built is still
    // found.
    showLine: (line) => application.tray.setActivity(line),
    appFocused: () => BaseWindow.getFocusedWindow() !== null,
    // A light of `sound` doesn't count as busy, only `recording` does. Agent work that is merely
    // pending counts as much as work in progress.
    codeBusy: () =>
      application.kivoBotPc.taskRuns ||
      application.meetings.light === 'recording' ||
      windows.all.some(({ siteContentsId: owner }) => {
        return (
          owner !== undefined &&
          (codeBridge.activity.workingFor(owner) > 0 || codeBridge.activity.pendingFor(owner) > 0)
        )
      }),
    openPage: (path) => lifecycle.mainWindow()?.navigate(path),
    announceUpdate: (version) => announceUpdate(application, version),
  }
}
