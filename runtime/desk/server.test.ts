import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { createCanvas } from '@napi-rs/canvas'
import { Browser } from '../chromium/browser.ts'
import type { DeskAct, DeskHost, DeskInput, DeskQuestion, DeskState, DeskWindow } from './model.ts'
import { type Desk, serveDesk } from './server.ts'

/** A window with one green view, and somebody who notes what reaches it. */
const WINDOW: DeskWindow = {
  id: 1,
  title: 'Kivo Desktop',
  bounds: { x: 100, y: 60, width: 400, height: 332 },
  content: { x: 0, y: 32, width: 400, height: 300 },
  visible: true,
  state: 'normal',
  focused: true,
  onTop: false,
  frame: 'system',
  background: '#ffffff',
  resizable: true,
  views: [
    { contents: 9, bounds: { x: 0, y: 0, width: 400, height: 300 }, visible: true, radius: 0, transparent: false },
  ],
}
const state: DeskState = {
  size: { width: 1000, height: 700 },
  windows: [WINDOW],
  menus: [],
  questions: [],
  notices: [],
  trays: [],
}
const acts: DeskAct[] = []
const inputs: DeskInput[] = []
const listeners = new Set<() => void>()
let watchers = 0

const host: DeskHost = {
  state: () => state,
  onChange(listener) {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
  watch(contents, listener) {
    watchers += 1
    const canvas = createCanvas(400, 300)
    const context = canvas.getContext('2d')
    context.fillStyle = '#00ff00'
    context.fillRect(0, 0, 400, 300)
    setImmediate(listener, { contents, type: 'image/png', data: canvas.toBuffer('image/png') })
    return () => {
      watchers -= 1
    }
  },
  onCopy: () => () => undefined,
  act: (act) => acts.push(act),
  input: async (input) => {
    inputs.push(input)
  },
  evaluate: async () => undefined,
}

const profile = mkdtempSync(join(tmpdir(), 'kivo-desk-test-'))
const browser = new Browser()
let desk: Desk
let session = ''

const ask = <Result>(method: string, params: object = {}) => browser.ask<Result>(method, params, session)

async function evaluate<Result>(expression: string): Promise<Result> {
  const { result } = await ask<{ result: { value: Result } }>('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  })
  return result.value
}

async function until(sees: () => boolean | Promise<boolean>): Promise<void> {
  for (let turn = 0; turn < 100; turn++) {
    if (await sees()) return
    await wait(30)
  }
  assert.fail(`Never happened: ${sees}\n${JSON.stringify({ acts, inputs })}`)
}

async function mouse(type: string, x: number, y: number, clickCount = 1): Promise<void> {
  const buttons = type === 'mouseReleased' ? 0 : 1
  await ask('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons, clickCount })
}

before(async () => {
  desk = await serveDesk(host)
  browser.start({ profile, languages: ['fr-FR'] })
  const { targetId } = await browser.ask<{ targetId: string }>('Target.createTarget', { url: desk.address })
  const attached = await browser.ask<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })
  session = attached.sessionId
  const metrics = { width: 1000, height: 740, deviceScaleFactor: 1, mobile: false }
  await ask('Emulation.setDeviceMetricsOverride', metrics)
  await until(() => evaluate<boolean>('globalThis.deskIsDrawn?.() ?? false'))
})

after(async () => {
  await browser.close()
  desk.close()
  rmSync(profile, { recursive: true, force: true })
})

test('the desk shows the picture of a view at its place', async () => {
  const { data } = await ask<{ data: string }>('Page.captureScreenshot')
  const { loadImage } = await import('@napi-rs/canvas')
  const picture = createCanvas(1000, 740)
  const context = picture.getContext('2d')
  context.drawImage(await loadImage(Buffer.from(data, 'base64')), 0, 0)
  const colour = (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data].slice(0, 3)
  assert.deepEqual(colour(110, 100), [0, 255, 0])
  assert.deepEqual(colour(490, 380), [0, 255, 0])
  assert.notDeepEqual(colour(110, 85), [0, 255, 0])
})

test('a page hears once that the pointer has left it, and the runtime which colours the person has', async () => {
  assert.deepEqual(acts, [{ act: 'colours', dark: false }])
  await ask('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: 'dark' }] })
  await until(() => acts.length > 1)
  assert.deepEqual(acts[1], { act: 'colours', dark: true })
  for (const x of [150, 20, 10, 150]) await mouse('mouseMoved', x, 142)
  await until(() => inputs.length > 2)
  assert.deepEqual(
    inputs.map(({ input }) => input),
    ['move', 'leave', 'move'],
  )
})

test('a double click arrives with its buttons and counts, and a drag keeps its own window', async () => {
  inputs.length = 0
  for (const click of [1, 2]) {
    await mouse('mousePressed', 150, 142, click)
    await mouse('mouseReleased', 150, 142, click)
  }
  await mouse('mousePressed', 150, 142)
  await mouse('mouseMoved', 700, 500)
  await mouse('mouseReleased', 700, 500)
  await until(() => inputs.filter(({ input }) => input === 'release').length === 3)
  const seen = inputs.map((one) => ('clicks' in one ? [one.input, one.x, one.y, one.buttons, one.clicks] : one))
  assert.deepEqual(seen, [
    ['press', 50, 50, 1, 1],
    ['release', 50, 50, 0, 1],
    ['press', 50, 50, 1, 2],
    ['release', 50, 50, 0, 2],
    ['press', 50, 50, 1, 1],
    ['move', 600, 408, 1, 0],
    ['release', 600, 408, 0, 1],
  ])
})

test('keys go on as keys, and what is composed as text', async () => {
  inputs.length = 0
  const keys = { code: 'KeyA', windowsVirtualKeyCode: 65 }
  await ask('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a', ...keys })
  await ask('Input.dispatchKeyEvent', { type: 'keyUp', key: 'a', ...keys })
  await ask('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'a', modifiers: 2, ...keys })
  await ask('Input.imeSetComposition', { text: '^', selectionStart: 1, selectionEnd: 1 })
  await ask('Input.insertText', { text: 'ê' })
  await until(() => inputs.some(({ input }) => input === 'insert'))
  assert.deepEqual(
    inputs.map((one) => ('text' in one ? [one.input, one.text] : [one.input])),
    [['key-down', 'a'], ['key-up'], ['key-down'], ['compose', '^'], ['compose', 'ê'], ['insert', 'ê']],
  )
})

test('a window is dragged by its title, and closed by its button', async () => {
  acts.length = 0
  await mouse('mousePressed', 200, 70)
  await mouse('mouseMoved', 230, 90)
  await mouse('mouseReleased', 230, 90)
  await mouse('mousePressed', 480, 76)
  await mouse('mouseReleased', 480, 76)
  await until(() => acts.some(({ act }) => act === 'close'))
  assert.deepEqual(acts, [
    { act: 'activate', window: 1 },
    { act: 'place', window: 1, bounds: { ...WINDOW.bounds, x: 130, y: 80 } },
    { act: 'close', window: 1 },
  ])
})

test('a window with an open question takes nothing, and Escape gives the refusal', async () => {
  const buttons = ['Fermer', 'Annuler']
  const texts = { title: 'Kivo Desktop', message: 'Fermer ?', detail: '' }
  const question: DeskQuestion = {
    id: 3,
    kind: 'message',
    window: 1,
    ...texts,
    buttons,
    defaultButton: 0,
    cancelButton: 1,
  }
  state.questions = [question]
  for (const listener of listeners) listener()
  await until(() => evaluate<boolean>("document.activeElement.textContent === 'Fermer'"))
  inputs.length = 0
  acts.length = 0
  await mouse('mousePressed', 120, 380)
  await mouse('mouseReleased', 120, 380)
  await evaluate("document.querySelector('.question button').focus()")
  await ask('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 })
  await until(() => acts.length > 0)
  assert.deepEqual(acts, [{ act: 'answer', question: 3, button: 1, checked: false, paths: [] }])
  assert.deepEqual(inputs, [])
  state.questions = []
  for (const listener of listeners) listener()
})

test('a dropped file is stored under its own name, whatever that name tries', async () => {
  const post = `fetch('file?name=' + encodeURIComponent('../../notes.txt'), { method: 'POST', body: 'été' }).then((a) => a.text())`
  const path = await evaluate<string>(post)
  assert.match(path, /\/kivo-dropped-\w+\/\w+\/notes\.txt$/)
  assert.equal(readFileSync(path, 'utf8'), 'été')
})

test('pictures flow only while a page looks, and nobody gets in without the token', async () => {
  assert.equal(watchers, 1)
  const { targetInfos } = await browser.ask<{ targetInfos: { targetId: string; type: string }[] }>('Target.getTargets')
  for (const { targetId, type } of targetInfos) {
    if (type === 'page') await browser.ask('Target.closeTarget', { targetId })
  }
  await until(() => watchers === 0)
  assert.equal((await fetch(new URL('/', desk.address))).status, 404)
  assert.equal((await fetch(desk.address)).status, 200)
})
