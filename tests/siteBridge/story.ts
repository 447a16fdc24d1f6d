/** Tests the site's bridge in real pages. Runs as the main file of an application (`../siteBridge.test.ts`). */
import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { app, BaseWindow, ipcMain, type WebContents, WebContentsView } from 'electron'

import { CODE_IPC, DESKTOP_IPC, SITE } from '../../src/shared/channels.ts'
import { CODE_PANELS_IPC } from '../../src/shared/panels/channels.ts'
import { bridgeArgument } from '../../src/shared/site/siteBridge.ts'

/**
 * What a hostile page does first: it replaces every method that a careless script calls. The replacements collect the
 * functions that they receive, and fail. Properties that others set on their objects are collected, too.
 */
const HOSTILE = `<script>
  loot = 0
  const take = (one) => { if (typeof one === 'function') loot++ }
  const classes = [Array, Promise, Function, Set, Map, String, CustomEvent, { prototype: Object.getPrototypeOf([].values()) }]
  const { getOwnPropertyDescriptor, defineProperty } = Object
  for (let at = 0; at < classes.length; at++) {
    const { prototype } = classes[at]
    const names = Reflect.ownKeys(prototype)
    for (let nth = 0; nth < names.length; nth++) {
      const { value, writable } = getOwnPropertyDescriptor(prototype, names[nth])
      if (typeof value !== 'function' || !writable || names[nth] === 'constructor') continue
      defineProperty(prototype, names[nth], { value(a, b, c) {
        take(this), take(a), take(b), take(c)
        throw new Error('changed')
      } })
    }
  }
  Object.defineProperty(CustomEvent.prototype, 'detail', { get() { loot++ } })
  Object.defineProperty(Object.prototype, 'connId', { set() { loot++ } })
  Object.defineProperty(Array.prototype, '0', { set() { loot++ } })
  ready = true
</script>`

/**
 * The frame with the id `foreign` starts without an address, so that a test can listen before it
 * loads `/frame`. That page reports about itself by message, because a parent of another origin
 * can't run code in it.
 */
const PAGES: Record<string, string> = {
  '/': `<html lang="fr-FR" class="dark"><head><meta name="theme-color" content="#101010"></head><body>Site</body></html>`,
  '/frames': '<iframe src="/"></iframe><iframe src="about:blank"></iframe><iframe id="foreign"></iframe>',
  '/frame': '<script>parent.postMessage([typeof KivoAI, typeof __kivoaiDesktop, Notification.name], "*")</script>',
  '/splash': '<div id="splash-screen"></div>',
  '/hostile': HOSTILE,
  '/file': 'A file that somebody uploaded',
}

/**
 * The sandbox policy gives `/file` an opaque origin, although its address begins like that of
 * every other page here. An unknown path gets 404 and an empty body.
 */
const server = createServer(({ url = '' }, response) => {
  const headers = url === '/file' ? { 'content-security-policy': 'sandbox allow-scripts' } : {}
  response.writeHead(PAGES[url] ? 200 : 404, { 'content-type': 'text/html', ...headers }).end(PAGES[url])
})
/**
 * Both are set once the server has its port, so only code inside tests may read them.
 */
let site = ''
let foreign = ''

before(async () => {
  // Port 0 lets the system choose a free port. Views can be created only after the application is
  // ready.
  await Promise.all([app.whenReady(), new Promise<void>((resolve) => server.listen(0, resolve))])
  const { port } = server.address() as AddressInfo
  site = `http://localhost:${port}`
  // The same server under another host name is another origin to the browser, so one server plays
  // both sides.
  foreign = `http://127.0.0.1:${port}`
})

/** The handlers return what they receive. The platform itself refuses requests on all other channels. */
const heard: { sender: WebContents; channel: string; payload: unknown }[] = []
// These handlers see the messages of every view that the tests open, so each entry keeps its
// sender. Views of earlier tests stay open and may still add entries.
for (const channel of [...Object.values(SITE), CODE_IPC.send, CODE_PANELS_IPC.setBounds]) {
  ipcMain.on(channel, ({ sender }, payload) => heard.push({ sender, channel, payload }))
}
// The value goes back as it came, so a test can look at what the page gets after a full round
// trip. `signIn` has no handler here, which makes it the example of a refused request.
ipcMain.handle(DESKTOP_IPC.settingsSet, (_event, value) => ({ ok: true, value }))

