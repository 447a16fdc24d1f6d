/*
 * Gives each channel in a fixed list a handler that only throws `refused()`, so that a page which
 * sends such a request gets a clear refusal.
 */
import { CODE_IPC, DESKTOP_IPC } from '../../shared/channels.ts'
import { type Ipc, refused } from './ipc.ts'

/** Requests that the site knows and nothing answers yet. A component takes its own from here. */
const ABSENT = [
  CODE_IPC.revealFolder,
  CODE_IPC.openInEditor,
  CODE_IPC.openTerminal,
  CODE_IPC.openDocument,
  CODE_IPC.revealTrash,
  CODE_IPC.remoteShare,
  CODE_IPC.remoteStop,
  DESKTOP_IPC.capture,
  DESKTOP_IPC.meetingSystemAudio,
  DESKTOP_IPC.meetingSetRecording,
  DESKTOP_IPC.checkUpdates,
  DESKTOP_IPC.setActivity,
  DESKTOP_IPC.installUpdate,
  DESKTOP_IPC.kivoBotSetState,
  DESKTOP_IPC.kivoBotPcStatus,
  DESKTOP_IPC.kivoBotPcPair,
  DESKTOP_IPC.kivoBotPcUnlink,
  DESKTOP_IPC.openSetup,
]

export function refuseAbsent(ipc: Ipc): void {
  for (const channel of ABSENT) {
    ipc.handle(channel, {
      // The payload is never read, and the error is created inside `run` so that each request gets
      // its own.
      run: () => {
        throw refused()
      },
    })
  }
}
