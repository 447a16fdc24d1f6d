import assert from 'node:assert/strict'
import { test } from 'node:test'
import * as channels from '../../shared/channels.ts'
import { CODE_PANELS_IPC } from '../../shared/panels/channels.ts'
import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import { absentRoutes } from './absent.ts'
import { registerCodeRoutes } from './code.ts'
import { registerDesktopRoutes } from './desktop.ts'
import { BridgeError, type Message, Road, route } from './road.ts'
import { registerSiteRoutes, type SiteRoutesDeps } from './site.ts'

const SITE = 'https://chat.example'

/** A road on which page 1 is the site's. Messages come as from its main frame unless told otherwise. */
function road(lang: 'fr' | 'en' = 'fr') {
  const answers = new Map<string, (message: Message) => Promise<unknown>>()
  const words = new Map<string, (message: Message) => void>()
  const message = (from: Partial<Message>) => ({
    sender: 1,
    frameUrl: `${SITE}/code?x=1`,
    isMainFrame: true,
    payload: undefined,
    ...from,
  })
  return {
    channels: answers,
    ask: (channel: string, from: Partial<Message> = {}) => answers.get(channel)?.(message(from)),
    tell: (channel: string, from: Partial<Message> = {}) => words.get(channel)?.(message(from)),
    road: new Road({
      lang,
      allowedOrigins: [SITE],
      isSitePage: (id) => id === 1,
      onRequest: (channel, answer) => void answers.set(channel, answer),
      onWord: (channel, hear) => void words.set(channel, hear),
    }),
  }
}

const strangers: readonly Partial<Message>[] = [
  { sender: 2 },
  { isMainFrame: false },
  { frameUrl: 'https://other.example/' },
  { frameUrl: 'https://me:secret@chat.example/' },
  { frameUrl: undefined },
]

test('only the main frame of a page of the site is served, and every refusal reads the same', async () => {
  const { road: served, ask, tell } = road()
  const seen: unknown[] = []
  served.answer([route('ask', { run: () => seen.push('asked') })])
  served.hearSite([route('tell', { run: () => seen.push('told') })])
  served.answerPlainly(route('plain', { run: () => seen.push('plain') }), 'no')
  for (const stranger of strangers) {
    assert.deepEqual(await ask('ask', stranger), { ok: false, code: 'refused', message: 'Demande refusée.' })
    assert.equal(await ask('plain', stranger), 'no')
    tell('tell', stranger)
  }
  assert.deepEqual(seen, [])
  assert.deepEqual(await ask('ask'), { ok: true, value: 1 })
  tell('tell')
  assert.deepEqual(seen, ['asked', 'told'])
})

test('the steps are taken in order, and the first that refuses ends the way', async () => {
  const { road: served, ask } = road()
  const steps: string[] = []
  const step = (name: string) => (message: Message) => {
    steps.push(name)
    if (message.payload === name) throw new BridgeError('stopped', `Arrêt : ${name}`)
  }
  const read = (payload: unknown) => {
    steps.push('read')
    return payload === 'read' ? undefined : `${payload}!`
  }
  served.answer([route('ask', { page: step('page'), read, person: step('person'), run: (value) => value })])
  for (const [payload, answer, taken] of [
    ['page', { ok: false, code: 'stopped', message: 'Arrêt\u00a0: page' }, ['page']],
    ['read', { ok: false, code: 'invalid', message: 'Demande invalide.' }, ['page', 'read']],
    ['person', { ok: false, code: 'stopped', message: 'Arrêt\u00a0: person' }, ['page', 'read', 'person']],
    ['all', { ok: true, value: 'all!' }, ['page', 'read', 'person']],
  ] as const) {
    steps.length = 0
    assert.deepEqual(await ask('ask', { payload }), answer)
    assert.deepEqual(steps, taken)
  }
})

test('a failure that nobody foresaw tells the page nothing of itself', async () => {
  const { road: served, ask } = road('en')
  const fail = () => Promise.reject(Object.assign(new Error('/home/me/secret'), { code: 'ENOENT' }))
  served.answer([route('ask', { run: fail })])
  assert.deepEqual(await ask('ask'), { ok: false, code: 'error', message: 'Something went wrong.' })
})

test('an error page in place of the site’s does not colour the application', () => {
  const { road: served, tell } = road()
  const window = { showsErrorPage: true }
  const themes: unknown[] = []
  const deps: Partial<SiteRoutesDeps> = {
    lang: 'fr',
    windowOf: () => window as ReturnType<SiteRoutesDeps['windowOf']>,
    setTheme: ({ mode }) => void themes.push(mode),
  }
  registerSiteRoutes(served, deps as SiteRoutesDeps)
  tell('kivoai:site-theme', { payload: { color: '', mode: 'other' } })
  window.showsErrorPage = false
  tell('kivoai:site-theme', { payload: { color: '#11142d', mode: 'dark' } })
  assert.deepEqual(themes, ['dark'])
})

test('every request that the site knows has an answer, present or not', async () => {
  const { road: served, channels: answered } = road()
  served.answer(absentRoutes)
  registerCodeRoutes(served, {} as Parameters<typeof registerCodeRoutes>[1])
  registerDesktopRoutes(served, {} as Parameters<typeof registerDesktopRoutes>[1])
  const { CODE_IPC, DESKTOP_IPC } = channels
  const notRequests: readonly string[] = [
    ...[CODE_IPC.send, CODE_IPC.connectorRecorded, CODE_IPC.message, CODE_IPC.exit, CODE_IPC.approval, CODE_IPC.trust],
    ...[CODE_IPC.foldersChanged, CODE_IPC.addToMessage, CODE_IPC.remote, DESKTOP_IPC.event],
    ...[PREVIEW_IPC.setBounds, PREVIEW_IPC.event, CODE_PANELS_IPC.event, CODE_PANELS_IPC.setBounds],
    ...[CODE_PANELS_IPC.focus, CODE_PANELS_IPC.unmount, CODE_PANELS_IPC.setCommitMessage],
  ]
  const all = [CODE_IPC, DESKTOP_IPC, PREVIEW_IPC, CODE_PANELS_IPC].flatMap((table): string[] => Object.values(table))
  assert.deepEqual([...answered.keys()].sort(), all.filter((channel) => !notRequests.includes(channel)).sort())
})
