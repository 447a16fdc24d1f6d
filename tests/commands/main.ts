/** Runs the application. The story calls functions that captures, the tray and the recording light normally call. */

import type { Application } from '../../src/main/application.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import { hideAppWindows } from '../../src/main/windows/hideWindows.ts'
import { stopReload } from '../../src/main/windows/stopReload.ts'

let application: Application
let showAgain = () => {}

launch((launched) => {
  application = start(launched)
})

/** Pins a chat of the site, whose title the person allows to show. */
export const pin = (title: string) => {
  application.iconMenu.setPinned([{ id: 'c1', title }])
  return application.settingsFlow.apply({ pinnedTitles: true })
}
export const askForNotes = () => application.meetingNotes.open()
export const stopRecording = () => application.windows.all.forEach(({ site }) => void stopReload(site.webContents))
export const beginPicture = () => {
  showAgain = hideAppWindows()
}
export const endPicture = () => showAgain()
