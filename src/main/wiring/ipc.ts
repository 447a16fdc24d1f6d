/*
 * Adapts Electron's IPC to the routes, which get a plain message instead of an Electron event.
 * `handle` returns the answer to the page; `on` returns nothing.
 */
import { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from 'electron'

import type { Application } from '../application.ts'
import type { IpcDeps, Message } from '../routes/ipc.ts'

function messageOf(
  channel: string,
  { sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent,
  payload: unknown,
): Message {
  // Electron gives a null frame once it has navigated or closed. The address is then undefined and
  // `isMainFrame` is false, because undefined isn't null.
  return { channel, sender: sender.id, frameUrl: senderFrame?.url, isMainFrame: senderFrame?.parent === null, payload }
}

export function ipcDeps({ context, pages }: Application): IpcDeps {
  return {
    lang: context.lang,
    allowedOrigins: context.site.allowedOrigins,
    isSitePage: (id) => pages.isSite(id),
    handle: (channel, answer) => {
      ipcMain.handle(channel, (event, payload) => answer(messageOf(channel, event, payload)))
    },
    on: (channel, listener) => {
      ipcMain.on(channel, (event, payload) => listener(messageOf(channel, event, payload)))
    },
  }
}
