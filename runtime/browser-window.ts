/*
 * Ties a window to one page that fills its content area, so that the two end together. Closing
 * starts at the page, and the page's `destroyed` event then destroys the window. Destroying the
 * window directly closes the page first. Some page events are raised again on the window.
 */
import type { BrowserWindowConstructorOptions } from 'electron'
import { raise } from './events.ts'
import { WebContentsView } from './views.ts'
import type { Preferences, WebContents } from './web-contents.ts'
import { BaseWindow } from './windows.ts'

type BrowserWindowOptions = Omit<BrowserWindowConstructorOptions, 'webPreferences'> & { webPreferences?: Preferences }

/** A window that shows one page. */
export class BrowserWindow extends BaseWindow {
  readonly webContents: WebContents

  constructor(options: BrowserWindowOptions = {}) {
    // The base class always gets `show: false`, so the window is shown only once the page and its
    // listeners are in place. An omitted `show` counts as true.
    super({ ...options, show: false })
    const view = new WebContentsView({ webPreferences: options.webPreferences })
    this.webContents = view.webContents
    this.contentView.addChildView(view)
    const fill = () => {
      const [width, height] = this.getContentSize()
      view.setBounds({ x: 0, y: 0, width, height })
    }
    fill()
    this.contentView.onBounds = fill
    this.webContents.once('did-finish-load', () => raise(this, 'ready-to-show'))
    this.webContents.on('destroyed', () => this.destroy())
    this.webContents.on('page-title-updated', (_event, title: string, isExplicit: boolean) => {
      // A listener can prevent the new title or destroy the window, so `isDestroyed` is checked
      // after the event.
      if (!raise(this, 'page-title-updated', {}, title, isExplicit) && !this.isDestroyed()) this.setTitle(title)
    })
    this.keyboard = this.webContents
    if (options.show !== false) this.show()
  }

  static override getAllWindows(): BrowserWindow[] {
    return BaseWindow.getAllWindows().filter((window) => window instanceof BrowserWindow)
  }

  static fromWebContents(contents: WebContents): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.webContents === contents) ?? null
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url)
  }

  /**
   * The page's `beforeunload` handler can refuse, and then the window stays.
   */
  protected override leave(): void {
    this.webContents.close({ waitForBeforeUnload: true })
  }

  /**
   * Doesn't ask `beforeunload`. The check skips a page that has already gone, as when its
   * `destroyed` event led here.
   */
  override destroy(): void {
    if (!this.webContents.isDestroyed()) this.webContents.close()
    super.destroy()
  }
}
