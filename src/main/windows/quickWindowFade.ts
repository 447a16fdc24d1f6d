const FADE_MS = 110
const STEPS = 7

/** The part of a window that `Fade` uses. */
interface Fading {
  isDestroyed(): boolean
  getOpacity(): number
  setOpacity(opacity: number): void
}

/** Fades a window in and out, one fade at a time. Linux has no window opacity, so the change is immediate there. */
export class Fade {
  readonly #window: Fading
  readonly #platform: string
  #timer: NodeJS.Timeout | undefined

  constructor(window: Fading, platform: string = process.platform) {
    this.#window = window
    this.#platform = platform
  }

  /** Makes the window transparent. Must be called before the window is shown. */
  begin(): void {
    if (this.#platform !== 'linux') this.#window.setOpacity(0)
  }

  /** Fades to the given opacity, starting from the current one. So the window doesn't flash when a fade is reversed. */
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
