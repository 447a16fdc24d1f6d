import type { Rect } from '../../shared/site/desktop.ts'
import { log } from '../core/log.ts'

/** The part of a main window that the registry uses. */
interface RegisteredWindow {
  /** Whether this id is the owner id of the window's site page. */
  isWindowSite(id: number): boolean
  readonly bounds: Rect | undefined
  readonly isPrimary: boolean
  setPrimary(on: boolean): void
}

/** The options of a new window. */
export interface WindowStart {
  /** The path on the site. It has not been validated. */
  readonly path: string
  /** Whether this is the window that opens at the saved place and saves its own. There is only one. */
  readonly primary: boolean
  readonly cascadeFrom: Rect | undefined
  /** The page that a developer must pass before the site opens. */
  readonly prelude: string | undefined
  /** Whether the window stays hidden until the person brings it forward. */
  readonly hidden: boolean
}

export const MAX_WINDOWS = 10

/** The open main windows, in opening order. A window that its close button has hidden stays in the list. */
export class WindowRegistry<Window extends RegisteredWindow> {
  readonly all: Window[] = []
  lastFocused: Window | undefined
  readonly #create: (start: WindowStart) => Window

  constructor(create: (start: WindowStart) => Window) {
    this.#create = create
  }

  /** Returns the window to act on. Call it for each use, because the person may have changed windows. */
  current(): Window | undefined {
    return this.lastFocused && this.all.includes(this.lastFocused) ? this.lastFocused : this.all[0]
  }

  /** Returns the window whose site page has this owner id. Title strips, previews and panels have no owner id. */
  windowOf(owner: number): Window | undefined {
    return this.all.find((window) => window.isWindowSite(owner))
  }

  get isFull(): boolean {
    return this.all.length >= MAX_WINDOWS
  }

  /** Creates a window without showing it. At the limit it returns the current one, so check `isFull` first. */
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

  /** Removes a closed window. If it was the primary window, the one that has been open longest becomes primary. */
  remove(window: Window): void {
    const at = this.all.indexOf(window)
    if (at >= 0) this.all.splice(at, 1)
    if (this.lastFocused === window) this.lastFocused = undefined
    if (window.isPrimary) this.all[0]?.setPrimary(true)
  }
}