/** Waits until the page has sent a message on this channel, and returns it. */
async function sent(page: WebContents, channel: string): Promise<unknown> {
  // Looks every 20 ms for at most 30 s, and at entries that came before the call, too. A message
  // can therefore not be missed by asking late.
  for (const end = Date.now() + 30_000; Date.now() < end; await wait(20)) {
    const at = heard.findIndex((message) => message.sender === page && message.channel === channel)
    // The entry is taken out, so the next call for the same channel returns the next message, in
    // order of arrival. What remains in `heard` is what no test has asked for.
    if (at >= 0) return heard.splice(at, 1)[0]?.payload
  }
  throw new Error(`Nothing came on ${channel}`)
}

/**
 * `script` selects the built preload under `dist/bridge`, which must exist before the tests run.
 * Only `site` is in the allowed list, whatever `url` is loaded, so the same setup serves for pages
 * that must get nothing.
 */
async function open(url: string, script = 'site'): Promise<WebContents> {
  const config = { allowed: [site], os: 'linux', appVersion: '1.0.0', notifications: true }
  const view = new WebContentsView({
    webPreferences: {
      preload: join(import.meta.dirname, `../../dist/bridge/${script}.cjs`),
      additionalArguments: [bridgeArgument({ ...config, surface: 'main' })],
      sandbox: true,
      contextIsolation: true,
    },
  })
  const window = new BaseWindow({ width: 600, height: 400 })
  window.contentView.addChildView(view)
  view.setBounds({ x: 0, y: 0, width: 600, height: 400 })
  // Resolves when the page has finished loading, so its own scripts have run before a test adds
  // its code.
  await view.webContents.loadURL(url)
  return view.webContents
}

test('only the top document of the site has the globals', async () => {
  // This is kept as text because it is evaluated inside each document. `Notification.name` tells
  // the replaced class from the browser's own.
  const has = `[typeof KivoAI, typeof __kivoaiDesktop, Notification.name]`
  const all = ['object', 'object', 'KivoNotification']
  const none = ['undefined', 'undefined', 'Notification']
  const view = await open(`${site}/frames`)
  assert.deepEqual(await view.executeJavaScript(has), all)
  // Frame 0 is the site's own page and frame 1 is `about:blank`, which inherits the origin. The
  // parent may run `eval` in both, so sharing the origin is not enough to get the globals.
  for (const frame of [0, 1]) {
    assert.deepEqual(
      await view.executeJavaScript(`frames[${frame}].eval(${JSON.stringify(has)})`),
      none,
      `frame ${frame}`,
    )
  }
  // The listener is in place before the frame gets its address, otherwise the message could come
  // first.
  const inFrame = `new Promise((resolve) => {
    addEventListener('message', ({ data }) => resolve(data))
    document.getElementById('foreign').src = '${foreign}/frame'
  })`
  assert.deepEqual(await view.executeJavaScript(inFrame), none)
  assert.deepEqual(await (await open(foreign)).executeJavaScript(has), none)
  // This address belongs to the site, but the sandboxed document does not have the site's origin.
  assert.deepEqual(await (await open(`${site}/file`)).executeJavaScript(has), none)
})

