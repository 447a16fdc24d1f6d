import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import { type Ipc, refused } from './ipc.ts'

/** Requests that the site knows and nothing answers yet. A component takes its own from here. */
const ABSENT = [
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
