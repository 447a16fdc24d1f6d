/** The pages that asked for something, each until it is reloaded or gone. */
export class AskingPages {
  readonly #pages = new Map<number, AbortController>()
  #closing = false

  /**
   * Aborted once the page is reloaded or gone, or the application quits. Whoever waits on behalf of a page takes it before
   * and reads it after: an answer that comes later was given to nobody, and must neither start nor designate anything.
   */
  presence(owner: number): AbortSignal {
    if (this.#closing) return AbortSignal.abort()
    const page = this.#pages.get(owner) ?? new AbortController()
    this.#pages.set(owner, page)
    return page.signal
  }

  /** The page was reloaded or is gone. */
  leave(owner: number): void {
    this.#pages.get(owner)?.abort()
    this.#pages.delete(owner)
  }

  /** The application quits: nobody waits for anything any more. */
  close(): void {
    this.#closing = true
    for (const page of this.#pages.values()) page.abort()
  }
}
