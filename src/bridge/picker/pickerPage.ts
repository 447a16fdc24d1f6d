import { MAX_PICK_PATH, MAX_PICK_TEXT } from '../../shared/previews/pick.ts'
import {
  aligned,
  type Budget,
  type ChainState,
  chainStep,
  DOUBT,
  type Edges,
  MIN_ALPHA,
  minScale,
  type SvgPaint,
  textHiddenReason,
  visibleChars,
} from './pickTextRules.ts'

/**
 * The element picker. It runs in an isolated world of a previewed page while the person picks an element. Form fields
 * and named elements shadow the members of their form and of the document, even in this world, so members are always
 * read from the prototypes.
 */

export interface Point {
  readonly x: number
  readonly y: number
}

/** The functions that the main process calls. Positions are fractions of the visible part of the page. */
interface Picker {
  /** Reports where the pointer is; null when it has left the page. */
  point(place: Point | null): void
  /** Reports where the person pressed. */
  press(place: Point): void
  /** Resolves with the next element that the person picks, or with null when picking has ended. */
  next(): Promise<PickDescription | null>
  /** Removes the frame and hides what is typed in fields. Resolves with true when a picture shows neither. */
  hide(): Promise<boolean>
  /** Stops the picker and restores the page. */
  stop(): true
}

interface PickDescription {
  tag: string
  role: string
  text: string
  path: string
  width: number
  height: number
  frame: { x: number; y: number; width: number; height: number }
  foreign: boolean
}

type Root = Document | ShadowRoot

const COLOR = '#6d5efc'
const MAX_TEXT = MAX_PICK_TEXT * 3
const NAME = /^[a-z][\w-]{0,40}$/i
const CLASS = /^[a-z_][\w-]{0,30}$/i
const MAX_CHAIN = 4000
const MAX_SIBLINGS = 500
const MAX_ELEMENTS = 30_000
const MAX_FIELDS = 2000
const MAX_FRAMES = 200
/** How far the element's picture extends beyond its box, in pixels. */
const NEAR = 8

/** Returns a function that reads a member through its prototype, so that the page can't shadow it. */
function reader<Owner extends object, Name extends keyof Owner & string>(prototype: Owner, name: Name) {
  const get = Object.getOwnPropertyDescriptor(prototype, name)?.get
  return (owner: Owner): Owner[Name] => get?.call(owner)
}

const E = Element.prototype
const shadowOf = reader(E, 'shadowRoot')
const nameOf = reader(E, 'localName')
const spaceOf = reader(E, 'namespaceURI')
const childrenOf = reader(E, 'children')
const classesOf = reader(E, 'classList')
const zoomOf = reader(E, 'currentCSSZoom')
const parentOf = reader(Node.prototype, 'parentNode')
const textOf = reader(Node.prototype, 'nodeValue')
const nodeTypeOf = reader(Node.prototype, 'nodeType')
const isEditable = reader(HTMLElement.prototype, 'isContentEditable')
const styleOf = reader(HTMLElement.prototype, 'style')
const rootOf = reader(Document.prototype, 'documentElement')
const attribute = (element: Element, name: string) => E.getAttribute.call(element, name)
const boxOf = (element: Element): DOMRect => E.getBoundingClientRect.call(element)
const around = (element: Element, selector: string) => E.closest.call(element, selector)
const stackAt = (root: Root, x: number, y: number): Element[] =>
  (root instanceof ShadowRoot ? ShadowRoot : Document).prototype.elementsFromPoint.call(root, x, y)
const allIn = (root: Root): NodeListOf<Element> =>
  (isDocument(root) ? Document : DocumentFragment).prototype.querySelectorAll.call(root, '*')
