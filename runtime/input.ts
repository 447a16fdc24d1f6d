import { devNull } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { copies, copyAll, openClipboard, readAll } from './clipboard.ts'
import type { DeskInput, Modifiers, Rect } from './desk/model.ts'
import { deskChanged, servePages } from './desk-host.ts'
import { raise } from './events.ts'
import { pressGlobalShortcut } from './global-shortcut.ts'
import { acceleratorOf, keyNumber } from './keys.ts'
import { offerFiles } from './paste.ts'
import { pointer } from './system.ts'
import { type WebContents, webContents } from './web-contents.ts'
import { BaseWindow } from './windows.ts'

type Mouse = Extract<DeskInput, { clicks: number }>
type Wheel = Extract<DeskInput, { input: 'wheel' }>
type Key = Extract<DeskInput, { input: 'key-down' | 'key-up' }>
type DragInput = { window: number; x: number; y: number }

interface Hit {
  window: BaseWindow
  contents: WebContents
  /** The place in the page's own pixels. */
  x: number
  y: number
}

/** How long input waits until a page has received its focus, or has answered whether the window can be dragged. */
const ANSWER_MS = 250
/** How long a caller of `input` waits for a page that doesn't answer. */
const HANDLED_MS = 2000
/** How long the paste key waits until the data is on the clipboard. An earlier key would paste older data. */
const COPIED_MS = 15_000

/** The page or the window's drag in which the current press began. It gets all mouse events until the release. */
let held: { contents?: WebContents; drag?: { window: BaseWindow; x: number; y: number; from: Rect } } = {}
let queue: Promise<unknown> = Promise.resolve()
/** The page under the pointer. */
let under: WebContents | undefined

function bits({ alt, control, meta, shift }: Modifiers): number {
  return (alt ? 1 : 0) + (control ? 2 : 0) + (meta ? 4 : 0) + (shift ? 8 : 0)
}

function names({ alt, control, meta, shift }: Modifiers, ...more: string[]): string[] {
  return [
    ...(shift ? ['shift'] : []),
    ...(control ? ['control'] : []),
    ...(alt ? ['alt'] : []),
    ...(meta ? ['meta'] : []),
    ...more,
  ]
}

/** Finds the page at a place in a window's content. The topmost view gets all input, even if it is transparent. */
function find(input: { window: number; x: number; y: number }): Hit | undefined {
  const window = BaseWindow.fromId(input.window)
  if (!window) return undefined
  const views = window.describe().views.filter((view) => view.visible)
  const inside = ({ x, y, width, height }: Rect) =>
    input.x >= x && input.x < x + width && input.y >= y && input.y < y + height
  const view = held.contents
    ? views.find((candidate) => candidate.contents === held.contents?.id)
    : views.findLast((candidate) => inside(candidate.bounds))
  const contents = view && webContents.fromId(view.contents)
  if (!contents) return undefined
  const { zoom } = contents.page.look
  return { window, contents, x: (input.x - view.bounds.x) / zoom, y: (input.y - view.bounds.y) / zoom }
}

/** Notifies the previous page that the pointer has left it. Otherwise its hover styles would stay. */
function passOver(contents: WebContents | undefined): void {
  if (under === contents) return
  const outside = { type: 'mouseMoved', x: -1, y: -1, button: 'none' }
  if (under && !under.isDestroyed()) under.page.tell('Input.dispatchMouseEvent', outside)
  under = contents
  if (contents) return
  pointer.cursor = 'default'
  deskChanged()
}

async function isDragRegion({ contents, x, y }: Hit): Promise<boolean> {
  const expression = `(() => {
    for (let element = document.elementFromPoint(${x}, ${y}); element; element = element.parentElement) {
      const region = getComputedStyle(element).getPropertyValue('app-region')
      if (region === 'drag' || region === 'no-drag') return region === 'drag'
    }
    return false
  })()`
  const asked = contents.page.evaluate(expression, 'bridge').catch(() => false)
  return (await Promise.race([asked, sleep(ANSWER_MS, false, { ref: false })])) === true
}

/** Handles a press on a part of the page that acts as the window's title bar. The page gets no event. */
function startDrag({ window }: Hit, { x, y, clicks }: Mouse): void {
  if (clicks !== 2) {
    held = { drag: { window, x, y, from: window.getBounds() } }
    return
  }
  if (window.isMaximized()) window.unmaximize()
  else if (window.isMaximizable()) window.maximize()
}

function drag({ input, x, y }: Mouse): void {
  const { drag: dragged } = held
  if (input === 'release') held = {}
  if (!dragged || input !== 'move' || dragged.window.isDestroyed()) return
  const { from } = dragged
  dragged.window.setBounds({ x: from.x + x - dragged.x, y: from.y + y - dragged.y })
}

