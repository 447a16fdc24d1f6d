import type { WebContentsView } from 'electron'

import { TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import type { PreviewHost } from './options.ts'
import { pageOf, type WindowState } from './windowState.ts'

/**
 * The views of a main window. From the bottom: the site, its previews, code panels, the title strip, the overlay, and
 * above everything the view that asks the person.
 */
export class ViewStack {
  readonly #window: WindowState
  readonly #previews = new Set<WebContentsView>()
  readonly #layoutListeners = new Set<() => void>()
  /** What lies over the site and had the keyboard last, unless the site had it since. */
  #holder: WebContentsView | undefined

  constructor(window: WindowState) {
    this.#window = window
    window.site.webContents.on('focus', () => {
      this.#holder = undefined
    })
  }

  layOut(): void {
    const { win, site, title, overlay, approval, pageBar } = this.#window
    if (win.isDestroyed()) return
    const [width = 0, height = 0] = win.getContentSize()
    const strip = win.isFullScreen() && !pageBar ? 0 : TITLE_BAR_HEIGHT
    title.setBounds({ x: 0, y: 0, width, height: strip })
    const area = { x: 0, y: strip, width, height: Math.max(0, height - strip) }
    for (const view of [site, overlay, approval]) view?.setBounds(area)
    this.placePreviews()
  }

  /** To be called when the zoom of the site changed: the previews stand at places in its page. */
  placePreviews(): void {
    for (const listener of this.#layoutListeners) listener()
  }

  /** Whatever came to lie above a question may have hidden it, so accepting waits its time again. */
  raiseApproval(): void {
    const { win, approval, options } = this.#window
    if (!approval || win.contentView.children.at(-1) === approval) return
    win.contentView.addChildView(approval)
    options.onApprovalRearm()
  }

  attachAboveSite(view: WebContentsView): void {
    this.#insertAbove([this.#window.site, ...this.#previews], view)
  }

  /** Takes away what lay over the site. */
  detach(view: WebContentsView): void {
    const { win } = this.#window
    this.#previews.delete(view)
    if (win.isDestroyed()) return
    win.contentView.removeChildView(view)
    this.letGo(view)
  }

  /** The view can no longer be seen. If it had the keyboard, no key would reach anything. */
  letGo(view: WebContentsView): void {
    if (this.#holder === view) this.focusPage()
  }

  /** From now on the person works in the page, whatever lies over it. */
  focusPage(): void {
    this.#holder = undefined
    this.focusContent()
  }

  #insertAbove(lower: readonly WebContentsView[], view: WebContentsView): void {
    const { win } = this.#window
    view.webContents.on('focus', () => {
      this.#holder = view
    })
    if (win.isDestroyed()) return
    const { children } = win.contentView
    win.contentView.addChildView(view, Math.max(...lower.map((below) => children.indexOf(below))) + 1)
    this.raiseApproval()
  }

  previewHost(): PreviewHost {
    const { win, site } = this.#window
    return {
      win,
      siteArea: () => site.getBounds(),
      zoomFactor: () => pageOf(site)?.getZoomFactor() ?? 1,
      attach: (view) => {
        if (win.isDestroyed()) return
        this.#insertAbove([site], view)
        this.#previews.add(view)
      },
      detach: (view) => this.detach(view),
      letGo: (view) => this.letGo(view),
      onLayout: (callback) => {
        this.#layoutListeners.add(callback)
        return () => this.#layoutListeners.delete(callback)
      },
    }
  }

  /** Gives the keyboard to what should have it. Never takes it from another window: that would bring this one forward. */
  focusContent(): void {
    const { win } = this.#window
    if (!win.isDestroyed() && win.isFocused()) this.takeKeyboard()
  }

  takeKeyboard(): void {
    const { win, site, overlay, approval, mode } = this.#window
    if (win.isDestroyed()) return
    const showsSite = mode === 'none' || mode === 'splash'
    const content = showsSite ? (pageOf(this.#holder) ?? pageOf(site)) : pageOf(overlay)
    const page = pageOf(approval) ?? content
    page?.focus()
  }
}
