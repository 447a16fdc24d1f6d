import type { WebContentsView } from 'electron'

import { TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import type { PreviewHost } from './options.ts'
import { pageOf, type WindowState } from './windowState.ts'

/**
 * The views of a main window. From bottom to top: the site, its previews, the code panels, the title strip, the
 * overlay, and the view with the approval question.
 */
export class ViewStack {
  readonly #window: WindowState
  readonly #previews = new Set<WebContentsView>()
  readonly #layoutListeners = new Set<() => void>()
  /** The view above the site that had the focus last. Undefined if the site has had it since. */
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

  /** Updates the places of the previews. Must be called when the zoom of the site changes. */
  placePreviews(): void {
    for (const listener of this.#layoutListeners) listener()
  }

  /** Puts the approval question on top again. It may have been covered, so its delay starts again. */
  raiseApproval(): void {
    const { win, approval, options } = this.#window
    if (!approval || win.contentView.children.at(-1) === approval) return
    win.contentView.addChildView(approval)
    options.onApprovalRearm()
  }

  attachAboveSite(view: WebContentsView): void {
    this.#insertAbove([this.#window.site, ...this.#previews], view)
  }

  /** Removes a view that was added above the site. */
  detach(view: WebContentsView): void {
    const { win } = this.#window
    this.#previews.delete(view)
    if (win.isDestroyed()) return
    win.contentView.removeChildView(view)
    this.letGo(view)
  }

  /** Moves the focus to the site's page if the view had it. Must be called when the view was hidden. */
  letGo(view: WebContentsView): void {
    if (this.#holder === view) this.focusPage()
  }

  /** Focuses the site's page, even if a view above it had the focus last. An approval question keeps priority. */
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

  /** Focuses the right view of this window. If another window has the focus, it stays there. */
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
