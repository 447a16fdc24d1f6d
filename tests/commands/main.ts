/** The application with what captures, the tray and the recording light ask of it, asked here by further launches. */
import { setTimeout as wait } from 'node:timers/promises'
import { app } from 'electron'

import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import { hideAppWindows } from '../../src/main/windows/hideWindows.ts'
import { stopReload } from '../../src/main/windows/stopReload.ts'
import { openMeetingNotes } from '../../src/main/wiring/meetingNotes.ts'

launch((launched) => {
  const slots = start(launched)
  const commands: Record<string, () => unknown> = {
    'meeting-notes': () => openMeetingNotes(slots),
    'stop-recording': () => slots.windows.all.forEach(({ site }) => void stopReload(site.webContents)),
    'take-picture': async () => {
      const showAgain = hideAppWindows()
      await wait(1500)
      showAgain()
    },
  }
  app.on('second-instance', (_event, argv) => commands[argv.at(-1) ?? '']?.())
})
