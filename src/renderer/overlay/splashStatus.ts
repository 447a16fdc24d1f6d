/*
 * Keeps the status lines and one timer. `update` shows or hides the lines and starts or clears the
 * timer, which calls `#setSlow` when it runs out. `#draw` derives the texts from the retry button
 * itself: hidden means not yet slow, and disabled means that a retry was asked for.
 */
import type { Lang } from '../../shared/texts/language.ts'
import { wt } from '../../shared/texts/welcome.ts'
import { byId, setText } from '../common/page.ts'

const SLOW_MS = 20_000

/** The lines under the symbol while the site loads. After `SLOW_MS` they say that it takes long, and offer a retry. */
export class SplashStatus {
  readonly #status = byId('status', HTMLElement)
  readonly #caption = byId('status-caption', HTMLElement)
  readonly #retry = byId('status-retry', HTMLButtonElement)
  #lang: Lang = 'fr'
  #slowTimer: number | undefined

  constructor(retry: () => void) {
    this.#retry.addEventListener('click', () => {
      // Stays disabled until the new timer runs out or the lines are hidden, as both go through
      // `#setSlow`.
      this.#retry.disabled = true
      this.#restart()
      this.#draw()
      retry()
    })
  }

  update(shown: boolean, lang: Lang): void {
    this.#lang = lang
    this.#status.hidden = !shown
    if (shown) {
      // A repeated update must not restart the wait, or frequent states would put off the notice.
      if (this.#slowTimer === undefined) this.#restart()
    } else {
      clearTimeout(this.#slowTimer)
      this.#slowTimer = undefined
      // The next load starts without the slow notice.
      this.#setSlow(false)
    }
    this.#draw()
  }

  #restart(): void {
    clearTimeout(this.#slowTimer)
    this.#slowTimer = window.setTimeout(() => {
      this.#setSlow(true)
      this.#draw()
    }, SLOW_MS)
  }

  #setSlow(slow: boolean): void {
    this.#status.classList.toggle('slow', slow)
    this.#retry.hidden = !slow
    this.#retry.disabled = false
  }

  #draw(): void {
    const slow = !this.#retry.hidden
    setText(this.#caption, wt(this.#lang, slow ? 'splash.slow' : 'splash.connecting'))
    setText(this.#retry, wt(this.#lang, this.#retry.disabled ? 'splash.reconnecting' : 'splash.retry'))
  }
}
