/*
 * Lets the recording light reach the tray, the badge, the windows and the overlay.
 */
import type { MeetingLightDeps } from '../app/meetingLight.ts'
import type { Application } from '../application.ts'
import { trayIconPath } from '../core/paths.ts'
import { dottedTrayIcon, showOverlayDot } from '../system/recordingDot.ts'

export function meetingLightDeps(application: Application): MeetingLightDeps {
  const { badge, context } = application
  const { lang, paths } = context
  return {
    lang,
    // A null light is passed on as the icon too, so the dotted icon is made only while something
    // records.
    tellTray: (light) =>
      application.tray.setRecording(light, light && dottedTrayIcon(trayIconPath(paths, process.platform))),
    windows: () => application.windows.all,
    badge,
    showOverlay: showOverlayDot,
  }
}
