/*
 * Builds one popup menu at a time on the page's body and keeps it, with the element that had the
 * focus before it, in a module variable. Showing a menu closes the previous one first, then places
 * the new one and focuses its first enabled entry. The arrow keys and Escape are handled on the
 * menu, while the window's listeners close it on a press outside or when the window loses the
 * focus.
 */
import { makeElement, makeIcon } from './elements.ts'
import type { IconName } from './icons.ts'

export interface MenuEntry {
  readonly label: string
  readonly icon?: IconName
  /** The shortcut for the same action. */
  readonly kbd?: string
  readonly danger?: boolean
  readonly disabled?: boolean
  run(): void
}

const EDGE = 4

let open: { readonly menu: HTMLElement; readonly opener: Element | null } | undefined

/** Closes the open menu. Returns the focus to where it was before, unless it has already left the menu. */
export function closeMenu(): void {
  if (!open) return
  const { menu, opener } = open
  open = undefined
  // This must be read before the removal, because a removed element no longer has the focus.
  const hadFocus = menu.contains(document.activeElement)
  menu.remove()
  if (hadFocus && opener instanceof HTMLElement) opener.focus()
}

export function showMenu(x: number, y: number, entries: readonly (MenuEntry | 'sep' | false | undefined)[]): void {
  closeMenu()
  const present = entries.filter((entry) => entry !== false && entry !== undefined)
  const menu = makeElement('div', { class: 'menu', role: 'menu' }, ...present.map(entryElement))
  menu.addEventListener('keydown', onKey)
  // Read after the old menu has closed and before an entry takes the focus, so it is never an
  // entry of either menu.
  const opener = document.activeElement
  document.body.append(menu)
  const { width, height } = menu.getBoundingClientRect()
  // The size is known only once the menu is in the page. With a width of 200 in a window of 1000,
  // x = 900 becomes 796. A menu larger than the window starts at EDGE.
  menu.style.left = `${Math.max(EDGE, Math.min(x, innerWidth - width - EDGE))}px`
  menu.style.top = `${Math.max(EDGE, Math.min(y, innerHeight - height - EDGE))}px`
  open = { menu, opener }
  enabled(menu)[0]?.focus()
}

/** Opens a menu below its button. */
export function showMenuUnder(button: Element, entries: Parameters<typeof showMenu>[2]): void {
  const { left, bottom } = button.getBoundingClientRect()
  showMenu(left, bottom + 2, entries)
}

function entryElement(entry: MenuEntry | 'sep'): HTMLElement {
  if (entry === 'sep') return makeElement('hr')
  const { label, icon, kbd, danger, disabled, run } = entry
  const text = makeElement('span', { text: label })
  /** Shows a label that was cut as the tooltip. */
  const showWhole = () => {
    if (text.scrollWidth > text.clientWidth + 1) item.title = label
  }
  const onClick = (event: Event) => {
    event.stopPropagation()
    // The menu closes first, so that its return of the focus can't undo a focus that the action
    // sets.
    closeMenu()
    run()
  }
  const item = makeElement(
    'button',
    {
      class: `item${danger ? ' danger' : ''}`,
      role: 'menuitem',
      type: 'button',
      disabled,
      onClick,
      onMouseenter: showWhole,
    },
    icon ? makeIcon(icon) : makeElement('i'),
    text,
    kbd && makeElement('span', { class: 'keys', text: kbd }),
  )
  return item
}

function enabled(menu: HTMLElement): HTMLButtonElement[] {
  return [...menu.querySelectorAll<HTMLButtonElement>('.item:not(:disabled)')]
}

function onKey(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (step === undefined && event.key !== 'Escape') return
  event.preventDefault()
  event.stopPropagation()
  if (step === undefined) {
    closeMenu()
    return
  }
  const items = enabled(event.currentTarget as HTMLElement)
  const at = items.indexOf(document.activeElement as HTMLButtonElement)
  // With three entries, down from the last gives 3 % 3 = 0, and up from the first gives -1, which
  // `at` reads as the last. Without enabled entries nothing is focused.
  items.at((at + step) % items.length)?.focus()
}

window.addEventListener('mousedown', ({ target }) => {
  if (open && !(target instanceof Node && open.menu.contains(target))) closeMenu()
})
window.addEventListener('blur', closeMenu)
