import assert from 'node:assert/strict'
import { test } from 'node:test'
import * as channels from '../../shared/channels.ts'
import { CODE_PANELS_IPC, PANEL_IPC } from '../../shared/panels/channels.ts'
import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import { asWritten } from '../../shared/texts/language.ts'
import type { Application } from '../application.ts'
import { FolderPaths } from '../panels/folderPaths.ts'
import { checksOf } from './checks.ts'
import { SITE, testIpc } from './fixture.ts'
import { BridgeError, type Message, type SiteMessage } from './ipc.ts'
import { registerRoutes } from './routes.ts'
import { registerSiteRoutes } from './site.ts'

const { CODE_IPC, DESKTOP_IPC } = channels
const [ASK, TELL, PLAIN] = [CODE_IPC.stop, CODE_IPC.send, channels.SITE.authSession]

const strangers: readonly Partial<Message>[] = [
  { sender: 20 },
  { isMainFrame: false },
  { frameUrl: 'https://other.example/' },
  { frameUrl: 'https://me:secret@chat.example/' },
  { frameUrl: undefined },
]

test('only the main frame of a page of the site is served, and every refusal reads the same', async () => {
  const { ipc, ask, tell } = testIpc()
  const seen: unknown[] = []
  ipc.handle(ASK, { page: 'any', run: () => seen.push('asked') })
  ipc.on(TELL, { page: 'any', run: () => seen.push('told') })
  ipc.handlePlainly(
    PLAIN,
    { outcome: 'error' },
    { page: 'any', run: () => ({ outcome: seen.push('plain') ? 'closed' : 'error' }) },
  )
  for (const stranger of strangers) {
    assert.deepEqual(await ask(ASK, stranger), { ok: false, code: 'refused', message: 'Demande refusée.' })
    assert.deepEqual(await ask(PLAIN, stranger), { outcome: 'error' })
    tell(TELL, stranger)
  }
  assert.deepEqual(seen, [])
  assert.deepEqual(await ask(ASK), { ok: true, value: 1 })
  tell(TELL)
  assert.deepEqual(seen, ['asked', 'told'])
})

test('the steps are taken in order, and the first that refuses ends the way', async () => {
  const { ipc, ask } = testIpc()
  const steps: string[] = []
  const step = (name: string) => (message: SiteMessage) => {
    steps.push(name)
    if (message.payload === name) throw new BridgeError('stopped', asWritten(`Arrêt : ${name}`))
  }
  const read = (payload: unknown) => {
    steps.push('read')
    return payload === 'read' ? null : `${payload}!`
  }
  ipc.handle(ASK, { page: step('page'), read, person: step('person'), run: (value) => value })
  for (const [payload, answer, taken] of [
    ['page', { ok: false, code: 'stopped', message: 'Arrêt\u00a0: page' }, ['page']],
    ['read', { ok: false, code: 'invalid', message: 'Demande invalide.' }, ['page', 'read']],
    ['person', { ok: false, code: 'stopped', message: 'Arrêt\u00a0: person' }, ['page', 'read', 'person']],
    ['all', { ok: true, value: 'all!' }, ['page', 'read', 'person']],
  ] as const) {
    steps.length = 0
    assert.deepEqual(await ask(ASK, { payload }), answer)
    assert.deepEqual(steps, taken)
  }
})

test('a failure that nobody foresaw tells the page nothing of itself', async () => {
  const { ipc, ask } = testIpc('en')
  ipc.handle(ASK, {
    page: 'any',
    run: () => Promise.reject(Object.assign(new Error('/home/me/secret'), { code: 'ENOENT' })),
  })
  assert.deepEqual(await ask(ASK), { ok: false, code: 'error', message: 'Something went wrong.' })
})

test('what a panel refuses reaches the site in the language of the interface', async () => {
  const { ipc, ask } = testIpc('en')
  const folder = new FolderPaths('/work/shop')
  ipc.handle(ASK, { page: 'any', read: String, run: (path) => folder.rel(path) })
  for (const [path, message] of [
    ['/etc/passwd', 'Path refused: it is not in the project folder.'],
    ['12:30.md', 'Path refused: Kivo Desktop opens no file whose name contains “:”, “\\” or a line break.'],
    ['.git/config', 'Path refused: the .git folder cannot be changed here.'],
  ]) {
    assert.deepEqual(await ask(ASK, { payload: path }), { ok: false, code: 'panel', message })
  }
})

test('an error page in place of the site’s does not colour the application', () => {
  const { ipc, tell } = testIpc()
  const themes: unknown[] = []
  const strip = { setSiteTheme: ({ mode }: { mode: string }) => void themes.push(mode) }
  const window = { showsErrorPage: true, strip }
  const application = {
    context: { lang: 'fr', site: { origin: SITE } },
    windows: { all: [window], windowOf: () => window },
  } as unknown as Application
  registerSiteRoutes(ipc, application, checksOf(application))
  tell('kivoai:site-theme', { payload: { color: '', mode: 'other' } })
  window.showsErrorPage = false
  tell('kivoai:site-theme', { payload: { color: '#11142d', mode: 'dark' } })
  assert.deepEqual(themes, ['dark'])
})

test('every request that the site knows has an answer, present or not', () => {
  const { ipc, channels: answered } = testIpc()
  registerRoutes(ipc, { context: { lang: 'fr', site: {} } } as Application)
  const notRequests: readonly string[] = [
    ...[CODE_IPC.send, CODE_IPC.connectorRecorded, CODE_IPC.message, CODE_IPC.exit, CODE_IPC.approval, CODE_IPC.trust],
    ...[CODE_IPC.foldersChanged, CODE_IPC.addToMessage, CODE_IPC.remote, DESKTOP_IPC.event],
    ...[PREVIEW_IPC.setBounds, PREVIEW_IPC.event, CODE_PANELS_IPC.event, CODE_PANELS_IPC.setBounds],
    ...[CODE_PANELS_IPC.focus, CODE_PANELS_IPC.unmount, CODE_PANELS_IPC.setCommitMessage],
  ]
  const all = [CODE_IPC, DESKTOP_IPC, PREVIEW_IPC, CODE_PANELS_IPC].flatMap((table): string[] => Object.values(table))
  const requests = [
    channels.SITE.authSession,
    PANEL_IPC.call,
    ...all.filter((channel) => !notRequests.includes(channel)),
  ]
  assert.deepEqual([...new Set(requests).symmetricDifference(answered)], [])
})
