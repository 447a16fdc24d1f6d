import { EventEmitter } from 'node:events'
import type { BaseWindowConstructorOptions, TitleBarOverlay } from 'electron'
import { app } from './app.ts'
import type { DeskWindow, Rect } from './desk/model.ts'
import { others } from './desk/others.ts'
import { addToDesk, deskChanged } from './desk-host.ts'
import { later, raise } from './events.ts'
import { tellSize } from './screen.ts'
import { displayAt, displays, pointer, resizeScreen, sourceIdOf } from './system.ts'
import { View } from './views.ts'
import type { WebContents } from './web-contents.ts'

/** The height of the frame that the desk draws above the content. */
const TITLE_HEIGHT = 30

type State = DeskWindow['state']

/** All windows, from bottom to top. */
const stack: BaseWindow[] = []
let focused: BaseWindow | undefined
let lastId = 0

/** The page that was last notified that it is focused. */
let heard: WebContents | undefined

function tellKeyboard(): void {
  const before = heard
  heard = focused?.keyboard
  if (before === heard) return
  const now = heard
  before?.page.setFocused(false)
  now?.page.setFocused(true)
  later(() => {
    if (before && !before.isDestroyed()) raise(before, 'blur')
    if (now && !now.isDestroyed()) raise(now, 'focus')
  })
}

function setFocused(window: BaseWindow | undefined): void {
  const before = focused
  if (before === window) return
  focused = window
  deskChanged()
  tellKeyboard()
  later(() => {
    if (before && !before.isDestroyed()) raise(before, 'blur')
    if (window && !window.isDestroyed()) raise(window, 'focus')
  })
}

function topmost(): BaseWindow | undefined {
  return stack.findLast((window) => window.isVisible() && !window.isMinimized())
}

export class BaseWindow extends EventEmitter {
  readonly id: number = ++lastId
  contentView: View
  readonly #options: BaseWindowConstructorOptions
  #title: string
  #bounds: Rect
  /** The bounds that the window would have on a larger screen. */
  #wished: Rect | undefined
  #state: State = 'normal'
  /** The state that the window returns to after it was minimised or in full screen. */
  #ownState: State = 'normal'
  #shown = false
  #everShown = false
  #onTop: boolean
  #overlay: TitleBarOverlay | undefined
  #destroyed = false
  #closing = false
  #background: string
  #progress = -1
  /** The page that is focused when the window is. */
  keyboard: WebContents | undefined