function heldButton(buttons: number): Mouse['button'] {
  return buttons & 1 ? 'left' : buttons & 2 ? 'right' : buttons & 4 ? 'middle' : 'none'
}

const MOUSE = {
  press: ['mouseDown', 'mousePressed'],
  release: ['mouseUp', 'mouseReleased'],
  move: ['mouseMove', 'mouseMoved'],
} as const

async function mouse(input: Mouse): Promise<unknown> {
  const stands = BaseWindow.fromId(input.window)?.describe()
  if (stands) {
    pointer.x = stands.bounds.x + stands.content.x + input.x
    pointer.y = stands.bounds.y + stands.content.y + input.y
  }
  if (held.drag) return drag(input)
  const hit = find(input)
  passOver(hit?.contents)
  if (!hit) return undefined
  const { window, contents, x, y } = hit
  if (input.input === 'press') {
    window.focus()
    if (input.button === 'left' && (await isDragRegion(hit))) return startDrag(hit, input)
    contents.focus()
    const { zoom } = contents.page.look
    if (input.button === 'right') contents.menuPress = { x: Math.round(x * zoom), y: Math.round(y * zoom) }
    await tellFocus(contents)
    held = { contents }
  }
  const [type, told] = MOUSE[input.input]
  if (input.input === 'release') {
    if (input.buttons === 0) held = {}
    // The page gets these buttons, too, and the browser then moves through its history unless the page prevents that.
    if (input.button === 'back') raise(window, 'app-command', {}, 'browser-backward')
    if (input.button === 'forward') raise(window, 'app-command', {}, 'browser-forward')
  }
  const { buttons, clicks } = input
  // A move selects text only if it names the pressed button.
  const button = input.input === 'move' ? heldButton(buttons) : input.button
  const event = { type, x, y, button, clickCount: clicks, modifiers: names(input) }
  raise(contents, 'input-event', {}, event)
  if (raise(contents, 'before-mouse-event', {}, event)) return undefined
  return {
    handled: contents.page.ask('Input.dispatchMouseEvent', {
      type: told,
      x,
      y,
      button,
      buttons,
      clickCount: clicks,
      modifiers: bits(input),
    }),
  }
}

function wheel(input: Wheel): unknown {
  const hit = find(input)
  if (!hit) return undefined
  const { contents, x, y } = hit
  const { deltaX, deltaY } = input
  raise(contents, 'input-event', {}, { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers: names(input) })
  if (input.control && deltaY !== 0) raise(contents, 'zoom-changed', {}, deltaY < 0 ? 'in' : 'out')
  const params = { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers: bits(input) }
  return { handled: contents.page.ask('Input.dispatchMouseEvent', params) }
}

/** The last change of focus that input has waited for. */
let waitedFor: Promise<unknown> | undefined

/** Waits until the page knows that it is focused. A busy page delays only one input. */
async function tellFocus({ page: { focusTold } }: WebContents): Promise<void> {
  if (waitedFor === focusTold) return
  waitedFor = focusTold
  await Promise.race([focusTold, sleep(ANSWER_MS, undefined, { ref: false })])
}

/** Returns the focused page of the focused window. */
function focusedPage(): WebContents | undefined {
  return webContents.getAllWebContents().find((contents) => contents.isFocused())
}

async function key(input: Key): Promise<unknown> {
  // A global shortcut reaches no page. While it is held down, it is triggered repeatedly, as on a real system.
  if (input.input === 'key-down' && pressGlobalShortcut(acceleratorOf(input))) return undefined
  const before = focusedPage()
  if (before) await tellFocus(before)
  const contents = focusedPage()
  if (!contents) return undefined
  const { key: name, code, text, repeat, shift, control, alt, meta } = input
  const down = input.input === 'key-down'
  const modifiers = names(input, ...(repeat ? ['isautorepeat'] : []))
  const held = { shift, control, alt, meta, modifiers, isAutoRepeat: repeat, isComposing: false, location: 0 }
  const press = { type: down ? 'keyDown' : 'keyUp', key: name, code, ...held }
  if (raise(contents, 'before-input-event', {}, press)) return undefined
  raise(contents, 'input-event', {}, { type: down ? 'rawKeyDown' : 'keyUp', modifiers })
  if (down && text) raise(contents, 'input-event', {}, { type: 'char', modifiers })
  return {
    handled: contents.page.ask('Input.dispatchKeyEvent', {
      type: down ? (text ? 'keyDown' : 'rawKeyDown') : 'keyUp',
      key: name,
      code,
      windowsVirtualKeyCode: keyNumber(name, code),
      modifiers: bits(input),
      autoRepeat: repeat,
      ...(text && { text }),
    }),
  }
}

