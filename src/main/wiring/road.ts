/*
 * Connects the message routes to Electron's IPC, and reduces each event to the sender's id, its
 * frame and the payload.
 */
import { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from 'electron'

import type { Message, RoadDeps } from '../routes/road.ts'
import type { Slots } from '../slots.ts'
import { isMainSite } from './actions.ts'

function messageOf({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent, payload: unknown): Message {
  // Without a sender frame, the address is undefined and isMainFrame is false, because undefined
  // is not null.
  return { sender: sender.id, frameUrl: senderFrame?.url, isMainFrame: senderFrame?.parent === null, payload }
}

export function roadDeps(slots: Slots): RoadDeps {
  const { lang, site } = slots.basis
  return {
    lang,
    allowedOrigins: site.allowedOrigins,
    isSitePage: (id) => isMainSite(slots, id),
    // Electron accepts one handler per channel here and throws on a second. The answer goes back
    // to the page, unlike with onWord.
    onRequest: (channel, answer) => {
      ipcMain.handle(channel, (event, payload) => answer(messageOf(event, payload)))
    },
    onWord: (channel, hear) => {
      ipcMain.on(channel, (event, payload) => hear(messageOf(event, payload)))
    },
  }
}
