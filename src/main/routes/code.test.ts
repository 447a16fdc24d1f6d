import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { CODE_IPC } from '../../shared/channels.ts'
import { SitePages } from '../app/sitePages.ts'
import type { Application } from '../application.ts'
import { initLog } from '../core/log.ts'
import { newFolder } from '../core/testFolder.ts'
import { checksOf } from './checks.ts'
import { registerCodeRoutes } from './code.ts'
import { SITE, testIpc } from './fixture.ts'

const [CODE, CHAT, QUICK] = [1, 2, 3]

/** Page 1 shows the Code page, page 2 a conversation, page 3 is in the quick window. Each click counts once. */
function desk() {
  const seen: string[] = []
  const clicks = new Set<string>()
  const hand = { gesture: true, copied: '', copyFails: false }
  // Records the call as its name and arguments, such as `stop [2,"c"]`. Only `resolveFolder` can
  // fail, with `null` for any folder but `known`.
  const called =
    (name: string | symbol) =>
    (...args: unknown[]) => {
      seen.push(`${String(name)} ${JSON.stringify(args)}`)
      return name === 'resolveFolder' && args[0] !== 'known' ? null : '/home/me/shop'
    }
  // Answers every call of the bridge and of its parts.
  const codeBridge = new Proxy({} as Application['codeBridge'], {
    // Each part is both a function and an object, so `bridge.stop()` and `bridge.part.stop()` work
    // alike. The second form records only the last name.
    get: (_, part) => new Proxy(called(part), { get: (_, name) => called(name) }),
  })
  const application = {
    context: { lang: 'en', site: { allowedOrigins: [SITE] } },
    codeBridge,
    gestures: { recent: () => hand.gesture, take: (_: number, purpose: string) => clicks.delete(purpose) },
    windows: { windowOf: (owner: number) => (owner === QUICK ? undefined : {}) },
    platform: {
      // Page 3 has the address of a conversation too, and differs from page 2 only in having no
      // main window.
      addressOf: (page: number) => (page === CODE ? `${SITE}/code?local=f` : `${SITE}/c/1`),
      copyText: async (text: string) => {
        if (hand.copyFails) throw new Error('No clipboard')
        hand.copied = text
      },
    },
  } as unknown as Application
  // `SitePages` takes the application itself, so it can be added only once that object exists.
  Object.assign(application, { pages: new SitePages(application) })
  const { ipc, askInShort: ask, tell } = testIpc('en')
  registerCodeRoutes(ipc, application, checksOf(application))
  return { seen, hand, clicks, ask, tell }
}

test('only the Code page reaches the agents, but a page that left it may still end them', async () => {
  const { seen, ask, tell } = desk()
  const logs = newFolder('log')
  // Must come before the first request, because the refusals are read back from this log below.
  initLog(logs)
  for (const owner of [CHAT, QUICK]) {
    assert.equal(await ask(CODE_IPC.status, owner), 'refused: Open the Code page to use Kivo CLI.')
    assert.match(await ask(CODE_IPC.start, owner), /^refused/)
    tell(CODE_IPC.send, { sender: owner, payload: { connId: 'c', text: '{}' } })
  }
  assert.match(await ask(CODE_IPC.stop, QUICK), /^refused/)
  // `send` gives no answer, so the empty list is the only proof that it was refused.
  assert.deepEqual(seen, [])
  const refusals = readFileSync(join(logs, 'main.log'), 'utf8')
  assert.match(refusals, new RegExp(`hors de la page Code ${CODE_IPC.status}\\n`))
  // Page 2 is in a main window but not on the Code page, which is enough to stop an agent and not
  // to start one.
  assert.equal(await ask(CODE_IPC.stop, CHAT, { connId: 'c' }), 'ok')
  tell(CODE_IPC.connectorRecorded, { sender: CHAT, payload: { connId: 'c', requestId: 7, ok: true } })
  tell(CODE_IPC.send, { sender: CODE, payload: { connId: 'c', text: '{}' } })
  assert.deepEqual(seen, ['stop [2,"c"]', 'connectorRecorded [2,"c",7,true]', 'send [1,"c","{}"]'])
})

test('what needs a click gets it once, and a path that was not copied is not said to be', async () => {
  const { seen, hand, clicks, ask } = desk()
  const copy = (folderId: string) => {
    // Adds a fresh click each time, so that the later failures come from the folder or the
    // clipboard and not from a missing click.
    clicks.add('copy-folder-path')
    return ask(CODE_IPC.copyFolderPath, CODE, { folderId })
  }
  assert.equal(await ask(CODE_IPC.signIn, CODE), 'gesture_required: Link Kivo CLI with a click in the page.')
  assert.equal(await copy('known'), 'ok')
  assert.equal(hand.copied, '/home/me/shop')
  // The click was used up by the copy before, so the same request now fails.
  const again = await ask(CODE_IPC.copyFolderPath, CODE, { folderId: 'known' })
  assert.equal(again, 'gesture_required: Copy the path with a click.')
  assert.match(await copy('other'), /^unknown_folder/)
  hand.copyFails = true
  assert.match(await copy('known'), /^error: /)

  // The copies above have left their own calls in the list.
  seen.length = 0
  clicks.add('forget-folder')
  // One click for two requests. The second is not refused, but reaches the bridge with `false` in
  // place of `true`.
  for (let at = 0; at < 2; at++) await ask(CODE_IPC.forgetFolder, CODE, { folderId: 'f' })
  assert.deepEqual(seen, ['forgetFolder ["f",true]', 'forgetFolder ["f",false]'])
})

test('a page without a person before it starts fewer agents', async () => {
  const { hand, ask } = desk()
  // Returns only the last answer, which shows whether the limit was reached by then.
  const start = async (times: number) => {
    let last = ''
    for (let at = 0; at < times; at++) last = await ask(CODE_IPC.start, CODE, { folderId: 'f', allowUntrusted: true })
    return last
  }
  hand.gesture = false
  assert.equal(await start(15), 'ok')
  assert.equal(await start(1), 'busy: Too many starts of Kivo CLI: try again in a moment.')
  hand.gesture = true
  // The limit is higher with a gesture, and the earlier starts still count: 15 more go through
  // before the page is busy again.
  assert.equal(await start(15), 'ok')
  assert.match(await start(1), /^busy/)
})

test('a click opens a few of the person’s other programs, and no more', async () => {
  const { seen, hand, ask } = desk()
  const channels = [CODE_IPC.revealFolder, CODE_IPC.openInEditor, CODE_IPC.openTerminal]
  // Two rounds over three channels make six openings. The channels share one limit, so afterwards
  // all three are refused.
  for (const channel of [...channels, ...channels]) assert.equal(await ask(channel, CODE, { folderId: 'f' }), 'ok')
  for (const channel of channels) {
    const answer = await ask(channel, CODE, { folderId: 'f' })
    assert.equal(answer, 'busy: Too much opened at once: try again in a moment.')
  }
  // Still six, so the refused requests never reached the bridge.
  assert.equal(seen.length, 6)
  hand.gesture = false
  // The page is over its limit as well, but the missing gesture is reported first.
  assert.match(await ask(CODE_IPC.revealFolder, CODE, { folderId: 'f' }), /^gesture_required/)
})
