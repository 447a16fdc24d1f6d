import { PANEL_ARM_MS } from '../../shared/panels/arming.ts'

/** How far the pointer may move between two clicks that belong together. */
const SAME_PLACE_PX = 6

/**
 * Recognises clicks that hit the wrong row. When the person stages a row, the others move, and another button is under
 * the pointer. Quick clicks in the same place all belong to the row that the first one hit. A click right after the
 * rows have moved belongs to it, too, because the person can't have seen the move yet.
 */
export class ClickSeries {
  #last = { x: 0, y: 0, at: Number.NEGATIVE_INFINITY, key: undefined as string | undefined }
  #movedAt = Number.NEGATIVE_INFINITY

  /** Records that the rows have moved. */
  onMoved(): void {
    this.#movedAt = performance.now()
  }

  /**
   * Returns true when a click was meant for the row that was there before. Only the time of the click itself counts,
   * because a busy page may get it much later.
   */
  isLate({ clientX: x, clientY: y, detail, timeStamp: now }: MouseEvent, key: string | undefined): boolean {
    // The keyboard caused this click, so the position of the pointer doesn't matter.
    if (detail === 0) return false
    const last = this.#last
    const goesOn =
      Math.hypot(x - last.x, y - last.y) < SAME_PLACE_PX && now - Math.max(last.at, this.#movedAt) < PANEL_ARM_MS
    const isLate = goesOn && key !== undefined && key !== last.key
    this.#last = { x, y, at: now, key: isLate ? last.key : key }
    return isLate
  }
}
