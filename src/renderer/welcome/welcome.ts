/*
 * Renders each welcome state that arrives into the page's fixed elements and sends clicks back as
 * requests; no click changes the page by itself. A state passes through `draw`, which redraws the
 * step list, and on to `drawStep`, which fills in the current step. Small builder functions make
 * fresh elements from the state, and `fill` and `renew` swap them in only when they differ from
 * what the page has. `shown` keeps the last state, so that the next one can be compared with it
 * and the skip and forward buttons know their step. The state listener has to be attached before
 * `ready` is called.
 */
import type {
  Fact,
  GestureView,
  KivoaiWelcome,
  StepStatus,
  StepToggle,
  StepView,
  WelcomeLabel,
  WelcomeRequest,
  WelcomeState,
} from '../../shared/onboarding/welcome.ts'
import { applyColors, byId, setText } from '../common/page.ts'

/** Shows the assistant's current step and reports what the person clicks. The main process makes all decisions. */

const { kivoaiWelcome: welcome } = globalThis as { kivoaiWelcome?: KivoaiWelcome }
const root = document.documentElement
const title = byId('title', HTMLElement)
const subtitle = byId('subtitle', HTMLElement)
const footnote = byId('footnote', HTMLElement)
const steps = byId('steps', HTMLElement)
const count = byId('count', HTMLElement)
const name = byId('name', HTMLElement)
const about = byId('about', HTMLElement)
const gestures = byId('gestures', HTMLElement)
const facts = byId('facts', HTMLElement)
const command = byId('command', HTMLElement)
const toggles = byId('toggles', HTMLElement)
const actions = byId('actions', HTMLElement)
const error = byId('error', HTMLElement)
const back = byId('back', HTMLButtonElement)
const skip = byId('skip', HTMLButtonElement)
const forward = byId('forward', HTMLButtonElement)
/**
 * Undefined until the first state arrives: until then skip and forward send nothing, and the first
 * `draw` counts as a move to a new step.
 */
let shown: WelcomeState | undefined

const request = (what: WelcomeRequest) => welcome?.request(what)

/**
 * Strings are appended as text nodes, so markup in a label or fact would show up as plain
 * characters.
 */
function make(tag: string, className: string, ...parts: readonly (Node | string)[]): HTMLElement {
  const element = document.createElement(tag)
  if (className) element.className = className
  element.append(...parts)
  return element
}

function button(className: string, text: string, onClick: () => void): HTMLButtonElement {
  const element = document.createElement('button')
  element.type = 'button'
  element.className = className
  element.textContent = text
  element.addEventListener('click', onClick)
  return element
}

// Icons

const SVG = 'http://www.w3.org/2000/svg'
const CHECK = 'm6.4 10.3 2.4 2.4 4.8-5.2'
/** The drawing in the ring of each state. Steps that are still to do have their number there. */
const SIGNS: Readonly<Record<StepStatus, string>> = {
  done: CHECK,
  todo: '',
  skipped: 'M7 10h6',
  working: 'M10 1.75A8.25 8.25 0 0 1 18.25 10',
  error: 'M10 5.8v4.9M10 13.8v.01',
  blocked: 'M10 5.5V10l2.8 1.8',
}

/**
 * SVG elements need their namespace; `createElement` would give unknown HTML elements that draw
 * nothing. Setting `textContent` removes children, so it has to happen before a caller appends
 * any.
 */
function drawn(tag: string, attributes: Readonly<Record<string, string>>, text = ''): SVGElement {
  const element = document.createElementNS(SVG, tag)
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, value)
  element.textContent = text
  return element
}

/**
 * The icon is hidden from screen readers because `stepButton` puts the status in words beside it.
 * `at` counts from zero, so the first step that is still to do shows 1.
 */
function stateIcon(status: StepStatus, at: number): SVGElement {
  const icon = drawn('svg', { class: `state ${status}`, viewBox: '0 0 20 20', 'aria-hidden': 'true' })
  icon.append(drawn('circle', { cx: '10', cy: '10', r: '8.25' }))
  if (SIGNS[status]) icon.append(drawn('path', { d: SIGNS[status] }))
  else icon.append(drawn('text', { x: '10', y: '13.6' }, String(at + 1)))
  return icon
}

function checkMark(): SVGElement {
  const icon = drawn('svg', { class: 'icon', viewBox: '0 0 24 24', 'aria-hidden': 'true' })
  icon.append(drawn('path', { d: 'm5 12.5 4.5 4.5L19 7.5' }))
  return icon
}

