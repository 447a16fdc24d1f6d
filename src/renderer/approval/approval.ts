import { folderName } from '../../shared/approvals/details.ts'
import { type ApprovalDetails, isUnrestricted } from '../../shared/approvals/kinds.ts'
import { type ApprovalOption, accepts } from '../../shared/approvals/permission.ts'
import { visible } from '../../shared/approvals/visible.ts'
import { fillText } from '../../shared/texts/language.ts'
import type { ApprovalState } from '../../shared/windows/localPage.ts'
import { applyColors, byId, inOrder, setText, shellApi } from '../common/page.ts'
import { Guard } from './guard.ts'
import { make } from './parts.ts'
import { questionOf } from './questions.ts'

/**
 * Shows the questions to the person, above the site's page and out of its reach. The main process checks every answer
 * again, with its own clock and with the input that it has seen itself.
 */

const shell = shellApi()
const root = document.documentElement
const card = byId('card', HTMLElement)
const symbol = byId('symbol', HTMLImageElement)
const heading = byId('heading', HTMLElement)
const count = byId('count', HTMLElement)
const step = byId('step', HTMLElement)
const folder = byId('folder', HTMLElement)
const body = byId('body', HTMLElement)
const content = byId('content', HTMLElement)
const scrollHint = byId('scroll-hint', HTMLElement)
const help = byId('help', HTMLElement)
const entryHint = byId('entry-hint', HTMLElement)
const actions = byId('actions', HTMLElement)
const trust = byId('trust', HTMLElement)

/** How many pixels may be left below when the content counts as read to its end. */
const SCROLL_SLACK_PX = 4
/** The height up to which a body is only as high as its content. */
const SHORT_PX = 112

const guard = new Guard(() => performance.now())
/** The question that waits for an answer; undefined after it was answered. */
let state: ApprovalState | undefined
/** The question on the screen. It stays there after it was answered. */
let drawn: ApprovalState | undefined
let buttons: { button: HTMLButtonElement; option: ApprovalOption }[] = []
let armTimer: number | undefined

const acceptingButton = () => buttons.find(({ option }) => accepts(option))?.button

function updateButtons(): void {
  for (const { button, option } of buttons) button.disabled = !state || (accepts(option) && !guard.canAccept)
  root.classList.toggle('armed', guard.canAccept)
}

function checkScroll(): void {
  const { clientHeight, scrollHeight, scrollTop } = body
  const overflows = scrollHeight > clientHeight + SCROLL_SLACK_PX
  const atEnd = scrollTop + clientHeight >= scrollHeight - SCROLL_SLACK_PX
  if (state && (!overflows || atEnd)) guard.seenAll = true
  scrollHint.hidden = !overflows || guard.seenAll
  // The body gets the focus with Tab only when there is something to scroll.
  body.tabIndex = overflows ? 0 : -1
  root.classList.toggle('overflow', overflows && !atEnd)
  root.classList.toggle('short', !overflows && content.offsetHeight <= SHORT_PX)
  updateButtons()
}
const checkScrollSoon = () => requestAnimationFrame(checkScroll)

function disarm(): void {
  clearTimeout(armTimer)
  guard.disarm()
  updateButtons()
}

function arm(): void {
  disarm()
  if (!state) return
  armTimer = window.setTimeout(() => {
    if (!document.hasFocus() || document.hidden) return
    guard.arm()
    updateButtons()
  }, state.armMs)
}

function focusRefusal(): void {
  buttons.findLast(({ option }) => !accepts(option))?.button.focus({ preventScroll: true })
}

function hideHint(): void {
  entryHint.hidden = true
  setText(entryHint, '')
}

function answer(optionId: string): void {
  if (!state) return
  const { key } = state
  state = undefined
  disarm()
  shell?.approvalAnswer(key, optionId)
}

