/*
 * Runs the desk's server and a real browser against a host made of plain variables, and checks
 * both directions: what the page shows of a state, and which acts and inputs come back from mouse,
 * keys, menus and dialogs. The tests share one page, one `state` and the recording arrays, so
 * their order matters, and several empty an array before they compare its whole content. To show
 * something new, a test changes `state` and then calls the listeners, which makes the server send
 * it. The last test closes the page.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { createCanvas } from '@napi-rs/canvas'
import { Browser } from '../chromium/browser.ts'
import type { DeskAct, DeskHost, DeskInput, DeskMenuItem, DeskQuestion, DeskState, DeskWindow } from './model.ts'
import { type Desk, serveDesk } from './server.ts'

/** A window with one green view. */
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
/**
 * The host returns this same object each time, so tests change it in place. A change reaches the
 * open page once the listeners run.
 */
const state: DeskState = {
  size: { width: 1000, height: 700 },
  displays: [{ x: 0, y: 0, width: 1000, height: 700 }],
  windows: [WINDOW],
  menus: [],
  questions: [],
  notices: [],
  trays: [],
}
/**
 * Holds the acts other than `screen`. Sizes go to their own list, because the page reports them at
 * its own time and they would disturb comparisons of the whole list.
 */
const acts: DeskAct[] = []
const sizes: DeskAct[] = []
const inputs: DeskInput[] = []
const listeners = new Set<() => void>()
/**
 * Rises with each `watch` and falls when the returned function runs, so it tells how many views
 * are being sent at the moment.
 */
let watchers = 0
/**
 * Replaced through `onOpen`, which the server calls when a message shows that the person acts. A
 * call before that fails the test.
 */
let open: (address: string) => void = () => assert.fail('The person did nothing yet')

const host: DeskHost = {
  state: () => state,
  onChange(listener) {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
  // Any view gets one still picture in pure green, the colour that the first test looks for.
  watch(contents, listener) {
    watchers += 1
    const canvas = createCanvas(400, 300)
    const context = canvas.getContext('2d')
    context.fillStyle = '#00ff00'
    context.fillRect(0, 0, 400, 300)
    // Delivers only after `watch` has returned, because the server takes the view's `stop` from
    // the return value.
    setImmediate(listener, { contents, type: 'image/png', data: canvas.toBuffer('image/png') })
    return () => {
      watchers -= 1
    }
  },
  // The server calls the returned function when a page closes, so there must be one although
  // nothing is copied here.
  onCopy: () => () => undefined,
  onOpen(listener) {
    open = listener
    return () => undefined
  },
  act: (act) => (act.act === 'screen' ? sizes : acts).push(act),
  // Has to return a promise, because the server attaches a `catch` to the result.
  input: async (input) => {
    inputs.push(input)
  },
  evaluate: async () => undefined,
}

const profile = mkdtempSync(join(tmpdir(), 'kivo-desk-test-'))
const browser = new Browser()
let desk: Desk
let session = ''

/**
 * Reads `session` at the time of the call, so it reaches the page only after `before` has attached
 * to it.
 */
const ask = <Result>(method: string, params: object = {}) => browser.ask<Result>(method, params, session)

/**
 * Waits for a promise if the expression gives one, and returns a plain copy of the value, so
 * expressions must end in something that JSON can hold and not in an element.
 */
async function evaluate<Result>(expression: string): Promise<Result> {
  const { result } = await ask<{ result: { value: Result } }>('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  })
  return result.value
}

/**
 * Asks up to 1000 times with 30 ms between, so it gives up after 30 seconds at the earliest. The
 * failure shows the source of the condition and what the host has recorded, since the condition
 * alone rarely tells what came instead.
 */
async function until(sees: () => boolean | Promise<boolean>): Promise<void> {
  for (let turn = 0; turn < 1000; turn++) {
    if (await sees()) return
    await wait(30)
  }
  assert.fail(`Never happened: ${sees}\n${JSON.stringify({ acts, inputs })}`)
}

async function mouse(type: string, x: number, y: number, clickCount = 1): Promise<void> {
  // The buttons still held after the event: none after a release, the left one for a press or a
  // move. This is what makes a move between press and release a drag.
  const buttons = type === 'mouseReleased' ? 0 : 1
  await ask('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons, clickCount })
}

async function key(name: string, code = 0): Promise<void> {
  // A single character types itself and Enter types a carriage return. Other names, such as
  // ArrowDown, send no text.
  const text = name.length === 1 ? { text: name } : name === 'Enter' ? { text: '\r' } : {}
  await ask('Input.dispatchKeyEvent', { type: 'keyDown', key: name, code: name, windowsVirtualKeyCode: code, ...text })
  await ask('Input.dispatchKeyEvent', { type: 'keyUp', key: name, code: name, windowsVirtualKeyCode: code })
}

before(async () => {
  // Set before the page is first requested, because the server chooses the page's language then,
  // and later tests look for French texts.
  process.env.LANGUAGE = 'fr_FR'
  desk = await serveDesk(host)
  browser.start({ profile, languages: ['fr-FR'] })
  const { targetId } = await browser.ask<{ targetId: string }>('Target.createTarget', { url: desk.address })
  const attached = await browser.ask<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })
  session = attached.sessionId
  // The page is 40 pixels higher than the desk of 700, because the panel takes that part.
  const metrics = { width: 1000, height: 740, deviceScaleFactor: 1, mobile: false }
  await ask('Emulation.setDeviceMetricsOverride', metrics)
  // The function is missing until the page's script has run, which counts as not drawn yet.
  await until(() => evaluate<boolean>('globalThis.deskIsDrawn?.() ?? false'))
})

// The browser ends first, because it still uses the server and the profile folder that are removed
// after it.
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
  // Drops the opacity and keeps red, green and blue.
  const colour = (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data].slice(0, 3)
  // The view starts at 100 + 0 and 60 + 32, so it covers x from 100 to 500 and y from 92 to 392.
  // The first two points lie near opposite corners inside it, the third in the title bar above.
  assert.deepEqual(colour(110, 100), [0, 255, 0])
  assert.deepEqual(colour(490, 380), [0, 255, 0])
  assert.notDeepEqual(colour(110, 85), [0, 255, 0])
})

