/*
 * Runs the page that lies over a display and turns pointer and key input into one choice: a
 * region, a window, the whole screen or a cancel. The shell drives it: a 'capture' state starts
 * begin, which draws the picture and reports that it is shown, and a later 'capture-edit' state
 * clears the page and opens the editor. The handlers share the module variables state, mode, start
 * and sent. isChoosing combines two of them and is true from the arrival of a state until a choice
 * has been sent.
 */
import type { CaptureMode, Rect } from '../../shared/site/desktop.ts'
import type { CaptureState, CaptureWindowItem } from '../../shared/windows/localPage.ts'
import { CaptureEditor } from '../captureEdit/captureEdit.ts'
import { byId, setText, shellApi } from '../common/page.ts'

/** Covers one display with its own picture, on which the person chooses what to capture. Then it becomes the editor. */

/** The smallest side of a selection. A smaller one counts as a click. */
const MIN_SIDE = 4
/** The space that the selection's size needs above it. Without that space it is shown inside the selection. */
const ROOM_FOR_SIZE = 28
/**
 * In milliseconds: the longest that begin waits for the picture and a frame before it reports the
 * page as shown.
 */
const LATEST_SHOW_MS = 300
/**
 * The order is shared with buttons: both are indexed by the same position, and the arrow keys walk
 * through it.
 */
const MODES: readonly CaptureMode[] = ['region', 'window', 'screen']

interface Point {
  readonly x: number
  readonly y: number
}

const shell = shellApi()
const screen = byId('screen', HTMLImageElement)
const region = byId('region', HTMLElement)
const bar = byId('bar', HTMLElement)
const list = byId('windows', HTMLElement)
const hint = byId('hint', HTMLElement)
const cancel = byId('cancel', HTMLButtonElement)
const buttons = MODES.map((name) => byId(`mode-${name}`, HTMLButtonElement))
const editor = new CaptureEditor(shell)

/**
 * Undefined before the first capture state and again once editing begins.
 */
let state: CaptureState | undefined
let mode: CaptureMode = 'region'
/**
 * Set only while a region is being dragged, so the move and up handlers use it as their test.
 */
let start: Point | undefined
/**
 * Once true it is never reset: the page sends a single choice in its lifetime.
 */
let sent = false
/**
 * Undefined means that the list hasn't arrived yet; an empty list means that there are no windows.
 */
let windows: readonly CaptureWindowItem[] | undefined

/**
 * The first choice wins. A double click or a key pressed just after it finds sent already true and
 * does nothing.
 */
function choose(choice: { kind: 'region' | 'screen' | 'window' | 'cancel'; id?: string; rect?: Rect }): void {
  if (sent) return
  sent = true
  shell?.captureDone(choice)
}

/**
 * Drops the drag without a choice. setMode calls it too, so changing the mode during a drag
 * discards the selection.
 */
function endDrag(): void {
  start = undefined
  region.hidden = true
  document.body.classList.remove('dragging')
}

function tileOf({ id, name, thumb }: CaptureWindowItem): HTMLElement {
  const tile = document.createElement('button')
  const picture = document.createElement('span')
  const label = document.createElement('span')
  picture.className = 'picture'
  picture.append(Object.assign(new Image(), { src: thumb, alt: '', draggable: false }))
  label.textContent = name
  Object.assign(tile, { type: 'button', className: 'tile', title: name })
  tile.append(picture, label)
  tile.addEventListener('click', () => choose({ kind: 'window', id }))
  return tile
}

function showWindows(): void {
  // Tiles appear only on the active display, although other displays may be in window mode as
  // well.
  list.hidden = mode !== 'window' || !state?.active
  if (list.hidden || !state) return
  if (windows && windows.length > 0) list.replaceChildren(...windows.map(tileOf))
  else {
    const line = document.createElement('p')
    line.textContent = windows ? state.labels.noWindows : state.labels.loading
    list.replaceChildren(line)
  }
  // Lets the keyboard start at the first tile. When the list holds just a line of text, nothing is
  // found and the focus stays.
  list.querySelector('button')?.focus()
}

