/*
 * Draws what the desk shows besides its windows: dialogs, menus, notices, tray icons and the
 * panel's entries. `drawBoxes` receives each new state, and clicks and keys go back through `send`
 * as acts or input. Choosing or answering removes no element here; it goes when a later state no
 * longer lists its item. Dialogs, menus and notices are drawn once per id, so focus and open
 * submenus survive new states, but later changes to the same item don't show. Trays and panel
 * entries are redrawn when their data differs. Open submenus and their shared timer exist only in
 * the page.
 */
import type {
  DeskMenu,
  DeskMenuItem,
  DeskNotice,
  DeskQuestion,
  DeskState,
  DeskTray,
  DeskWindow,
  Rect,
} from '../model.ts'
import type { Send } from '../wire.ts'
import { PANEL_HEIGHT } from '../wire.ts'
import { readHere } from './clipboard.ts'
import { button, byId, make, put, redraw } from './elements.ts'
import { PathChooser } from './paths.ts'

const QUESTION_PX = 500
/**
 * Upper limits: `drawQuestion` shrinks both dialog sizes to fit a smaller screen.
 */
const PATHS_PX = { width: 640, height: 500 }
/** How long a new dialog for files ignores Enter, because the person may have meant the page below it. */
const MEANT_MS = 400
/** How long an open submenu stays when the pointer reaches another entry, which it may only cross on its way there. */
const SWITCH_MS = 300
/** Replaces the open submenu after `SWITCH_MS`. There is one pointer, so all menus share this timer. */
let switching: ReturnType<typeof setTimeout> | undefined

/** Keeps one element for each item. It is drawn once and removed together with its item. */
function keep<Thing extends { id: number }>(
  layer: HTMLElement,
  name: string,
  things: readonly Thing[],
  draw: (thing: Thing) => HTMLElement,
): void {
  // Elements are found by an attribute named after their kind, so questions and menus can share
  // one layer without removing each other.
  const known = new Map([...layer.querySelectorAll<HTMLElement>(`[data-${name}]`)].map((e) => [e.dataset[name], e]))
  for (const thing of things) {
    const id = String(thing.id)
    // `delete` both tests and crosses off: false means the id has no element yet, and whatever
    // stays in `known` has left the state. Ids must therefore be unique within a kind.
    if (!known.delete(id)) {
      const element = draw(thing)
      element.dataset[name] = id
      layer.append(element)
      // An element can take focus only once it is in the page, so this follows `append`.
      element.querySelector<HTMLElement>('[data-first]')?.focus()
    }
  }
  for (const element of known.values()) element.remove()
}

export function drawBoxes(state: DeskState, send: Send): void {
  const windowOf = (id: number | undefined) => state.windows.find((window) => window.id === id)
  // A dialog is placed when it is first drawn, and doesn't follow its window if that moves later.
  keep(byId('menus'), 'question', state.questions, (question) =>
    drawQuestion(question, windowOf(question.window), state.displays[0] ?? state.size, send),
  )
  keep(byId('menus'), 'menu', state.menus, (menu) => drawMenu(menu, windowOf(menu.window), send))
  keep(byId('notices'), 'notice', state.notices, (notice) => drawNotice(notice, send))
  redraw(byId('trays'), state.trays, () => state.trays.map((tray) => drawTray(tray, send)))
  // `filter` returns a new array, so sorting leaves the stacking order in `state.windows` intact.
  // Sorting by id keeps entries in place when another window comes to the front.
  const open = state.windows
    .filter((window) => window.visible && !window.unlisted)
    .sort((one, other) => one.id - other.id)
    .map(({ id, title, focused, state, progress }) => {
      return { id, title, focused, minimized: state === 'minimized', progress }
    })
  redraw(byId('open'), open, () => open.map((window) => drawOpen(window, send)))
}

/**
 * Holds just what an entry shows. `redraw` compares this data as JSON, so moving a window or
 * changing its views doesn't replace the entries under the pointer.
 */
interface OpenWindow {
  id: number
  title: string
  focused: boolean
  minimized: boolean
  progress: number | undefined
}

function drawOpen({ id, title, focused, minimized, progress = 0 }: OpenWindow, send: Send): HTMLElement {
  // Clicking the focused window's entry minimizes it, the next click restores it, and any other
  // window comes forward.
  const act = minimized ? 'restore' : focused ? 'minimize' : 'activate'
  const element = button('entry', title, () => send({ act: { act, window: id } }))
  element.setAttribute('aria-pressed', String(focused && !minimized))
  element.style.setProperty('--progress', `${progress * 100}%`)
  return element
}

function drawTray(tray: DeskTray, send: Send): HTMLElement {
  const act = (action: 'click' | 'double-click' | 'menu') => send({ act: { act: 'tray', tray: tray.id, action } })
  const element = button('entry', '', () => act('click'))
  element.title = tray.tooltip
  element.setAttribute('aria-label', tray.tooltip)
  const image = make('img')
  image.alt = ''
  image.height = 20
  if (tray.image) image.src = tray.image
  element.append(tray.image ? image : tray.tooltip)
  // The browser sends two `click` events before `dblclick`, so a double-click reports `click`
  // twice and then `double-click`.
  element.addEventListener('dblclick', () => act('double-click'))
  element.addEventListener('contextmenu', () => act('menu'))
  return element
}

