/*
 * Runs the built shell script against a stub of Electron and checks what crosses the bridge in
 * both directions. `load` evaluates the script and returns the exposed object, the recorded
 * messages and a `push` that plays the main process. The tests call the exposed functions with odd
 * arguments and compare what was sent, or push payloads and compare what the listeners heard.
 * `load` makes new arrays on each call, so one page's messages never mix with another's.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'

import { MAX_EDITS } from '../shared/capture/redact.ts'

/**
 * Needs a finished build: without the bundle this read throws before any test is registered, and a
 * change to the TypeScript source shows here only after a rebuild.
 */
const script = readFileSync(join(import.meta.dirname, '../../dist/bridge/shell.cjs'), 'utf8')

/** Runs the built script as Electron does, in a page with this address. */
function load(address: string) {
  const sent: unknown[][] = []
  const listeners: [string, (event: unknown, payload: unknown) => void][] = []
  let shell: Record<string, (...args: unknown[]) => unknown> | undefined
  const electron = {
    contextBridge: {
      exposeInMainWorld(name: string, api: typeof shell) {
        assert.equal(name, 'kivoaiShell')
        shell = api
      },
    },
    ipcRenderer: {
      send: (...message: unknown[]) => void sent.push(message),
      on: (channel: string, listener: (typeof listeners)[number][1]) => void listeners.push([channel, listener]),
    },
  }
  const { protocol, host } = new URL(address)
  // The script's `require` yields the stub whatever module it names. `new Function` keeps the code
  // in this realm, so the objects it builds share the prototypes that the strict `deepEqual`
  // compares.
  new Function('require', 'module', 'exports', 'location', script)(
    () => electron,
    { exports: {} },
    {},
    { protocol, host },
  )
  const push = (channel: string, payload: unknown) => {
    for (const [name, listener] of listeners) if (name === channel) listener({}, payload)
  }
  return { shell, sent, push }
}

function appPage() {
  const { shell, ...rest } = load('kivoai-shell://app/title.html')
  assert.ok(shell)
  return { shell, ...rest }
}

test('only a page of the application gets the object', () => {
  for (const address of ['https://app/title.html', 'kivoai-shell://other/title.html', 'kivoai-doc://app/', 'data:,x'])
    assert.equal(load(address).shell, undefined, address)
  assert.ok(load('kivoai-shell://app/title.html?os=linux').shell)
})

test('what a page gives is converted and bounded, and never fails', () => {
  // The row with this object expects '[object Object]', so a conversion that ran the page's own
  // `toString` would throw and fail the test.
  const hostile = {
    toString() {
      throw new Error('no text')
    },
  }
  // Contains itself, so `JSON.stringify` would throw on it; its row expects an empty list of
  // edits.
  const cyclic: unknown[] = []
  cyclic.push(cyclic)
  // Each row holds a member, its arguments, the channel without its prefix and the expected
  // payload. Bounds show in the lengths: 2000 edits come out as `MAX_EDITS + 1`, 150,000
  // characters as 100,000, and an id of 80 as 64.
  for (const [member, args, channel, payload] of [
    ['ready', [], 'ready', undefined],
    ['retry', ['ignored'], 'retry', undefined],
    ['openMenu', ['12', {}], 'menu', { x: 12, y: Number.NaN }],
    ['openMenu', [Symbol('x'), 4], 'menu', { x: Number.NaN, y: 4 }],
    ['titleClick', [{ kind: 'create', anchor: 'left' }], 'title-click', { kind: 'create' }],
    ['titleClick', [7], 'title-click', { kind: '' }],
    [
      'titleClick',
      [{ kind: 'action', id: 'more', anchor: { x: 3, width: '8', y: 1 } }],
      'title-click',
      { kind: 'action', id: 'more', anchor: { x: 3, width: 8 } },
    ],
    ['titleClick', [{ kind: hostile, id: 5 }], 'title-click', { kind: '[object Object]' }],
    ['captureDone', [undefined], 'capture-done', { kind: 'cancel' }],
    [
      'captureDone',
      [{ kind: 'region', rect: { x: 1, y: 2, width: 3, height: 4 } }],
      'capture-done',
      { kind: 'region', rect: { x: 1, y: 2, width: 3, height: 4 } },
    ],
    ['captureMode', ['screen'], 'capture-set-mode', { mode: 'screen' }],
    ['captureEditDone', [{ action: 'print', text: 'x' }], 'capture-edit-done', { action: 'cancel' }],
    ['captureEditDone', [{ action: 'attach', edits: 'x' }], 'capture-edit-done', { action: 'attach', edits: [] }],
    ['captureEditDone', [{ action: 'attach', edits: cyclic }], 'capture-edit-done', { action: 'attach', edits: [] }],
    [
      'captureEditDone',
      [{ action: 'attach', edits: Array(2000).fill({ kind: 'box' }) }],
      'capture-edit-done',
      { action: 'attach', edits: Array(MAX_EDITS + 1).fill({ kind: 'box' }) },
    ],
    [
      'captureEditDone',
      [{ action: 'text', text: 'a'.repeat(150_000) }],
      'capture-edit-done',
      { action: 'text', text: 'a'.repeat(100_000) },
    ],
    ['aboutLink', ['help'], 'about-link', { which: 'help' }],
    ['approvalAnswer', ['a_1'], 'approval-answer', { key: 'a_1', optionId: '' }],
    ['shareDone', [{ id: 4, audio: true }], 'share-done', null],
    ['shareDone', [{ id: 'screen:1', audio: 'yes' }], 'share-done', { id: 'screen:1', audio: false }],
    ['docAction', ['REVEAL'], 'doc-action', { action: 'close' }],
    ['docAction', ['reveal'], 'doc-action', { action: 'reveal' }],
    [
      'trustedAction',
      [{ kind: 'remove', id: 't'.repeat(80) }],
      'trusted-action',
      { kind: 'remove', id: 't'.repeat(64) },
    ],
    ['trustedAction', [{ kind: 'clear', id: 'x' }], 'trusted-action', { kind: 'clear' }],
    ['trustedAction', [{ kind: 'drop' }], 'trusted-action', { kind: 'close' }],
  ] as const) {
    const { shell, sent } = appPage()
    // A missing member would pass this line through `?.`, but `sent` would then stay empty and
    // fail the comparison below.
    assert.equal(shell[member]?.(...args), undefined)
    // An undefined payload means that the channel goes alone, while null, as in a `shareDone` row,
    // is a payload and must arrive.
    const message = [`kivoai-shell:${channel}`, ...(payload === undefined ? [] : [payload])]
    assert.deepEqual(sent, [message], `${member} of ${JSON.stringify(channel)}`)
  }
})

test('every listener hears every state, and captures tell only what they can read', () => {
  const { shell, push } = appPage()
  const heard: unknown[] = []
  // Must not be registered: the first push would otherwise call a string and throw.
  shell.onState?.('no function')
  shell.onState?.((state: unknown) => heard.push(['first', state]))
  shell.onState?.((state: unknown) => heard.push(['second', state]))
  shell.onCaptureMode?.((mode: unknown) => heard.push(mode))
  shell.onCaptureWindows?.((windows: unknown) => heard.push(windows))
  push('kivoai-shell:state', { kind: 'title' })
  push('kivoai-shell:capture-mode', { mode: 'window' })
  // Not a record, so the listener is not called and `heard` gets 'window' just once.
  push('kivoai-shell:capture-mode', 'window')
  push('kivoai-shell:capture-windows', { windows: 'none' })
  assert.deepEqual(heard, [['first', { kind: 'title' }], ['second', { kind: 'title' }], 'window', []])
})
