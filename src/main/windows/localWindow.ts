import { type BaseWindow, BrowserWindow, type Rectangle, type Session, screen } from 'electron'

import { SHELL } from '../../shared/channels.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import { loadLocalPage, localPagePreferences } from './localView.ts'

/** The page is drawn a moment after it has its state. */
const SHOW_AFTER_MS = 40
/** How much of the screen's height the window's frame takes. */
const FRAME_HEIGHT = 40

export interface LocalWindowOptions {
  readonly lang: Lang
  readonly shellSession: Session
  readonly bridgeScript: string
  readonly devtools: boolean
  readonly icon: string | undefined
  /** The name of the page among the application's own. */
  readonly page: string
  readonly title: string
  /** Of the content; without a smallest one the window keeps its size. */
  readonly size: {
    readonly width: number
    readonly height: number
    readonly minWidth?: number
    readonly minHeight?: number
  }
  colors(): Palette
  parent(): BaseWindow | undefined
  /** Where it has a parent, that one waits for it. */
  readonly modal?: boolean
  /** The channel of its states; by default that of most pages. */
  readonly channel?: string
  /** All that the page draws, made anew each time. */
  state(): object
  onClosed(): void
  /** The person came to it, also from elsewhere. */
  onFocus?(): void
}

/** The size, reduced to what the screen has room for: the screen of the owner, or else of the pointer. */
function fitting(size: LocalWindowOptions['size'], owner: Rectangle | undefined): LocalWindowOptions['size'] {
  const { workArea } = screen.getDisplayNearestPoint(owner ?? screen.getCursorScreenPoint())
  const most = { width: workArea.width, height: workArea.height - FRAME_HEIGHT }
  const { width, height, minWidth, minHeight } = size
  return {
    width: Math.min(width, most.width),
    height: Math.min(height, most.height),
    ...(minWidth !== undefined && { minWidth: Math.min(minWidth, most.width) }),
    ...(minHeight !== undefined && { minHeight: Math.min(minHeight, most.height) }),
  }
}

/** A small window with one of the application's own pages. There is one at most. */
export class LocalWindow {
  readonly #options: LocalWindowOptions
  #window: BrowserWindow | undefined
  #isHidden = false

  constructor(options: LocalWindowOptions) {
    this.#options = options
  }

  /** Brings the window forward, or makes it; true when it is a new one. */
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
    // Asked for again, it opens anew.
    window.webContents.on('render-process-gone', () => window.destroy())
    loadLocalPage(window, page, { lang, dark: colors().dark ? '1' : '0' })
    return true
  }

  #create(): BrowserWindow {
    const { title, size, icon, shellSession, bridgeScript, devtools, colors, parent, modal = false } = this.#options
    // On macOS a child would move with its parent.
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

  /** Has the page draw what holds now. */
  push(): void {
    const page = this.#window?.webContents
    if (page && !page.isDestroyed()) page.send(this.#options.channel ?? SHELL.state, this.#options.state())
  }

  /** Paints the colours of now. */
  applyTheme(): void {
    this.#window?.setBackgroundColor(this.#options.colors().background)
    this.push()
  }

  get isOpen(): boolean {
    return this.#window !== undefined
  }

  /** Out of the way, with all that the page shows; `open` brings it back. */
  hide(): void {
    this.#isHidden = true
    this.#window?.hide()
  }

  /** Shows it again and leaves the keyboard where it is. */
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

  /** Takes it away at once, without a word to `onClosed`: the next one can open in the same moment. */
  destroy(): void {
    const window = this.#window
    this.#window = undefined
    window?.destroy()
  }
}
