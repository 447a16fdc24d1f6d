/*
 * Lets a person place masks, arrows and boxes on a captured picture, or send its recognised text
 * instead, and returns one answer to the shell. Coordinates are in picture pixels throughout;
 * pointer positions are converted on entry, and the SVG viewBox scales the drawing back to the
 * stage. #shapes is the central state: changes replace the array and then call #redraw, which
 * derives the drawing, the pressed buttons and the status from it. Suggestions arrive later
 * through #suggest and are tied to masks by id. open must come first, because the handlers do
 * nothing useful without a state.
 */
import { arrowHead, type CaptureEdit, MARK_RGB } from '../../shared/capture/redact.ts'
import { MAX_FINDINGS, maskInText } from '../../shared/capture/sensitive.ts'
import type {
  CaptureEditState,
  CaptureSuggestion,
  CaptureSuggestUpdate,
  KivoaiShell,
} from '../../shared/windows/localPage.ts'
import { byId, setText } from '../common/page.ts'

/** The editor in which the person masks, marks and frames parts of a capture before it is sent. */

const MIN_ARROW = 6
/**
 * In picture pixels, like the shapes it is compared with.
 */
const MIN_SIDE = 3
/** The space around the picture for the bar above it and the hint below. */
const ROOM = { x: 96, y: 190 }
/**
 * Keeps the stage visible in a tiny window, where the room left for it could be zero or negative.
 */
const MIN_STAGE = { width: 40, height: 30 }
const MARK = `rgb(${MARK_RGB.join()})`

type Tool = CaptureEdit['kind']
/**
 * These names are also the ids of the tool buttons and the keys of their labels, so a new tool
 * needs all three.
 */
const TOOLS: readonly Tool[] = ['mask', 'arrow', 'box']

/** `masks` is the id of the suggestion that a mask covers. Masks drawn by hand have none. */
type Shape = CaptureEdit & { readonly masks?: string }

interface Point {
  readonly x: number
  readonly y: number
}

/**
 * The namespace is required: createElement would make an HTML element of the same name, which an
 * SVG drawing doesn't render.
 */
function svg(tag: string, attributes: Readonly<Record<string, string | number>>): SVGElement {
  const element = document.createElementNS('http://www.w3.org/2000/svg', tag)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value))
  return element
}

/** Draws a shape as it will be in the picture. */
function draw(shape: CaptureEdit, stroke: number, maskOpacity: number): SVGElement[] {
  if (shape.kind === 'arrow') {
    const { x1, y1, x2, y2 } = shape
    const corners = arrowHead(x1, y1, x2, y2, stroke)
    const [, first, second] = corners
    // The line ends in the middle between the last two corners, not at the arrow's end, so its
    // round cap doesn't stick out past the head. Corners at (80, 40) and (80, 60) end it at (80,
    // 50).
    const foot = { x2: (first.x + second.x) / 2, y2: (first.y + second.y) / 2 }
    const points = corners.map(({ x, y }) => `${x},${y}`).join(' ')
    return [
      svg('line', { x1, y1, ...foot, stroke: MARK, 'stroke-width': stroke, 'stroke-linecap': 'round' }),
      svg('polygon', { points, fill: MARK }),
    ]
  }
  const { kind, x, y, width, height } = shape
  if (kind === 'mask') return [svg('rect', { x, y, width, height, 'fill-opacity': maskOpacity })]
  // SVG centres a stroke on the edge, so the rectangle grows by half a stroke on each side and the
  // framed area stays uncovered. With x 10, width 100 and stroke 4 it becomes x 8, width 104, and
  // the inner edge of the line is at 10 again.
  const around = { x: x - stroke / 2, y: y - stroke / 2, width: width + stroke, height: height + stroke }
  return [svg('rect', { ...around, fill: 'none', stroke: MARK, 'stroke-width': stroke })]
}

/**
 * An arrow keeps its direction from the first point to the last. The other kinds are normalised,
 * so a drag to the upper left still gives a positive width and height.
 */
