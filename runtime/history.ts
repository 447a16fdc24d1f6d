/*
 * Answers questions about a page's history from the copy that `Page` holds, and sends moves to the
 * browser as protocol commands. Going back or forward doesn't change the index here.
 */
import type { Page } from './chromium/page.ts'

/** The history of a page, as it was after the last navigation event. */
export class NavigationHistory {
  readonly #page: Page

  constructor(page: Page) {
    this.#page = page
  }

  getActiveIndex(): number {
    return this.#page.history.index
  }

  getAllEntries(): { url: string; title: string }[] {
    return this.#page.history.entries.map(({ url, title }) => ({ url, title }))
  }

  length(): number {
    return this.#page.history.entries.length
  }

  canGoToOffset(offset: number): boolean {
    // Outside the list, the entry is undefined: with 3 entries and index 2, an offset of 1 looks
    // up 3 and gives false.
    return this.#page.history.entries[this.getActiveIndex() + offset] !== undefined
  }

  canGoBack(): boolean {
    return this.canGoToOffset(-1)
  }

  canGoForward(): boolean {
    return this.canGoToOffset(1)
  }

  goToOffset(offset: number): void {
    const entry = this.#page.history.entries[this.getActiveIndex() + offset]
    if (entry) this.#page.tell('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  goBack(): void {
    this.goToOffset(-1)
  }

  goForward(): void {
    this.goToOffset(1)
  }

  /** Removes all entries except the current page. */
  clear(): void {
    const { index, entries } = this.#page.history
    // Replaces the copy at once, so the getters are right before the browser has handled the
    // reset. Index 2 of 5 entries becomes index 0 of 1.
    this.#page.history = { index: 0, entries: entries.slice(index, index + 1) }
    this.#page.tell('Page.resetNavigationHistory')
  }
}
