/*
 * Draws the title strip from the states that the shell pushes, and sends clicks back to the shell.
 * `draw` sets the fixed controls anew from each state and keeps no copy of it, so the click
 * handlers read what they need from the elements themselves. The buttons that the page declared
 * are left to `PageButtons`. Clicks on them, and on the controls in `anchored`, also carry the
 * place of the control.
 */
import { kivoIndicator } from '../../shared/agent/kivoActivity.ts'
import type { TitleLabel, TitleState } from '../../shared/windows/localPage.ts'
import type { PageKind, TitleAnchor, TitleControl } from '../../shared/windows/titleBar.ts'
import { applyColors, applySystemTheme, byId, setText, shellApi } from '../common/page.ts'
import { drawBadge } from './badge.ts'
import { drawIcons } from './icons.ts'
import { PageButtons } from './pageButtons.ts'

/** The title strip of every main window: the application's own controls, and those that the site's page declared. */

const shell = shellApi()
const root = document.documentElement
const mac = new URLSearchParams(location.search).get('os') === 'darwin'
root.classList.toggle('mac', mac)
applySystemTheme()
drawIcons()

const button = (id: string) => byId(id, HTMLButtonElement)
const strip = byId('strip', HTMLElement)
const menu = button('menu')
const sidebar = button('sidebar')
const back = button('back')
const forward = button('forward')
const create = button('create')
const surface = byId('surface', HTMLElement)
const places = { chat: button('chat'), code: button('code') }
const centre = byId('centre', HTMLElement)
const title = byId('title', HTMLElement)
const subtitle = byId('subtitle', HTMLElement)
const search = button('search')
const recording = byId('recording', HTMLElement)
const remote = byId('remote', HTMLElement)
const kivo = button('kivo')
const notice = byId('notice', HTMLElement)
const update = button('update')
const pageButtons = new PageButtons((id, from) => shell?.titleClick({ kind: 'action', id, anchor: anchorOf(from) }))
/** The controls that belong to the page or leave it. They are disabled while the page shows a modal dialog. */
const ofPage = [back, forward, sidebar, create, surface, byId('actions', HTMLElement), search, kivo]

/**
 * Measures at the moment of the click, because the controls move with the window's width and the
 * texts. The numbers are whole pixels from the left edge of this page.
 */
function anchorOf(element: Element): TitleAnchor {
  const { x, width } = element.getBoundingClientRect()
  return { x: Math.round(x), width: Math.round(width) }
}

/** Sets the text of an element that also contains an icon. */
function setLabel(element: Element, text: string): void {
  // Only a direct child counts, so the text of a nested button is never taken for the element's
  // own.
  const span = element.querySelector(':scope > span')
  if (span) setText(span, text)
}

/**
 * Screen readers get `name`, while the tooltip may say more, such as a keyboard shortcut.
 */
function setName(element: HTMLElement, name: string, tooltip = name): void {
  element.title = tooltip
  element.ariaLabel = name
}

const withHint = (label: string, hint: string) => (hint ? `${label} (${hint})` : label)

/**
 * Draws an indicator and the stop button in it. Without such a button, only the text and the
 * tooltip are set.
 */
function drawLight(light: HTMLElement, text: string, tooltip: string, stop: string): void {
  setLabel(light, text)
  light.title = tooltip
  const stopButton = light.querySelector('button')
  if (!stopButton) return
  setLabel(stopButton, stop)
  setName(stopButton, stop)
  // Two indicators may be visible, each with a button named "Stop".
  stopButton.ariaDescription = text
}

function drawRemote(state: NonNullable<TitleState['remote']>, label: (key: TitleLabel) => string): void {
  const { client } = state
  const text = {
    // A function, because `replace` would expand patterns such as `$&` in a device's name.
    attached: client ? label('remoteAttachedBy').replace('{client}', () => client) : label('remoteAttached'),
    confirming: label('remoteConfirming'),
    reconnecting: label('remoteReconnecting'),
    waiting: label('remoteWaiting'),
  }[state.state]
  // The tooltip explains the waiting state, and otherwise repeats the text. A notice replaces the
  // text on the strip, and the tooltip then shows both: text `A` with notice `B` gives `A · B`.
  const hint = state.state === 'waiting' ? label('remoteHint') : text
  drawLight(remote, state.notice ?? text, state.notice ? `${text} · ${state.notice}` : hint, label('remoteStop'))
  remote.dataset.state = state.state
  remote.classList.toggle('warning', state.notice !== undefined || state.state === 'confirming')
}

/**
 * A control that the page didn't declare is hidden and keeps its former name, which nobody sees.
 */
function drawControl(element: HTMLElement, control: TitleControl | null | undefined): void {
  element.hidden = !control
  if (control) setName(element, control.label, withHint(control.label, control.hint))
}

