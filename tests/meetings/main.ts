/** Runs the application as if on a system where a page can record the computer's sound. */

import { Meetings } from '../../src/main/app/meetings.ts'
import type { Application } from '../../src/main/application.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import { meetingLightDeps } from '../../src/main/wiring/meetings.ts'

let application: Application

launch((launched) => {
  application = start(launched)
  const meetings = new Meetings(application, meetingLightDeps(application), 'win32')
  // The site's session uses the object with which it was set up, so its function is replaced.
  Object.assign(application.meetings, { takeSound: (page: number) => meetings.takeSound(page) })
  Object.assign(application, { meetings })
})

/** Requests the sound as the page does, and returns `yes` or the code of the refusal. */
export function askForSound(): Promise<string> {
  const page = application.windows.current()?.siteContentsId ?? 0
  return application.meetings.askForSound(page).then(
    () => 'yes',
    (error) => error.code,
  )
}
