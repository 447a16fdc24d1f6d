/*
 * Runs both halves of the bridge against a fake main process, with the page's half in a `node:vm`
 * context that has its own built-in objects. `openSite` connects them and returns `run` for page
 * code, `push` for messages of the main process, and `call` for what a single call sends or
 * throws. Most tests are tables that set page code or a message beside its expected result. State
 * belongs to one site, so a test that needs another configuration or reply opens a new one.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createContext, runInContext } from 'node:vm'

import { CODE_IPC, DESKTOP_IPC, SITE } from '../../shared/channels.ts'
import { CODE_PANELS_IPC } from '../../shared/panels/channels.ts'
import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import type { BridgeConfig, Surface } from '../../shared/site/siteBridge.ts'
import { siteGlobals } from './globals.ts'
import { type Line, makeHost } from './host.ts'
import { openPage } from './world.ts'

const config: BridgeConfig = {
  allowed: ['https://chat.example'],
  os: 'win32',
  appVersion: '1.0.0',
  notifications: true,
}

/** Creates the globals in a JavaScript world of their own and records what they send. `run` evaluates code there. */
function openSite(changes: Partial<BridgeConfig> = {}, reply: unknown = { ok: true }, surface: Surface = 'main') {
  const sent: { channel: string; payload: unknown }[] = []
  // Holds one listener for each channel; a second subscription to the same channel would replace
  // the first.
  const listeners = new Map<string, (event: unknown, payload: unknown) => void>()
  // Requests and plain messages land in the same list, in the order of the calls. A reply that is
  // an `Error` makes the request reject, as if no handler had answered.
  const line: Line = {
    async invoke(channel, payload) {
      sent.push({ channel, payload })
      if (reply instanceof Error) throw reply
      return reply
    },
    send: (channel, payload) => sent.push({ channel, payload }),
    on: (channel, listener) => listeners.set(channel, listener),
  }
  // A new context has the language's own objects but no timers or `URL`, so these two are lent to
  // it.
  const world = createContext({ setTimeout, URL })
  const run = (code: string) => runInContext(code, world)
  const host = makeHost(siteGlobals({ ...config, ...changes }, surface, line), line)
  // `openPage` is turned into source text and evaluated in the context, so it can't reach anything
  // of this module. It returns the function that pushes messages to the page, which `listen` needs
  // before it subscribes.
  host.listen(run(`(${openPage})`)(host.plan, host.callBridge))
  // A channel without a listener is skipped silently, so a wrong channel shows up only as a
  // missing result.
  const push = (channel: string, payload?: unknown) => listeners.get(channel)?.({}, payload)
  /** Returns what one call sends, or the error that it throws immediately. */
  const call = (code: string) => {
    // Emptied in place, because `line` keeps writing to this same array.
    sent.length = 0
    // The error becomes text inside the context, which spares the tests from comparing error
    // objects of two worlds. `void` drops a returned promise, so only errors thrown at once are
    // caught.
    const error = run(`(() => { try { void KivoAI.${code} } catch (e) { return e.name + ': ' + e.message } })()`)
    // Gives the first message as a pair of channel and payload, or undefined if the call neither
    // threw nor sent anything.
    return error ?? sent.map(({ channel, payload }) => [channel, payload])[0]
  }
  return { run, push, call }
}

/**
 * JSON leaves out `b`, so the expected payload is `{ a: 1 }`.
 */
const HALF_EMPTY = '{ a: 1, b: undefined }'
/**
 * Wraps 5 in the given number of objects: two levels give `{ inner: { inner: 5 } }`.
 */
const deep = (levels: number) => `Array.from({ length: ${levels} }).reduce((inner) => ({ inner }), 5)`