const treeOf = (node: Node) => Node.prototype.getRootNode.call(node) as Root
const isDocument = (node: Node): node is Document => nodeTypeOf(node) === Node.DOCUMENT_NODE
const isSvg = (element: Element) => spaceOf(element) === 'http://www.w3.org/2000/svg'
const isHtml = (element: Element) => spaceOf(element) === 'http://www.w3.org/1999/xhtml'
const isTyped = (element: Element) => isHtml(element) && isEditable(element as HTMLElement) === true

/** Returns the parent element. For the top of a shadow tree that is the host. */
function holder(element: Element): Element | undefined {
  const parent = parentOf(element)
  if (parent instanceof ShadowRoot) return parent.host
  return parent && nodeTypeOf(parent) === Node.ELEMENT_NODE ? (parent as Element) : undefined
}

/** Returns the document of a frame, if scripts of this page may access it. */
function documentIn(frame: Element): Document | undefined {
  try {
    return (frame as HTMLIFrameElement).contentDocument ?? undefined
  } catch {
    return undefined
  }
}

// What the page shows

interface View extends Point {
  readonly width: number
  readonly height: number
}

/** Returns the visible part of the page, which is smaller after a pinch zoom. */
function view(): View {
  const { visualViewport: lens } = window
  if (lens && Math.abs(lens.scale - 1) > 0.001) {
    return { x: lens.offsetLeft, y: lens.offsetTop, width: lens.width || 1, height: lens.height || 1 }
  }
  return { x: 0, y: 0, width: innerWidth || 1, height: innerHeight || 1 }
}

/** A cache of computed styles and states. It is valid for one drawing or one description. */
class Looks {
  readonly #styles = new Map<Element, CSSStyleDeclaration>()
  readonly #chains = new Map<Element, ChainState>()

  style(element: Element): CSSStyleDeclaration {
    let style = this.#styles.get(element)
    if (!style) {
      style = getComputedStyle(element)
      this.#styles.set(element, style)
    }
    return style
  }

  chain(element: Element): ChainState {
    const missing: Element[] = []
    let known: ChainState | undefined
    for (let at: Element | undefined = element; at && !known; at = holder(at)) {
      known = this.#chains.get(at)
      if (known) break
      if (missing.push(at) > MAX_CHAIN) {
        this.#chains.set(element, DOUBT)
        return DOUBT
      }
    }
    for (const one of missing.reverse()) {
      const { opacity, filter, transform, scale, rotate, translate, zoom, perspective, display } = this.style(one)
      const inline = !isSvg(one) && (display === 'inline' || display === 'contents')
      known = chainStep(known, {
        opacity,
        filter,
        transform,
        scale,
        rotate,
        translate,
        zoom,
        perspective,
        inline,
      })
      this.#chains.set(one, known)
    }
    return known ?? DOUBT
  }

  isSeen(element: Element): boolean {
    const checks = { opacityProperty: true, visibilityProperty: true }
    return E.checkVisibility.call(element, checks) && this.chain(element).opacity >= MIN_ALPHA
  }
}

/** Returns the visible element at a point, also from inside shadow trees. */
function under(looks: Looks, host: Element, { x, y }: Point): Element | undefined {
  const seenIn = (root: Root) =>
    stackAt(root, x, y).find((element) => element !== host && treeOf(element) === root && looks.isSeen(element))
  let found = seenIn(document)
  for (let depth = 0; found && depth < 8; depth++) {
    const shadow = shadowOf(found)
    const inner = shadow && seenIn(shadow)
    if (!inner || inner === found) break
    found = inner
  }
  return found
}

const isRoot = (element: Element) => element === rootOf(document)

// The description of an element

function tagOf(element: Element): string {
  const tag = nameOf(element)
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, '')
    .slice(0, 40)
  return /^[a-z]/.test(tag) ? tag : 'element'
}

