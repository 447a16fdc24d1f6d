import type { View } from 'electron'

import { TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import type { PreviewHost } from './options.ts'
import { pageOf, type WindowState } from './windowState.ts'

/**
 * The views of a main window. From the bottom: the site, its previews, code panels, the title strip, the overlay, and
 * above everything the view that asks the person.
 */
export class ViewStack {
  readonly #window: WindowState
  readonly #previews = new Set<View>()
  readonly #layoutListeners = new Set<() => void>()

  constructor(window: WindowState) {
    this.#window = window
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

  attachAboveSite(view: View): void {
    this.#insertAbove([this.#window.site, ...this.#previews], view)
  }

  #insertAbove(lower: readonly View[], view: View): void {
    const { win } = this.#window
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
      detach: (view) => {
        this.#previews.delete(view)
        if (!win.isDestroyed()) win.contentView.removeChildView(view)
      },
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
    const content = mode === 'none' || mode === 'splash' ? site : overlay
    const page = pageOf(approval) ?? pageOf(content)
    page?.focus()
  }
}
