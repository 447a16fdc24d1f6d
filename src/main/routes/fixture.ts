import type { Lang } from '../../shared/texts/language.ts'
import { type BridgeReply, Ipc, type Message } from './ipc.ts'

export const SITE = 'https://chat.example'

/**
 * Builds the handling of messages without Electron. Pages 1 to 9 belong to the site. By default, a message comes from
 * page 1 and its main frame.
 */
export function testIpc(lang: Lang = 'fr') {
  const requests = new Map<string, (message: Message) => Promise<unknown>>()
  const listeners = new Map<string, (message: Message) => void>()
  const message = (channel: string, from: Partial<Message>): Message => ({
    channel,
    sender: 1,
    frameUrl: `${SITE}/code?x=1`,
    isMainFrame: true,
    payload: undefined,
    ...from,
  })
  const ask = (channel: string, from: Partial<Message> = {}) => requests.get(channel)?.(message(channel, from))
  return {
    channels: requests,
    ask,
    /** Returns the reply as one line, with ordinary spaces. */
    askInShort: async (channel: string, sender: number, payload?: unknown) => {
      const reply = (await ask(channel, { sender, payload })) as BridgeReply
      return reply.ok ? 'ok' : `${reply.code}: ${reply.message.replaceAll('\u00A0', ' ')}`
    },
    tell: (channel: string, from: Partial<Message> = {}) => listeners.get(channel)?.(message(channel, from)),
    ipc: new Ipc({
      lang,
      allowedOrigins: [SITE],
      isSitePage: (id) => id > 0 && id < 10,
      handle: (channel, answer) => void requests.set(channel, answer),
      on: (channel, listener) => void listeners.set(channel, listener),
    }),
  }
}
