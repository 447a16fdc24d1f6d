import type { ToPage } from '../page/bridge.ts'
import { browser } from './browser.ts'
import { spoken } from './scripts.ts'

/** The maximum length of one delivery. The page can continue its own work between two deliveries. */
const HANDED_CHARACTERS = 250_000

/** Delivers the messages of the main process to one document, in order. */
export class Speech {
  readonly #session: string
  readonly #world: string
  #waiting: string[] = []
  /** Resolves when all messages so far have been delivered, or can't be delivered any more. */
  heard: Promise<void> = Promise.resolve()

  constructor(session: string, world: string) {
    this.#session = session
    this.#world = world
  }

  say(message: ToPage): Promise<void> {
    const parts = [...spoken(message)]
    // Each delivery has a high fixed cost, so messages that are sent during one go together in the next.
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