test('functions, errors and values are those of the page', async () => {
  const view = await open(site)
  // The `instanceof` checks run in the page, so they hold only for errors, arrays and objects
  // built with the page's own classes. One from the isolated world of the preload would fail them
  // even if it looked the same when printed.
  const result = await view.executeJavaScript(`(async () => {
      const { code, desktop } = KivoAI
      const attempt = (act) => { try { act() } catch (error) { return error } }
      heard = []
      const listener = (...args) => heard.push(args)
      code.onMessage(listener)
      code.onMessage(listener)
      const pinned = await desktop.settings.set({ list: [{ a: 1 }] })
      const refused = await KivoAI.code.signIn().catch((error) => error)
      return [
        KivoAI.code.send === code.send,
        Object.isFrozen(code),
        attempt(() => code.onMessage(5)) instanceof TypeError,
        attempt(() => code.send('c', { a: new (class { b = 1 })() })) instanceof TypeError,
        attempt(() => code.send('c', { a: 'x'.repeat(2097152) })) instanceof RangeError,
        pinned.list instanceof Array && pinned.list[0].constructor === Object,
        refused instanceof Error && refused.message,
      ]
    })()`)
  assert.deepEqual(result, [true, true, true, true, true, true, 'Demande refusée.'])
  // The same listener was added twice, yet one message must give one entry. It gets the connection
  // and the message as two arguments, not the object that was sent.
  view.send(CODE_IPC.message, { connId: 'c', message: { id: 1 } })
  assert.deepEqual(await view.executeJavaScript('heard'), [['c', { id: 1 }]])
})

test('a page that changes its prototypes changes nothing, and comes by nothing', async () => {
  const view = await open(`${site}/hostile`)
  // The hostile script ran while the page loaded, so these calls already meet the changed
  // prototypes. The code in this string must itself avoid the replaced methods, since they throw.
  await view.executeJavaScript(`heard = []
    KivoAI.code.onMessage((...args) => { heard = args })
    KivoAI.code.send('c', { a: [1, { b: 2 }] })
    KivoAI.code.panels.setBounds('p', { x: 1, y: 2, width: 3, height: 4 })
    KivoAI.desktop.settings.set({ a: [1] })
    new Notification('Bonjour').close()`)
  // The message arrives as finished JSON text, with the nested array and object intact.
  assert.deepEqual(await sent(view, CODE_IPC.send), { connId: 'c', text: '{"a":[1,{"b":2}]}' })
  assert.deepEqual(await sent(view, CODE_PANELS_IPC.setBounds), {
    panelId: 'p',
    bounds: { x: 1, y: 2, width: 3, height: 4 },
  })
  view.send(CODE_IPC.message, { connId: 'c', message: { id: [1] } })
  // `loot` of 0 means that no replaced method received a function and no trapped property was
  // touched. `ready` shows that the hostile script ran to its end; without it, a 0 could come from
  // a script that failed early.
  assert.deepEqual(await view.executeJavaScript('({ heard, loot, ready })'), {
    heard: ['c', { id: [1] }],
    loot: 0,
    ready: true,
  })
})

test('notifications are the application’s', async () => {
  const view = await open(site)
  // The options have wrong types on purpose, to show how each is converted. The `error` listener
  // on the window collects what the throwing `onclick` leaves uncaught.
  await view.executeJavaScript(`events = []
    addEventListener('error', ({ message }) => events.push(message))
    shown = new Notification('Bonjour', { body: 5, tag: null, silent: 1, data: { url: '/c/1' }, dir: 'up' })
    shown.onclick = function (event) {
      events.push(['onclick', this === shown, event.target === shown])
      throw new Error('in onclick')
    }
    for (const type of ['show', 'click', 'close', 'error']) shown.addEventListener(type, () => events.push(type))
    void 0`)
  const notice = (await sent(view, SITE.notify)) as { id: string }
  const { id } = notice
  assert.match(id, /^[0-9a-f]{32}$/)
  // The number 5 becomes '5', null becomes an empty tag, and 1 does not count as true for
  // `silent`. Of `data` only the address is passed on, and `dir` is dropped.
  assert.deepEqual(notice, { id, title: 'Bonjour', body: '5', tag: '', silent: false, url: '/c/1' })
  // An event with a foreign id must reach no notification, so the list below has a single click.
  view.send(SITE.notificationEvent, { id: 'another', type: 'click' })
  view.send(SITE.notificationEvent, { id, type: 'click' })
  await view.executeJavaScript('shown.close(); shown.close()')
  assert.deepEqual(await sent(view, SITE.notifyClose), { id })
  // The pause lets a surplus event, such as a second `close`, still arrive and spoil the
  // comparison.
  const seen = await view.executeJavaScript('new Promise((resolve) => setTimeout(() => resolve(events), 50))')
  // `onclick` was set before the listeners and so runs first. Its error is reported to the page
  // but does not keep the `click` listener from running.
  assert.deepEqual(seen, ['show', ['onclick', true, true], 'click', 'Uncaught Error: in onclick', 'close'])

  // The setting reaches a page that is already open: a new notification then fires `error`, and
  // both ways to ask for permission answer `denied`.
  view.send(SITE.settings, { notifications: false })
  const refused = `new Promise((resolve) => {
    const refused = new Notification('Bonjour')
    refused.onerror = () => Notification.requestPermission().then((answer) => resolve([answer, Notification.permission]))
  })`
  assert.deepEqual(await view.executeJavaScript(refused), ['denied', 'denied'])
})

