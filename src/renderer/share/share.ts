/*
 * Draws the sources as tiles in two groups, screens before windows, and sends the person's choice
 * back once. `draw` rebuilds the tiles from each state, while `selected`, `armed` and `answered`
 * outlive a redraw. Clicks and arrow keys go through `select`, and `refresh` then brings the tiles
 * and the share button in line with those variables.
 */
import type { ShareSource, ShareState } from '../../shared/windows/localPage.ts'
import { applyColors, byId, setText, shellApi } from '../common/page.ts'

/** The page on which the person chooses a screen or a window to share with a page of the site. */

/** How long after the page appeared a click can't share: it may have been meant for something else. */
const ARM_MS = 600
const STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }

const shell = shellApi()
const list = byId('sources', HTMLElement)
const sound = byId('sound', HTMLElement)
const audio = byId('audio', HTMLButtonElement)
const share = byId('share', HTMLButtonElement)
/**
 * Keeps the order in which the tiles were made, which is also their order on the page. The arrow
 * keys rely on it.
 */
const tiles = new Map<string, HTMLElement>()
let selected: string | undefined
let armed = false
let answered = false

function refresh(): void {
  share.disabled = !armed || selected === undefined
  // With nothing selected, the first tile takes the Tab stop, as otherwise the keyboard couldn't
  // reach the list.
  const reached = selected ?? tiles.keys().next().value
  for (const [id, tile] of tiles) {
    tile.ariaSelected = String(id === selected)
    // Tab stops at one of the tiles, and the arrow keys move between them.
    tile.tabIndex = id === reached ? 0 : -1
  }
}

function select(id: string): void {
  selected = id
  refresh()
}

/**
 * Only the first answer counts. `null` means that the person cancelled.
 */
function answer(choice: { id: string; audio: boolean } | null): void {
  if (answered) return
  answered = true
  shell?.shareDone(choice)
}

function make(tag: string, className: string, ...parts: readonly (Node | string)[]): HTMLElement {
  const element = document.createElement(tag)
  element.className = className
  element.append(...parts)
  return element
}

function tileOf({ id, name, thumb }: ShareSource): HTMLElement {
  const picture = thumb ? [Object.assign(new Image(), { src: thumb, alt: '' })] : []
  const tile = make('button', 'tile', make('span', 'picture', ...picture), make('span', 'name', name))
  tile.title = name
  tile.role = 'option'
  tile.addEventListener('click', () => select(id))
  tiles.set(id, tile)
  return tile
}

/** Returns the group of one kind of sources, or an empty list when there are none. */
function groupOf(label: string, sources: readonly ShareSource[], kind: ShareSource['kind']): HTMLElement[] {
  const ofKind = sources.filter((source) => source.kind === kind)
  if (ofKind.length === 0) return []
  const group = make('section', '', make('h2', '', label), make('div', 'tiles', ...ofKind.map(tileOf)))
  group.role = 'group'
  group.ariaLabel = label
  return [group]
}

function draw({ colors, lang, labels, sources, audio: canHear }: ShareState): void {
  applyColors(colors)
  document.documentElement.lang = lang
  document.title = labels.title
  for (const name of ['title', 'body', 'cancel', 'share'] as const) setText(byId(name, HTMLElement), labels[name])
  setText(byId('audio-label', HTMLElement), labels.audio)
  sound.hidden = !canHear
  tiles.clear()
  const groups = [groupOf(labels.screens, sources, 'screen'), groupOf(labels.windows, sources, 'window')]
  list.replaceChildren(...groups.flat())
  if (sources.length === 0) list.append(make('p', 'dim', labels.none))
  const [screen, ...others] = sources.filter(({ kind }) => kind === 'screen')
  // A single screen is selected beforehand, however many windows there are. With two screens
  // nothing is, and a choice made before a redraw stays.
  if (screen && others.length === 0) selected ??= screen.id
  refresh()
}

list.addEventListener('keydown', (event) => {
  const all = [...tiles]
  const step = STEPS[event.key]
  // Doesn't wrap around: on the first tile, ArrowLeft gives index -1, which holds nothing, so the
  // key is ignored. Other keys have no step and end at the next line.
  const next = all[all.findIndex(([, tile]) => tile === document.activeElement) + (step ?? 0)]
  if (!step || !next) return
  event.preventDefault()
  select(next[0])
  next[1].focus()
})
audio.addEventListener('click', () => {
  audio.ariaChecked = String(audio.ariaChecked !== 'true')
})
share.addEventListener('click', () => {
  // A switch that is hidden counts as off, even if it was checked before.
  if (selected !== undefined) answer({ id: selected, audio: !sound.hidden && audio.ariaChecked === 'true' })
})
share.addEventListener('keydown', (event) => {
  // Enter clicks a button as soon as the key goes down, so a key still held from elsewhere could
  // share. Space and the pointer still work.
  if (event.key === 'Enter') event.preventDefault()
})
byId('cancel', HTMLElement).addEventListener('click', () => answer(null))
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') answer(null)
})

shell?.onState((state) => {
  if (state.kind !== 'share') return
  draw(state)
  // The share button stays disabled until this timer runs out, even when a source is already
  // selected.
  setTimeout(() => {
    armed = true
    refresh()
  }, ARM_MS)
})
