import { t } from '../../shared/texts/messages.ts'
import { createLocalView, loadLocalPage, pushState } from './localView.ts'
import type { ViewStack } from './viewStack.ts'
import { paletteOf } from './windowColors.ts'
import { pageOf, type WindowState } from './windowState.ts'

/** How long the overlay stays while it fades out. The page's own animation is a little shorter. */
const LEAVE_MS = 200

/** The screen that covers the site while it starts or can't be shown. */
export class SiteOverlay {
  readonly #window: WindowState
  readonly #stack: ViewStack
  #ready = false

  constructor(window: WindowState, stack: ViewStack) {
    this.#window = window
    this.#stack = stack
  }

  /** Puts the screen above the site, and creates it if needed. */
  show(): void {
    const { win, options } = this.#window
    if (this.#window.overlay) {
      win.contentView.addChildView(this.#window.overlay)
    } else {
      this.#ready = false
      const view = createLocalView(options, paletteOf(this.#window).background)
      this.#window.overlay = view
      win.contentView.addChildView(view)
      loadLocalPage(view, 'overlay', { os: process.platform, lang: options.lang })
    }
    this.#stack.raiseApproval()
    this.#stack.layOut()
    this.push()
  }

  /** Sends the page its state. Called when the page has mounted. */
  ready(): void {
    this.#ready = true
    this.push()
  }

  push(): void {
    if (!this.#ready) return
    const { options, mode, retrying, overlay } = this.#window
    const { lang } = options
    const problem = mode === 'none' || mode === 'splash' ? 'offline' : mode
    pushState(overlay, {
      kind: 'overlay',
      lang,
      mode: mode === 'none' ? 'splash' : mode,
      retrying,
      leaving: mode === 'none',
      colors: paletteOf(this.#window),
      labels: {
        title: t(lang, `${problem}.title`),
        body: t(lang, `${problem}.body`),
        retry: t(lang, 'offline.retry'),
        retrying: t(lang, 'offline.retrying'),
        splash: t(lang, 'splash.label'),
      },
    })
  }

  /** Fades the screen out and closes its page, unless a problem has to be shown before that. */
  leave(): void {
    const { overlay } = this.#window
    this.push()
    setTimeout(() => {
      if (!overlay || this.#window.mode !== 'none' || this.#window.overlay !== overlay) return
      this.#window.overlay = undefined
      const { win } = this.#window
      if (!win.isDestroyed()) win.contentView.removeChildView(overlay)
      pageOf(overlay)?.close()
    }, LEAVE_MS)
  }
}
