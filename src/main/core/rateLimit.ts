import { steadyNow } from './steadyClock.ts'

interface RateLimits {
  /** How many calls are allowed within `windowMs` when the person acted in the view, and how many otherwise. */
  readonly withGesture: number
  readonly withoutGesture: number
  readonly windowMs: number
}

/** Limits how often each view may do something. Refused calls don't count. */
export class RateLimit {
  readonly #limits: RateLimits
  readonly #now: () => number
  readonly #calls = new Map<number, readonly number[]>()

  constructor(limits: RateLimits, now: () => number = steadyNow) {
    this.#limits = limits
    this.#now = now
  }

  allow(id: number, gesture: boolean): boolean {
    const now = this.#now()
    const { withGesture, withoutGesture, windowMs } = this.#limits
    const recent = (this.#calls.get(id) ?? []).filter((at) => now - at < windowMs)
    const allowed = recent.length < (gesture ? withGesture : withoutGesture)
    this.#calls.set(id, allowed ? [...recent, now] : recent)
    return allowed
  }

  forget(id: number): void {
    this.#calls.delete(id)
  }
}
