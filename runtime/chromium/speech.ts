import type { ToPage } from '../page/bridge.ts'
import { browser } from './browser.ts'
import { spoken } from './scripts.ts'

/** So much is handed over at once: a page that is told more goes on with its own work in between. */
const HANDED_CHARACTERS = 250_000

/** What the main process tells one document, in order. */
export class Speech {
  readonly #session: string
  readonly #world: string
  #waiting: string[] = []
  /** Resolves when all that was said so far has been heard, or nobody is there any more. */
  heard: Promise<void> = Promise.resolve()

  constructor(session: string, world: string) {
    this.#session = session
    this.#world = world
  }

  say(message: ToPage): Promise<void> {
    const parts = [...spoken(message)]
    // Each journey costs more than what it carries: what is said during one takes the next one together.
    if (this.#waiting.length === 0) this.heard = this.heard.then(() => this.#deliver())
    this.#waiting.push(...parts)
    return this.heard
  }

  async #deliver(): Promise<void> {
    const said = this.#waiting
    this.#waiting = []
    for (let from = 0, to = 0; from < said.length; from = to) {
      for (let size = 0; to < said.length && size < HANDED_CHARACTERS; to++) size += said[to]?.length ?? 0
      const expression = said.slice(from, to).join('\n')
      const call = { expression, uniqueContextId: this.#world }
      await browser.ask('Runtime.evaluate', call, this.#session).catch(() => {})
    }
  }
}
