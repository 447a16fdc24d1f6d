import { WRITING_PAUSE_MS, Writing } from '../../shared/approvals/writing.ts'
import { steadyNow } from './steadyClock.ts'

/** What Electron reports about any input that a view gets (`input-event`). */
export interface ViewInput {
  readonly type: string
  readonly button?: string
  readonly modifiers?: readonly string[]
}

/** What Electron reports about a key before the page gets it (`before-input-event`). */
export interface ViewKey {
  readonly type: string
  readonly key: string
  readonly isAutoRepeat: boolean
  readonly isComposing: boolean
  readonly shift: boolean
  readonly control: boolean
  readonly alt: boolean
  readonly meta: boolean
}

export interface TrackedView {
  readonly id: number
  on(event: 'input-event', listener: (event: unknown, input: ViewInput) => void): unknown
  on(event: 'before-input-event', listener: (event: unknown, key: ViewKey) => void): unknown
  once(event: 'destroyed', listener: () => void): unknown
}

const KEYS = new Set(['rawKeyDown', 'keyDown', 'char'])
const GESTURES = new Set(['mouseDown', 'rawKeyDown', 'keyDown', 'gestureTap', 'touchStart'])
const INPUTS = new Set([
  ...GESTURES,
  ...['mouseUp', 'mouseWheel', 'keyUp', 'char', 'gestureScrollBegin', 'gestureScrollUpdate', 'touchMove', 'touchEnd'],
])

/**
 * Returns true for a left click, a tap or a touch. Some systems don't name the button, but list those that are down.
 */
function isPointerActivation({ type, button, modifiers }: ViewInput): boolean {
  if (type !== 'mouseDown') return type === 'gestureTap' || type === 'touchStart'
  if (button) return button === 'left'
  return !modifiers?.some((name) => name === 'rightbuttondown' || name === 'middlebuttondown')
}

const isPlainEnter = (key: ViewKey) =>
  key.key === 'Enter' && !key.isComposing && !key.shift && !key.control && !key.alt && !key.meta

type Kind = 'gesture' | 'input' | 'key' | 'move' | 'activation' | 'pointer' | 'tab'

/** How long the person must not press for the next press to begin a new series. */
const REST_MS = 550
/** A tap is reported twice, when the finger comes down and when it lifts. Within this time both count as one press. */
const TAP_MS = 1000
/** How much earlier or later this process may see a key than a page that watches the same keys. */
const PAUSE_TOLERANCE_MS = 150

interface Press {
  readonly at: number
  readonly byFinger: boolean
  /** The time of the first press in this series of quick presses. */
  readonly restedAt: number
}

interface ViewRecord {
  press?: Press
  /** When each kind of input last happened. */
  readonly at: Partial<Record<Kind, number>>
  /** For each purpose, the time of the activation that was last used for it. */
  readonly taken: Map<string, number>
}

/** Records when the person last acted in each view, so that a page can only do what they just asked for. */
export class Gestures {
  readonly #windowMs: number
  readonly #now: () => number
  readonly #views = new Map<number, ViewRecord>()
  /** What the person writes in any page. There is one record for all of them, because there is one keyboard. */
  readonly writing = new Writing(WRITING_PAUSE_MS - PAUSE_TOLERANCE_MS)

  constructor(windowMs = 4000, now: () => number = steadyNow) {
    this.#windowMs = windowMs
    this.#now = now
  }

  attach(view: TrackedView): void {
    const { id } = view
    view.on('input-event', (_event, input) => {
      if (input.type === 'mouseMove') this.#record(id, 'move')
      if (INPUTS.has(input.type)) this.#record(id, 'input')
      if (GESTURES.has(input.type)) this.#record(id, 'gesture')
      if (KEYS.has(input.type)) this.#record(id, 'key')
      if (isPointerActivation(input)) this.#record(id, 'activation', 'pointer')
      this.#press(id, input.type)
    })
    view.on('before-input-event', (_event, key) => {
      if (key.type !== 'keyDown' || key.isAutoRepeat) return
      if (key.key === 'Tab') this.#record(id, 'tab')
      if (isPlainEnter(key)) this.#record(id, 'activation')
    })
    view.once('destroyed', () => this.#views.delete(id))
  }

  /** Watches what the person writes in a page. `isQuestion` returns true when the page asks the person a question. */
  followWriting(view: Pick<TrackedView, 'on'>, isQuestion: () => boolean): void {
    view.on('before-input-event', (_event, { type, key }) => {
      if (type !== 'keyDown') return
      if (isQuestion()) this.writing.inQuestion(key, this.#now())
      else this.writing.elsewhere(key, this.#now())
    })
    view.on('input-event', (_event, { type }) => {
      if ((type === 'mouseDown' || type === 'touchStart') && isQuestion()) this.writing.click(this.#now())
    })
  }

  recent(id: number): boolean {
    return this.#isRecent(this.#views.get(id)?.at.gesture)
  }

  lastAt(id: number): number | null {
    return this.#views.get(id)?.at.gesture ?? null
  }

  lastInputAt(id: number): number | null {
    return this.#views.get(id)?.at.input ?? null
  }

  lastMoveAt(id: number): number | null {
    return this.#views.get(id)?.at.move ?? null
  }

  lastPress(id: number): Press | undefined {
    return this.#views.get(id)?.press
  }

  lastKeyAt(id: number): number | null {
    return this.#views.get(id)?.at.key ?? null
  }

  lastTabAt(id: number): number | null {
    return this.#views.get(id)?.at.tab ?? null
  }

  /** Returns true once for each purpose after the person clicked, tapped or pressed Enter in the view. */
  take(id: number, purpose: string): boolean {
    return this.#take(id, 'activation', purpose)
  }

  /** Returns true once for each purpose after the person clicked or tapped in the view. Enter doesn't count. */
  takePointer(id: number, purpose: string): boolean {
    return this.#take(id, 'pointer', purpose)
  }

  /** Counts a gesture in the window's own frame as one in the page. */
  mark(id: number): void {
    this.#record(id, 'gesture')
  }

  markActivation(id: number): void {
    this.#record(id, 'activation')
  }

  markInput(id: number): void {
    this.#record(id, 'input')
  }

  #view(id: number): ViewRecord {
    let view = this.#views.get(id)
    if (!view) {
      view = { at: {}, taken: new Map() }
      this.#views.set(id, view)
    }
    return view
  }

  #record(id: number, ...kinds: readonly Kind[]): void {
    const { at } = this.#view(id)
    for (const kind of kinds) at[kind] = this.#now()
  }

  #press(id: number, type: string): void {
    const byFinger = type === 'touchStart' || type === 'gestureTap'
    if (!byFinger && type !== 'mouseDown') return
    const view = this.#view(id)
    const { press } = view
    const at = this.#now()
    if (type === 'gestureTap' && press?.byFinger && at - press.at < TAP_MS) return
    view.press = { at, byFinger, restedAt: press && at - press.at < REST_MS ? press.restedAt : at }
  }

  #isRecent(at: number | undefined): at is number {
    return at !== undefined && this.#now() - at <= this.#windowMs
  }

  #take(id: number, kind: 'activation' | 'pointer', purpose: string): boolean {
    const view = this.#views.get(id)
    const at = view?.at[kind]
    if (!view || !this.#isRecent(at)) return false
    const taken = view.taken.get(`${kind}:${purpose}`)
    if (taken !== undefined && taken >= at) return false
    view.taken.set(`${kind}:${purpose}`, at)
    return true
  }
}