function shapeOf(kind: Tool, from: Point, to: Point): CaptureEdit {
  if (kind === 'arrow') return { kind, x1: from.x, y1: from.y, x2: to.x, y2: to.y }
  return {
    kind,
    x: Math.min(from.x, to.x),
    y: Math.min(from.y, to.y),
    width: Math.abs(to.x - from.x),
    height: Math.abs(to.y - from.y),
  }
}

/** Returns true for a shape that is too small to be intended. */
function isSlip(shape: CaptureEdit): boolean {
  // Either side can fail a mask or box: 200 × 2 is a slip. An arrow is judged by its length, so 3
  // across and 4 down, length 5, is one too.
  if (shape.kind !== 'arrow') return shape.width < MIN_SIDE || shape.height < MIN_SIDE
  return Math.hypot(shape.x2 - shape.x1, shape.y2 - shape.y1) < MIN_ARROW
}

const button = (id: string) => byId(id, HTMLButtonElement)

function label(element: Element, text: string): void {
  // The text goes into the inner span or b, which leaves an icon beside it alone. Without such a
  // part only the tooltip is set.
  const part = element.querySelector('span, b')
  if (part) setText(part, text)
  // In a narrow window the text is hidden, and only the tooltip names the button.
  if (element instanceof HTMLElement) element.title = text
}

/**
 * One instance can serve several captures: listeners are attached once in the constructor, and
 * open resets what belongs to a single capture.
 */
export class CaptureEditor {
  readonly #shell: KivoaiShell | undefined
  readonly #root = byId('editor', HTMLElement)
  readonly #stage = byId('stage', HTMLElement)
  readonly #drawing = byId('drawing', SVGSVGElement)
  readonly #text = byId('text', HTMLTextAreaElement)
  readonly #attach = button('attach')
  /**
   * Finished shapes and the one being dragged have separate groups, so a pointer move redraws only
   * the preview.
   */
  readonly #done = svg('g', {})
  readonly #preview = svg('g', {})
  #state: CaptureEditState | undefined
  #tool: Tool = 'mask'
  /**
   * In the order of creation, which is the order that undo goes back through.
   */
  #shapes: readonly Shape[] = []
  #suggestions: readonly CaptureSuggestion[] = []
  /**
   * The buttons over the suggestions, keyed by suggestion id, so #redraw can update their pressed
   * state without rebuilding them.
   */
  readonly #found = new Map<string, HTMLElement>()
  /**
   * True until the suggestions arrive. Together with #failed it decides whether there is text to
   * show or send.
   */
  #reading = false
  #failed = false
  #textMode = false
  /** The recognised text; undefined after the person has changed it. */
  #read: string | undefined
  /**
   * The drag in progress, in picture pixels. Undefined means that nothing is being drawn.
   */
  #pending: { from: Point; to: Point } | undefined
  /**
   * Allows one answer for each open, which sets it back to false.
   */
  #sent = false