function drawNotice(notice: DeskNotice, send: Send): HTMLElement {
  const act = (action: 'click' | 'close' | number) => send({ act: { act: 'notice', notice: notice.id, action } })
  const element = make('article', 'notice')
  element.append(make('strong', '', notice.title), make('p', '', notice.body))
  if (notice.actions.length > 0) {
    const footer = make('footer')
    footer.append(...notice.actions.map((label, index) => button('choice', label, () => act(index))))
    element.append(footer)
  }
  const close = button('close', '×', () => act('close'))
  close.setAttribute('aria-label', 'close')
  element.append(close)
  // Clicks on the buttons bubble up to here. Without the test, closing a notice or choosing an
  // action would also report a click on the notice itself.
  element.addEventListener('click', (event) => {
    if (!(event.target as Element).closest('button')) act('click')
  })
  // A page that is opened only for a picture must close no notices.
  if (location.hash !== '#picture') element.addEventListener('animationend', () => act('close'))
  return element
}

function drawQuestion(
  question: DeskQuestion,
  parent: DeskWindow | undefined,
  display: Pick<Rect, 'width' | 'height'>,
  send: Send,
): HTMLElement {
  const since = Date.now()
  const isReady = () => Date.now() > since + MEANT_MS
  // `desk.ts` looks for the class `question` before it moves the focus to its key field, so a
  // dialog without it would lose the focus.
  const element = make('dialog', `question ${question.type ?? question.kind}`)
  element.open = true
  element.setAttribute('aria-label', question.title)
  element.append(make('h2', '', question.title))
  if (question.message) element.append(make('p', 'message', question.message))
  if (question.detail) element.append(make('p', 'detail', question.detail))

  const asksPath = question.kind === 'open' || question.kind === 'save'
  // `answer` is declared further down, so the chooser must not call back from its constructor.
  const chooser = asksPath ? new PathChooser(question, (paths) => answer(question.defaultButton, paths)) : undefined
  if (chooser) element.append(chooser.element)
  // Without a checkbox this input stays outside the page, and the answer reports `checked` as
  // false.
  const tick = make('input')
  if (question.checkbox) {
    const label = make('label')
    tick.type = 'checkbox'
    tick.checked = question.checkbox.checked
    label.append(tick, ` ${question.checkbox.label}`)
    element.append(label)
  }
  const answer = (index: number, paths: string[] = []) =>
    send({ act: { act: 'answer', question: question.id, button: index, checked: tick.checked, paths } })
  // In a dialog for files, only the cancel button answers directly. The others ask the chooser to
  // accept, and the answer goes out through its callback, with the paths and the default button's
  // index.
  const press = (index: number) => {
    if (chooser && index !== question.cancelButton) chooser.accept()
    else answer(index)
  }
  const footer = make('footer')
  question.buttons.forEach((label, index) => {
    const choice = button(index === question.defaultButton ? 'choice default' : 'choice', label, () => press(index))
    if (index === question.defaultButton && !asksPath) choice.dataset.first = ''
    footer.append(choice)
  })
  element.append(footer)
  // Enter on a button falls through to the browser, which clicks that button. Only Enter in the
  // path field is handled here, and only after `MEANT_MS`.
  element.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') answer(question.cancelButton)
    else if (event.key === 'Enter' && event.target === chooser?.field && isReady()) press(question.defaultButton)
    else return
    event.preventDefault()
  })

  const { x, y } = originOf(parent)
  const { width, height } = parent?.content ?? display
  const wide = Math.min(asksPath ? PATHS_PX.width : QUESTION_PX, screenWidth())
  const high = Math.min(PATHS_PX.height, screenHeight() - PANEL_HEIGHT)
  // The outer `max` wins when there is no room, so the left and top edges stay reachable. A dialog
  // 500 wide over content 800 wide at x 900 would start at 1050, but on a screen 1280 wide it
  // moves to 780.
  const inside = (place: number, room: number) => Math.max(0, Math.min(place, room))
  put(element, {
    width: wide,
    ...(asksPath && { height: high }),
    left: inside(x + (width - wide) / 2, screenWidth() - wide),
    top: inside(y + height * (asksPath ? 0.1 : 0.22), screenHeight() - PANEL_HEIGHT - (asksPath ? high : 0)),
  })
  return element
}

/** Returns where the window's content begins on the desk. */
function originOf(window: DeskWindow | undefined): { x: number; y: number } {
  if (!window) return { x: 0, y: 0 }
  return { x: window.bounds.x + window.content.x, y: window.bounds.y + window.content.y }
}

/**
 * `clientWidth` ignores the CSS scale of the screen, so both values are in the desk's own pixels,
 * like the bounds in the state.
 */
const screenWidth = () => byId('screen').clientWidth
const screenHeight = () => byId('screen').clientHeight

