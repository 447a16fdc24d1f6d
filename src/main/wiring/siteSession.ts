import type { Application } from '../application.ts'
import type { SiteSessionOptions } from '../site/siteSession.ts'

export function siteSessionOptions(application: Application): SiteSessionOptions {
  const { authorizeWindow, context, devicePermissions, gestures } = application
  const { settings } = context
  return {
    lang: context.lang,
    appVersion: context.appVersion,
    allowedOrigins: context.site.allowedOrigins,
    notificationsOn: () => settings.get().notifications,
    mayReachLoopback: ({ id }) => authorizeWindow.portOf(id) !== undefined,
    remembered: (device) => settings.get().sitePermissions[device],
    ask: (devices, { id }) => devicePermissions.ask(devices, id),
    recentGesture: ({ id }) => gestures.recent(id),
  }
}