const ROLES: Readonly<Record<string, string>> = {
  button: 'button',
  summary: 'button',
  nav: 'navigation',
  main: 'main',
  aside: 'complementary',
  form: 'form',
  h1: 'heading',
  h2: 'heading',
  h3: 'heading',
  h4: 'heading',
  h5: 'heading',
  h6: 'heading',
  ul: 'list',
  ol: 'list',
  menu: 'list',
  li: 'listitem',
  table: 'table',
  tr: 'row',
  td: 'cell',
  th: 'columnheader',
  dialog: 'dialog',
  article: 'article',
  progress: 'progressbar',
  meter: 'meter',
  hr: 'separator',
  p: 'paragraph',
  option: 'option',
  fieldset: 'group',
  details: 'group',
  figure: 'figure',
  blockquote: 'blockquote',
  output: 'status',
  textarea: 'textbox',
}
const INPUT_ROLES: Readonly<Record<string, string>> = {
  button: 'button',
  submit: 'button',
  reset: 'button',
  image: 'button',
  checkbox: 'checkbox',
  radio: 'radio',
  range: 'slider',
  number: 'spinbutton',
  search: 'searchbox',
  hidden: '',
}
const SECTIONS = 'article, aside, main, nav, section'

function roleOf(element: Element): string {
  const given = attribute(element, 'role')?.trim().toLowerCase().split(/\s+/)[0] ?? ''
  if (/^[a-z]{2,24}$/.test(given)) return given
  const has = (name: string) => attribute(element, name) !== null
  const tag = tagOf(element)
  switch (tag) {
    case 'a':
    case 'area':
      return has('href') ? 'link' : ''
    case 'img':
      return attribute(element, 'alt') === '' ? 'presentation' : 'img'
    case 'input':
      return INPUT_ROLES[typeOf(element)] ?? (has('list') ? 'combobox' : 'textbox')
    case 'select':
      return has('multiple') || Number(attribute(element, 'size')) > 1 ? 'listbox' : 'combobox'
    case 'header':
      return around(element, SECTIONS) ? '' : 'banner'
    case 'footer':
      return around(element, SECTIONS) ? '' : 'contentinfo'
    case 'section':
      return has('aria-label') || has('aria-labelledby') ? 'region' : ''
    default:
      return Object.hasOwn(ROLES, tag) ? (ROLES[tag] ?? '') : ''
  }
}

const typeOf = (input: Element) => (attribute(input, 'type') ?? 'text').toLowerCase()

function stepOf(element: Element): string {
  const tag = tagOf(element)
  const id = attribute(element, 'id')
  if (id && NAME.test(id)) return `${tag}#${id}`
  const classes = [...classesOf(element)].filter((name) => CLASS.test(name)).slice(0, 2)
  if (classes.length > 0) return [tag, ...classes].join('.')
  const parent = parentOf(element)
  const siblings = parent instanceof Element ? childrenOf(parent) : (parent as ShadowRoot | null)?.children
  if (!siblings || siblings.length > MAX_SIBLINGS) return tag
  const alike = [...siblings].filter((sibling) => nameOf(sibling) === nameOf(element))
  return alike.length > 1 ? `${tag}:nth-of-type(${alike.indexOf(element) + 1})` : tag
}

function pathOf(element: Element): string {
  const steps: string[] = []
  for (let at: Element | undefined = element; at && steps.length < 6; at = holder(at)) {
    if (steps.length > 0 && (isRoot(at) || nameOf(at) === 'body')) break
    const step = stepOf(at)
    steps.unshift(step)
    if (step.includes('#')) break
  }
  while (steps.length > 1 && steps.join(' > ').length > MAX_PICK_PATH) steps.shift()
  const path = steps.join(' > ')
  return path && path.length <= MAX_PICK_PATH ? path : tagOf(element)
}

const UNREAD = /^(?:script|style|noscript|template|textarea|select|option)$/

const edges = ({ left, top, right, bottom }: DOMRect): Edges => ({ left, top, right, bottom })
const common = (a: Edges, b: Edges): Edges => ({
  left: Math.max(a.left, b.left),
  top: Math.max(a.top, b.top),
  right: Math.min(a.right, b.right),
  bottom: Math.min(a.bottom, b.bottom),
})