test('each member sends what it was asked to, and nothing more', () => {
  const { call } = openSite()
  const id = { connId: 'c' }
  // NaN has to arrive as NaN. JSON would turn it into null, so this also proves that rectangles
  // cross to the bridge in another way.
  const bounds = { x: 1, y: 2.5, width: 12, height: Number.NaN }
  // The rest of each row, channel and payload, has the same shape as the result of `call`.
  for (const [code, ...expected] of [
    ['openExternal()', SITE.openExternal, { url: '' }],
    ['openExternal(new URL("https://a.example/b"))', SITE.openExternal, { url: 'https://a.example/b' }],
    ['setBadge("7")', SITE.setBadge, { count: 7 }],
    ['desktop.setBadge("many")', SITE.setBadge, { count: Number.NaN }],
    ['appHydrated()', SITE.ready, { source: 'site' }],

    ['desktop.capture()', DESKTOP_IPC.capture, null],
    ['desktop.capture({ mode: "screen" })', DESKTOP_IPC.capture, { mode: 'screen' }],
    ['desktop.meeting.setRecording(1)', DESKTOP_IPC.meetingSetRecording, { recording: false }],
    ['desktop.quick.continueInMain(5)', DESKTOP_IPC.quickContinue, { path: '' }],
    ['desktop.openWindow()', DESKTOP_IPC.openWindow, { path: '/' }],
    ['desktop.settings.get({ a: 1 })', DESKTOP_IPC.settingsGet, undefined],
    ['desktop.openSetup("kivo".repeat(10))', DESKTOP_IPC.openSetup, 'kivo'.repeat(8)],
    ['desktop.openSetup(7)', DESKTOP_IPC.openSetup, null],
    [`desktop.setActivity([${HALF_EMPTY}])`, DESKTOP_IPC.setActivity, [{ a: 1 }]],
    ['desktop.titleBar.set()', SITE.titleBar, null],
    [`desktop.titleBar.set(${HALF_EMPTY})`, SITE.titleBar, { a: 1 }],

    ['code.forgetFolder({})', CODE_IPC.forgetFolder, { folderId: '' }],
    ['code.start("f", { workspaceId: "_w", allowUntrusted: "yes" })', CODE_IPC.start, { folderId: 'f' }],
    [
      'code.start("f", { workspaceId: "w:1", allowUntrusted: true })',
      CODE_IPC.start,
      { folderId: 'f', workspaceId: 'w:1', allowUntrusted: true },
    ],
    ['code.shareRemote("c", "s".repeat(300))', CODE_IPC.remoteShare, { ...id, sessionId: 's'.repeat(200) }],
    ['code.openInstructions("c", "team")', CODE_IPC.openInstructions, { ...id, scope: 'folder' }],
    ['code.connectorRecorded("c", 4, 1)', CODE_IPC.connectorRecorded, { ...id, requestId: 4, ok: false }],
    ['code.send("c", { a: undefined, b: [1] })', CODE_IPC.send, { ...id, text: '{"b":[1]}' }],

    ['code.preview.reload(5)', PREVIEW_IPC.reload, { previewId: 5 }],
    ['code.preview.setBounds(5, { x: 1 })', PREVIEW_IPC.setBounds, { previewId: '', bounds: { x: 1 } }],
    [
      'code.panels.setBounds("p", { get x() { return 1 }, y: 2.5, width: "12", height: NaN, top: 3 })',
      CODE_PANELS_IPC.setBounds,
      { panelId: 'p', bounds },
    ],
    [
      'code.panels.mount({ connId: "c", kind: 5, bounds: { x: 1, y: 2.5, width: 12, radius: "4" },' +
        ' accepts: Array.from({ length: 20 }, (_, at) => (at < 3 ? "x".repeat(33) : "n" + at)) })',
      CODE_PANELS_IPC.mount,
      {
        ...id,
        kind: '',
        bounds: { ...bounds, radius: 4 },
        accepts: Array.from({ length: 16 }, (_, at) => `n${at + 3}`),
      },
    ],
    [
      'code.panels.openFile("c", "a.ts", { line: "3", diff: "HEAD" })',
      CODE_PANELS_IPC.openFile,
      { ...id, path: 'a.ts', opts: { line: 3 } },
    ],
  ] as const) {
    // The strict comparison tells a missing field from one set to undefined, and compares
    // prototypes too. Payloads must therefore leave out unused options and consist of objects from
    // the bridge's world, not the page's.
    assert.deepEqual(call(code), expected, code)
  }
})

