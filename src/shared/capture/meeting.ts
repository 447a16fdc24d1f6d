import { readOnlyMembers } from '../core/payload.ts'
import type { RecordingLight } from '../windows/localPage.ts'

/** The rules for recording the computer's sound. A page of the site is identified by its `owner` id. */

export const MEETING_ARM_MS = 20_000
export const ASK_WITHOUT_GESTURE_MS = 10 * 60_000
const ASK_WITHOUT_GESTURE_GLOBAL = 2

/** Only Windows lets an application capture the sound of all others. */
export function systemAudioSupported(platform: NodeJS.Platform): boolean {
  return platform === 'win32'
}

export function readRecording(payload: unknown): boolean | null {
  const recording = readOnlyMembers(payload, ['recording'])?.recording
  return typeof recording === 'boolean' ? recording : null
}

/** After the person agreed, a page may capture the computer's sound once, within `MEETING_ARM_MS`. */
export class MeetingAudioGate {
  readonly #until = new Map<number, number>()

  arm(owner: number, now: number): void {
    this.#until.set(owner, now + MEETING_ARM_MS)
  }

  /** Uses up the permission, even when it has expired. */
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
 * Keeps which pages record, and which got the computer's sound. The platform doesn't report when a page stops using the
 * sound, so the page counts as using it until `forget` is called.
 */
export class RecordingBoard {
  readonly #recording = new Set<number>()
  readonly #hearing = new Set<number>()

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

  /** Records whether a page is recording. Returns true when that changes `state`. */
  set(owner: number, on: boolean): boolean {
    return this.#change(() => (on ? this.#recording.add(owner) : this.#recording.delete(owner)))
  }

  /** Records that a page got the computer's sound. Returns true when that changes `state`. */
  grant(owner: number): boolean {
    return this.#change(() => this.#hearing.add(owner))
  }

  /** Forgets everything about a page. Returns true when that changes `state`. */
  forget(owner: number): boolean {
    return this.#change(() => {
      this.#recording.delete(owner)
      this.#hearing.delete(owner)
    })
  }

  #change(change: () => unknown): boolean {
    const before = this.state
    change()
    return this.state !== before
  }
}

/** Decides when a page may have the person asked for the computer's sound. */
export class MeetingAskPolicy {
  readonly #askedAt = new Map<number, number>()
  readonly #refusedAt = new Map<number, number>()
  /** When pages asked without a recent gesture, for all pages together. */
  #unprompted: readonly number[] = []

  /** Returns whether the page may ask now. A question without a recent gesture counts towards the limits. */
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

/** Paints the recording dot onto a bitmap: red, with a white ring. */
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
