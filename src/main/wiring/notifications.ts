import { Notification, webContents } from 'electron'

import { SITE } from '../../shared/channels.ts'
import { notificationIconPath } from '../core/paths.ts'
import type { NotificationCenterDeps } from '../site/notifications.ts'
import type { Slots } from '../slots.ts'
import { mainWindow, showMain } from './actions.ts'

export function notificationCenterDeps(slots: Slots): NotificationCenterDeps {
  const { basis, quietHours } = slots
  const icon = notificationIconPath(basis.paths)
  return {
    enabled: () => basis.settings.get().notifications,
    quiet: () => quietHours.quiet(Date.now()),
    onActivate: (path) => {
      if (path === undefined) showMain(slots)
      else mainWindow(slots)?.navigate(path)
    },
    isSupported: () => Notification.isSupported(),
    create: (content) => new Notification({ ...content, icon }),
    tell: (page, event) => webContents.fromId(page)?.send(SITE.notificationEvent, event),
    platform: process.platform,
  }
}
