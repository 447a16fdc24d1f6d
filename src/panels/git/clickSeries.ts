import { PANEL_ARM_MS } from '../../shared/panels/arming.ts'

/** A hand that clicks again without aiming anew moves the pointer no further. */
const SAME_PLACE_PX = 6

/**
 * Rows move when one of them is staged, and another button lies under the pointer then. Quick clicks in one place all mean
 * what the first of them hit; so does one that comes before the person can have seen the rows move.
 */
export class ClickSeries {
  #last = { x: 0, y: 0, at: Number.NEGATIVE_INFINITY, key: undefined as string | undefined }
  #movedAt = Number.NEGATIVE_INFINITY

  /** The rows stand elsewhere from now on. */
  onMoved(): void {
    this.#movedAt = performance.now()
  }

  /** Whether a click on this row was meant for what was there before. */
  isLate({ clientX: x, clientY: y, detail }: MouseEvent, key: string | undefined): boolean {
    // Keys press buttons too, wherever these lie.
    if (detail === 0) return false
    const last = this.#last
    const now = performance.now()
    const goesOn =
      Math.hypot(x - last.x, y - last.y) < SAME_PLACE_PX && now - Math.max(last.at, this.#movedAt) < PANEL_ARM_MS
    const isLate = goesOn && key !== undefined && key !== last.key
    this.#last = { x, y, at: now, key: isLate ? last.key : key }
    return isLate
  }
}
