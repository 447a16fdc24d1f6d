import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DESKTOP_IPC } from '../../shared/channels.ts'
import type { CaptureAttachment, QuickPending } from '../../shared/site/kivoAI.ts'
import type { Application } from '../application.ts'
import { SITE, testIpc } from './fixture.ts'
import { BridgeError } from './ipc.ts'
import { registerQuickRoutes } from './quick.ts'

/** Builds the routes with two pages: 1 is in a main window, 2 in the quick window. */
function desk(answers: (number | Promise<number>)[] = [], secret = false, taken?: CaptureAttachment) {
  const { askInShort, ask, ipc } = testIpc()
  const seen: string[] = []
  const current = { navigate: async (path: string) => seen.push(`current ${path}`) }
  const windows = {
    current: (): typeof current | undefined => current,
    open: (path: string) => {
      seen.push(`open ${path}`)
      return { showAndFocus: () => seen.push('front') }
    },
  }
  const checks = {
    mayComeForward: () => {},
    mayCapture: () => {
      if (seen.includes('capture')) throw new BridgeError('busy', 'Demande refusée.')
    },
  }
  const application = {
    captureFlow: {
      run: async () => {
        seen.push('capture')
        return taken
      },
    },
    context: { lang: 'fr', site: { origin: SITE } },
    dictation: { start: () => seen.push('dictate') },
    pages: { windowFor: () => undefined },
    platform: {
      clipboard: {
        has: async () => secret,
        readText: async () => {
          seen.push('read')
          return ' copié '
        },
      },
      showQuestion: async () => {
        seen.push('ask')
        return answers.shift() ?? 1
      },
    },
    quickHandOver: { cut: (text: string) => text },
    quickWindow: {
      isQuickSite: (id: number) => id === 2,
      show: (pending?: QuickPending) => seen.push(`show ${pending?.captureText?.name ?? pending?.text}`),
      hide: () => seen.push('hide'),
      takePending: () => ({ text: 'a' }),
    },
    windows,
  } as unknown as Application
  registerQuickRoutes(ipc, application, checks)
  return { askInShort, ask, seen, windows }
}

test('the quick window opens with what a page wants, and with the clipboard only after a yes', async () => {
  const pasting = { withClipboard: true, text: 'a' }
  for (const [sender, payload, answer, reply, seen] of [
    [1, null, 1, 'ok', ['show undefined']],
    [1, { text: ' a ' }, 1, 'ok', ['show a']],
    [1, { dictate: true }, 1, 'ok', ['dictate']],
    [1, { dictate: true, text: 'a' }, 1, 'ok', ['show a']],
    [1, { other: 1 }, 1, 'invalid: Demande invalide.', []],
    [1, { withCapture: true }, 1, 'ok', ['capture', 'show undefined']],
    [2, { withCapture: true, withClipboard: true }, 0, 'ok', ['ask', 'read', 'capture', 'show copié']],
    [1, pasting, 0, /^refused: Le texte copié se colle depuis la fenêtre rapide/, []],
    [2, pasting, 1, 'refused: Presse-papiers non lu.', ['ask']],
    [2, pasting, 0, 'ok', ['ask', 'read', 'show a\n\ncopié']],
  ] as const) {
    const { askInShort, seen: done } = desk([answer])
    const said = await askInShort(DESKTOP_IPC.quickOpen, sender, payload)
    if (typeof reply === 'string') assert.equal(said, reply)
    else assert.match(said, reply)
    assert.deepEqual(done, seen, JSON.stringify(payload))
  }
  const secret = desk([0], true)
  assert.match(await secret.askInShort(DESKTOP_IPC.quickOpen, 2, pasting), /^refused: Le presse-papiers contient/)
  assert.deepEqual(secret.seen, ['ask'])

  const captured = desk([], false, { name: 'Texte', type: 'text/plain', text: 'lu' })
  assert.equal(await captured.askInShort(DESKTOP_IPC.quickOpen, 1, { withCapture: true }), 'ok')
  assert.deepEqual(captured.seen, ['capture', 'show Texte'])
  assert.match(await captured.askInShort(DESKTOP_IPC.quickOpen, 1, { withCapture: true }), /^busy/)

  const { promise, resolve } = Promise.withResolvers<number>()
  const twice = desk([promise, 0])
  const first = twice.askInShort(DESKTOP_IPC.quickOpen, 2, pasting)
  assert.equal(await twice.askInShort(DESKTOP_IPC.quickOpen, 2, pasting), 'refused: Presse-papiers non lu.')
  resolve(0)
  assert.equal(await first, 'ok')
})

test('a conversation goes on in the window at hand or a new one, and only the quick page takes what waits', async () => {
  const { ask, askInShort, seen, windows } = desk()
  const { quickContinue, quickTakePending } = DESKTOP_IPC
  assert.equal(await askInShort(quickContinue, 2, { path: 'https://other.example/' }), 'invalid: Adresse invalide.')
  assert.equal(await askInShort(quickContinue, 2, { path: '/c/1' }), 'ok')
  windows.current = () => undefined
  await askInShort(quickContinue, 2, { path: '/c/2' })
  assert.deepEqual(seen, ['hide', 'current /c/1', 'open /c/2', 'hide', 'front'])
  assert.deepEqual(await ask(quickTakePending, { sender: 1 }), { ok: true, value: null })
  assert.deepEqual(await ask(quickTakePending, { sender: 2 }), { ok: true, value: { text: 'a' } })
})
