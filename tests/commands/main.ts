/** The application with what captures, the tray and the recording light ask of it, asked here by the story. */
import { launch } from '../../src/main/launch.ts'
import type { Slots } from '../../src/main/slots.ts'
import { start } from '../../src/main/start.ts'
import { hideAppWindows } from '../../src/main/windows/hideWindows.ts'
import { stopReload } from '../../src/main/windows/stopReload.ts'
import { openMeetingNotes } from '../../src/main/wiring/meetingNotes.ts'

let slots: Slots
let showAgain = () => {}

launch((launched) => {
  slots = start(launched)
})

export const askForNotes = () => openMeetingNotes(slots)
export const stopRecording = () => slots.windows.all.forEach(({ site }) => void stopReload(site.webContents))
export const beginPicture = () => {
  showAgain = hideAppWindows()
}
export const endPicture = () => showAgain()
