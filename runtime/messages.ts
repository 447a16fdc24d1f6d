import { EventEmitter } from 'node:events'
import type { PageFrame } from './chromium/frame.ts'
import type { Page } from './chromium/page.ts'
import { makeEvent, report } from './events.ts'
import { frameMain } from './frames.ts'
import type { FromPage } from './page/bridge.ts'

type Handler = (event: object, ...args: unknown[]) => unknown

const handlers = new Map<string, Handler>()

class IpcMain extends EventEmitter {
  handle(channel: string, handler: Handler): void {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    handlers.delete(channel)
  }
}

export const ipcMain = new IpcMain()

/** Passes a page's message to the application, with the frame that really sent it. */
export function receive(sender: object, page: Page, frame: PageFrame, message: FromPage): void {
  if (message.kind !== 'send' && message.kind !== 'invoke') return
  const { document } = frame
  const event = makeEvent({
    sender,
    /** Null when the frame has another document by now, because that document did not send the message. */
    get senderFrame() {
      return frame.alive && frame.document === document ? frameMain(frame) : null
    },
    reply: (channel: string, ...args: unknown[]) => page.send(frame, { kind: 'message', channel, args }),
  })
  if (message.kind === 'send') {
    try {
      ipcMain.emit(message.channel, event, ...message.args)
    } catch (error) {
      report(error)
    }
    return
  }
  const { id, channel } = message
  const refuse = (error: unknown) => {
    const answer = { kind: 'answer' as const, id, error: `Error invoking remote method '${channel}': ${error}` }
    if (frame.alive && frame.document === document) page.send(frame, answer)
  }
  const handler = handlers.get(channel)
  if (!handler) {
    refuse(new Error(`No handler registered for '${channel}'`))
    return
  }
  const answer = async () => {
    const value = await handler(event, ...message.args)
    // The reply is dropped when the frame has another document by now.
    if (frame.alive && frame.document === document) page.send(frame, { kind: 'answer', id, value })
  }
  answer().catch(refuse)
}
