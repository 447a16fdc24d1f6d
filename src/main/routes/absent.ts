import { CODE_IPC, DESKTOP_IPC } from '../../shared/channels.ts'
import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import { type Ipc, refused } from './ipc.ts'

/** Requests that the site knows and nothing answers yet. A component takes its own from here. */
const ABSENT = [
  CODE_IPC.openDocument,
  PREVIEW_IPC.show,
  PREVIEW_IPC.navigate,
  PREVIEW_IPC.reload,
  PREVIEW_IPC.back,
  PREVIEW_IPC.setDevice,
  PREVIEW_IPC.capture,
  PREVIEW_IPC.openExternal,
  PREVIEW_IPC.hide,
  PREVIEW_IPC.pick,
  PREVIEW_IPC.pickCancel,
  DESKTOP_IPC.capture,
  DESKTOP_IPC.meetingSystemAudio,
  DESKTOP_IPC.meetingSetRecording,
  DESKTOP_IPC.checkUpdates,
  DESKTOP_IPC.setActivity,
  DESKTOP_IPC.installUpdate,
]

export function refuseAbsent(ipc: Ipc): void {
  for (const channel of ABSENT) {
    ipc.handle(channel, {
      run: () => {
        throw refused()
      },
    })
  }
}