test('a page hears once that the pointer has left it, and the runtime which colours the person has', async () => {
  // Holds only while no earlier test has made the person act: the page has reported its colours
  // and nothing else.
  assert.deepEqual(acts, [{ act: 'colours', dark: false }])
  await ask('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: 'dark' }] })
  await until(() => acts.length > 1)
  assert.deepEqual(acts[1], { act: 'colours', dark: true })
  // The window begins at x = 100, so 150 is inside and both 20 and 10 are outside. The second move
  // outside must not give another `leave`.
  for (const x of [150, 20, 10, 150]) await mouse('mouseMoved', x, 142)
  await until(() => inputs.length > 2)
  assert.deepEqual(
    inputs.map(({ input }) => input),
    ['move', 'leave', 'move'],
  )
})

test('the screen gets the size that the page has, once that stands still', async () => {
  const resize = async (width: number, height: number) => {
    await ask('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false })
    // Waits for the report of this width, because the page sends it some time after the change.
    await until(() => sizes.some((size) => 'width' in size && size.width === width))
  }
  await resize(1300, 840)
  assert.deepEqual(sizes.at(-1), { act: 'screen', width: 1300, height: 800 })
  // Many such events come while a person drags the edge of the browser's window. The page tells only the last size.
  sizes.length = 0
  // The promise keeps the page waiting for 300 ms after the three events, so that a surplus report
  // would have come before the count.
  await evaluate(`for (let step = 0; step < 3; step++) dispatchEvent(new Event('resize'))
    new Promise((resolve) => setTimeout(resolve, 300))`)
  await until(() => sizes.length > 0)
  assert.equal(sizes.length, 1)
  // Restores the size on which the coordinates of the later tests rely.
  await resize(1000, 740)
})

test('a double click arrives with its buttons and counts, and a drag keeps its own window', async () => {
  // Inputs are relative to the view, whose corner is at (100, 92): the press at (150, 142) arrives
  // as (50, 50). The drag ends at (700, 500), outside the window, and must still arrive there, as
  // (600, 408).
  inputs.length = 0
  for (const click of [1, 2]) {
    await mouse('mousePressed', 150, 142, click)
    await mouse('mouseReleased', 150, 142, click)
  }
  await mouse('mousePressed', 150, 142)
  await mouse('mouseMoved', 700, 500)
  await mouse('mouseReleased', 700, 500)
  // The third release is the last event sent, so the list is complete once it is there.
  await until(() => inputs.filter(({ input }) => input === 'release').length === 3)
  // An input without clicks stays whole, so an unexpected one shows up in the comparison.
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
  // This press carries a modifier and no text, so it must arrive as a bare `key-down`, while the
  // first one brings its “a”.
  await ask('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'a', modifiers: 2, ...keys })
  await ask('Input.imeSetComposition', { text: '^', selectionStart: 1, selectionEnd: 1 })
  await ask('Input.insertText', { text: 'ê' })
  await until(() => inputs.some(({ input }) => input === 'insert'))
  assert.deepEqual(
    inputs.map((one) => ('text' in one ? [one.input, one.text] : [one.input])),
    [['key-down', 'a'], ['key-up'], ['key-down'], ['compose', '^'], ['compose', 'ê'], ['insert', 'ê']],
  )
})

// The title bar covers y from 60 to 92. A drag from (200, 70) to (230, 90) moves the window by 30
// and 20, from (100, 60) to (130, 80). The host only records that, so the window is drawn at its
// old place again and its close button is still found at (480, 76).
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
    { act: 'point', x: 230, y: 90 },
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
  // The focus on the default button shows that the question has appeared.
  await until(() => evaluate<boolean>("document.activeElement.textContent === 'Fermer'"))
  inputs.length = 0
  acts.length = 0
  // This point lies inside the view, so without the question the click would arrive as a press and
  // a release.
  await mouse('mousePressed', 120, 380)
  await mouse('mouseReleased', 120, 380)
  // The click may have moved the focus, and Escape has to reach the question.
  await evaluate("document.querySelector('.question button').focus()")
  await ask('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 })
  await until(() => acts.length > 0)
  assert.deepEqual(acts, [{ act: 'answer', question: 3, button: 1, checked: false, paths: [] }])
  assert.deepEqual(inputs, [])
  state.questions = []
  for (const listener of listeners) listener()
})

test('a dialog for paths lists what is there, takes what is typed, and stays open with a reason', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-paths-'))
  after(() => rmSync(folder, { recursive: true }))
  for (const name of ['shop', '.hidden']) mkdirSync(join(folder, name))
  for (const name of ['file 10.md', 'file 2.md', 'photo.png']) writeFileSync(join(folder, name), '')
  // Hides the outer `open` within this test. Each call shows a dialog with a new id, 11, 12 and
  // 13, so that the wait below can't mistake the previous dialog for the new one. It also waits
  // for rows, because the page asks for the list separately.
  const open = async (question: Partial<DeskQuestion>) => {
    const texts = { title: 'Fichiers', message: '', detail: '', buttons: ['Annuler', 'Choisir'] }
    const path = { path: folder, defaultButton: 1, cancelButton: 0 }
    state.questions = [{ id: (state.questions[0]?.id ?? 10) + 1, kind: 'open', ...texts, ...path, ...question }]
    for (const listener of listeners) listener()
    const shown = () => evaluate<string>("[...document.querySelectorAll('.row')].map((row) => row.textContent).join()")
    const { id } = state.questions[0] as DeskQuestion
    await until(
      async () =>
        (await evaluate<boolean>(`!!document.querySelector('[data-question="${id}"]')`)) && (await shown()) !== '',
    )
    // An Enter that comes too early was meant for the page below, so it must choose nothing.
    await key('Enter', 13)
    // After this pause the dialog accepts Enter, on which the steps after `open` rely.
    await wait(450)
    acts.length = 0
    return shown()
  }
  const field = "document.querySelector('.paths input')"
  // Selects the old path first, so that the inserted text replaces it. A relative path starts at
  // the dialog's folder.
  const choose = async (path: string) => {
    await evaluate(`${field}.select()`)
    await ask('Input.insertText', { text: path })
    await key('Enter', 13)
  }
  const says = (text: string) =>
    until(() => evaluate<boolean>(`document.querySelector('.said').textContent.includes(${JSON.stringify(text)})`))
  const answers = async (...paths: string[]) => {
    await until(() => acts.some(({ act }) => act === 'answer'))
    // Compares only the fields given here, so the question's id and `checked` may have any value.
    assert.partialDeepStrictEqual(acts, [{ act: 'answer', button: 1, paths }])
  }

  // Folders come first, the hidden one is left out, and numbers count by value: 2 before 10.
  assert.equal(await open({ folders: true }), 'shop,file 2.md,file 10.md,photo.png')
  await choose(`${folder}/nowhere`)
  await says('Il n’y a pas de dossier')
  await choose('photo.png')
  await says('est un fichier')
  assert.deepEqual(acts, [])
  await choose('shop')
  await answers(join(folder, 'shop'))

  const filters = [{ name: 'Notes', extensions: ['md'] }]
  // The filter removes `photo.png` but not the folder, through which the person may still go.
  assert.equal(await open({ filters, several: true }), 'shop,file 2.md,file 10.md')
  await key('ArrowDown', 40)
  await key('f', 70)
  assert.equal(await evaluate(`${field}.value`), join(folder, 'file 2.md'))
  await key('Enter', 13)
  await answers(join(folder, 'file 2.md'))

  // A file is replaced only after a confirmation. A name without an extension gets one.
  await open({ kind: 'save', filters, path: join(folder, 'file 2.md') })
  // The second Enter must not pass for the confirmation, so the file's name is still refused and
  // no act is sent.
  for (let time = 0; time < 2; time++) await key('Enter', 13)
  await says('existe déjà')
  assert.deepEqual(acts, [])
  await choose(`${folder}/shop/new`)
  await answers(join(folder, 'shop/new.md'))
  state.questions = []
  for (const listener of listeners) listener()
})

test('a dropped folder comes whole, and what is pasted comes before what is typed after it', async () => {
  inputs.length = 0
  const folder = mkdtempSync(join(tmpdir(), 'kivo-drop-'))
  after(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'a/b'), { recursive: true })
  writeFileSync(join(folder, 'a/b/é.txt'), 'été')
  const data = { items: [], files: [join(folder, 'a')], dragOperationsMask: 1 }
  // The page gets the events in the order of a real drag, at a point that is (50, 50) in the view.
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await ask('Input.dispatchDragEvent', { type, x: 150, y: 142, data })
  }
  await until(() => inputs.some(({ input }) => input === 'drop'))
  const drop = inputs.find((one) => one.input === 'drop')
  assert.partialDeepStrictEqual(drop, { window: 1, x: 50, y: 50 })
  // The path leads to the stored copy of `a` itself, with its inner folders below. The accents
  // show that names and contents survive the way through the address and the request.
  assert.equal(readFileSync(join(drop?.files[0] ?? '', 'b/é.txt'), 'utf8'), 'été')

  inputs.length = 0
  // A file of a million characters takes a while to store, and the key follows at once. The key
  // must wait for it, or the order below would be reversed.
  await evaluate(`(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['x'.repeat(1e6)], 'notes.txt'))
    document.getElementById('keys').dispatchEvent(new ClipboardEvent('paste', { clipboardData }))
  })()`)
  await key('a', 65)
  await until(() => inputs.some(({ input }) => input === 'key-up'))
  assert.deepEqual(
    inputs.map(({ input }) => input),
    ['paste', 'key-down', 'key-up'],
  )
  assert.match(inputs.find((one) => one.input === 'paste')?.files?.[0] ?? '', /notes\.txt$/)
})