  /**
   * The two groups are added in this order so that the preview lies above the finished shapes.
   */
  constructor(shell: KivoaiShell | undefined) {
    this.#shell = shell
    this.#drawing.append(this.#done, this.#preview)
    this.#listen()
    // The update is cast, not checked, so #suggest treats every field as possibly missing.
    shell?.onCaptureSuggest((update) => this.#suggest(update as Partial<CaptureSuggestUpdate>))
  }

  async open(state: CaptureEditState): Promise<void> {
    // Comes first because #setTextMode, #fit and #redraw return at once without a state.
    this.#state = state
    this.#shapes = []
    this.#suggestions = []
    this.#found.clear()
    byId('found', HTMLElement).replaceChildren()
    this.#reading = state.reading
    this.#failed = false
    this.#sent = false
    this.#read = undefined
    this.#text.value = ''
    document.body.classList.add('editing')
    this.#root.hidden = false
    this.#drawing.setAttribute('viewBox', `0 0 ${state.width} ${state.height}`)
    this.#name(state)
    // Also leaves the text mode that an earlier capture may have ended in; the next call then sets
    // the labels and panels for the picture in either case.
    this.#choose('mask')
    this.#setTextMode(false)
    this.#fit()
    const picture = byId('picture', HTMLImageElement)
    picture.src = state.image
    // A picture that can't be decoded is no reason to stop: the editor still opens and can be
    // cancelled.
    await picture.decode().catch(() => {})
    this.#redraw()
    // Gives the keyboard a starting point, and #redraw has just settled whether the button is
    // enabled.
    this.#attach.focus()
    // Waits for a frame callback, so the shell is told only after the page has had its chance to
    // draw.
    requestAnimationFrame(() => this.#shell?.captureShown())
  }

  #name({ allowText, labels }: CaptureEditState): void {
    byId('tools', HTMLElement).ariaLabel = labels.toolbar
    for (const tool of [...TOOLS, 'undo'] as const) label(button(tool), labels[tool])
    label(button('text-only'), labels.textOnly)
    setText(button('edit-cancel'), labels.cancel)
    setText(button('mask-all'), labels.maskAll)
    setText(byId('text-label', HTMLElement), labels.textLabel)
    setText(byId('edit-hint', HTMLElement), labels.hint)
    // The separator before the button is hidden along with it.
    button('text-only').hidden = !allowText
    byId('before-text', HTMLElement).hidden = !allowText
  }

  /** Shows the picture in its real size, or smaller when the window has no room for that. */
  #fit(): void {
    if (!this.#state) return
    const width = this.#state.width / this.#state.scale
    const height = this.#state.height / this.#state.scale
    // The three limits are real size, room across and room down. A picture of 2400 × 1600 at scale
    // 2 is 1200 × 800 on the page; a window of 696 × 990 leaves 600 × 800, so part is 0.5 and the
    // stage 600 × 400.
    const part = Math.min(1, (innerWidth - ROOM.x) / width, (innerHeight - ROOM.y) / height)
    this.#stage.style.width = `${Math.max(MIN_STAGE.width, Math.floor(width * part))}px`
    this.#stage.style.height = `${Math.max(MIN_STAGE.height, Math.floor(height * part))}px`
  }

  /**
   * Uses the stage's current size, so it stays right after a resize. At 150 of 600 page pixels, a
   * picture 2400 wide gives x = 600.
   */
  #pointIn({ clientX, clientY }: MouseEvent, { width, height }: CaptureEditState): Point {
    const stage = this.#stage.getBoundingClientRect()
    // The result is clamped to the picture, so a drag that leaves the stage ends at its edge. The
    // lower limit of 1 avoids a division by zero for a stage without size.
    const along = (way: number, length: number, pixels: number) =>
      Math.min(pixels, Math.max(0, (way / Math.max(1, length)) * pixels))
    return {
      x: along(clientX - stage.left, stage.width, width),
      y: along(clientY - stage.top, stage.height, height),
    }
  }

