import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CODE_IPC, SHELL } from '../../shared/channels.ts'
import { SHELL_ORIGIN } from '../../shared/config.ts'
import { SitePages } from '../app/sitePages.ts'
import type { Application } from '../application.ts'
import { checksOf } from './checks.ts'
import { registerDocumentRoutes } from './documents.ts'
import { SITE, testIpc } from './fixture.ts'

/** Page 1 shows the Code page with the connection `mine`, page 2 a conversation. */
function desk() {
  const done: unknown[] = []
  let clicked = false
  const refusals: Record<string, object> = {
    'gone.pdf': { ok: false, code: 'missing', message: { key: 'doc.notFile' } },
    '../x.pdf': {
      ok: false,
      code: 'refused',
      message: { text: 'Chemin refusé : il n’est pas dans le dossier du projet.' },
    },
  }
  const application = {
    context: { lang: 'en', site: { allowedOrigins: [SITE] } },
    codeBridge: {
      connections: { connFolder: (owner: number, id: unknown) => (owner === 1 && id === 'mine' ? '/shop' : null) },
    },
    gestures: {
      take: () => {
        const was = clicked
        clicked = false
        return was
      },
    },
    windows: { windowOf: () => ({}) },
    platform: { addressOf: (page: number) => (page === 1 ? `${SITE}/code?local=f` : `${SITE}/c/1`) },
    documents: {
      read: async (folder: string, path: string) => refusals[path] ?? { ok: true, file: `${folder}/${path}` },
      open: (owner: number, file: unknown) => void done.push([owner, file]),
      action: (page: number, payload: unknown) => void done.push([page, payload]),
    },
  } as unknown as Application
  Object.assign(application, { pages: new SitePages(application) })
  const { ipc, askInShort, tell } = testIpc('en')
  registerDocumentRoutes(ipc, application, checksOf(application))
  return {
    done,
    tell,
    ask: (connId: string, path: string, { owner = 1, click = true } = {}) => {
      clicked ||= click
      return askInShort(CODE_IPC.openDocument, owner, { connId, path })
    },
  }
}

test('a document opens with one click in the Code page that works in its folder', async () => {
  const { ask, done } = desk()
  assert.equal(await ask('mine', 'a.pdf', { click: false }), 'gesture_required: Open the preview with a click.')
  assert.match(await ask('mine', 'a.pdf', { owner: 2 }), /^refused: Open the Code page/)
  assert.equal(await ask('other', 'a.pdf'), 'refused: Unknown session.')
  // The first click is used up.
  assert.match(await ask('mine', 'a.pdf', { click: false }), /^gesture_required/)
  assert.equal(await ask('mine', 'gone.pdf'), 'missing: This file does not exist (any more).')
  assert.equal(await ask('mine', '../x.pdf'), 'refused: Path refused: it is not in the project folder.')
  assert.deepEqual(done, [])
  assert.equal(await ask('mine', 'a.pdf'), 'ok')
  assert.deepEqual(done, [[1, '/shop/a.pdf']])
})

test('only the application’s own pages speak for the bar of a document', () => {
  const { tell, done } = desk()
  tell(SHELL.docAction, { sender: 1, payload: { action: 'reveal' } })
  tell(SHELL.docAction, { sender: 9, frameUrl: `${SHELL_ORIGIN}/docview.html`, isMainFrame: false, payload: {} })
  assert.deepEqual(done, [])
  tell(SHELL.docAction, { sender: 9, frameUrl: `${SHELL_ORIGIN}/docview.html`, payload: { action: 'close' } })
  assert.deepEqual(done, [[9, { action: 'close' }]])
})
