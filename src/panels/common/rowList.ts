import { whenReleased } from './arming.ts'
import { makeElement } from './elements.ts'

const ROW_HEIGHT = 26
/** How many rows are drawn above and below the visible ones, so that quick scrolling shows no gap. */
const SPARE_ROWS = 12

interface ListRow {
  /** Identifies the row as long as it stands for the same thing. */
  readonly key: string
  /** Describes everything that the row's element shows. The element is reused as long as this text stays the same. */
  readonly shows: string
}

/**
 * A list of rows of equal height. Only visible rows have elements, so the list may be very long. The row with the focus
 * keeps its element even when it is scrolled out of sight, and no element is replaced while the pointer is pressed.
 */
export class RowList<Row extends ListRow> {
  readonly element: HTMLElement
  readonly #draw: (row: Row) => HTMLElement
  readonly #rows = makeElement('div', { class: 'row-list', role: 'presentation' })
  #items: readonly Row[] = []
  #places = new Map<string, number>()
  readonly #shown = new Map<string, { readonly element: HTMLElement; readonly shows: string }>()
  /** The key of the current row. It always has an element, because the list's accessible state may refer to it. */
  #current = ''

  /** `element` is the scrolling element. */
  constructor(element: HTMLElement, draw: (row: Row) => HTMLElement) {
    this.element = element
    this.#draw = draw
    element.append(this.#rows)
    element.addEventListener('scroll', () => this.#update(), { passive: true })
    new ResizeObserver(() => this.#update()).observe(element)
  }

  get rows(): readonly Row[] {
    return this.#items
  }

  /** Shows these rows, or waits until the pointer is released. */
  show(rows: readonly Row[], current = ''): void {
    whenReleased(() => {
      const first = this.#firstInSight()
      this.#items = rows
      this.#places = new Map(rows.map(({ key }, at) => [key, at]))
      this.#current = current
      this.#rows.style.height = `${rows.length * ROW_HEIGHT}px`
      const at = first && this.#places.get(first.key)
      // This starts from the old position, because the browser may have scrolled when the list became shorter.
      if (first && at !== undefined) this.element.scrollTop = first.scrollTop + (at - first.at) * ROW_HEIGHT
      this.#update()
    })
  }

  /**
   * Returns the first visible row, so that it keeps its place when rows above it come or go. Returns undefined at the
   * top of the list, where the person should see new rows.
   */
  #firstInSight() {
    const { scrollTop } = this.element
    const at = Math.ceil((scrollTop - this.#rows.offsetTop) / ROW_HEIGHT)
    const row = scrollTop > 0 ? this.#items[at] : undefined
    return row && { key: row.key, at, scrollTop }
  }

  indexOf(key: string): number {
    return this.#places.get(key) ?? -1
  }

  elementOf(key: string): HTMLElement | undefined {
    return this.#shown.get(key)?.element
  }

  /** Scrolls only as far as needed to show the whole row. */
  reveal(key: string): void {
    whenReleased(() => {
      const at = this.indexOf(key)
      if (at < 0) return
      const top = this.#rows.offsetTop + at * ROW_HEIGHT
      const { scrollTop, clientHeight } = this.element
      if (top < scrollTop) this.element.scrollTop = top
      else if (top + ROW_HEIGHT > scrollTop + clientHeight) this.element.scrollTop = top + ROW_HEIGHT - clientHeight
      this.#update()
    })
  }

  /** The number of rows by which Page Up and Page Down move. */
  get pageSize(): number {
    return Math.max(1, Math.floor(this.element.clientHeight / ROW_HEIGHT) - 1)
  }

  #update(): void {
    const top = this.element.scrollTop - this.#rows.offsetTop
    const first = Math.max(0, Math.floor(top / ROW_HEIGHT) - SPARE_ROWS)
    const last = Math.ceil((top + this.element.clientHeight) / ROW_HEIGHT) + SPARE_ROWS
    const wanted = new Map(this.#items.slice(first, last).map((row, at) => [row.key, first + at]))
    for (const key of [this.#current, this.#focusedKey()]) {
      const at = this.#places.get(key)
      if (at !== undefined) wanted.set(key, at)
    }
    for (const [key, { element }] of this.#shown) {
      if (wanted.has(key)) continue
      element.remove()
      this.#shown.delete(key)
    }
    for (const [key, at] of [...wanted].sort(([, a], [, b]) => a - b)) this.#place(key, at)
  }

  #focusedKey(): string {
    for (const [key, { element }] of this.#shown) if (element.contains(document.activeElement)) return key
    return ''
  }

  #place(key: string, at: number): void {
    const row = this.#items[at]
    if (!row) return
    let shown = this.#shown.get(key)
    if (shown?.shows !== row.shows) {
      const element = this.#draw(row)
      if (shown) shown.element.replaceWith(element)
      else this.#rows.insertBefore(element, this.#nextTo(at))
      shown = { element, shows: row.shows }
      this.#shown.set(key, shown)
    }
    shown.element.style.top = `${at * ROW_HEIGHT}px`
  }

  /** Returns the element that follows row `at`. Elements keep the list's order for screen readers and the Tab key. */
  #nextTo(at: number): HTMLElement | null {
    let next: HTMLElement | null = null
    let nearest = Number.POSITIVE_INFINITY
    for (const [key, { element }] of this.#shown) {
      const place = this.#places.get(key) ?? -1
      if (place > at && place < nearest) {
        nearest = place
        next = element
      }
    }
    return next
  }
}