  constructor(options: BaseWindowConstructorOptions = {}) {
    super()
    this.#options = options
    this.#title = options.title ?? app.getName()
    this.#background = options.backgroundColor ?? '#ffffff'
    this.#onTop = options.alwaysOnTop === true
    const { titleBarOverlay } = options
    this.#overlay = titleBarOverlay === true ? {} : titleBarOverlay || undefined
    const { width = 800, height = 600 } = options
    const frame = options.useContentSize ? this.#frameHeight() : 0
    this.#bounds = {
      x: options.x ?? Math.round((displayAt(0, 0).bounds.width - width) / 2),
      y: options.y ?? Math.round((displayAt(0, 0).bounds.height - height - frame) / 2),
      width,
      height: height + frame,
    }
    this.contentView = new View()
    this.contentView.window = this
    stack.push(this)
    app.windows.opened(this)
    this.#place()
    if (options.show !== false) this.show()
  }

  static getAllWindows(): BaseWindow[] {
    return [...stack].sort((a, b) => a.id - b.id)
  }

  static getFocusedWindow(): BaseWindow | null {
    return focused ?? null
  }

  static fromId(id: number): BaseWindow | null {
    return stack.find((window) => window.id === id) ?? null
  }

  #frameHeight(): number {
    const { frame = true, titleBarStyle = 'default' } = this.#options
    return frame && titleBarStyle === 'default' ? TITLE_HEIGHT : 0
  }

  /** Fits the root view into the window's content. */
  #place(): void {
    const { width, height } = this.getBounds()
    this.contentView.setBounds({ x: 0, y: 0, width, height: height - this.#frameHeight() })
    deskChanged()
  }

  #alive(): void {
    if (this.#destroyed) throw new TypeError('Object has been destroyed')
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  show(): void {
    this.#alive()
    this.showInactive()
    this.focus()
  }

  showInactive(): void {
    this.#alive()
    if (this.#shown) return
    this.#shown = true
    this.#everShown = true
    this.contentView.refresh()
    deskChanged()
    later(() => raise(this, 'show'))
  }

  hide(): void {
    this.#alive()
    if (!this.#shown) return
    this.#shown = false
    if (focused === this) setFocused(topmost())
    this.contentView.refresh()
    deskChanged()
    later(() => raise(this, 'hide'))
  }

  isVisible(): boolean {
    this.#alive()
    return this.#shown
  }

  focus(): void {
    this.#alive()
    if (!this.#shown || this.#state === 'minimized') return
    this.#toTop()
    setFocused(this)
    deskChanged()
  }

  #children(): BaseWindow[] {
    return stack.filter((window) => (window.#options.parent as object | undefined) === this)
  }

  /** Moves the window to the top, and its child windows above it. */
  #toTop(): void {
    stack.splice(stack.indexOf(this), 1)
    stack.push(this)
    for (const child of this.#children()) child.#toTop()
  }

  isFocused(): boolean {
    this.#alive()
    return focused === this
  }

  /** Focuses a page and brings its window to the front, as on a real system. */
  giveKeyboard(contents: WebContents): void {
    if (this.#destroyed) return
    this.keyboard = contents
    this.focus()
    tellKeyboard()
  }

  /** Gives a page the focus within its window. The page is focused only when the window is. */
  moveKeyboard(contents: WebContents): void {
    if (this.#destroyed) return
    this.keyboard = contents
    tellKeyboard()
  }

  hasKeyboard(contents: WebContents): boolean {
    return focused === this && this.keyboard === contents
  }

  /** Returns true when the pages are visible. Before the window is first shown, they draw as if they were. */
  showsPages(): boolean {
    return (this.#shown || !this.#everShown) && this.#state !== 'minimized'
  }

  isMinimized(): boolean {
    return this.#state === 'minimized'
  }

  isMaximized(): boolean {
    return this.#state === 'maximized'
  }

  isFullScreen(): boolean {
    return this.#state === 'fullscreen'
  }

  #enter(state: State, event: string): void {
    this.#alive()
    if (this.#state === state) return
    if (this.#state === 'normal' || this.#state === 'maximized') this.#ownState = this.#state
    this.#state = state
    this.#place()
    this.contentView.refresh()
    later(() => raise(this, event))
    if (state !== 'minimized') this.focus()
    else if (focused === this) setFocused(topmost())
  }

  minimize(): void {
    this.#enter('minimized', 'minimize')
  }

  maximize(): void {
    this.#enter('maximized', 'maximize')
  }

  unmaximize(): void {
    if (this.#state === 'maximized') this.#enter('normal', 'unmaximize')
  }

  restore(): void {
    if (this.#state === 'minimized') this.#enter(this.#ownState, 'restore')
  }

  setFullScreen(on: boolean): void {
    if (on) this.#enter('fullscreen', 'enter-full-screen')
    else if (this.#state === 'fullscreen') this.#enter(this.#ownState, 'leave-full-screen')
  }

  /** Returns the bounds that the person chose, so that the application doesn't store those of a small screen. */
  getNormalBounds(): Rect {
    return { ...(this.#wished ?? this.#bounds) }
  }

  getBounds(): Rect {
    this.#alive()
    const { x, y, width, height } = this.#bounds
    const fills = this.#state === 'maximized' || this.#state === 'fullscreen'
    return { ...(fills ? displayAt(x + width / 2, y + height / 2).bounds : this.#bounds) }
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#alive()
    this.#wished = undefined
    const before = this.#bounds
    const wanted = { ...before, ...bounds }
    const { minWidth = 0, minHeight = 0 } = this.#options
    this.#bounds = { ...wanted, width: Math.max(minWidth, wanted.width), height: Math.max(minHeight, wanted.height) }
    this.#place()
    const after = this.#bounds
    if (before.x !== after.x || before.y !== after.y) later(() => raise(this, 'move'))
    if (before.width !== after.width || before.height !== after.height) later(() => raise(this, 'resize'))
  }

  /** Moves the window into sight when the screen has changed, and restores its old bounds when there is room. */
  fit(): void {
    const wished = this.#wished ?? this.#bounds
    const fills = this.#state === 'maximized' || this.#state === 'fullscreen'
    const { x, y, width, height } = displayAt(wished.x + wished.width / 2, wished.y + wished.height / 2).bounds
    const wide = Math.min(width, wished.width)
    const high = Math.min(height, wished.height)
    this.setBounds({
      x: Math.max(x, Math.min(wished.x, x + width - wide)),
      y: Math.max(y, Math.min(wished.y, y + height - high)),
      width: wide,
      height: high,
    })
    this.#wished = wished
    if (fills) later(() => raise(this, 'resize'))
  }

  getContentSize(): [width: number, height: number] {
    const { width, height } = this.contentView.getBounds()
    return [width, height]
  }

  getContentBounds(): Rect {
    const { x, y } = this.getBounds()
    const [width, height] = this.getContentSize()
    return { x, y: y + this.#frameHeight(), width, height }
  }

  getTitle(): string {
    return this.#title
  }

  setTitle(title: string): void {
    this.#title = title
    deskChanged()
  }

  setBackgroundColor(color: string): void {
    this.#background = color
    deskChanged()
  }

  isMaximizable(): boolean {
    return this.#options.maximizable !== false && this.#options.resizable !== false
  }

  setAlwaysOnTop(on: boolean): void {
    this.#onTop = on
    deskChanged()
  }

  /** Sets the progress from 0 to 1. More than 1 means work without a known end, and less than 0 means none. */
  setProgressBar(progress: number): void {
    this.#progress = progress
    deskChanged()
  }

  /** Does nothing, because only Windows and macOS have transparent windows. */
  setOpacity(_opacity: number): void {}

  getOpacity(): number {
    return 1
  }

  /** Returns the id of the window as a source for screen sharing. */
  getMediaSourceId(): string {
    return sourceIdOf(this.id)
  }

  isAlwaysOnTop(): boolean {
    return this.#onTop
  }

  setTitleBarOverlay(overlay: TitleBarOverlay): void {
    if (!this.#overlay) throw new Error('Titlebar overlay is not enabled')
    this.#overlay = { ...this.#overlay, ...overlay }
    deskChanged()
  }

  flashFrame(_on: boolean): void {
    // The desk's panel lists the windows, but no entry can blink.
  }

  removeMenu(): void {
    // The desk draws no menu bars.
  }

  /** Closes the window, unless the application prevents that. */
  close(): void {
    if (this.#destroyed || this.#closing) return
    this.#closing = true
    later(() => {
      this.#closing = false
      if (this.#destroyed) return
      if (raise(this, 'close')) {
        app.windows.stays()
        return
      }
      this.leave()
    })
  }

  /** Called when the application has not prevented the close. */
  protected leave(): void {
    this.destroy()
  }

  destroy(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    stack.splice(stack.indexOf(this), 1)
    for (const child of this.#children()) child.destroy()
    if (focused === this) setFocused(topmost())
    deskChanged()
    later(() => {
      raise(this, 'closed')
      app.windows.gone(this)
    })
  }

  /** Does nothing, because the desk draws no menu bars. */
  setMenu(_menu: null): void {}

  /** Describes the window for the desk. */
  describe(): DeskWindow {
    const bounds = this.getBounds()
    const top = this.#frameHeight()
    const { frame = true, parent, resizable = true, skipTaskbar = false } = this.#options
    const overlay = this.#overlay
    return {
      id: this.id,
      title: this.#title,
      bounds,
      content: { x: 0, y: top, width: bounds.width, height: bounds.height - top },
      visible: this.#shown,
      state: this.#state,
      focused: focused === this,
      onTop: this.#onTop,
      frame: top > 0 ? 'system' : frame && overlay ? 'buttons' : 'none',
      ...(overlay && {
        buttons: {
          color: overlay.color ?? '#00000000',
          symbolColor: overlay.symbolColor ?? '#000000',
          height: overlay.height ?? TITLE_HEIGHT,
        },
      }),
      background: this.#background,
      ...(skipTaskbar && { unlisted: true }),
      ...(this.#progress >= 0 && { progress: Math.min(1, this.#progress) }),
      ...(parent && { parent: parent.id }),
      resizable,
      views: this.contentView.describe(),
    }
  }
}

addToDesk({
  state: () => {
    // Windows that stay on top are drawn above all others.
    const order = [...stack].sort((a, b) => Number(a.isAlwaysOnTop()) - Number(b.isAlwaysOnTop()))
    const size = {
      width: Math.max(...displays.map(({ bounds }) => bounds.x + bounds.width)),
      height: Math.max(...displays.map(({ bounds }) => bounds.height)),
    }
    const windows = [...others, ...order.map((window) => window.describe())]
    return { size, displays: displays.map(({ bounds }) => bounds), windows, cursor: pointer.cursor }
  },
  act(act) {
    if (act.act === 'point') Object.assign(pointer, { x: act.x, y: act.y })
    if (act.act === 'screen' && resizeScreen(act.width, act.height)) {
      for (const window of [...stack]) window.fit()
      tellSize()
      deskChanged()
    }
    if (!('window' in act)) return
    const window = BaseWindow.fromId(act.window)
    if (!window) return
    if (act.act === 'activate') window.focus()
    if (act.act === 'close') window.close()
    if (act.act === 'minimize') window.minimize()
    if (act.act === 'maximize') window.maximize()
    if (act.act === 'restore') window.isMinimized() ? window.restore() : window.unmaximize()
    if (act.act === 'place') window.setBounds(act.bounds)
  },
})