/**
 * tells is false for a change that came from the shell, so that the change isn't sent back to it.
 */
function setMode(next: CaptureMode, tells: boolean): void {
  mode = next
  document.body.dataset.mode = next
  for (const [at, button] of buttons.entries()) {
    button.role = 'radio'
    button.ariaChecked = String(MODES[at] === next)
    // Tab stops at one of the buttons, and the arrow keys move between them.
    button.tabIndex = MODES[at] === next ? 0 : -1
  }
  endDrag()
  // Without a state there are no texts yet; the buttons are already marked, and begin calls this
  // again later.
  if (!state) return
  const { hint: forRegion, screenHint, windowHint } = state.labels
  setText(hint, next === 'window' ? windowHint : next === 'screen' ? screenHint : forRegion)
  showWindows()
  if (tells) shell?.captureMode(next)
}

/**
 * The corner is the smaller of both coordinates, so a drag may go in any direction: from (120, 80)
 * to (100, 110) gives x 100, y 80, width 20, height 30. Without a start the result has no size.
 */
function selectionTo({ x, y }: Point): Rect {
  const from = start ?? { x, y }
  return {
    x: Math.min(from.x, x),
    y: Math.min(from.y, y),
    width: Math.abs(x - from.x),
    height: Math.abs(y - from.y),
  }
}

