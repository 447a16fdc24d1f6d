import type { JsonRecord } from '../../shared/core/json.ts'
import {
  CONFIRM_OPS,
  confirmKey,
  FOCUS_TYPING_MS,
  type GestureVerdict,
  gestureVerdict,
  inTerminalArea,
  PANEL_ARM_MS,
} from '../../shared/panels/arming.ts'
import { ConfirmNeeded, GESTURE_WINDOW_MS, PanelError } from '../../shared/panels/contract.ts'
import type { ViewInput } from '../core/gestures.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { PanelHost, PanelView } from './host.ts'

const KEYS = new Set(['rawKeyDown', 'keyDown'])
const PRESSES = new Set(['mouseDown', 'gestureTap', 'touchStart'])

const REFUSALS: Readonly<Partial<Record<GestureVerdict, string>>> = {
  none: 'Action refusée : elle doit venir d’un clic ou d’une touche dans le panneau.',
  arming: 'Action refusée : le panneau venait d’apparaître ou de bouger. Recommencez.',
  used: 'Action refusée : un clic ne vaut que pour une action. Recommencez.',
}

/**
 * Decides which clicks and keys count in the panels. The site's page decides when and where a panel appears, so input
 * that the person meant for something else must have no effect. Each input allows only one operation.
 */
export class PanelInput {
  readonly #host: PanelHost

  constructor(host: PanelHost) {
    this.#host = host
  }

  /** Ignores all input in a view for a moment, because the view has just appeared, moved or been uncovered. */
  arm(view: PanelView): void {
    view.shownAt = steadyNow()
    view.droppedAt = null
    view.confirm = null
    this.claim(view, false)
    this.#host.toView(view, { type: 'arm', ms: PANEL_ARM_MS })
  }

  onInput(view: PanelView, input: ViewInput & { readonly y?: number }): void {
    const isPress = PRESSES.has(input.type)
    if (!isPress && !KEYS.has(input.type)) return
    const now = steadyNow()
    const isArmed = now >= view.shownAt + PANEL_ARM_MS
    if (!isArmed) view.droppedAt = now
    if (!isPress) return
    if (!isArmed) {
      this.claim(view, false)
      return
    }
    view.lastClickAt = now
    if (view.kind !== 'terminal' || inTerminalArea(input.y, view.page.zoom)) this.claim(view, true)
  }

  /** Sets whether the view may use what the person types. A terminal passes typed text to its shell only if it may. */
  claim(view: PanelView, on: boolean): void {
    if (view.keyClaim === on) return
    view.keyClaim = on
    if (view.kind === 'terminal') this.#host.toView(view, { type: 'claim', on })
  }

  /**
   * Releases the keyboard if another view of the window has the focus. If the whole window lost the focus, nothing
   * changes, because the focus comes back to this view.
   */
  onBlur(view: PanelView): void {
    setImmediate(() => this.#dropClaim(view))
  }

  onWindowFocus(win: object): void {
    setImmediate(() => {
      for (const view of this.#host.viewsIn(win)) this.#dropClaim(view)
    })
  }

  #dropClaim(view: PanelView): void {
    if (view.closed || view.page.gone || view.window.closed) return
    if (!view.window.focused || view.page.focused) return
    this.claim(view, false)
    // A question over the panels takes the focus only for a moment, so the explorer must not end the person's input.
    if (view.kind === 'explorer' && !view.window.approvalShown) this.#host.toView(view, { type: 'left' })
  }

  /**
   * Uses the person's last input in the view for an operation. Throws if that input doesn't allow the operation, or if
   * the person must confirm it first.
   */
  take(view: PanelView, op: string, args: JsonRecord): void {
    const confirm = CONFIRM_OPS[op]
    const key = confirmKey(op, args)
    const now = steadyNow()
    const verdict = gestureVerdict({
      now,
      inputAt: this.#host.gestures.lastAt(view.page.id),
      windowMs: GESTURE_WINDOW_MS,
      shownAt: view.shownAt,
      usedAt: view.usedGestureAt,
      droppedAt: view.droppedAt,
      confirm,
      confirmed: args.confirmed === true,
      askedAt: view.confirm?.key === key ? view.confirm.askedAt : null,
      keyAt: this.#host.gestures.lastKeyAt(view.page.id),
      clickAt: view.lastClickAt,
      pageFocusAt: view.pageFocusAt,
    })
    if (verdict === 'confirm' && confirm) {
      view.confirm = { key, askedAt: now }
      throw new ConfirmNeeded(confirm)
    }
    const refusal = REFUSALS[verdict]
    if (refusal) throw new PanelError(refusal)
    view.usedGestureAt = now
    view.confirm = null
    if (confirm) view.droppedAt = null
  }

  /** Returns true while the person types in the site's page or in one of its panels. */
  isTyping(owner: number): boolean {
    const keys = this.#host.viewsOf(owner).map((view) => this.#host.gestures.lastKeyAt(view.page.id))
    return [this.#host.deps.gestures.lastKeyAt(owner), ...keys].some(
      (at) => at !== null && steadyNow() - at < FOCUS_TYPING_MS,
    )
  }

  /**
   * Returns when the person last used the site's page or one of its panels. `siteAt` is the time for the page itself.
   */
  lastInputAt(owner: number, siteAt: number | null): number | null {
    let latest = siteAt
    for (const { page } of this.#host.viewsOf(owner)) {
      if (page.gone) continue
      const { gestures } = this.#host
      const at = Math.max(gestures.lastInputAt(page.id) ?? 0, gestures.lastKeyAt(page.id) ?? 0)
      if (at > (latest ?? 0)) latest = at
    }
    return latest
  }
}
