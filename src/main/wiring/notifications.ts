/*
 * Builds system notifications and decides where a click on one leads.
 */
import { Notification } from 'electron'

import type { Application } from '../application.ts'
import { notificationIconPath } from '../core/paths.ts'
import type { NotificationCenterDeps } from '../site/notifications.ts'

export function notificationCenterDeps({
  context,
  lifecycle,
  platform,
  quietHours,
}: Application): NotificationCenterDeps {
  const icon = notificationIconPath(context.paths)
  return {
    settings: context.settings,
    quietHours,
    onActivate: (path) => {
      // A notice without a path just brings the application forward.
      if (path === undefined) lifecycle.showMain()
      else lifecycle.mainWindow()?.navigate(path)
    },
    isSupported: () => Notification.isSupported(),
    // The icon comes after the spread, so it replaces one that the content may carry.
    create: (content) => new Notification({ ...content, icon }),
    send: platform.send,
    platform: process.platform,
  }
}