// The list of steps

const STATUS_LABELS: Readonly<Record<StepStatus, WelcomeLabel>> = {
  done: 'statusDone',
  todo: 'statusTodo',
  skipped: 'statusSkipped',
  working: 'statusWorking',
  error: 'statusError',
  blocked: 'statusBlocked',
}

function stepButton({ id, status, title: text }: StepView, at: number, { current, labels }: WelcomeState): HTMLElement {
  const element = button('', '', () => request({ type: 'select', step: id }))
  element.replaceChildren(
    stateIcon(status, at),
    make('span', '', text),
    make('small', '', labels[STATUS_LABELS[status]]),
  )
  // `renew` finds the focused button again by this value. It also makes the buttons of two steps
  // compare as different, since `isDrawn` can't see their click listeners.
  element.dataset.step = id
  // This sets the `aria-current` attribute, so a change of the current step alone is enough for
  // `isDrawn` to report a difference.
  if (id === current) element.ariaCurrent = 'step'
  return make('li', '', element)
}

// The current step

function isDrawn({ children }: HTMLElement, wanted: readonly HTMLElement[]): boolean {
  // `isEqualNode` compares tags, attributes and descendants, not identity or listeners. The length
  // check comes first, so surplus old lines also count as a difference.
  return children.length === wanted.length && wanted.every((element, at) => children[at]?.isEqualNode(element))
}

/** Updates a list only if it has changed, because a screen reader would read the same lines out again. */
function fill(list: HTMLElement, lines: readonly HTMLElement[]): void {
  list.hidden = lines.length === 0
  if (!isDrawn(list, lines)) list.replaceChildren(...lines)
}

/**
 * The first fact is a headline in the colours of the step's status, unless `factsPlain` is set,
 * and the note comes last. A done step with two facts and a note gives a `head done` line with a
 * check mark, a plain line and a `note` line.
 */
function factLines({ facts: all, factsPlain, note, status }: StepView): HTMLElement[] {
  const line = (fact: Fact, at: number) => {
    const element = make('li', '', typeof fact === 'string' ? fact : fact.text)
    if (typeof fact !== 'string') element.title = fact.hint
    if (at > 0 || factsPlain) return element
    element.className = `head ${status}`
    if (status === 'done') element.prepend(checkMark())
    return element
  }
  return [...all.map(line), ...(note === undefined ? [] : [make('li', 'note', note)])]
}

function combo(keys: readonly string[]): HTMLElement {
  // A plus sign goes before each key but the first: `['Ctrl', 'K']` becomes Ctrl, +, K, with only
  // the keys in `kbd` elements.
  const caps = keys.flatMap((key, at) => [...(at > 0 ? ['+'] : []), make('kbd', '', key)])
  return make('span', 'combo', ...caps)
}

function gestureLine(gesture: GestureView, { labels }: WelcomeState): HTMLElement {
  const { label, keys, done, current, off } = gesture
  const state = done ? labels.gestureDone : off ? labels.gestureOff : current ? labels.gestureNow : undefined
  const line = make('li', done ? 'done' : current ? 'now' : off ? 'off' : '')
  // The `i` element is there even without a check mark, so the label has the same place in each
  // line.
  line.append(make('i', '', ...(done ? [checkMark()] : [])), make('span', '', label))
  if (state) line.append(make('small', '', state))
  if (!off && keys.length > 0) line.append(combo(keys))
  return line
}

function toggleLine(toggle: StepToggle, { id: step }: StepView): HTMLElement {
  const { action, label, on, disabled = false, keys } = toggle
  // The request names the state to switch to: a toggle with the action `sound` sends `soundOff`
  // while it is on and `soundOn` while it is off. The switch itself moves only when a new state is
  // drawn.
  const control = button('switch', '', () => request({ type: 'action', step, action: `${action}${on ? 'Off' : 'On'}` }))
  control.role = 'switch'
  control.ariaChecked = String(on)
  control.ariaLabel = label
  control.disabled = disabled
  // Holds the action without its On or Off ending, so `renew` still finds the switch after it has
  // flipped.
  control.dataset.action = action
  const line = make('div', disabled ? 'toggle off' : 'toggle', make('span', '', label))
  if (keys) line.append(combo(keys))
  line.append(control)
  return line
}

