import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CODE_STARTS } from '../../shared/agent/codeBridge.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { RateLimit } from '../core/rateLimit.ts'
import { type CodeBridgeOfPages, registerCodeRoutes } from './code.ts'
import { type BridgeReply, type Message, Road } from './road.ts'

const SITE = 'https://chat.example'
const [CODE, CHAT, QUICK] = [1, 2, 3]

/** Page 1 shows the Code page, page 2 a conversation, page 3 is in the quick window. Each click serves once. */
function desk() {
  const seen: string[] = []
  const answers = new Map<string, (message: Message) => Promise<unknown>>()
  const words = new Map<string, (message: Message) => void>()
  const clicks = new Set<string>()
  const hand = { gesture: true, clicks, copied: '', copyFails: false }
  const road = new Road({
    lang: 'en',
    allowedOrigins: [SITE],
    isSitePage: () => true,
    onRequest: (channel, answer) => void answers.set(channel, answer),
    onWord: (channel, hear) => void words.set(channel, hear),
  })
  const bridge = new Proxy({} as CodeBridgeOfPages, {
    get:
      (_, name) =>
      (...args: unknown[]) => {
        seen.push(`${String(name)} ${JSON.stringify(args)}`)
        return name === 'folderPath' && args[0] !== 'known' ? null : '/home/me/shop'
      },
  })
  const starts = new RateLimit(CODE_STARTS)
  registerCodeRoutes(road, {
    lang: 'en',
    bridge,
    isMainPage: (owner) => owner !== QUICK,
    isCodePage: (owner) => owner === CODE,
    recentGesture: () => hand.gesture,
    takeGesture: (_, purpose) => clicks.delete(purpose),
    allowStart: (owner) => starts.allow(owner, hand.gesture),
    copyText: async (text) => {
      if (hand.copyFails) throw new Error('No clipboard')
      hand.copied = text
    },
  })
  const message = (sender: number, payload?: unknown): Message => ({
    sender,
    frameUrl: `${SITE}/`,
    isMainFrame: true,
    payload,
  })
  const ask = async (channel: string, sender: number, payload?: unknown) => {
    const reply = (await answers.get(channel)?.(message(sender, payload))) as BridgeReply
    // Names stay on one line.
    return reply.ok ? 'ok' : `${reply.code}: ${reply.message.replaceAll('\u00A0', ' ')}`
  }
  const tell = (channel: string, sender: number, payload?: unknown) => words.get(channel)?.(message(sender, payload))
  return { seen, hand, ask, tell }
}

test('only the Code page reaches the agents, but a page that left it may still end them', async () => {
  const { seen, ask, tell } = desk()
  for (const page of [CHAT, QUICK]) {
    assert.equal(await ask(CODE_IPC.status, page), 'refused: Open the Code page to use Kivo CLI.')
    assert.match(await ask(CODE_IPC.start, page), /^refused/)
    tell(CODE_IPC.send, page, { connId: 'c', text: '{}' })
  }
  assert.match(await ask(CODE_IPC.stop, QUICK), /^refused/)
  assert.deepEqual(seen, [])
  assert.equal(await ask(CODE_IPC.stop, CHAT, { connId: 'c' }), 'ok')
  tell(CODE_IPC.connectorRecorded, CHAT, { connId: 'c', requestId: 7, ok: true })
  tell(CODE_IPC.send, CODE, { connId: 'c', text: '{}' })
  assert.deepEqual(seen, ['stop [2,"c"]', 'connectorRecorded [2,"c",7,true]', 'send [1,"c","{}"]'])
})

test('what needs a click gets it once, and a path that was not copied is not said to be', async () => {
  const { seen, hand, ask } = desk()
  const copy = (folderId: string) => {
    hand.clicks.add('copy-folder-path')
    return ask(CODE_IPC.copyFolderPath, CODE, { folderId })
  }
  assert.equal(await ask(CODE_IPC.signIn, CODE), 'gesture_required: Link Kivo CLI with a click in the page.')
  assert.equal(await copy('known'), 'ok')
  assert.equal(hand.copied, '/home/me/shop')
  const again = await ask(CODE_IPC.copyFolderPath, CODE, { folderId: 'known' })
  assert.equal(again, 'gesture_required: Copy the path with a click.')
  assert.match(await copy('other'), /^unknown_folder/)
  hand.copyFails = true
  assert.match(await copy('known'), /^error: /)

  seen.length = 0
  hand.clicks.add('forget-folder')
  for (let at = 0; at < 2; at++) await ask(CODE_IPC.forgetFolder, CODE, { folderId: 'f' })
  assert.deepEqual(seen, ['forgetFolder ["f",true]', 'forgetFolder ["f",false]'])
})

test('a page without a person before it starts fewer agents', async () => {
  const { hand, ask } = desk()
  const start = async (times: number) => {
    let last = ''
    for (let at = 0; at < times; at++) last = await ask(CODE_IPC.start, CODE, { folderId: 'f', allowUntrusted: true })
    return last
  }
  hand.gesture = false
  assert.equal(await start(15), 'ok')
  assert.equal(await start(1), 'busy: Too many starts of Kivo CLI: try again in a moment.')
  hand.gesture = true
  assert.equal(await start(15), 'ok')
  assert.match(await start(1), /^busy/)
})
