import assert from 'node:assert/strict'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { app, BaseWindow, clipboard, globalShortcut, screen, WebContentsView } from 'electron'
import { browser } from '../chromium/browser.ts'
import type { Page } from '../chromium/page.ts'
import type { DeskInput } from '../desk/model.ts'
import { deskHost } from '../desk-host.ts'
import { serve, tell } from './site.ts'

app.setPath('userData', process.env.STORY_FOLDER ?? '')

const none = { shift: false, control: false, alt: false, meta: false }

async function press(window: BaseWindow, x: number, y: number): Promise<void> {
  const hand = { window: window.id, x, y, button: 'left', clicks: 1, ...none } as const
  await deskHost.input({ ...hand, input: 'press', buttons: 1 })
  await deskHost.input({ ...hand, input: 'release', buttons: 0 })
}

async function type(key: string, held: Partial<typeof none> = {}): Promise<void> {
  const command = held.control || held.alt
  const stroke = { key, code: `Key${key.toUpperCase()}`, repeat: false, ...none, ...held }
  const down: DeskInput = { input: 'key-down', ...stroke }
  await deskHost.input(command ? down : { ...down, text: key })
  await deskHost.input({ input: 'key-up', ...stroke })
}

const PAGE = `<style>body { margin: 0 } header { height: 40px; app-region: drag } header button { app-region: no-drag }
  input { display: block; width: 200px; height: 40px }</style>
<header><button>x</button></header><input value="ab"><a href="/link" title="t">link</a>
<script>
  log = []
  for (const name of ['focus', 'blur']) addEventListener(name, () => log.push(name))
  document.querySelector('input').addEventListener('focus', () => log.push('field'))
  for (const name of ['mousedown', 'keydown']) addEventListener(name, (event) => log.push(name + (event.key ?? '')))
  document.addEventListener('mouseleave', () => log.push('left'))
  addEventListener('paste', ({ clipboardData }) => log.push(...[...clipboardData.files].map(({ name }) => name)))
  const link = document.querySelector('a')
  link.addEventListener('dragover', (event) => event.preventDefault())
  for (const name of ['dragenter', 'dragleave', 'drop']) {
    link.addEventListener(name, (event) => {
      event.preventDefault()
      log.push(name + (event.dataTransfer.files[0]?.name ?? ''))
    })
  }
  document.addEventListener('visibilitychange', () => log.push(document.visibilityState))
</script>`