function onPress(option: ApprovalOption, { isTrusted, detail, pointerType }: PointerEvent): void {
  if (!isTrusted || !state) return
  // The first click of a double click was meant for what was here before the question.
  if (!accepts(option) && detail > 1) return
  const verdict = guard.press(accepts(option), detail === 0 && pointerType === '')
  if (verdict === 'answer') answer(option.optionId)
  if (verdict !== 'come first') return
  entryHint.hidden = false
  setText(entryHint, state.labels.portEnter)
  // Another Enter must not press any button. `keepTabInside` then leads Tab to the accepting one, as the hint says.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

function isDangerous(details: ApprovalDetails): boolean {
  return details.kind === 'permission' ? details.deletion !== undefined : isUnrestricted(details)
}

function drawFolder({ folder: path, details, labels }: ApprovalState): void {
  const whole = visible(path).text
  const matters = ['trust', 'folder', 'offer'].includes(details.kind)
  const shown = matters ? whole : folderName(path).text
  folder.replaceChildren(...(path ? inOrder(fillText(labels.folderLine, { folder: shown })) : []))
  folder.title = matters ? '' : whole
}

function drawActions({ details, labels }: ApprovalState): void {
  // An agent may offer only accepting options. The person must always be able to refuse, which an empty answer does.
  const close: ApprovalOption = { optionId: '', label: labels.close, tone: 'reject' }
  const options = details.options.every(accepts) ? [...details.options, close] : details.options
  // One button is highlighted: the cautious one, if the question has one.
  const main = options.find((option) => option.primary) ?? options.find(({ tone, quiet }) => tone === 'allow' && !quiet)
  buttons = options.map((option) => {
    const button = make('button', `button ${option.tone}${option === main ? ' primary' : ''}`, option.label)
    button.type = 'button'
    button.addEventListener('click', (event) => onPress(option, event as PointerEvent))
    return { button, option }
  })
  actions.replaceChildren(...buttons.map(({ button }) => button))
}

function drawCount({ position, total }: Pick<ApprovalState, 'position' | 'total'>): void {
  setText(count, total > 1 && drawn ? fillText(drawn.labels.position, { n: position, total }) : '')
}

function drawQuestion(next: ApprovalState): void {
  const { details, labels } = next
  const question = questionOf(details, labels)
  setText(heading, question.heading)
  if (typeof question.step === 'object') step.replaceChildren(...question.step)
  else setText(step, question.step ?? '')
  step.title = step.textContent
  drawFolder(next)
  content.replaceChildren(...question.body)
  help.hidden = !question.help
  help.classList.toggle('warning', question.help?.warns === true)
  setText(help, question.help?.text ?? '')
  // The card shows two lines of each. Longer texts are repeated in the body, which must be read before accepting.
  const cut = [step, folder].filter((line) => line.scrollHeight > line.clientHeight)
  content.prepend(...cut.map((line) => make('p', 'note', ...line.cloneNode(true).childNodes)))
  checkScrollSoon()
}

/** Makes the question answerable after its delay. */
function begin(next: ApprovalState): void {
  state = next
  drawn = next
  if (next.wroteMsAgo !== null) guard.wrote(next.wroteMsAgo)
  arm()
  const focused = document.activeElement
  if (!focused || !card.contains(focused) || focused.matches(':disabled')) focusRefusal()
}

function draw(next: ApprovalState): void {
  const { details, labels, lang } = next
  guard.show(details)
  hideHint()
  card.hidden = false
  root.lang = lang
  root.classList.toggle('danger', isDangerous(details))
  drawQuestion(next)
  body.scrollTop = 0
  setText(scrollHint, labels.scrollHint)
  setText(trust, labels.trust)
  symbol.title = labels.trust

  drawActions(next)
  focusRefusal()
  begin(next)
}

/** Updates the question that is already shown. What the person is reading or pressing stays as it is. */
function update(next: ApprovalState): void {
  // A new refusal replaces the previous one.
  if (next.details.kind === 'refused') drawQuestion(next)
  if (next.showing !== drawn?.showing) begin(next)
}

const tabStops = () => [...card.querySelectorAll<HTMLElement>('[tabindex="0"], summary, button:enabled')]

/** Keeps the focus inside the card. Tab would otherwise move it to the site's page while a question is open. */
function keepTabInside(event: KeyboardEvent): void {
  const stops = tabStops()
  const [first, last] = [stops.at(0), stops.at(-1)]
  const inside = card.contains(document.activeElement)
  if (inside && document.activeElement !== (event.shiftKey ? first : last)) return
  event.preventDefault()
  const start = inside || entryHint.hidden ? first : acceptingButton()
  const next = event.shiftKey ? last : start
  next?.focus()
}

function onKey(event: KeyboardEvent): void {
  const beganArmed = guard.keyDown(event)
  // The delay before an answer counts starts again.
  if (event.isTrusted && !guard.armed && (event.key === 'Enter' || event.key === ' ')) arm()
  if (event.key === 'Tab') keepTabInside(event)
  if (event.key !== 'Escape' || !event.isTrusted || !state) return
  event.preventDefault()
  if (beganArmed && !event.repeat) answer(buttons.find(({ option }) => !accepts(option))?.option.optionId ?? '')
}

function onPointerDown(event: PointerEvent): void {
  guard.pointerDown(event)
  // The click may have been meant for the site, so the delay before an answer counts starts again.
  if (event.isTrusted && !guard.armed) arm()
}

function onMove(event: PointerEvent): void {
  const button = acceptingButton()
  if (!event.isTrusted || !button || !state) return
  const places = event.getCoalescedEvents()
  if (guard.pointerMove(places.length > 0 ? places : [event], button.getBoundingClientRect())) hideHint()
}

// These listeners run before those of any element, so no element can hide an input from them.
addEventListener('pointerdown', onPointerDown, true)
addEventListener('keydown', onKey, true)
addEventListener('pointermove', onMove, true)
addEventListener(
  'focusin',
  ({ target }) => {
    if (target === acceptingButton()) guard.reached()
  },
  true,
)
addEventListener('focus', arm)
addEventListener('blur', disarm)
document.addEventListener('visibilitychange', () => (document.hidden ? disarm() : arm()))
body.addEventListener('scroll', checkScroll)
addEventListener('resize', checkScrollSoon)
content.addEventListener('toggle', checkScrollSoon, true)

shell?.onState((next) => {
  if (next.kind !== 'approval' && next.kind !== 'approvalCount') return
  applyColors(next.colors)
  if (next.kind === 'approval') {
    if (next.key === drawn?.key) update(next)
    else draw(next)
  }
  drawCount(next)
})
shell?.ready()
