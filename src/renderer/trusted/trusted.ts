import { fillText } from '../../shared/texts/language.ts'
import type { TrustedFolderRow, TrustedState } from '../../shared/windows/localPage.ts'
import { applyColors, byId, inOrder, setText, shellApi } from '../common/page.ts'

/** Lists the folders that the person trusts, with buttons to remove them. */

const shell = shellApi()
const root = document.documentElement
const title = byId('title', HTMLElement)
const intro = byId('intro', HTMLElement)
const warning = byId('warning', HTMLElement)
const empty = byId('empty', HTMLElement)
const folders = byId('folders', HTMLElement)
const buttons = byId('buttons', HTMLElement)
const clear = byId('clear', HTMLButtonElement)
const close = byId('close', HTMLButtonElement)
const confirmation = byId('confirmation', HTMLElement)
const question = byId('question', HTMLElement)
const yes = byId('yes', HTMLButtonElement)
const cancel = byId('cancel', HTMLButtonElement)
let shown: readonly TrustedFolderRow[] = []
/** The index of the row whose button was pressed last. That button is disabled, and so has lost the focus. */
let pressed = -1

function make(tag: string, className: string, ...parts: readonly (Node | string)[]): HTMLElement {
  const element = document.createElement(tag)
  element.className = className
  element.append(...parts)
  return element
}

function rowOf(row: TrustedFolderRow, at: number, labels: TrustedState['labels']): HTMLElement {
  const { id, name, path, exact } = row
  const remove = document.createElement('button')
  remove.type = 'button'
  remove.className = 'button'
  remove.textContent = labels.remove
  remove.ariaLabel = fillText(labels.removeLabel, { name })
  // Folders may have the same name, so screen readers also read out the path.
  remove.ariaDescription = path
  remove.addEventListener('click', ({ detail }) => {
    // The second click of a double click was meant for the folder that this row showed before.
    if (detail > 1) return
    remove.disabled = true
    pressed = at
    shell?.trustedAction({ kind: 'remove', id })
  })
  const scope = exact ? [make('span', 'scope', ` (${labels.exact})`)] : []
  const folder = make('div', '', make('p', 'name', name, ...scope), make('p', 'path', ...inOrder(path)))
  return make('li', '', folder, remove)
}

/** Draws the rows again. The focus stays on the same folder, or moves to the next one when the folder was removed. */
function drawRows(rows: readonly TrustedFolderRow[], labels: TrustedState['labels']): void {
  const focused = [...folders.children].findIndex((row) => row.contains(document.activeElement))
  const at = focused < 0 ? pressed : focused
  const path = shown[at]?.path
  folders.replaceChildren(...rows.map((row, place) => rowOf(row, place, labels)))
  shown = rows
  pressed = -1
  if (path === undefined) return
  const same = rows.findIndex((row) => row.path === path)
  const next = folders.children[same < 0 ? Math.min(at, rows.length - 1) : same]
  const button = next?.querySelector('button') ?? close
  button.focus()
}

function showConfirmation(shown: boolean): void {
  confirmation.hidden = !shown
  buttons.hidden = shown
}

function draw({ lang, colors, labels, folders: rows }: TrustedState): void {
  applyColors(colors)
  root.lang = lang
  document.title = labels.title
  setText(title, labels.title)
  setText(intro, labels.intro)
  setText(warning, labels.hidden)
  warning.hidden = !rows.some((row) => row.hidden)
  setText(empty, labels.empty)
  empty.hidden = rows.length > 0
  drawRows(rows, labels)
  setText(clear, labels.clear)
  clear.hidden = rows.length === 0
  setText(close, labels.close)
  setText(question, labels.clearQuestion)
  setText(yes, labels.clearYes)
  yes.disabled = false
  setText(cancel, labels.cancel)
  if (!confirmation.hidden) close.focus()
  showConfirmation(false)
  root.dataset.ready = ''
}

function leaveConfirmation(): void {
  showConfirmation(false)
  clear.focus()
}

clear.addEventListener('click', () => {
  showConfirmation(true)
  cancel.focus()
})
cancel.addEventListener('click', leaveConfirmation)
yes.addEventListener('click', () => {
  yes.disabled = true
  shell?.trustedAction({ kind: 'clear' })
})
close.addEventListener('click', () => shell?.trustedAction({ kind: 'close' }))
addEventListener('keydown', ({ key }) => {
  if (key !== 'Escape') return
  if (confirmation.hidden) shell?.trustedAction({ kind: 'close' })
  else leaveConfirmation()
})

shell?.onState((state) => {
  if (state.kind === 'trusted') draw(state)
})
shell?.ready()
