/*
 * Gathers the parts of the application that the site's session works with, and finds the native
 * window of a page.
 */
import type { Application } from '../application.ts'
import type { SiteSessionOptions } from '../site/siteSession.ts'

export function siteSessionOptions(application: Application): SiteSessionOptions {
  const { authorizeWindow, background, context, devicePermissions, gestures, meetings } = application
  const { notifications, pages, quickWindow, sharePicker, windows } = application
  return {
    lang: context.lang,
    appVersion: context.appVersion,
    allowedOrigins: context.site.allowedOrigins,
    settings: context.settings,
    authorizeWindow,
    background,
    devicePermissions,
    gestures,
    meetings,
    notifications,
    pages,
    sharePicker,
    windows,
    // A main window is tried first, then the quick window. A page in neither gives undefined.
    windowOf: ({ id }) => windows.windowOf(id)?.win ?? (quickWindow.isQuickSite(id) ? quickWindow.window : undefined),
  }
}