/** Reads the text of one element, as far as the person can read it on the screen. */
class Reading {
  readonly #looks: Looks
  readonly #host: Element
  readonly #whole: Element
  readonly #budget: Budget
  readonly #clips = new Map<Element, Edges>()

  constructor(looks: Looks, host: Element, whole: Element, budget: Budget) {
    this.#looks = looks
    this.#host = host
    this.#whole = whole
    this.#budget = budget
    const window = { left: 0, top: 0, right: innerWidth, bottom: innerHeight }
    this.#clips.set(whole, common(edges(boxOf(whole)), window))
  }

  read(): string {
    const { left, top, right, bottom } = this.#clip(this.#whole)
    if (right <= left || bottom <= top) return ''
    const nodes = Document.prototype.createTreeWalker.call(document, this.#whole, NodeFilter.SHOW_TEXT)
    let text = ''
    let block: Element | undefined
    for (let count = 0; count < 5000 && text.length < MAX_TEXT && !this.#budget.out; count++) {
      const node = nodes.nextNode()
      if (!node) break
      const parent = parentOf(node) as Element | null
      if (!parent || !/\S/.test(textOf(node) ?? '') || !this.#isReadable(parent)) continue
      const shown = this.#shownOf(node, parent)
      if (!/\S/.test(shown)) continue
      const its = this.#block(parent)
      text += text && its !== block ? ` ${shown}` : shown
      block = its
    }
    return text.replace(/\s+/g, ' ').trim()
  }

  /** Returns the area in which the element's content is not clipped. */
  #clip(element: Element): Edges {
    const known = this.#clips.get(element)
    if (known) return known
    const parent = holder(element)
    const outer = this.#clip(parent ?? this.#whole)
    const { overflowX, overflowY } = this.#looks.style(element)
    const clips = overflowX !== 'visible' || overflowY !== 'visible'
    const clip = clips ? common(outer, edges(boxOf(element))) : outer
    this.#clips.set(element, clip)
    return clip
  }

  #block(element: Element): Element {
    for (let at: Element | undefined = element; at && at !== this.#whole; at = holder(at)) {
      const { display } = this.#looks.style(at)
      if (!display.startsWith('inline') && display !== 'contents') return at
    }
    return this.#whole
  }

  #isReadable(parent: Element): boolean {
    if (UNREAD.test(nameOf(parent)) || isTyped(parent) || !this.#looks.isSeen(parent)) return false
    const style = this.#looks.style(parent)
    const { fontSize, color, fill, fillOpacity, stroke, strokeOpacity, strokeWidth } = style
    const svg: SvgPaint | undefined = isSvg(parent)
      ? { fill, fillOpacity, stroke, strokeOpacity, strokeWidth }
      : undefined
    const reason = textHiddenReason({
      chain: this.#looks.chain(parent),
      fontSize,
      color,
      fillColor: style.getPropertyValue('-webkit-text-fill-color'),
      security: style.getPropertyValue('-webkit-text-security'),
      svg,
      svgScale: svg && scaleOf(parent),
    })
    return reason === undefined
  }