test('a dropped file is stored under its own name, whatever that name tries', async () => {
  // The server drops the `..` parts and keeps `notes.txt`. Without `into`, it puts the file in a
  // new folder with a random name, which is the second `\w+` below.
  const post = `fetch('file?name=' + encodeURIComponent('../../notes.txt'), { method: 'POST', body: 'été' }).then((a) => a.text())`
  const path = await evaluate<string>(post)
  assert.match(path, /\/kivo-dropped-\w+\/\w+\/notes\.txt$/)
  assert.equal(readFileSync(path, 'utf8'), 'été')
})

test('an address that leaves the application opens beside the page in which the person acts', async () => {
  const before = inputs.length
  await mouse('mousePressed', 150, 142)
  await mouse('mouseReleased', 150, 142)
  // The server registers this page for `open` before it passes the input on, so once the input is
  // here, `open` leads to this page.
  await until(() => inputs.length > before)
  open(`${desk.address}desk.css`)
  const targets = () => browser.ask<{ targetInfos: { url: string; targetId: string }[] }>('Target.getTargets')
  let targetId: string | undefined
  await until(async () => {
    targetId = (await targets()).targetInfos.find(({ url }) => url.endsWith('desk.css'))?.targetId
    return targetId !== undefined
  })
  await browser.ask('Target.closeTarget', { targetId })
})