function actionButtons({ id: step, actions: all, status }: StepView): HTMLElement[] {
  const isBusy = status === 'working'
  return all.map(({ id: action, label, primary }) => {
    const element = button(primary ? 'button primary' : 'button', label, () =>
      request({ type: 'action', step, action }),
    )
    // All actions of a working step are blocked, not just the one pressed, so a second request
    // can't be clicked meanwhile.
    element.disabled = isBusy
    element.dataset.action = action
    if (isBusy && primary) element.prepend(make('span', 'spinner'))
    return element
  })
}

/**
 * Replaces a group of controls and keeps the focus on the same control. Unchanged controls stay: if a state arrives
 * while the person presses one, a new control would not get the click.
 */
function renew(group: HTMLElement, controls: readonly HTMLElement[]): void {
  if (isDrawn(group, controls)) return
  // Must be read before the controls are replaced, because removing the focused element from the
  // page takes its focus away.
  const held = group.contains(document.activeElement) ? document.activeElement : null
  const key = held instanceof HTMLElement ? (held.dataset.action ?? held.dataset.step) : undefined
  group.replaceChildren(...controls)
  group.hidden = controls.length === 0
  if (key === undefined) return
  const again = group.querySelector<HTMLElement>(`[data-action="${key}"], [data-step="${key}"]`)
  // After a click on an action, the step may start working and its button come back disabled. A
  // disabled button can't hold the focus, so the step's name gets it instead of the focus being
  // lost.
  if (again && !again.matches(':disabled')) again.focus({ preventScroll: true })
  else name.focus({ preventScroll: true })
}

function drawStep(step: StepView, state: WelcomeState, moved: boolean): void {
  const { labels } = state
  const { status, error: failure } = step
  // Both checks compare objects, not ids, so `step` must be taken from `state.steps`. A single
  // step is first and last at once: back and skip are hidden and forward says finish.
  const isFirst = step === state.steps[0]
  const isLast = step === state.steps.at(-1)
  setText(count, labels.stepOf)
  setText(name, step.title)
  setText(about, step.body)
  fill(
    gestures,
    (step.gestures ?? []).map((gesture) => gestureLine(gesture, state)),
  )
  fill(facts, factLines(step))
  setText(command, step.command ?? '')
  command.hidden = step.command === undefined
  renew(
    toggles,
    (step.toggles ?? []).map((toggle) => toggleLine(toggle, step)),
  )
  renew(actions, actionButtons(step))
  // Compared before the text is replaced, since the element itself remembers the last message. A
  // state that repeats the same failure doesn't scroll the page again.
  const isNew = failure !== undefined && failure !== error.textContent
  setText(error, failure ?? '')
  error.hidden = failure === undefined
  // In a low window the message would be outside the visible part.
  if (isNew) error.scrollIntoView({ block: 'nearest' })

  setText(back, labels.back)
  back.hidden = isFirst
  setText(skip, labels.skip)
  skip.hidden = status === 'done' || isLast
  skip.disabled = status === 'working'
  setText(forward, isLast ? labels.finish : labels.next)
  // The step's own main action is highlighted until the step is done.
  forward.classList.toggle('primary', status === 'done' || !step.actions.some(({ primary }) => primary))
  // Further states of the same step stop here, so progress updates don't pull the person's scroll
  // position or focus away.
  if (!moved) return
  name.parentElement?.scrollTo(0, 0)
  name.focus({ preventScroll: true })
}

function draw(state: WelcomeState): void {
  // Has to be worked out before `shown` is overwritten, or no step would ever count as new.
  const moved = state.current !== shown?.current
  shown = state
  applyColors(state.colors)
  root.lang = state.lang
  document.title = state.labels.title
  setText(title, state.labels.title)
  setText(subtitle, state.labels.subtitle)
  setText(footnote, state.labels.footnote)
  renew(
    steps,
    state.steps.map((step, at) => stepButton(step, at, state)),
  )
  // An unknown current id falls back to the first step. Without any steps, the step area is left
  // as it was.
  const step = state.steps.find(({ id }) => id === state.current) ?? state.steps[0]
  if (step) drawStep(step, state, moved)
  root.dataset.ready = ''
}

back.addEventListener('click', () => request({ type: 'back' }))
skip.addEventListener('click', () => {
  if (shown) request({ type: 'skip', step: shown.current })
})
forward.addEventListener('click', () => {
  // Makes the same choice as the label in `drawStep`, so the button that says finish also sends
  // `finish`.
  if (shown) request({ type: shown.current === shown.steps.at(-1)?.id ? 'finish' : 'next' })
})

welcome?.onState((state) => {
  if (state.kind === 'welcome') draw(state)
})
welcome?.ready()
