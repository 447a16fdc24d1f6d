import { Notification } from 'electron'

import { SITE } from '../../shared/channels.ts'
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
    enabled: () => context.settings.get().notifications,
    quiet: () => quietHours.quiet(Date.now()),
    onActivate: (path) => {
      if (path === undefined) lifecycle.showMain()
      else lifecycle.mainWindow()?.navigate(path)
    },
    isSupported: () => Notification.isSupported(),
    create: (content) => new Notification({ ...content, icon }),
    tell: (page, event) => platform.send(page, SITE.notificationEvent, event),
    platform: process.platform,
  }
}
