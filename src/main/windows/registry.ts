import type { Rect } from '../../shared/site/desktop.ts'
import { log } from '../core/log.ts'

/** What the registry asks of a main window. */
interface RegisteredWindow {
  /** Whether that web contents is this window's live site page. */
  isWindowSite(id: number): boolean
  readonly bounds: Rect | undefined
  readonly isPrimary: boolean
  setPrimary(on: boolean): void
}

/** How a new window begins. */
export interface WindowStart {
  /** A path on the site, as it came: not judged yet. */
  readonly path: string
  /** The one window that opens at the saved place and saves its own. */
  readonly primary: boolean
  readonly cascadeFrom: Rect | undefined
  /** A page that must be passed before the site lets a developer in. */
  readonly prelude: string | undefined
  /** It stays hidden until the person brings it forward. */
  readonly hidden: boolean
}

export const MAX_WINDOWS = 10

/** The open main windows, in opening order; a window hidden by its close button stays among them. */
export class WindowRegistry<Window extends RegisteredWindow> {
  readonly all: Window[] = []
  lastFocused: Window | undefined
  readonly #create: (start: WindowStart) => Window

  constructor(create: (start: WindowStart) => Window) {
    this.#create = create
  }

  /** The window to act on now. Asked at every use: the person may have changed windows since. */
  current(): Window | undefined {
    return this.lastFocused && this.all.includes(this.lastFocused) ? this.lastFocused : this.all[0]
  }

  /** The window that shows the site page with that id; title strips, previews and panels are not site pages. */
  windowOf(owner: number): Window | undefined {
    return this.all.find((window) => window.isWindowSite(owner))
  }

  get isFull(): boolean {
    return this.all.length >= MAX_WINDOWS
  }

  /** A new window, not shown yet. When there are too many, the current one as it is: who must tell the person asks `isFull`. */
  open(path = '/', start: Partial<Pick<WindowStart, 'prelude' | 'hidden'>> = {}): Window {
    const current = this.current()
    if (current && this.isFull) {
      log.warn('nouvelle fenêtre refusée : déjà', this.all.length)
      return current
    }
    const window = this.#create({
      path,
      primary: !current,
      cascadeFrom: current?.bounds,
      prelude: start.prelude,
      hidden: start.hidden ?? false,
    })
    this.all.push(window)
    this.lastFocused = window
    return window
  }

  /** Takes a closed window out. The one that has been open longest then keeps the place for the next start. */
  remove(window: Window): void {
    const at = this.all.indexOf(window)
    if (at >= 0) this.all.splice(at, 1)
    if (this.lastFocused === window) this.lastFocused = undefined
    if (window.isPrimary) this.all[0]?.setPrimary(true)
  }
}
