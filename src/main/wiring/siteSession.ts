import type { Application } from '../application.ts'
import type { SiteSessionOptions } from '../site/siteSession.ts'

export function siteSessionOptions(application: Application): SiteSessionOptions {
  const { authorizeWindow, context, devicePermissions, gestures, notifications, pages, sharePicker, windows } =
    application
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
    getWindow: () => windows.current()?.win,
    windowOf: ({ id }) => {
      const { quickWindow } = application
      return windows.windowOf(id)?.win ?? (quickWindow.isQuickSite(id) ? quickWindow.window : undefined)
    },
    askWhereToSave: () => settings.get().askWhereToSave,
    notify: (notice) => notifications.notice(notice),
    pickShare: ({ id }, audio) => sharePicker.pick(pages.windowFor(id), audio),
    takeMeetingAudio: ({ id }) => application.meetings.takeSound(id),
    onSystemAudio: ({ id }) => application.meetings.sharesSound(id),
    takeShareGesture: ({ id }) => devicePermissions.takeShareGesture(id),
  }
}