/** The page over which the person drags files. Before the drop, it may know only that there are files, not which. */
let hovered: WebContents | undefined

function endHover(): void {
  // A cancelled drag sends no event to the page, so the pointer leaves the page instead.
  if (hovered && !hovered.isDestroyed()) tellDrag({ contents: hovered, x: -9, y: -9 }, 'dragOver', [devNull])
  hovered = undefined
}

function tellDrag({ contents, x, y }: Omit<Hit, 'window'>, type: string, files: string[]): Promise<unknown> {
  const data = { items: [], files, dragOperationsMask: 1 }
  return contents.page.ask('Input.dispatchDragEvent', { type, x, y, data }).catch(() => undefined)
}

function hover(input: DragInput): void {
  const hit = find(input)
  if (hovered && hovered !== hit?.contents) endHover()
  if (!hit) return
  tellDrag(hit, hovered ? 'dragOver' : 'dragEnter', [devNull])
  hovered = hit.contents
}

function drop(input: DragInput & { files: string[] }): unknown {
  endHover()
  const hit = find(input)
  if (!hit || input.files.length === 0) return undefined
  for (const type of ['dragEnter', 'dragOver']) tellDrag(hit, type, input.files)
  return { handled: tellDrag(hit, 'drop', input.files) }
}

function handle(input: DeskInput): unknown {
  switch (input.input) {
    case 'press':
    case 'release':
    case 'move':
      return mouse(input)
    case 'leave':
      return passOver(undefined)
    case 'wheel':
      return wheel(input)
    case 'key-down':
    case 'key-up':
      return key(input)
    case 'compose': {
      const { text, from, to } = input
      const composition = { text, selectionStart: from, selectionEnd: to }
      return { handled: focusedPage()?.page.ask('Input.imeSetComposition', composition) }
    }
    case 'insert':
      return { handled: focusedPage()?.page.ask('Input.insertText', { text: input.text }) }
    case 'hover':
      return hover(input)
    case 'hover-end':
      return endHover()
    case 'drop':
      return drop(input)
    case 'paste':
      return paste(input)
  }
}

/** True while the data of a paste is written to the application's clipboard. */
let pasted = false

async function paste(input: Extract<DeskInput, { input: 'paste' }>): Promise<unknown> {
  const { copied, files = [], ...stroke } = input
  const all = files.length > 0 ? { 'text/uri-list': uriList(files) } : copied
  if (Object.keys(all).length > 0) {
    pasted = true
    const copying = copyAll(all)
      .catch(() => {})
      .finally(() => {
        pasted = false
      })
    await Promise.race([copying, sleep(COPIED_MS, undefined, { ref: false })])
  }
  const page = focusedPage()?.page
  if (page && files.length > 0)
    await Promise.race([offerFiles(page, files), sleep(HANDLED_MS, undefined, { ref: false })])
  return key({ ...stroke, input: 'key-down', repeat: false })
}

/** Returns a list of files in the format in which file managers copy them. */
function uriList(files: readonly string[]): string {
  return Buffer.from(files.map((file) => `${pathToFileURL(file).href}\r\n`).join('')).toString('base64')
}

servePages({
  onCopy(listener) {
    const tell = () => {
      // The person has just pasted this data themselves, and has it in more formats.
      if (!pasted) readAll().then(listener, () => {})
    }
    copies.on('changed', tell)
    openClipboard().catch(() => {})
    return () => copies.off('changed', tell)
  },
  watch(contents, listener) {
    const page = webContents.fromId(contents)?.page
    if (!page) return () => {}
    return page.look.watch((data) =>
      listener({ contents, type: page.look.isTransparent ? 'image/png' : 'image/jpeg', data }),
    )
  },
  async input(input) {
    // Inputs are handled in order, but none waits for the page's reaction to the one before. A busy page would block
    // them all.
    const turn = queue.then(() => handle(input))
    queue = turn.catch(() => {})
    const done = await turn
    if (typeof done !== 'object' || done === null || !('handled' in done)) return
    const handled = Promise.resolve(done.handled).catch(() => {})
    await Promise.race([handled, sleep(HANDLED_MS, undefined, { ref: false })])
  },
  async evaluate(contents, expression) {
    const page = webContents.fromId(contents)?.page
    if (!page) throw new Error('The page is gone')
    return page.evaluate(expression, 'bridge')
  },
})
deskChanged()
