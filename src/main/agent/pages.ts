/** The pages that have requested something, each until it is reloaded or closed. */
export class AskingPages {
  readonly #pages = new Map<number, AbortController>()
  #closing = false

  /**
   * Returns a signal that is aborted when the page is reloaded or closed, or when the application quits. Code that
   * waits on behalf of a page must get the signal before it waits and check it afterwards. If it is aborted, the page
   * that asked no longer exists, so the answer must neither start an agent nor allow a folder.
   */
  presence(owner: number): AbortSignal {
    if (this.#closing) return AbortSignal.abort()
    const page = this.#pages.get(owner) ?? new AbortController()
    this.#pages.set(owner, page)
    return page.signal
  }

  /** Aborts the signal of a page that was reloaded or closed. */
  leave(owner: number): void {
    this.#pages.get(owner)?.abort()
    this.#pages.delete(owner)
  }

  /** Aborts all signals because the application quits. */
  close(): void {
    this.#closing = true
    for (const page of this.#pages.values()) page.abort()
  }
}