test('what the bridge checks itself is thrown at once, as an error of the page', () => {
  const { call, run } = openSite()
  const notPlain = 'TypeError: Le message doit être un objet JSON simple.'
  const tooBig = 'RangeError: Message trop gros (2 Mo au plus).'
  // The lengths sit just past the limits, because `{"a":""}` adds 8 characters: 16377 + 8 is
  // 16385, one over 16384, and 2097145 + 8 is 2097153, one over 2097152. The "é" row shows that
  // bytes are counted: 1048577 characters would fit, but each takes two bytes in UTF-8.
  for (const [code, error] of [
    ['code.onMessage("a")', 'TypeError: Une fonction est attendue.'],
    ['desktop.titleBar.set("a")', 'TypeError: titleBar.set : un objet ou null.'],
    ['desktop.titleBar.set([])', 'TypeError: titleBar.set : un objet ou null.'],
    ['desktop.titleBar.set({ a: "x".repeat(16377) })', 'RangeError: titleBar.set : état trop gros.'],
    ['code.connectorRecorded("c", {})', 'TypeError: connectorRecorded : connId et requestId attendus.'],
    ['code.send(5, {})', 'TypeError: Session inconnue.'],
    ['code.send("c", [])', notPlain],
    ['code.send("c", { a: new Date() })', notPlain],
    ['code.send("c", { a: new Map() })', notPlain],
    ['code.send("c", { a: Infinity })', notPlain],
    ['code.send("c", { a: [1, , 2] })', notPlain],
    [`code.send("c", ${deep(65)})`, notPlain],
    ['code.send("c", { a: "x".repeat(2097145) })', tooBig],
    ['code.send("c", { a: "é".repeat(1048577) })', tooBig],
  ] as const) {
    assert.equal(call(code), error, code)
  }
  // These values reach the limits exactly: 64 levels, 2097144 + 8 = 2097152, and 16376 + 8 =
  // 16384.
  for (const code of [
    `code.send("c", ${deep(64)})`,
    'code.send("c", { a: "x".repeat(2097144) })',
    'desktop.titleBar.set({ a: "x".repeat(16376) })',
  ]) {
    // A sent message is an array, hence "object"; an error would be a string, and a call that sent
    // nothing would give "undefined".
    assert.equal(typeof call(code), 'object', code)
  }
  // `instanceof` runs in the context, so it holds only for the page's own `TypeError`, not for one
  // of the bridge's world. Without an error, `run` gives undefined and the assertion fails.
  assert.ok(run('try { KivoAI.code.send(5) } catch (e) { e instanceof TypeError }'))
  // This message comes from the JavaScript engine, so only its stable parts are matched.
  assert.match(call('desktop.setPinned((() => { const a = []; a.push(a); return a })())'), /^TypeError: .*circular/)
})

test('a request gives the value of its answer, or the message of its refusal', async () => {
  // Both outcomes become text in the page's world. A promise that resolves with undefined gives
  // "{}", because JSON leaves the field out.
  const told = (code: string) => `KivoAI.${code}.then((value) => JSON.stringify({ value }), (e) => String(e))`
  // `stop` ignores the 5 in its reply, since it resolves without a value. `ok: 1` is a refusal, as
  // only `true` counts. A failed request shows the general refusal, not the platform's message,
  // while `openAuthSession` resolves even then, with the outcome "error".
  for (const [code, reply, outcome] of [
    ['code.status()', { ok: true, value: { installed: true } }, '{"value":{"installed":true}}'],
    ['code.pickFolder()', { ok: true, value: null }, '{"value":null}'],
    ['code.stop("c")', { ok: true, value: 5 }, '{}'],
    ['code.status()', { ok: false, code: 'busy', message: 'Occupé.' }, 'Error: Occupé.'],
    ['code.status()', { ok: 1, value: 5 }, 'Error: Demande refusée.'],
    ['code.status()', new Error("No handler registered for 'kivoai-code:status'"), 'Error: Demande refusée.'],
    ['openAuthSession("x")', { outcome: 'closed' }, '{"value":{"outcome":"closed"}}'],
    ['openAuthSession("x")', new Error('No handler'), '{"value":{"outcome":"error"}}'],
  ] as const) {
    // The reply is fixed when a site is created, so each row needs its own.
    assert.equal(await openSite({}, reply).run(told(code)), outcome, `${code} ${JSON.stringify(reply)}`)
  }
})