async function story(): Promise<void> {
  const site = await serve({ '/': PAGE })
  const window = new BaseWindow({ x: 100, y: 100, width: 600, height: 400, frame: false })
  const webPreferences = { focusOnNavigation: false, safeDialogs: true }
  const [below, above] = [new WebContentsView({ webPreferences }), new WebContentsView({ webPreferences })]
  for (const view of [below, above]) window.contentView.addChildView(view)
  below.setBounds({ x: 0, y: 0, width: 600, height: 400 })
  above.setBounds({ x: 300, y: 200, width: 300, height: 200 })
  above.setBackgroundColor('#00000000')
  await Promise.all([below, above].map((view) => view.webContents.loadURL(`${site}/`)))
  const page = below.webContents
  const log = (): Promise<string[]> => page.executeJavaScript('log.splice(0)')
  /** Waits until the page has recorded this number of events, and returns them. */
  const told = async (count: number): Promise<string[]> => {
    const heard = await log()
    while (heard.length < count) {
      await sleep(20)
      heard.push(...(await log()))
    }
    return heard
  }
  assert.deepEqual([await page.executeJavaScript('document.hasFocus()'), page.isFocused()], [false, false])

  const inputs: string[] = []
  page.on('input-event', (_event, input) => inputs.push(input.type))
  page.on('before-input-event', (event, input) => {
    inputs.push(`${input.type} ${input.key}`)
    if (input.key === 'q') event.preventDefault()
  })
  await press(window, 50, 60)
  assert.equal(page.isFocused(), true)
  for (const key of ['a', 'q', 'é']) await type(key)
  await type('a', { control: true })
  await type('z')
  assert.equal(await page.executeJavaScript(`document.querySelector('input').value`), 'z')
  assert.deepEqual(await told(7), ['focus', 'mousedown', 'field', 'keydowna', 'keydowné', 'keydowna', 'keydownz'])
  assert.deepEqual(inputs.splice(0).slice(0, 8), [
    'mouseDown',
    'mouseUp',
    'keyDown a',
    'rawKeyDown',
    'char',
    'keyUp a',
    'keyUp',
    'keyDown q',
  ])

  // A global shortcut reaches only the application. It is triggered repeatedly while it is held down.
  let called = 0
  globalShortcut.register('CommandOrControl+Shift+Space', () => called++)
  const stroke = { key: ' ', code: 'Space', ...none, control: true, shift: true }
  for (const repeat of [false, true]) await deskHost.input({ input: 'key-down', repeat, ...stroke })
  await type('k', { alt: true })
  assert.deepEqual([called, await told(1)], [2, ['keydownk']])

  // Data from another program can be pasted, even twice, and the application can read it until the next copy.
  const copied = { 'text/plain': btoa('copied'), 'x-kde-passwordManagerHint': btoa('secret') }
  const secret = 'electron application/osclipboard;format="x-kde-passwordManagerHint"'
  for (let time = 0; time < 2; time++) {
    await deskHost.input({ input: 'paste', copied, key: 'v', code: 'KeyV', ...none, control: true })
  }
  assert.equal(await page.executeJavaScript(`document.querySelector('input').value`), 'zcopiedcopied')
  assert.equal(await clipboard.has(secret), true)
  const copy = new Promise((resolve) => deskHost.onCopy(resolve))
  await clipboard.writeText('é')
  assert.deepEqual(await copy, { 'text/plain': Buffer.from('é').toString('base64') })
  assert.deepEqual([await clipboard.has(secret), await clipboard.readText()], [false, 'é'])
  // Both the application and the page can read copied files.
  await log()
  const file = join(import.meta.dirname, 'site.ts')
  await deskHost.input({ input: 'paste', copied: {}, files: [file], key: 'v', code: 'KeyV', ...none, control: true })
  assert.deepEqual(await told(2), ['keydownv', 'site.ts'])
  const [item] = await clipboard.read()
  assert.equal(await (await item?.getType('text/uri-list'))?.text(), `${pathToFileURL(file).href}\r\n`)

  // A drag selects text.
  const left = { window: window.id, y: 60, button: 'left', clicks: 1, ...none } as const
  await deskHost.input({ ...left, input: 'press', x: 2, buttons: 1 })
  for (const x of [60, 190]) await deskHost.input({ ...left, input: 'move', x, button: 'none', buttons: 1 })
  await deskHost.input({ ...left, input: 'release', x: 190, buttons: 0 })
  assert.equal(await page.executeJavaScript('getSelection().toString()'), 'zcopiedcopied')

  // A page gets files only where it accepts them. Elsewhere a drop does nothing, and the page still works.
  await log()
  const over = { window: window.id, x: 10, y: 90 }
  await deskHost.input({ input: 'hover', ...over })
  await deskHost.input({ input: 'hover', ...over })
  await deskHost.input({ input: 'hover-end', ...over })
  await deskHost.input({ input: 'drop', ...over, files: [file] })
  await deskHost.input({ input: 'drop', ...over, y: 300, files: [file] })
  assert.deepEqual(await told(4), ['dragenter', 'dragleave', 'dragenter', 'dropsite.ts'])
  await type('x')
  assert.equal(await page.executeJavaScript(`document.querySelector('input').value`), 'x')
  await log()
  inputs.length = 0

  // The upper view gets all input in its area, even where it is transparent. With the input it gets the focus.
  await press(window, 400, 260)
  assert.deepEqual([page.isFocused(), above.webContents.isFocused()], [false, true])
  assert.deepEqual((await told(2)).sort(), ['blur', 'left'])
  assert.deepEqual(inputs, [])

  // The header moves the window, but its button does not.
  const hand = { window: window.id, button: 'left', clicks: 1, ...none } as const
  await deskHost.input({ ...hand, input: 'press', x: 200, y: 20, buttons: 1 })
  await deskHost.input({ ...hand, input: 'move', x: 230, y: 10, buttons: 1 })
  await deskHost.input({ ...hand, input: 'release', x: 230, y: 10, buttons: 0 })
  assert.partialDeepStrictEqual(window.getBounds(), { x: 130, y: 90 })
  await press(window, 5, 10)
  assert.deepEqual(await told(3), ['focus', 'field', 'mousedown'])

  await deskHost.input({ input: 'leave' })
  assert.deepEqual(await told(1), ['left'])

  const menu = once(page, 'context-menu')
  const right = { ...hand, x: 10, y: 90, button: 'right' } as const
  await deskHost.input({ ...right, input: 'press', buttons: 2 })
  await deskHost.input({ ...right, input: 'release', buttons: 0 })
  const [, place] = await menu
  assert.partialDeepStrictEqual(place, {
    x: 10,
    y: 90,
    linkURL: `${site}/link`,
    linkText: 'link',
    titleText: 't',
    isEditable: false,
  })

  // The screen has the size that the person has room for. A window outside it is moved inside, until there is room
  // again.
  const far = new BaseWindow({ x: 1100, y: 700, width: 300, height: 200, show: false })
  for (const [width, height, x, y] of [
    [900, 600, 600, 400],
    [1440, 900, 1100, 700],
  ] as const) {
    const changed = once(screen, 'display-metrics-changed')
    deskHost.act({ act: 'screen', width, height })
    const [, display, metrics] = await changed
    assert.deepEqual([display.workArea.width, metrics], [width, ['bounds', 'workArea']])
    assert.deepEqual(far.getBounds(), { x, y, width: 300, height: 200 })
    assert.deepEqual(far.getNormalBounds(), { x: 1100, y: 700, width: 300, height: 200 })
  }
  far.destroy()

  // The dialogs of a page are shown by the system, over the page's window.
  const answer = async (kind: string, given: object) => {
    while (deskHost.state().questions.length === 0) await sleep(10)
    const question = deskHost.state().questions[0]
    assert.partialDeepStrictEqual(question, { kind, window: window.id })
    deskHost.act({ act: 'answer', question: question?.id ?? 0, ...given })
  }
  await log()
  await page.executeJavaScript(`setTimeout(() => log.push(confirm('Sure?')))`)
  await answer('message', { button: 1 })
  const choose = `const field = Object.assign(document.createElement('input'), { type: 'file' })
    field.onchange = () => log.push(field.files[0].name)
    field.click()`
  assert.deepEqual(await told(1), [false])
  // From the second dialog on, the person can mute the page. Its further dialogs are refused.
  await page.executeJavaScript(`setTimeout(() => log.push(confirm('Sure?'), confirm('Really?')))`)
  while (!deskHost.state().questions[0]?.checkbox) await sleep(10)
  await answer('message', { button: 0, checked: true })
  assert.deepEqual(await told(2), [true, false])
  await page.executeJavaScript(`(() => { ${choose} })()`, true)
  await answer('open', { button: 1, paths: [join(import.meta.dirname, 'site.ts')] })
  assert.deepEqual(await told(1), ['site.ts'])

  // Zoom changes the sizes that the page measures, but not the place of a press.
  page.setZoomLevel(page.getZoomLevel() + 2)
  assert.equal(await page.executeJavaScript('innerWidth'), Math.round(600 / 1.44))
  await press(window, 50, 80)
  assert.equal(await page.executeJavaScript('document.activeElement.tagName'), 'INPUT')
  page.setZoomLevel(0)

  // Pictures come while a listener watches.
  const picture = await new Promise<Buffer>((resolve) => {
    const stop = deskHost.watch(page.id, ({ data }) => {
      stop()
      resolve(data)
    })
  })
  assert.equal(picture.readUInt16BE(0), 0xffd8)

  // The last picture after a resize shows the whole page, even if the page is static.
  await above.webContents.executeJavaScript('document.activeElement.blur()')
  let wide = 0
  let pictures = 0
  const stop = deskHost.watch(above.webContents.id, async ({ data }) => {
    const number = ++pictures
    const { width } = await loadImage(data)
    // An earlier picture may take longer to decode.
    if (number === pictures) wide = width
  })
  for (const width of Array.from({ length: 12 }, (_, time) => 300 + 37 * time)) {
    above.setBounds({ x: 0, y: 0, width: width + 10, height: 200 })
    await sleep(width % 30)
    above.setBounds({ x: 0, y: 0, width, height: 200 })
    while (wide !== width) await sleep(10)
  }
  stop()

  // The last change of a page is shown, even if the application was too busy to take the pictures before it.
  const colours: string[] = []
  const end = deskHost.watch(page.id, async ({ data }) => {
    const context = createCanvas(1, 1).getContext('2d')
    context.drawImage(await loadImage(data), 0, -399)
    colours.push(context.getImageData(0, 0, 1, 1).data.subarray(0, 3).join())
  })
  while (colours.length === 0) await sleep(10)
  await page.executeJavaScript(`{
    let blue = 250
    const fade = setInterval(() => {
      blue -= 25
      document.body.style.background = 'rgb(0, 0, ' + blue + ')'
      if (blue === 0) clearInterval(fade)
    }, 20)
  }`)
  for (const until = Date.now() + 500; Date.now() < until; );
  while (colours.at(-1) !== '0,0,0') await sleep(10)
  end()

  // Chromium refuses to film a page that changes its process. A late picture from before must not end the attempts.
  const { ask } = browser
  browser.ask = () => Promise.reject(new Error('Not attached to an active page'))
  let shown = 0
  const leave = deskHost.watch(above.webContents.id, () => shown++)
  await sleep(0)
  browser.ask = ask
  const { page: filmed } = above.webContents as unknown as { page: Page }
  filmed.look.filmed('', 0, { deviceWidth: wide, deviceHeight: 200 })
  while (shown < 2) await sleep(10)
  leave()

  // A window that is shown with `showInactive` doesn't take the focus from another one.
  await log()
  const other = new BaseWindow({ width: 200, height: 200, show: false })
  other.showInactive()
  assert.deepEqual([window.isFocused(), other.isVisible()], [true, true])
  other.focus()
  assert.equal(window.isFocused(), false)
  window.hide()
  assert.deepEqual(await told(2), ['blur', 'hidden'])
  window.show()
  assert.deepEqual((await told(3)).sort(), ['field', 'focus', 'visible'])
  assert.deepEqual(
    deskHost.state().windows.map(({ id, focused }) => [id, focused]),
    [
      [other.id, false],
      [window.id, true],
    ],
  )
  app.quit()
}

tell(story)
