import { readOnlyMembers } from '../core/payload.ts'
import type { RecordingLight } from '../windows/localPage.ts'

/** What a page of the site may have of the computer's sound, and what the person sees of it. A page is known by its number. */

export const MEETING_ARM_MS = 20_000
export const ASK_WITHOUT_GESTURE_MS = 10 * 60_000
const ASK_WITHOUT_GESTURE_GLOBAL = 2

/** The only system that gives an application the sound of all others. */
export function systemAudioSupported(platform: NodeJS.Platform): boolean {
  return platform === 'win32'
}

export function readRecording(payload: unknown): boolean | null {
  const recording = readOnlyMembers(payload, ['recording'])?.recording
  return typeof recording === 'boolean' ? recording : null
}

/** The person's yes opens one capture of the computer's sound, for a short while. */
export class MeetingAudioGate {
  readonly #until = new Map<number, number>()

  arm(owner: number, now: number): void {
    this.#until.set(owner, now + MEETING_ARM_MS)
  }

  /** A yes is spent by the first look, whatever comes of it. */
  take(owner: number, now: number): boolean {
    const until = this.#until.get(owner)
    this.#until.delete(owner)
    return until !== undefined && now <= until
  }

  forget(owner: number): void {
    this.#until.delete(owner)
  }
}

/**
 * Which pages record, and which were given the computer's sound or the picture of a screen. Those count until they go: the
 * platform does not tell when a page gives it back.
 */
export class RecordingBoard {
  readonly #recording = new Set<number>()
  readonly #hearing = new Set<number>()
  readonly #seeing = new Set<number>()

  get state(): RecordingLight | null {
    if (this.#recording.size > 0) return 'recording'
    return this.#hearing.size > 0 ? 'sound' : null
  }

  get active(): boolean {
    return this.state !== null
  }

  get senders(): number[] {
    return [...new Set([...this.#recording, ...this.#hearing])]
  }

  records(owner: number): boolean {
    return this.#recording.has(owner)
  }

  /** The light does not tell of a shared screen. */
  showScreen(owner: number): void {
    this.#seeing.add(owner)
  }

  mayStillSee(owner: number): boolean {
    return this.#seeing.has(owner)
  }

  /** These three tell whether the light changes. */
  set(owner: number, on: boolean): boolean {
    return this.#change(() => (on ? this.#recording.add(owner) : this.#recording.delete(owner)))
  }

  grant(owner: number): boolean {
    return this.#change(() => this.#hearing.add(owner))
  }

  forget(owner: number): boolean {
    return this.#change(() => {
      this.#recording.delete(owner)
      this.#hearing.delete(owner)
      this.#seeing.delete(owner)
    })
  }

  #change(change: () => unknown): boolean {
    const before = this.state
    change()
    return this.state !== before
  }
}

/** When a page may have the person asked for the computer's sound. */
export class MeetingAskPolicy {
  readonly #askedAt = new Map<number, number>()
  readonly #refusedAt = new Map<number, number>()
  /** Of all pages, when nobody had just acted there. */
  #unprompted: readonly number[] = []

  /** A question that comes without a gesture is counted by this. */
  mayAsk(owner: number, recentGesture: boolean, lastGestureAt: number | null, now: number): boolean {
    const refusedAt = this.#refusedAt.get(owner)
    if (refusedAt !== undefined) return recentGesture && lastGestureAt !== null && lastGestureAt > refusedAt
    if (recentGesture) return true
    const askedAt = this.#askedAt.get(owner)
    if (askedAt !== undefined && now - askedAt < ASK_WITHOUT_GESTURE_MS) return false
    this.#unprompted = this.#unprompted.filter((at) => now - at < ASK_WITHOUT_GESTURE_MS)
    if (this.#unprompted.length >= ASK_WITHOUT_GESTURE_GLOBAL) return false
    this.#askedAt.set(owner, now)
    this.#unprompted = [...this.#unprompted, now]
    return true
  }

  answered(owner: number, accepted: boolean, now: number): void {
    if (accepted) this.#refusedAt.delete(owner)
    else this.#refusedAt.set(owner, now)
  }

  forget(owner: number): void {
    this.#askedAt.delete(owner)
    this.#refusedAt.delete(owner)
  }
}

const RED = [229, 72, 77]
const WHITE = [255, 255, 255]

/** The dot of a recording, red in a white ring, over what the bitmap shows there. */
export function paintDot(
  pixels: Uint8Array,
  width: number,
  height: number,
  cx: number,
  cy: number,
  r: number,
  redFirst: boolean,
): void {
  const [left, right] = [Math.max(0, Math.floor(cx - r - 1)), Math.min(width, Math.ceil(cx + r + 1))]
  const [top, bottom] = [Math.max(0, Math.floor(cy - r - 1)), Math.min(height, Math.ceil(cy + r + 1))]
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      const distance = Math.hypot(x + 0.5 - cx, y + 0.5 - cy)
      if (distance > r + 1) continue
      const colour = distance > r - Math.max(1, r * 0.25) ? WHITE : RED
      pixels.set([...(redFirst ? colour : colour.toReversed()), 255], (y * width + x) * 4)
    }
  }
}