test('a submenu stays while the pointer crosses another entry on its way there', async () => {
  const entry = (id: number, items?: DeskMenuItem[]): DeskMenuItem => {
    return {
      id,
      kind: items ? 'submenu' : 'normal',
      label: `Entry ${id}`,
      enabled: true,
      checked: false,
      ...(items && { items }),
    }
  }
  state.menus = [{ id: 5, x: 600, y: 400, items: [entry(1, [entry(2)]), entry(3, [entry(4)])] }]
  for (const listener of listeners) listener()
  // Joins the last characters of the labels in the order of the page: “13” means that entries 1
  // and 3 are shown and no submenu is.
  const shown = `[...document.querySelectorAll('.item')].map((item) => item.children[1].textContent.at(-1)).join('')`
  await until(async () => (await evaluate(shown)) === '13')
  /** Moves the pointer over these entries without a stop. */
  const cross = (...ids: number[]) =>
    evaluate(`for (const id of ${JSON.stringify(ids)}) {
      const item = [...document.querySelectorAll('.item')].find((item) => item.textContent.includes('Entry ' + id))
      for (const element of [item.parentElement, item]) element.dispatchEvent(new PointerEvent('pointerenter'))
    }`)
  // Entry 2 exists only while the submenu of entry 1 is open, and the loop looks for it in the
  // same run, so entry 1 must open at once. Entry 3 is merely crossed, and even 400 ms later its
  // submenu must not have replaced the other.
  await cross(1, 3, 2)
  await wait(400)
  assert.equal(await evaluate(shown), '132')
  // Now the pointer stays on entry 3, so its submenu takes the place of the first.
  await cross(3)
  await until(async () => (await evaluate(shown)) === '134')
  state.menus = []
  for (const listener of listeners) listener()
})

