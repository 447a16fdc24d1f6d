import type { SiteSessionOptions } from '../site/siteSession.ts'
import type { Slots } from '../slots.ts'
import { askSitePermission } from './sitePermission.ts'

export function siteSessionOptions(slots: Slots): SiteSessionOptions {
  const { basis, gestures, authorizeWindow } = slots
  const { settings } = basis
  return {
    lang: basis.lang,
    appVersion: basis.appVersion,
    allowedOrigins: basis.site.allowedOrigins,
    notificationsOn: () => settings.get().notifications,
    mayReachLoopback: ({ id }) => authorizeWindow.portOf(id) !== undefined,
    remembered: (device) => settings.get().sitePermissions[device],
    ask: (devices, contents) => askSitePermission(slots, devices, contents),
    recentGesture: ({ id }) => gestures.recent(id),
  }
}
