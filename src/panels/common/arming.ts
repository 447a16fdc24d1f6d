import { PANEL_ARM_MS, PANEL_SETTLE_MS } from '../../shared/panels/arming.ts'

/**
 * Ignores clicks and keys for a moment after the view has appeared or moved, because it may appear under the person's
 * pointer. A press that begins in this time is ignored completely, even if it ends later. A press that began earlier
 * counts completely.
 */

const MAX_ARM_MS = 5000
/** How long the pointer must rest before the person no longer seems to aim at something. */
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

/** For tests: true when the host asks for no confirmation any more because the view has just appeared. */
export function isSettled(): boolean {
  return performance.now() >= armedAt + PANEL_SETTLE_MS
}

/** Returns true when a press began before the view was armed. A busy page may get it only afterwards. */
function isEarly({ timeStamp }: Event): boolean {
  return !isArmed() || timeStamp < armedAt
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

/** Calls `run` now, or when the pointer is released: a row that is redrawn during a press gets no click event. */
export function whenReleased(run: () => void): void {
  if (isHeld) released.push(run)
  else run()
}

/** Waits until the person neither presses nor moves the pointer, because what they aim at must not move away. */
export async function handRests(): Promise<void> {
  for (;;) {
    const left = movedAt + REST_MS - performance.now()
    if (!isHeld && left <= 0) return
    await new Promise((resolve) => setTimeout(resolve, Math.max(left, REST_MS / 4)))
  }
}

/** Records when the pointer moved. Also ends a press that was released outside the page, where no event reports it. */
function onMove(event: Event): void {
  movedAt = performance.now()
  if (isHeld && event instanceof PointerEvent && event.buttons === 0) onRelease()
}

function onRelease(): void {
  isHeld = false
  // The click event of this press comes after the release.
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
  isBlocked = isEarly(event)
  isHeld = !isBlocked
  if (isBlocked) stop(event)
})
listen(['pointerup', 'pointercancel', 'dragend', 'drop'], onRelease)
listen(['mousedown', 'pointerup', 'mouseup', 'click', 'dblclick', 'auxclick', 'contextmenu'], (event) => {
  if (isBlocked) stop(event)
})
listen(['keydown'], (event) => {
  if (isEarly(event)) stop(event)
})
for (const type of ['pointermove', 'wheel']) window.addEventListener(type, onMove, { capture: true, passive: true })
window.addEventListener('blur', onRelease)
showArming()