  #shownOf(node: Node, parent: Element): string {
    const { linear } = this.#looks.chain(parent)
    const isVertical = /^(?:vertical|sideways|tb)/.test(this.#looks.style(parent).writingMode)
    const axis = aligned(linear) ? (isVertical ? 'v' : 'h') : 'any'
    const range = Document.prototype.createRange.call(document)
    const rectOf = (from: number, to: number) => {
      range.setStart(node, from)
      range.setEnd(node, to)
      return edges(range.getBoundingClientRect())
    }
    const tree = treeOf(parent)
    const onTop = (x: number, y: number) => {
      const top = stackAt(tree, x, y).find((element) => element !== this.#host && this.#looks.isSeen(element))
      return top !== undefined && Node.prototype.contains.call(parent, top)
    }
    try {
      return visibleChars(
        (textOf(node) ?? '').slice(0, 4 * MAX_TEXT),
        rectOf,
        onTop,
        this.#clip(parent),
        axis,
        this.#budget,
      )
    } catch {
      return ''
    }
  }
}

function scaleOf(element: Element): number {
  try {
    const map = (element as SVGGraphicsElement).getScreenCTM()
    return map ? minScale([map.a, map.b, map.c, map.d]) : 0
  } catch {
    return 0
  }
}

function readText(looks: Looks, host: Element, element: Element): string {
  const budget: Budget = { rects: 6000, probes: 1500 }
  const hasLabels = /^(?:input|textarea|select)$/.test(nameOf(element))
  if (!hasLabels && !isTyped(element)) return new Reading(looks, host, element, budget).read().slice(0, MAX_TEXT)
  const labels = hasLabels ? [...((element as Partial<HTMLInputElement>).labels ?? [])].slice(0, 3) : []
  const texts = labels.map((label) => (budget.out ? '' : new Reading(looks, host, label, budget).read()))
  return texts
    .filter((text) => text !== '')
    .join(' ')
    .slice(0, MAX_TEXT)
}

const FRAME = /^(?:iframe|frame|embed|object)$/

/** Returns true when the element's picture may contain a frame whose content can't be inspected. */
function foreignNear(box: DOMRect): boolean {
  const isNear = (frame: DOMRect) => {
    const isAcross = frame.right > box.left - NEAR && frame.left < box.right + NEAR
    return isAcross && frame.bottom > box.top - NEAR && frame.top < box.bottom + NEAR
  }
  let elements = 0
  let frames = 0
  // Positions inside a frame are relative to the frame, so everything in a near frame counts as near.
  const places: { root: Root; inFrame: boolean }[] = [{ root: document, inFrame: false }]
  for (const { root, inFrame } of places) {
    for (const element of allIn(root)) {
      if (++elements > MAX_ELEMENTS) return true
      const shadow = shadowOf(element)
      if (shadow) places.push({ root: shadow, inFrame })
      if (!FRAME.test(nameOf(element))) continue
      if (++frames > MAX_FRAMES) return true
      const frame = boxOf(element)
      if (frame.width < 2 || frame.height < 2 || !(inFrame || isNear(frame))) continue
      const inner = documentIn(element)
      if (!inner) return true
      places.push({ root: inner, inFrame: true })
    }
  }
  return false
}

function describe(host: Element, element: Element): PickDescription {
  const box = boxOf(element)
  const shown = view()
  return {
    tag: tagOf(element),
    role: roleOf(element),
    text: readText(new Looks(), host, element),
    path: pathOf(element),
    width: Math.round(box.width),
    height: Math.round(box.height),
    frame: {
      x: (box.left - shown.x) / shown.width,
      y: (box.top - shown.y) / shown.height,
      width: box.width / shown.width,
      height: box.height / shown.height,
    },
    foreign: foreignNear(box),
  }
}

// Hiding what is typed

const UNTYPED = /^(?:button|submit|reset|image|checkbox|radio|range|color|hidden|file)$/
/** Without `transition-property`, a transition may show for a moment how long the text is. */
const MASK = {
  'transition-property': 'none',
  '-webkit-text-fill-color': 'transparent',
  '-webkit-text-security': 'disc',
} as const

interface Masked {
  readonly style: CSSStyleDeclaration
  readonly name: string
  readonly value: string
  readonly priority: string
}

/** Calls `act` for every field that the person can type in. Returns false when `act` does or a limit is reached. */
function everyField(act: (field: HTMLElement) => boolean): boolean {
  let elements = 0
  let fields = 0
  const roots: Root[] = [document]
  for (const root of roots) {
    for (const element of allIn(root)) {
      if (++elements > MAX_ELEMENTS) return false
      const tag = nameOf(element)
      const isField = tag === 'textarea' || (tag === 'input' && !UNTYPED.test(typeOf(element))) || isTyped(element)
      if (isField && (++fields > MAX_FIELDS || !act(element as HTMLElement))) return false
      const inner = FRAME.test(tag) ? documentIn(element) : shadowOf(element)
      if (inner) roots.push(inner)
    }
  }
  return true
}

/**
 * Hides what is typed in the page's fields. Returns false when some of it may be visible. The dots are needed because
 * selected text is visible even in a transparent colour.
 */
function mask(masked: Masked[]): boolean {
  return everyField((field) => {
    const style = styleOf(field)
    for (const [name, hidden] of Object.entries(MASK)) {
      masked.push({ style, name, value: style.getPropertyValue(name), priority: style.getPropertyPriority(name) })
      style.setProperty(name, hidden, 'important')
    }
    return true
  })
}

/** Returns true when all fields are masked, including new ones. The style of a field that isn't rendered is empty. */
function staysMasked(): boolean {
  return everyField((field) => {
    const look = getComputedStyle(field)
    const color = look.getPropertyValue('-webkit-text-fill-color')
    return color === '' || (color === 'rgba(0, 0, 0, 0)' && look.getPropertyValue('-webkit-text-security') === 'disc')
  })
}

// The picker

/** The pointer's events pass through, so that the wheel scrolls the page below. */
const HOST =
  'all:initial;position:fixed;inset:0;width:auto;height:auto;margin:0;padding:0;border:0;background:transparent;' +
  'pointer-events:none;z-index:2147483647'
const BOX = `position:fixed;display:none;box-sizing:border-box;border:2px solid ${COLOR};border-radius:3px;background:rgba(109,94,252,0.12);pointer-events:none`
const LABEL =
  `position:fixed;display:none;max-width:60vw;padding:2px 6px;border-radius:4px;background:${COLOR};color:#fff;` +
  'font:600 11px/16px system-ui,sans-serif;white-space:nowrap;overflow:hidden;text-overflow:ellipsis;pointer-events:none'

/** Sets all styles as `!important`, so that the page's styles can't override them. */
function dress(element: HTMLElement, styles: string): void {
  element.style.cssText = styles.replaceAll(';', ' !important;').concat(' !important')
}

const PRESSES = ['pointerup', 'mousedown', 'mouseup', 'click', 'dblclick', 'auxclick', 'contextmenu']
const TOUCHES = ['touchstart', 'touchmove', 'touchend', 'dragstart', 'selectstart']

declare global {
  var __kivoaiPick: Picker | undefined
}

/** Starts the picker, which stops after `timeoutMs`. Returns false when the page has no elements. */
export function installPicker(timeoutMs: number): boolean {
  try {
    globalThis.__kivoaiPick?.stop()
  } catch {}
  const root = rootOf(document)
  if (!root) return false

  const create = (styles: string) => {
    const element = Document.prototype.createElementNS.call(document, 'http://www.w3.org/1999/xhtml', 'div')
    dress(element as HTMLElement, styles)
    return element as HTMLElement
  }
  const [host, box, label] = [create(HOST), create(BOX), create(LABEL)]
  host.attachShadow({ mode: 'closed' }).append(box, label)

  const listening = new AbortController()
  const masked: Masked[] = []
  let at: Point | undefined
  let drawing = 0
  let answer: ((description: PickDescription | null) => void) | undefined
  const settle = (description: PickDescription | null) => {
    answer?.(description)
    answer = undefined
  }

  /** Puts the frame above everything, including dialogs that opened later. */
  const raise = () => {
    if (!host.isConnected) Node.prototype.appendChild.call(root, host)
    try {
      host.popover = 'manual'
      if (host.matches(':popover-open')) host.hidePopover()
      host.showPopover()
    } catch {}
  }
  const draw = () => {
    drawing = 0
    const element = at && under(new Looks(), host, at)
    for (const part of [box, label]) part.style.setProperty('display', element ? 'block' : 'none', 'important')
    if (!element) return
    if (!host.isConnected || Document.prototype.querySelector.call(document, ':modal')) raise()
    const { left, top, bottom, width, height } = boxOf(element)
    const set = (part: HTMLElement, places: Readonly<Record<string, number>>) => {
      // A zoom of the page's root element also enlarges the frame and its label.
      const zoom = zoomOf(host) || 1
      for (const [name, value] of Object.entries(places)) part.style.setProperty(name, `${value / zoom}px`, 'important')
    }
    set(box, { left, top, width: Math.max(0, width), height: Math.max(0, height) })
    label.textContent = `${stepOf(element)} · ${Math.round(width)} × ${Math.round(height)}`
    const above = top >= 22 ? top - 20 : Math.min(bottom + 4, innerHeight - 20)
    set(label, { left: Math.max(2, Math.min(left, innerWidth - 160)), top: Math.max(2, above) })
  }
  const askDrawing = () => {
    // The person keeps moving the pointer after the choice, which would draw the frame into the picture.
    if (!listening.signal.aborted) drawing ||= requestAnimationFrame(draw)
  }
  const choose = (place: Point) => {
    at = place
    const element = under(new Looks(), host, place)
    if (element && answer) settle(describe(host, element))
  }
  const tearDown = () => {
    listening.abort()
    cancelAnimationFrame(drawing)
    host.remove()
    settle(null)
  }

  const listen = (names: readonly string[], act: (event: Event) => void, options: AddEventListenerOptions = {}) => {
    for (const name of names) addEventListener(name, act, { capture: true, signal: listening.signal, ...options })
  }
  const swallow = (event: Event) => {
    if (!event.isTrusted) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  // The main process blocks the mouse for the page, so these events come from a finger or a pen.
  listen([...PRESSES, ...TOUCHES], swallow, { passive: false })
  listen(['pointermove'], (event) => {
    if (!event.isTrusted) return
    event.stopImmediatePropagation()
    const { clientX: x, clientY: y } = event as PointerEvent
    at = { x, y }
    askDrawing()
  })
  listen(['pointerdown'], (event) => {
    swallow(event)
    const { isTrusted, isPrimary, button, clientX: x, clientY: y } = event as PointerEvent
    if (isTrusted && isPrimary && button === 0) choose({ x, y })
  })
  listen(['scroll', 'resize'], askDrawing, { passive: true })

  const placeOf = ({ x, y }: Point): Point => {
    const shown = view()
    return { x: shown.x + x * shown.width, y: shown.y + y * shown.height }
  }
  const leaving = new AbortController()
  const picker: Picker = {
    point(place) {
      at = place ? placeOf(place) : undefined
      askDrawing()
    },
    press: (place) => choose(placeOf(place)),
    next() {
      settle(null)
      if (listening.signal.aborted) return Promise.resolve(null)
      return new Promise((resolve) => {
        answer = resolve
      })
    },
    async hide() {
      tearDown()
      const isWhole = mask(masked)
      // The second frame starts after the first one was drawn.
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
      return isWhole && staysMasked()
    },
    stop() {
      tearDown()
      for (const { style, name, value, priority } of masked.splice(0)) {
        if (value) style.setProperty(name, value, priority)
        else style.removeProperty(name)
      }
      clearTimeout(timer)
      leaving.abort()
      if (globalThis.__kivoaiPick === picker) globalThis.__kivoaiPick = undefined
      return true
    },
  }
  const timer = setTimeout(picker.stop, timeoutMs)
  for (const name of ['beforeunload', 'pagehide']) addEventListener(name, picker.stop, { signal: leaving.signal })
  raise()
  globalThis.__kivoaiPick = picker
  return true
}