test('listeners hear sound messages alone, in their order, each once', () => {
  const { run, push } = openSite()
  // `heard` is assigned without a declaration, which makes it a global that later `run` calls can
  // read. `first` is registered twice but must be heard once. The listener that throws comes
  // before "title", to show that its error doesn't keep the next one from being called.
  run(`heard = []
    const hear = (name) => (...args) => heard.push([name, ...args])
    const first = hear('first')
    KivoAI.code.onMessage(first)
    KivoAI.code.onMessage(first)
    const stop = KivoAI.code.onMessage(hear('second'))
    for (const name of ['onExit', 'onApproval', 'onTrust', 'onFoldersChanged', 'onAddToMessage', 'onRemote'])
      KivoAI.code[name](hear(name))
    KivoAI.code.preview.onEvent(hear('preview'))
    KivoAI.code.panels.onEvent(hear('panels'))
    KivoAI.desktop.titleBar.onAction(() => { throw new Error('swallowed') })
    KivoAI.desktop.titleBar.onAction(hear('title'))`)
  // `splice(0)` returns the entries and empties the list for the next message. The trip through
  // JSON rebuilds them in the test's world, where the strict comparison accepts them.
  const heard = () => JSON.parse(run('JSON.stringify(heard.splice(0))'))
  const connId = 'c'
  push(CODE_IPC.message, { connId, message: { id: 1 } })
  assert.deepEqual(heard(), [
    ['first', 'c', { id: 1 }],
    ['second', 'c', { id: 1 }],
  ])
  // Removes "second" alone; the first row below still expects "first".
  run('stop()')
  const outcome = { kind: 'allow' }
  // A row without a third item holds an invalid message that no listener may hear. Valid ones can
  // still be trimmed: the approval loses its extra field `more`, and a text of 20,001 characters
  // is cut to 20,000. A text of white space alone is dropped.
  for (const [channel, payload, expected] of [
    [CODE_IPC.message, { connId, message: {} }, ['first', 'c', {}]],
    [CODE_IPC.message, { connId, message: null }],
    [CODE_IPC.message, { connId: 5, message: {} }],
    [CODE_IPC.exit, { connId, info: { code: 1 } }, ['onExit', 'c', { code: 1 }]],
    [
      CODE_IPC.approval,
      { connId, event: { type: 'answered', requestId: 2, outcome, more: 1 } },
      ['onApproval', 'c', { type: 'answered', requestId: 2, outcome }],
    ],
    [CODE_IPC.approval, { connId, event: { type: 'answered', requestId: 2 } }],
    [
      CODE_IPC.approval,
      { connId, event: { type: 'record-connector', requestId: 2, tool: 't', arguments: [1] } },
      ['onApproval', 'c', { type: 'record-connector', requestId: 2, tool: 't', arguments: [1] }],
    ],
    [CODE_IPC.trust, { connId, trusted: true }, ['onTrust', 'c', { trusted: true }]],
    [CODE_IPC.trust, { connId, trusted: 1 }],
    [CODE_IPC.foldersChanged, undefined, ['onFoldersChanged']],
    [CODE_IPC.addToMessage, { text: 'x'.repeat(20_001) }, ['onAddToMessage', 'x'.repeat(20_000)]],
    [CODE_IPC.addToMessage, { text: ' \n ' }],
    [CODE_IPC.remote, { connId, remote: { state: '' } }, ['onRemote', 'c', { state: '' }]],
    [PREVIEW_IPC.event, { previewId: 'v', event: { type: 'loaded' } }, ['preview', 'v', { type: 'loaded' }]],
    [PREVIEW_IPC.event, { previewId: 'v', event: 'loaded' }],
    [CODE_PANELS_IPC.event, { type: 'git', changes: 2 }, ['panels', { type: 'git', changes: 2 }]],
    [CODE_PANELS_IPC.event, { changes: 2 }],
    [SITE.titleAction, { type: 'create' }, ['title', { type: 'create' }]],
    [SITE.titleAction, 'create'],
  ] as const) {
    push(channel, payload)
    assert.deepEqual(heard(), expected ? [expected] : [], `${channel} ${JSON.stringify(payload)}`)
  }
})

test('a listener added while a message is delivered waits for the next one', () => {
  const { run, push } = openSite()
  // The outer listener adds a new inner one on each message. The first message only adds one, so
  // the count stays 0. The second runs that one and adds another, which has to wait, so the count
  // is 1 and not 2.
  run(`heard = 0
    KivoAI.code.onFoldersChanged(() => { KivoAI.code.onFoldersChanged(() => { heard++ }) })`)
  push(CODE_IPC.foldersChanged)
  assert.equal(run('heard'), 0)
  push(CODE_IPC.foldersChanged)
  assert.equal(run('heard'), 1)
})

test('a surface and a system have only what works there', () => {
  // The title bar is absent from the "quick" surface, and `systemAudio` is absent on "darwin"; the
  // first row has both.
  for (const [surface, os, titleBar, systemAudio] of [
    ['main', 'win32', 'object', 'function'],
    ['quick', 'win32', 'undefined', 'function'],
    ['main', 'darwin', 'object', 'undefined'],
  ] as const) {
    // Passing undefined keeps the default reply, so that the surface can be given.
    const { run } = openSite({ os }, undefined, surface)
    assert.equal(run('typeof KivoAI.desktop.titleBar'), titleBar)
    assert.equal(run('typeof KivoAI.desktop.meeting.systemAudio'), systemAudio)
  }
})

test('notifications follow the switch', () => {
  const { run, push } = openSite({ notifications: false })
  const notify = '__kivoaiDesktop.notify({ title: 5 })'
  assert.equal(run(notify), '')
  assert.equal(run('__kivoaiDesktop.permission()'), 'denied')
  // A setting that isn't a boolean leaves the switch as it was, so the permission stays "denied".
  push(SITE.settings, { notifications: 1 })
  assert.equal(run('__kivoaiDesktop.permission()'), 'denied')
  push(SITE.settings, { notifications: true })
  // A UUID has 36 characters, and without its four hyphens 32 hexadecimal digits remain.
  assert.match(run(notify), /^[0-9a-f]{32}$/)
  assert.equal(run('__kivoaiDesktop.permission()'), 'granted')
})