function draw(state: TitleState): void {
  const { colors, lang, page, nav } = state
  // A missing label becomes an empty text, so `undefined` never shows up on the strip.
  const label = (key: TitleLabel): string => state.labels[key] ?? ''
  applyColors(colors)
  root.lang = lang
  root.classList.toggle('fullscreen', state.fullscreen)
  root.classList.toggle('chrome', state.chrome)
  strip.hidden = false

  menu.hidden = !state.menuButton
  setName(menu, label('menu'))
  menu.ariaExpanded = String(state.menuOpen)
  back.disabled = !nav.back
  setName(back, label('back'), `${label('back')} (${mac ? '⌘[' : 'Alt+←'})`)
  forward.disabled = !nav.forward
  setName(forward, label('forward'), `${label('forward')} (${mac ? '⌘]' : 'Alt+→'})`)

  sidebar.hidden = !page?.sidebar
  sidebar.ariaPressed = String(page?.sidebar?.open === true)
  setName(sidebar, label(page?.sidebar?.open ? 'sidebarHide' : 'sidebarShow'))
  drawControl(create, page?.create)
  surface.hidden = !page?.surface
  surface.ariaLabel = label('surface')
  for (const [name, place] of [
    ['chat', places.chat],
    ['code', places.code],
  ] as const) {
    const checked = page?.surface === name
    setText(place, label(name))
    place.ariaChecked = String(checked)
    // Tab reaches only the checked place, as in a group of radio buttons.
    place.tabIndex = checked ? 0 : -1
  }

  const texts = [page?.title ?? '', page?.subtitle ?? '']
  for (const [index, element] of [title, subtitle].entries()) {
    setText(element, texts[index] ?? '')
    element.hidden = !texts[index]
  }
  // Leaves out empty texts, so a title without a subtitle gets no trailing dot.
  centre.title = texts.filter(Boolean).join(' · ')
  pageButtons.draw(page?.actions ?? [])
  drawControl(search, page?.search)
  // `drawControl` used the label alone as the name. Here the name takes in the hint as well:
  // `Find` with the hint `F3` becomes `Find (F3)`.
  search.ariaLabel = search.title
  setLabel(search, page?.search?.label ?? '')
  const keys = search.querySelector('kbd')
  if (keys) {
    setText(keys, page?.search?.hint ?? '')
    keys.hidden = !page?.search?.hint
  }

  recording.hidden = !state.recording
  drawLight(recording, label('recording'), label('recording'), label('recordingStop'))
  remote.hidden = !state.remote
  if (state.remote) drawRemote(state.remote, label)
  // The fallbacks are bare placeholders, so a missing label still leaves the count or the folder
  // to show. They need `||`, because `label` returns an empty text and not `undefined`.
  const agent = kivoIndicator(state.kivo, {
    working: label('kivoWorking'),
    waiting: label('kivoWaiting'),
    asking: label('kivoAsking'),
    folders: label('kivoFolders') || '{count}',
    placeWorking: label('kivoPlaceWorking') || '{folder}',
    placeWaiting: label('kivoPlaceWaiting') || '{folder}',
    placeAsking: label('kivoPlaceAsking') || '{folder}',
    awake: label('kivoAwake'),
  })
  // An empty state means that there is nothing to indicate.
  kivo.hidden = agent.state === ''
  kivo.dataset.state = agent.state
  setLabel(kivo, agent.text)
  setName(kivo, agent.text, agent.title)
  setText(notice, state.notice ?? '')
  notice.title = state.notice ?? ''
  update.hidden = !state.update
  // The strip shows the short label. The name has the full one, and the tooltip adds the value of
  // `state.update`.
  setLabel(update, label('updateShort'))
  setName(update, label('update'), `${label('update')} (${state.update})`)

  const modal = page?.modal === true
  root.classList.toggle('modal', modal)
  // `inert` blocks clicks and focus without touching `disabled`, which back and forward use for
  // their own state. The menu, both indicators and the update button aren't in the list, and so
  // keep working during a dialog.
  for (const element of ofPage) element.inert = modal
}

menu.addEventListener('click', () => {
  const { left, bottom } = menu.getBoundingClientRect()
  // Opens the menu 4 pixels below the button, aligned with its left edge.
  shell?.openMenu(Math.round(left), Math.round(bottom + 4))
})
back.addEventListener('click', () => shell?.titleClick({ kind: 'back' }))
forward.addEventListener('click', () => shell?.titleClick({ kind: 'forward' }))
const anchored: [HTMLElement, PageKind | 'kivo'][] = [
  [sidebar, 'sidebar'],
  [create, 'create'],
  [search, 'search'],
  [kivo, 'kivo'],
  [places.chat, 'chat'],
  [places.code, 'code'],
]
for (const [element, kind] of anchored) {
  element.addEventListener('click', () => {
    // `draw` sets `ariaChecked` only on the two places, so a click on the place already shown
    // sends nothing. The other controls here send each click.
    if (element.ariaChecked !== 'true') shell?.titleClick({ kind, anchor: anchorOf(element) })
  })
}
recording.querySelector('button')?.addEventListener('click', () => shell?.titleClick({ kind: 'stopRecording' }))
remote.querySelector('button')?.addEventListener('click', () => shell?.titleClick({ kind: 'stopRemote' }))
update.addEventListener('click', () => shell?.installUpdate())

/** The main process calls this function to draw the number on the window's taskbar button. */
Object.assign(window, { __kivoaiBadge: drawBadge })

shell?.onState((state) => {
  if (state.kind === 'title') draw(state)
})
// Comes last, when the listener for states and all click handlers are in place.
shell?.ready()
