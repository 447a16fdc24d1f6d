/** Runs the application with time that only the story lets pass, and with a page that can be under remote control. */
import type { Application } from '../../src/main/application.ts'
import * as clock from '../clock.ts'

export const { pass } = clock

const { launch } = await import('../../src/main/launch.ts')
const { start } = await import('../../src/main/start.ts')
const { hideAppWindows } = await import('../../src/main/windows/hideWindows.ts')

let application: Application
let looks = 0
let showAgain = () => {}

launch((launched) => {
  application = start(launched)
})

export const steer = () => {
  application.codeBridge.remote.remoteIndicatorFor = () => {
    looks += 1
    return { state: 'attached', client: 'Téléphone' }
  }
}

export const updateReady = () => application.background.updateReady('9.0.0')
export const record = (on: boolean) => {
  application.meetings.setRecording(application.windows.current()?.siteContentsId ?? 0, on)
}

/** Returns how often the application has asked whether its page is under remote control. */
export const timesLooked = () => looks
export const beginPicture = () => {
  showAgain = hideAppWindows()
}
export const endPicture = () => showAgain()