function drawMenu(menu: DeskMenu, parent: DeskWindow | undefined, send: Send): HTMLElement {
  const answer = (item?: number) => send({ act: { act: 'choose', menu: menu.id, ...(item !== undefined && { item }) } })
  // Without an item, this closes the menu with no choice. For an entry that pastes, `readHere`
  // decides: undefined lets the application paste from its own clipboard, data is sent as a paste
  // after the menu has closed without a choice, and an empty object closes the menu and pastes
  // nothing.
  const choose = async (item?: DeskMenuItem) => {
    const copied = item?.pastes ? await readHere() : undefined
    answer(copied ? undefined : item?.id)
    // The copied data is pasted as if the person had pressed Ctrl+V.
    const key = { key: 'v', code: 'KeyV', shift: false, control: true, alt: false, meta: false }
    if (copied && Object.keys(copied).length > 0) send({ input: { input: 'paste', copied, ...key } })
  }
  const shade = make('div', 'shade')
  // Presses inside a list bubble up too, but only one on the shade itself dismisses the menu.
  shade.addEventListener('pointerdown', (event) => {
    if (event.target === shade) choose()
  })
  const { x, y } = originOf(parent)
  // The list must be in the page before its size can be measured.
  queueMicrotask(() => openList(shade, menu.items, x + menu.x, y + menu.y, choose))
  return shade
}

/** Opens one list of a menu. The list of a submenu closes when the pointer rests on another item of its parent. */
function openList(
  shade: HTMLElement,
  items: readonly DeskMenuItem[],
  x: number,
  y: number,
  choose: (item?: DeskMenuItem) => void,
  from?: HTMLElement,
): void {
  const list = make('div', 'menu')
  list.setAttribute('role', 'menu')
  list.addEventListener('pointerenter', () => clearTimeout(switching))
  const openItem = (item: DeskMenuItem, element: HTMLElement) => {
    clearTimeout(switching)
    // Lists are siblings in order of depth, so this closes all deeper ones. It comes before the
    // return so that an entry without a submenu closes them as well.
    while (list.nextElementSibling) list.nextElementSibling.remove()
    if (!item.items || !item.enabled) return
    const box = element.getBoundingClientRect()
    const screen = byId('screen').getBoundingClientRect()
    // Measured boxes include the screen's scale, but places inside it don't. At a scale of 0.5, an
    // edge measured 300 pixels from the screen's left lies at 600.
    const scale = screen.width / screenWidth()
    openList(shade, item.items, (box.right - screen.left) / scale, (box.top - screen.top) / scale - 5, choose, element)
  }
  for (const item of items) {
    if (item.kind === 'separator') {
      list.append(make('hr'))
      continue
    }
    const element = button('item', '', () => {
      if (item.items) openItem(item, element)
      else choose(item)
    })
    element.disabled = !item.enabled
    element.setAttribute('role', 'menuitem')
    const mark = item.checked ? (item.kind === 'radio' ? '•' : '✓') : ''
    element.append(make('span', '', mark), make('span', '', item.label))
    element.append(make('kbd', '', item.items ? '›' : (item.accelerator ?? '')))
    element.addEventListener('pointerenter', () => {
      element.focus()
      clearTimeout(switching)
      // With no submenu open there is nothing to cross to, so the entry opens at once.
      if (list.nextElementSibling) switching = setTimeout(openItem, SWITCH_MS, item, element)
      else openItem(item, element)
    })
    element.addEventListener('keydown', (event) => {
      if (event.key !== 'ArrowRight' || !item.items) return
      openItem(item, element)
      // `openItem` adds the submenu synchronously, so it is already the next sibling here.
      list.nextElementSibling?.querySelector<HTMLElement>('button:enabled')?.focus()
    })
    list.append(element)
  }
  list.addEventListener('keydown', (event) => {
    const entries = [...list.querySelectorAll<HTMLElement>('button:enabled')]
    const at = entries.indexOf(document.activeElement as HTMLElement)
    // The remainder wraps from the last entry to the first: with three entries, 2 leads to 3 % 3 =
    // 0. Upwards, `at(-1)` wraps from the first to the last.
    if (event.key === 'ArrowDown') entries[(at + 1) % entries.length]?.focus()
    else if (event.key === 'ArrowUp') entries.at(at - 1)?.focus()
    else if (event.key === 'ArrowLeft' && from) {
      list.remove()
      from.focus()
    } else if (event.key === 'Escape') choose()
    else return
    event.preventDefault()
  })
  shade.append(list)
  // The size is known only after `append`. A list 200 wide opened at 1200 on a screen 1280 wide
  // moves left to 1076.
  put(list, {
    left: Math.max(0, Math.min(x, screenWidth() - list.offsetWidth - 4)),
    top: Math.max(0, Math.min(y, screenHeight() - list.offsetHeight - 4)),
  })
  // A submenu leaves the focus on its parent entry, because the pointer may have opened it. The
  // right arrow key moves the focus itself.
  if (!from) list.querySelector<HTMLElement>('button:enabled')?.focus()
}
