import type { ApprovalViewState } from '../../shared/approvals/kinds.ts'
import { createLocalView, loadLocalPage, pushState } from './localView.ts'
import type { TitleStrip } from './titleStrip.ts'
import type { ViewStack } from './viewStack.ts'
import { paletteOf } from './windowColors.ts'
import { isQuestionShown, pageOf, type WindowState } from './windowState.ts'

const TRANSPARENT = '#00000000'

/** The view of a main window in which the person answers approval questions. It exists only while one is open. */
export class ApprovalHost {
  readonly #window: WindowState
  readonly #stack: ViewStack
  readonly #title: TitleStrip
  #ready = false
  /** The question that the view shows. It lets `#push` send only the counter while the question stays the same. */
  #drawn: ApprovalViewState | undefined

  constructor(window: WindowState, stack: ViewStack, title: TitleStrip) {
    this.#window = window
    this.#stack = stack
    this.#title = title
  }

  show(question: ApprovalViewState | null): void {
    const { win } = this.#window
    if (win.isDestroyed()) return
    const wasShown = isQuestionShown(this.#window)
    this.#window.question = question ?? undefined
    if (!question) {
      this.#remove()
      this.#stack.focusContent()
      if (wasShown) this.#title.push()
      return
    }
    if (this.#window.approval) this.#push()
    else this.#open()
    if (!wasShown) this.#title.push()
    if (!win.isFocused()) win.flashFrame(true)
  }

  #open(): void {
    const { win, options } = this.#window
    const view = createLocalView(options, TRANSPARENT)
    this.#ready = false
    this.#window.approval = view
    options.onTrustedView(view.webContents)
    win.contentView.addChildView(view)
    view.webContents.on('did-finish-load', () => {
      if (this.#window.approval !== view) return
      this.#ready = true
      // The person could not see the question before this point, so the delay before it can be accepted starts again.
      options.onApprovalRearm()
    })
    loadLocalPage(view, 'approval', { lang: options.lang, dark: paletteOf(this.#window).dark ? '1' : '0' })
    this.#stack.layOut()
  }

  /** Sends the current colours to the view. The question and the focus stay as they are. */
  applyTheme(): void {
    const { approval, question } = this.#window
    if (!this.#ready || !question) return
    const { key, position, total } = question
    pushState(approval, { kind: 'approvalCount', key, position, total, colors: paletteOf(this.#window) })
  }

  #push(): void {
    const { approval, question } = this.#window
    if (!this.#ready || !question) return
    const { key, position, total } = question
    const colors = paletteOf(this.#window)
    const isDrawn = question.showing === this.#drawn?.showing && question.details === this.#drawn.details
    this.#drawn = question
    pushState(approval, isDrawn ? { kind: 'approvalCount', key, position, total, colors } : { ...question, colors })
    this.#stack.focusContent()
  }

  #remove(): void {
    const { win, approval, options } = this.#window
    if (!approval) return
    this.#window.approval = undefined
    this.#ready = false
    this.#drawn = undefined
    win.contentView.removeChildView(approval)
    pageOf(approval)?.close()
    options.onApprovalHidden()
  }
}