  #isMasked(id: string): boolean {
    return this.#shapes.some(({ masks }) => masks === id)
  }

  #redraw(): void {
    if (!this.#state) return
    // Read before anything is hidden or disabled below, because the browser may take the focus
    // away as a result.
    const before = document.activeElement
    const { stroke } = this.#state
    const marks = this.#shapes.filter(({ kind }) => kind !== 'mask')
    const masks = this.#shapes.filter(({ kind }) => kind === 'mask')
    // Masks are drawn after the marks, so an arrow or box can't show on top of one, whatever the
    // order of creation.
    this.#done.replaceChildren(...[...marks, ...masks].flatMap((shape) => draw(shape, stroke, 1)))
    this.#drawPending()
    for (const [id, found] of this.#found) found.ariaPressed = String(this.#isMasked(id))
    this.#tellStatus(this.#state)
    button('undo').disabled = this.#shapes.length === 0
    const hasText = !this.#reading && !this.#failed && this.#text.value.trim() !== ''
    // A picture can be sent even without shapes, but text mode needs some text. #finish relies on
    // this flag too.
    this.#attach.disabled = this.#textMode && !hasText
    // An element that has just been hidden or disabled loses the focus.
    const isGone = before instanceof HTMLElement && (before.matches(':disabled') || !before.checkVisibility())
    // After the last undo, another Enter must not send the capture.
    if (isGone) (before.id === 'undo' ? button('mask') : this.#attach).focus()
  }

  #drawPending(): void {
    const { from, to } = this.#pending ?? {}
    // A press without movement shows nothing; the pointer must have moved by more than one picture
    // pixel in some direction.
    const isSeen = from && to && (Math.abs(to.x - from.x) > 1 || Math.abs(to.y - from.y) > 1)
    const stroke = this.#state?.stroke ?? 1
    // A mask is slightly transparent while it is dragged, so the person sees what it will cover.
    // #redraw draws it opaque.
    this.#preview.replaceChildren(...(isSeen ? draw(shapeOf(this.#tool, from, to), stroke, 0.82) : []))
  }

  #tellStatus({ labels }: CaptureEditState): void {
    const status = byId('status', HTMLElement)
    const count = this.#suggestions.length
    // Nothing is said when reading has ended without a failure or a find, and text mode reports in
    // its own note.
    status.hidden = this.#textMode || !(this.#reading || this.#failed || count > 0)
    status.classList.toggle('reading', this.#reading)
    const found = count === 1 ? labels.found1 : labels.foundN.replace('{n}', String(count))
    label(status, this.#reading ? labels.reading : this.#failed ? labels.textFailed : found)
    // label has just set a tooltip, which would only repeat the visible text here.
    status.removeAttribute('title')
    // every is true for an empty list, so this also hides the button when there are no
    // suggestions.
    button('mask-all').hidden = this.#reading || this.#suggestions.every(({ id }) => this.#isMasked(id))
  }

  #foundButton(suggestion: CaptureSuggestion, { width, height, labels }: CaptureEditState): HTMLElement {
    const { id, kind } = suggestion
    const element = document.createElement('button')
    const tag = document.createElement('span')
    tag.textContent = labels[kind]
    Object.assign(element, { type: 'button', className: 'found', title: labels[kind] })
    element.ariaLabel = `${labels.mask} · ${labels[kind]}`
    element.append(tag)
    // Percentages follow the stage when #fit changes its size, so the buttons needn't be placed
    // again: x = 600 in a picture 2400 wide is 25%.
    Object.assign(element.style, {
      left: `${(suggestion.x / width) * 100}%`,
      top: `${(suggestion.y / height) * 100}%`,
      width: `${(suggestion.width / width) * 100}%`,
      height: `${(suggestion.height / height) * 100}%`,
    })
    // A press on the button must neither start a drawing nor move the focus.
    element.addEventListener('pointerdown', (event) => event.stopPropagation())
    element.addEventListener('mousedown', (event) => event.preventDefault())
    element.addEventListener('click', () => {
      // The button toggles: it removes the mask that carries this id, or adds one. Masks drawn by
      // hand have no id and are left alone.
      if (this.#isMasked(id)) this.#shapes = this.#shapes.filter(({ masks }) => masks !== id)
      else this.#mask([suggestion])
      this.#redraw()
    })
    return element
  }

  /**
   * Adds one shape for each suggestion, so after masking all of them undo removes them one by one.
   * The caller has to redraw.
   */
  #mask(suggestions: readonly CaptureSuggestion[]): void {
    const masks = suggestions.map(
      ({ id, x, y, width, height }): Shape => ({ kind: 'mask', x, y, width, height, masks: id }),
    )
    this.#shapes = [...this.#shapes, ...masks]
  }

  #suggest({ status, suggestions, text }: Partial<CaptureSuggestUpdate>): void {
    const state = this.#state
    if (!state) return
    this.#reading = false
    // Anything but 'done', a missing status included, counts as a failure.
    this.#failed = status !== 'done'
    // The limit bounds how many buttons are created, however long the list is.
    this.#suggestions = Array.isArray(suggestions) ? suggestions.slice(0, MAX_FINDINGS) : []
    this.#found.clear()
    for (const suggestion of this.#suggestions) this.#found.set(suggestion.id, this.#foundButton(suggestion, state))
    byId('found', HTMLElement).replaceChildren(...this.#found.values())
    // Kept unmasked, so that the shown text can be derived again whenever a mask is added or
    // removed.
    this.#read = typeof text === 'string' ? text : ''
    this.#text.value = this.#read
    // Entering text mode again enables the text area and fills it, which a plain redraw wouldn't
    // do.
    if (this.#textMode) this.#setTextMode(true)
    else this.#redraw()
  }

  #choose(tool: Tool): void {
    this.#tool = tool
    // Choosing a tool means going back to the picture, since the stage is hidden in text mode.
    if (this.#textMode) this.#setTextMode(false)
    this.#showTool()
  }

  #showTool(): void {
    // In text mode no tool appears pressed, although #tool is remembered.
    for (const tool of TOOLS) button(tool).ariaPressed = String(tool === this.#tool && !this.#textMode)
  }

  #withoutMasked(text: string): string {
    // A suggestion can carry further strings in more, and those are passed on with its text. Only
    // suggestions that are masked at this moment count.
    const masked = this.#suggestions.filter(({ id }) => this.#isMasked(id)).flatMap(({ text, more }) => [text, ...more])
    return maskInText(text, masked, this.#state?.labels.maskedWord ?? '[masqué]')
  }

  #setTextMode(on: boolean): void {
    const state = this.#state
    // Switching off is possible even when text isn't allowed, which open depends on.
    if (!state || (on && !state.allowText)) return
    this.#textMode = on
    button('text-only').ariaPressed = String(on)
    byId('text-panel', HTMLElement).hidden = !on
    byId('edit-hint', HTMLElement).hidden = on
    this.#stage.hidden = on
    label(this.#attach, on ? state.labels.attachText : state.labels.attach)
    this.#showTool()
    const canRead = !this.#reading && !this.#failed
    this.#text.disabled = !canRead
    // Must run before #redraw, which looks at the text area to decide whether the text can be
    // sent.
    if (on) this.#tellText(state)
    this.#redraw()
    if (on && canRead) this.#text.focus()
    // The element that had the focus is hidden now.
    else if (document.activeElement === document.body) this.#attach.focus()
  }

  #tellText({ labels }: CaptureEditState): void {
    // When a mask is removed, its text appears again.
    if (!this.#reading && !this.#failed) this.#text.value = this.#withoutMasked(this.#read ?? this.#text.value)
    const note = byId('note', HTMLElement)
    // A mask drawn by hand has no known text behind it, so it can't remove anything from the text;
    // the note says so and is styled as a warning.
    const byHand = this.#shapes.some(({ kind, masks }) => kind === 'mask' && masks === undefined)
    const hasMasked = this.#shapes.some(({ masks }) => masks !== undefined)
    // A part that doesn't apply is false and is filtered out before joining.
    const all = [labels.textNote, hasMasked && labels.textMasked, byHand && labels.textHandMasks]
    if (this.#reading) setText(note, labels.reading)
    else if (this.#failed) setText(note, labels.textFailed)
    else if (this.#text.value.trim() === '') setText(note, labels.textEmpty)
    else setText(note, all.filter((part) => part !== false).join(' '))
    note.classList.toggle('warning', byHand)
  }

  #undo(): void {
    // On an empty list slice gives an empty list, so the keyboard shortcut needs no check.
    this.#shapes = this.#shapes.slice(0, -1)
    // In text mode the text is rebuilt first, so that #redraw judges the new content.
    if (this.#textMode && this.#state) this.#tellText(this.#state)
    this.#redraw()
  }

  #answer(answer: Parameters<KivoaiShell['captureEditDone']>[0]): void {
    if (this.#sent) return
    this.#sent = true
    this.#shell?.captureEditDone(answer)
  }

  #finish(): void {
    // Keys reach this method without going through the button, so the disabled state has to be
    // tested here.
    if (this.#attach.disabled) return
    // The text is masked once more because the person may have typed or pasted a masked value
    // after the last masking. For a picture, the masks id is removed and just the drawing data is
    // sent.
    if (this.#textMode) this.#answer({ action: 'text', text: this.#withoutMasked(this.#text.value) })
    else this.#answer({ action: 'attach', edits: this.#shapes.map(({ masks: _, ...edit }) => edit) })
  }

  #drop(): void {
    this.#pending = undefined
    this.#drawPending()
  }

  #listen(): void {
    this.#stage.addEventListener('pointerdown', (event) => {
      if (!this.#state || event.button !== 0) return
      const from = this.#pointIn(event, this.#state)
      // Both ends start at the same point, so a click without movement makes a shape without size,
      // which isSlip rejects.
      this.#pending = { from, to: from }
      // Keeps the drag going when the pointer leaves the stage; #pointIn then holds it at the
      // edge.
      this.#stage.setPointerCapture(event.pointerId)
    })
    this.#stage.addEventListener('pointermove', (event) => {
      if (!this.#pending || !this.#state) return
      this.#pending.to = this.#pointIn(event, this.#state)
      this.#drawPending()
    })
    this.#stage.addEventListener('pointerup', (event) => {
      if (!this.#pending || !this.#state || event.button !== 0) return
      const shape = shapeOf(this.#tool, this.#pending.from, this.#pointIn(event, this.#state))
      // Cleared before #redraw, which would otherwise draw the preview over the finished shape.
      this.#pending = undefined
      if (!isSlip(shape)) this.#shapes = [...this.#shapes, shape]
      this.#redraw()
    })
    this.#stage.addEventListener('pointercancel', () => this.#drop())
    // Drawing doesn't take the focus from where it was, so Enter still works as before.
    this.#stage.addEventListener('mousedown', (event) => event.preventDefault())

    for (const tool of TOOLS) button(tool).addEventListener('click', () => this.#choose(tool))
    button('undo').addEventListener('click', () => this.#undo())
    button('text-only').addEventListener('click', () => this.#setTextMode(!this.#textMode))
    button('mask-all').addEventListener('click', () => {
      // Suggestions that are already masked are skipped, as a second mask with the same id would
      // need an extra undo.
      this.#mask(this.#suggestions.filter(({ id }) => !this.#isMasked(id)))
      this.#redraw()
    })
    for (const id of [...TOOLS, 'undo', 'text-only', 'mask-all']) {
      // A mouse click on these buttons leaves the focus alone, so a following Enter doesn't repeat
      // the tool's action.
      button(id).addEventListener('mousedown', (event) => event.preventDefault())
    }
    button('edit-cancel').addEventListener('click', () => this.#answer({ action: 'cancel' }))
    this.#attach.addEventListener('click', () => this.#finish())
    this.#text.addEventListener('input', () => {
      // From the first change on, the text area itself is the source, and the recognised text
      // can't replace the edit.
      this.#read = undefined
      this.#redraw()
    })
    addEventListener('resize', () => this.#fit())
    addEventListener('keydown', (event) => {
      // The listener exists from construction on, so keys pressed before a capture is opened must
      // be ignored.
      if (this.#state) this.#onKey(event)
    })
  }

  #onKey(event: KeyboardEvent): void {
    const { altKey, key, target } = event
    const command = event.ctrlKey || event.metaKey
    const isWriting = target === this.#text
    // A key that is still held down from the previous step must not send a capture that the person hasn't looked at.
    if (event.repeat && !isWriting && key === 'Enter') {
      if (target === this.#attach) event.preventDefault()
      return
    }
    if (key === 'Escape') {
      // The first Escape drops an unfinished drag, and without one it cancels the editor.
      if (this.#pending) this.#drop()
      else this.#answer({ action: 'cancel' })
      return
    }
    if (key === 'Enter') {
      // Another focused button handles Enter itself. In the text area Enter makes a new line, and
      // Ctrl or Command with Enter sends.
      if ((target instanceof HTMLButtonElement && target !== this.#attach) || (isWriting && !command)) return
      // Stops a focused attach button from also producing a click for the same key.
      event.preventDefault()
      this.#finish()
      return
    }
    // In the text area letters are input, and undo belongs to the browser's own text history.
    if (isWriting) return
    const letter = key.toLowerCase()
    if (command && letter === 'z') this.#undo()
    // Combinations such as Ctrl+T keep their usual meaning instead of switching tools.
    if (command || altKey) return
    if (letter === 'm') this.#choose('mask')
    if (letter !== 't') return
    // #setTextMode may move the focus into the text area, where the same key press would otherwise
    // type a "t".
    event.preventDefault()
    this.#setTextMode(!this.#textMode)
  }
}
