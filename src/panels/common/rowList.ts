import { whenReleased } from './arming.ts'
import { makeElement } from './elements.ts'

const ROW_HEIGHT = 26
/** Rows beyond what is seen, so that a quick scroll shows no gap. */
const SPARE_ROWS = 12

interface ListRow {
  /** Names the row for as long as it stands for the same thing. */
  readonly key: string
  /** Everything that its element shows: as long as this stays, the element does. */
  readonly shows: string
}

/**
 * A list of rows of one height, however many there are: only those in sight are elements. A row that has the keyboard stays in
 * the page wherever it is scrolled, and nothing is drawn anew under a pressed pointer.
 */
export class RowList<Row extends ListRow> {
  readonly element: HTMLElement
  readonly #draw: (row: Row) => HTMLElement
  readonly #rows = makeElement('div', { class: 'row-list', role: 'presentation' })
  #items: readonly Row[] = []
  #places = new Map<string, number>()
  readonly #shown = new Map<string, { readonly element: HTMLElement; readonly shows: string }>()
  /** Always an element: what the list names as its current row must exist. */
  #current = ''

  /** `element` is what scrolls. */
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

  /** Shows these rows, as soon as no press is under way. */
  show(rows: readonly Row[], current = ''): void {
    whenReleased(() => {
      const first = this.#firstInSight()
      this.#items = rows
      this.#places = new Map(rows.map(({ key }, at) => [key, at]))
      this.#current = current
      this.#rows.style.height = `${rows.length * ROW_HEIGHT}px`
      const at = first && this.#places.get(first.key)
      // From where it was: a list that got shorter may have been scrolled by that alone.
      if (first && at !== undefined) this.element.scrollTop = first.scrollTop + (at - first.at) * ROW_HEIGHT
      this.#update()
    })
  }

  /** What the person reads stays where it is, whatever comes or goes above it. At the top they see what comes. */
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

  /** Scrolls no further than it takes to see the whole row. */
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

  /** How many rows are seen at once. */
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

  /** Elements stand in the order of the list, for whoever has it read out or walks through it with the keyboard. */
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