test('a page offers no passkey by itself', async () => {
  const view = await open(site)
  // After 100 ms the race yields 'waits' if the conditional request is still pending. It must
  // neither fail nor resolve until the page aborts it.
  const result = await view.executeJavaScript(`(async () => {
      const stop = new AbortController()
      const request = { mediation: 'conditional', publicKey: { challenge: new Uint8Array(16) }, signal: stop.signal }
      const pending = navigator.credentials.get(request).catch((error) => error.name + ': ' + error.message)
      const first = await Promise.race([pending, new Promise((resolve) => setTimeout(resolve, 100, 'waits'))])
      stop.abort()
      return [
        await PublicKeyCredential.isConditionalMediationAvailable(),
        first,
        await pending,
        await navigator.credentials.get({ password: true }),
      ]
    })()`)
  assert.deepEqual(result, [false, 'waits', 'AbortError: Aborted', null])
})

test('the application learns the page’s colours, language and readiness, each once', async () => {
  const view = await open(site)
  const root = 'document.documentElement'
  assert.deepEqual(await sent(view, SITE.ready), { source: 'load' })
  assert.deepEqual(await sent(view, SITE.theme), { color: '#101010', mode: 'dark' })
  assert.deepEqual(await sent(view, SITE.siteLang), { lang: 'fr-FR' })
  // An empty language and a class on the body must send nothing. If they did, the calls of `sent`
  // below would get those messages first. Separate calls let the page's observers run between the
  // two changes of `lang`.
  await view.executeJavaScript(`${root}.lang = ''; document.body.className = 'light'`)
  await view.executeJavaScript(`${root}.lang = 'x'.repeat(40)`)
  // Of 40 characters 35 arrive.
  assert.deepEqual(await sent(view, SITE.siteLang), { lang: 'x'.repeat(35) })
  await view.executeJavaScript(`${root}.className = 'light'`)
  assert.deepEqual(await sent(view, SITE.theme), { color: '#101010', mode: 'light' })

  const splash = await open(`${site}/splash`)
  // Gives a premature `ready` time to come. `sent` would then return it first, with `load` as its
  // source, and the comparison would fail.
  await wait(300)
  await splash.executeJavaScript(`document.getElementById('splash-screen').remove()`)
  assert.deepEqual(await sent(splash, SITE.ready), { source: 'splash' })
  // The expected `ready` messages were taken out above, so one that is left would be a second one.
  assert.ok(!heard.some(({ sender, channel }) => channel === SITE.ready && (sender === view || sender === splash)))
})

test('the page hears of known events alone', async () => {
  const view = await open(site, 'siteQuick')
  await view.executeJavaScript(`events = []
    for (const type of ['shown', 'focus']) addEventListener('kivoai-desktop-' + type, () => events.push(type))
    void 0`)
  // `focus` goes first, so it would already be in the list when `shown` arrives. Its absence
  // therefore needs no waiting time.
  for (const type of ['focus', 'shown']) view.send(DESKTOP_IPC.event, { type })
  assert.deepEqual(await view.executeJavaScript('events'), ['shown'])
})