function drawSelection({ x, y, width, height }: Rect): void {
  region.hidden = false
  Object.assign(region.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` })
  region.classList.toggle('high', y < ROOM_FOR_SIZE)
  // The frame is placed in page pixels, but the size shown is in picture pixels: 200 wide at a
  // scale of 1.5 reads 300.
  const scale = state?.scale ?? 1
  byId('size', HTMLElement).textContent = `${Math.round(width * scale)} × ${Math.round(height * scale)}`
}

async function begin(next: CaptureState): Promise<void> {
  state = next
  const { active, image, labels, lang } = next
  document.documentElement.lang = lang
  for (const [at, button] of buttons.entries()) {
    const label = button.querySelector('span')
    if (label) setText(label, labels[MODES[at] ?? 'region'])
  }
  byId('modes', HTMLElement).ariaLabel = labels.modes
  setText(cancel, labels.cancel)
  bar.hidden = !active
  hint.hidden = !active
  document.body.classList.toggle('passive', !active)
  screen.src = image
  screen.hidden = false
  // The window stays hidden until the page reports that it is drawn, and a hidden window may render no frames.
  const late = new Promise((settle) => setTimeout(settle, LATEST_SHOW_MS))
  // If the picture can't be decoded, the person can still choose or cancel: the veil is transparent.
  await Promise.race([screen.decode().catch(() => {}), late])
  // Of the initial modes only 'window' is reported to the shell; the others are set silently.
  setMode(next.mode, next.mode === 'window')
  // The same late promise serves both waits, so they share one limit instead of adding up. If
  // decoding has used it up, no frame is awaited.
  await Promise.race([new Promise(requestAnimationFrame), late])
  shell?.captureShown()
}

/**
 * Clearing state makes isChoosing false, so the page's own handlers stop reacting while the editor
 * is open. Removing the source and the tiles drops their pictures from the page.
 */
function beginEditing(): void {
  endDrag()
  for (const element of [screen, bar, hint, list, byId('veil', HTMLElement)]) element.hidden = true
  screen.removeAttribute('src')
  list.replaceChildren()
  state = undefined
}

const isChoosing = () => state !== undefined && !sent

document.body.addEventListener('pointerdown', (event) => {
  const isControl = event.target instanceof Element && event.target.closest('.tools, .windows-list')
  // Presses on the tools or the tiles are left to those controls, and buttons other than the
  // primary one are ignored.
  if (!isChoosing() || event.button !== 0 || isControl) return
  if (mode === 'screen') choose({ kind: 'screen' })
  if (mode !== 'region') return
  start = { x: event.clientX, y: event.clientY }
  // With the pointer captured, the move and up events still reach the body when the pointer leaves
  // an element or the window.
  document.body.setPointerCapture(event.pointerId)
  document.body.classList.add('dragging')
  drawSelection(selectionTo(start))
})
document.body.addEventListener('pointermove', ({ clientX: x, clientY: y }) => {
  if (start) drawSelection(selectionTo({ x, y }))
})
document.body.addEventListener('pointerup', ({ button, clientX: x, clientY: y }) => {
  if (!start || button !== 0) return
  const rect = selectionTo({ x, y })
  // One short side is enough to discard: 200 × 3 counts as a click. The page then waits for
  // another drag.
  if (rect.width < MIN_SIDE || rect.height < MIN_SIDE) {
    endDrag()
    return
  }
  // Only start is cleared, not the frame, so the selection stays visible after it has been sent.
  start = undefined
  choose({ kind: 'region', rect })
})
document.body.addEventListener('pointercancel', endDrag)
// In region mode the two clicks are too small to select anything, so a double click is free to
// mean the whole screen.
document.body.addEventListener('dblclick', ({ target }) => {
  const isControl = target instanceof Element && target.closest('.tools, .windows-list')
  if (isChoosing() && mode === 'region' && !isControl) choose({ kind: 'screen' })
})
addEventListener('contextmenu', (event) => event.preventDefault())

addEventListener('keydown', (event) => {
  // A key that was held down before the page appeared must not choose anything.
  if (!isChoosing() || event.repeat) return
  // Escape works in two steps: during a drag it drops the selection, and otherwise it cancels the
  // capture.
  if (event.key === 'Escape') {
    if (start) endDrag()
    else choose({ kind: 'cancel' })
  } else if (event.key === 'Enter' && mode !== 'window' && document.activeElement !== cancel) {
    event.preventDefault()
    choose({ kind: 'screen' })
  }
})
byId('modes', HTMLElement).addEventListener('keydown', (event) => {
  // Other keys give undefined, which ends the handler together with a focus outside the mode
  // buttons.
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  const from = buttons.indexOf(document.activeElement as HTMLButtonElement)
  if (!step || from < 0) return
  event.preventDefault()
  // The length is added because % keeps the sign in JavaScript: from 0 to the left is (0 - 1 + 3)
  // % 3 = 2, the last button.
  const to = (from + step + MODES.length) % MODES.length
  setMode(MODES[to] ?? 'region', true)
  // Must follow setMode, which in window mode moves the focus to the first tile; this returns it
  // to the arrow keys' group.
  buttons[to]?.focus()
})
for (const [at, button] of buttons.entries()) {
  const own = MODES[at] ?? 'region'
  button.addEventListener('click', () => {
    // The first click on this button selects the mode, and a second one takes the screen.
    if (own === 'screen' && mode === 'screen') choose({ kind: 'screen' })
    else setMode(own, true)
  })
}
cancel.addEventListener('click', () => choose({ kind: 'cancel' }))

shell?.onState((next) => {
  if (next.kind === 'capture') void begin(next)
  if (next.kind !== 'capture-edit') return
  // The overlay is emptied before the editor opens, so the two never handle the same input.
  beginEditing()
  void editor.open(next)
})
shell?.onCaptureMode((next) => {
  const known = MODES.find((one) => one === next)
  // An unknown name, the current mode and a message after the choice are ignored.
  if (known && known !== mode && isChoosing()) setMode(known, false)
})
shell?.onCaptureWindows((next) => {
  // The list is kept even when another mode is active, so that a later switch can show it at once.
  windows = next as CaptureWindowItem[]
  if (isChoosing()) showWindows()
})
