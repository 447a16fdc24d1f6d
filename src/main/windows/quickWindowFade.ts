const FADE_MS = 110
const STEPS = 7

/** What is needed of a window. */
interface Fading {
  isDestroyed(): boolean
  getOpacity(): number
  setOpacity(opacity: number): void
}

/** Lets a window come and go softly, one change at a time. Where windows are always opaque it is done at once. */
export class Fade {
  readonly #window: Fading
  readonly #platform: string
  #timer: NodeJS.Timeout | undefined

  constructor(window: Fading, platform: string = process.platform) {
    this.#window = window
    this.#platform = platform
  }

  /** The window must be made unseen before it is shown. */
  begin(): void {
    if (this.#platform !== 'linux') this.#window.setOpacity(0)
  }

  /** From what is seen of it now, so that a change of mind does not make it flash. */
  to(opacity: number, done: () => void = () => {}): void {
    this.stop()
    if (this.#platform === 'linux') {
      done()
      return
    }
    const from = this.#window.getOpacity()
    let step = 0
    this.#timer = setInterval(() => {
      step += 1
      if (this.#window.isDestroyed()) this.stop()
      else if (step < STEPS) this.#window.setOpacity(from + (opacity - from) * (1 - (1 - step / STEPS) ** 2))
      else {
        this.stop()
        this.#window.setOpacity(opacity)
        done()
      }
    }, FADE_MS / STEPS)
  }

  stop(): void {
    clearInterval(this.#timer)
  }
}
