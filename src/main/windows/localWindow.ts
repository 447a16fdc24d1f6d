import { type BaseWindow, BrowserWindow, type Rectangle, type Session, screen } from 'electron'

import { SHELL } from '../../shared/channels.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import { hideForGood } from './hideWindows.ts'
import { loadLocalPage, localPagePreferences } from './localView.ts'

/** How long the page gets to draw its state before the window is shown. */
const SHOW_AFTER_MS = 40
/** The height in pixels that is reserved for the window's frame. */
const FRAME_HEIGHT = 40

export interface LocalWindowOptions {
  readonly lang: Lang
  readonly shellSession: Session
  readonly bridgeScript: string
  readonly devtools: boolean
  readonly icon: string | undefined
  /** The name of the application's own page that the window shows. */
  readonly page: string
  readonly title: string
  /** The size of the content. Without a minimum size the window can't be resized. */
  readonly size: {
    readonly width: number
    readonly height: number
    readonly minWidth?: number
    readonly minHeight?: number
  }
  colors(): Palette
  parent(): BaseWindow | undefined
  /** Whether the parent window is blocked while this window is open. */
  readonly modal?: boolean
  /** The channel on which the page gets its state; default `SHELL.state`. */
  readonly channel?: string
  /** Returns the complete state of the page. */
  state(): object
  onClosed(): void
  /** Called each time the window gets the focus. */
  onFocus?(): void
}

/** Reduces the size to fit the screen of the parent window, or else the screen with the pointer. */
function fitting(size: LocalWindowOptions['size'], owner: Rectangle | undefined): LocalWindowOptions['size'] {
  // The corner of a maximised window may lie on another screen.
  const { workArea } = owner
    ? screen.getDisplayMatching(owner)
    : screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
  const most = { width: workArea.width, height: workArea.height - FRAME_HEIGHT }
  const { width, height, minWidth, minHeight } = size
  return {
    width: Math.min(width, most.width),
    height: Math.min(height, most.height),
    ...(minWidth !== undefined && { minWidth: Math.min(minWidth, most.width) }),
    ...(minHeight !== undefined && { minHeight: Math.min(minHeight, most.height) }),
  }
}

/** A small window with one of the application's own pages. Only one exists at a time. */
export class LocalWindow {
  readonly #options: LocalWindowOptions
  #window: BrowserWindow | undefined
  #isHidden = false

  constructor(options: LocalWindowOptions) {
    this.#options = options
  }

  /** Shows the window, or creates it. Returns true if it is new. */
  open(): boolean {
    this.#isHidden = false
    if (this.#window) {
      this.push()
      this.#window.show()
      this.#window.focus()
      return false
    }
    const { lang, page, colors, onClosed, onFocus } = this.#options
    const window = this.#create()
    this.#window = window
    window.on('closed', () => {
      if (this.#window !== window) return
      this.#window = undefined
      onClosed()
    })
    if (onFocus) window.on('focus', onFocus)
    window.webContents.on('did-finish-load', () => {
      this.push()
      setTimeout(() => {
        if (!window.isDestroyed() && !this.#isHidden) window.show()
      }, SHOW_AFTER_MS)
    })
    // The next call of `open` creates a new window.
    window.webContents.on('render-process-gone', () => window.destroy())
    loadLocalPage(window, page, { lang, dark: colors().dark ? '1' : '0' })
    return true
  }

  #create(): BrowserWindow {
    const { title, size, icon, shellSession, bridgeScript, devtools, colors, parent, modal = false } = this.#options
    // On macOS a child window moves with its parent.
    const owner = process.platform === 'darwin' ? undefined : parent()
    const window = new BrowserWindow({
      ...fitting(size, owner?.getBounds()),
      useContentSize: true,
      resizable: size.minWidth !== undefined,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      show: false,
      title,
      backgroundColor: colors().background,
      ...(icon && { icon }),
      ...(owner && { parent: owner, modal }),
      webPreferences: localPagePreferences(shellSession, bridgeScript, devtools),
    })
    window.setMenu(null)
    return window
  }

  /** Sends the page its current state. */
  push(): void {
    const page = this.#window?.webContents
    if (page && !page.isDestroyed()) page.send(this.#options.channel ?? SHELL.state, this.#options.state())
  }

  /** Updates the colours of the window and its page. */
  applyTheme(): void {
    this.#window?.setBackgroundColor(this.#options.colors().background)
    this.push()
  }

  get isOpen(): boolean {
    return this.#window !== undefined
  }

  /** Hides the window and keeps its page running. `open` shows it again. */
  hide(): void {
    this.#isHidden = true
    if (this.#window) hideForGood(this.#window)
  }

  /** Shows the window again without focusing it. */
  showQuietly(): void {
    this.#isHidden = false
    this.#window?.showInactive()
  }

  isPage(id: number): boolean {
    return this.#window?.webContents.id === id
  }

  close(): void {
    this.#window?.close()
  }

  /** Destroys the window at once and doesn't call `onClosed`, so the caller can open the next one right away. */
  destroy(): void {
    const window = this.#window
    this.#window = undefined
    window?.destroy()
  }
}
