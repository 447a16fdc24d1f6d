import { PANEL_ARM_MS } from '../../shared/panels/arming.ts'

/**
 * A view may appear or move under the person's hand: for a moment nothing that they press in it counts. A press that begins
 * in that time is lost whole, whenever it ends; one that began before it is kept whole.
 */

const MAX_ARM_MS = 5000
/** Who aims at something moves the pointer until then, and presses. */
const REST_MS = 400

let armedAt = performance.now() + PANEL_ARM_MS
let isBlocked = false
let isHeld = false
let movedAt = Number.NEGATIVE_INFINITY
let timer: number | undefined
const released: (() => void)[] = []

export function isArmed(): boolean {
  return performance.now() >= armedAt
}

/** A while after arming the host takes what changes something without a question. */
export function isSettled(): boolean {
  return performance.now() >= armedAt + PANEL_ARM_MS
}

export function arm(ms: unknown): void {
  const isUsable = typeof ms === 'number' && ms > 0 && ms <= MAX_ARM_MS
  armedAt = performance.now() + (isUsable ? ms : PANEL_ARM_MS)
  showArming()
}

function showArming(): void {
  clearTimeout(timer)
  const left = armedAt - performance.now()
  document.documentElement.classList.toggle('arming', left > 0)
  if (left > 0) timer = window.setTimeout(showArming, left + 10)
}

/** Runs it now, or as soon as the pointer is let go: a row that is drawn anew under a press gets no click. */
export function whenReleased(run: () => void): void {
  if (isHeld) released.push(run)
  else run()
}

/** Waits until the hand neither presses nor aims: what it aims at must still be there when it presses. */
export async function handRests(): Promise<void> {
  for (;;) {
    const left = movedAt + REST_MS - performance.now()
    if (!isHeld && left <= 0) return
    await new Promise((resolve) => setTimeout(resolve, Math.max(left, REST_MS / 4)))
  }
}

/** A press that ended where no page heard of it is over too. */
function onMove(event: Event): void {
  movedAt = performance.now()
  if (isHeld && event instanceof PointerEvent && event.buttons === 0) onRelease()
}

function onRelease(): void {
  isHeld = false
  // The click that belongs to the press comes after this event.
  setTimeout(() => {
    if (!isHeld) for (const run of released.splice(0)) run()
  })
}

function stop(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

function listen(types: readonly string[], listener: (event: Event) => void): void {
  for (const type of types) {
    const whenMeant = (event: Event) => {
      if (event.isTrusted) listener(event)
    }
    window.addEventListener(type, whenMeant, { capture: true, passive: false })
  }
}

listen(['pointerdown', 'touchstart'], (event) => {
  isBlocked = !isArmed()
  isHeld = !isBlocked
  if (isBlocked) stop(event)
})
listen(['pointerup', 'pointercancel', 'dragend', 'drop'], onRelease)
listen(['mousedown', 'pointerup', 'mouseup', 'click', 'dblclick', 'auxclick', 'contextmenu'], (event) => {
  if (isBlocked) stop(event)
})
listen(['keydown'], (event) => {
  if (!isArmed()) stop(event)
})
for (const type of ['pointermove', 'wheel']) window.addEventListener(type, onMove, { capture: true, passive: true })
window.addEventListener('blur', onRelease)
showArming()