test('a notice goes after a while, but not from under the pointer', async () => {
  const heard = () => acts.filter(({ act }) => act === 'notice')
  state.notices = [{ id: 4, title: 'Terminé', body: 'boutique', actions: [] }]
  for (const listener of listeners) listener()
  const middle = `(() => {
    const box = document.querySelector('.notice')?.getBoundingClientRect()
    return box && { x: box.x + box.width / 2, y: box.y + box.height / 2 }
  })()`
  await until(async () => (await evaluate(middle)) !== null && (await evaluate(middle)) !== undefined)
  const { x, y } = await evaluate<{ x: number; y: number }>(middle)
  // Finishes the animation of the notice at once, and returns how many there were.
  const end = `document.querySelector('.notice').getAnimations().map((animation) => animation.finish()).length`
  await mouse('mouseMoved', x, y)
  // No animation is left under the pointer, so the time of the notice doesn't run.
  await until(async () => (await evaluate(end)) === 0)
  assert.deepEqual(heard(), [])
  await mouse('mouseMoved', 20, 10)
  // The expression also finishes the one animation it counts, so the notice closes without its
  // full time.
  await until(async () => (await evaluate(end)) === 1)
  await until(() => heard().length > 0)
  assert.deepEqual(heard(), [{ act: 'notice', notice: 4, action: 'close' }])
  state.notices = []
  for (const listener of listeners) listener()
})

// Must stay last, because it closes the page that the other tests use. When its connection ends,
// the server stops the views it watched for it, which brings `watchers` from 1 to 0.
test('pictures flow only while a page looks, and nobody gets in without the token', async () => {
  assert.equal(watchers, 1)
  const { targetInfos } = await browser.ask<{ targetInfos: { targetId: string; type: string }[] }>('Target.getTargets')
  for (const { targetId, type } of targetInfos) {
    if (type === 'page') await browser.ask('Target.closeTarget', { targetId })
  }
  await until(() => watchers === 0)
  // The token is the first part of the path, so `/` alone finds nothing, while the full address
  // still answers after the pages are gone.
  assert.equal((await fetch(new URL('/', desk.address))).status, 404)
  assert.equal((await fetch(desk.address)).status, 200)
})
