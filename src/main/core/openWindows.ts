/** What the registry asks of a main window. */
export interface RegisteredWindow {
  /** Whether that web contents is this window's live site page. */
  isWindowSite(id: number): boolean
}

export const MAX_WINDOWS = 10

/** The open main windows, in opening order; a window hidden by its close button stays among them. */
export class OpenWindows<Window extends RegisteredWindow> {
  readonly all: Window[] = []
  lastFocused: Window | undefined

  /** The window to act on now. Asked at every use: the person may have changed windows since. */
  current(): Window | undefined {
    return this.lastFocused && this.all.includes(this.lastFocused) ? this.lastFocused : this.all[0]
  }

  /** The window that shows the site page with that id; title strips, previews and panels are not site pages. */
  windowOf(owner: number): Window | undefined {
    return this.all.find((window) => window.isWindowSite(owner))
  }

  add(window: Window): void {
    this.all.push(window)
    this.lastFocused = window
  }

  remove(window: Window): void {
    const at = this.all.indexOf(window)
    if (at >= 0) this.all.splice(at, 1)
    if (this.lastFocused === window) this.lastFocused = undefined
  }
}
