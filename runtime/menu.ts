/*
 * Builds menus from templates, shows them on the desk and carries out what the person chooses. A
 * template becomes a tree of `Menu` and `MenuItem` objects. Opening a menu turns that tree into
 * plain data in which the visible entries carry new numbers, and the answer is matched to its
 * entry by number. A choice first updates the checkmarks, then calls the entry's `click`, and then
 * applies an editing role to the focused page.
 */
import { EventEmitter } from 'node:events'
import type { BaseWindow, KeyboardEvent, MenuItemConstructorOptions, PopupOptions } from 'electron'
import type { DeskAct, DeskMenuItem } from './desk/model.ts'
import { newId, show } from './desk/surroundings.ts'
import { type EditCommand, edit, isEditCommand } from './edit-commands.ts'
import { pointer, systemLanguages } from './system.ts'
import { webContents } from './web-contents.ts'

type Click = (item: MenuItem, window: BaseWindow | undefined, event: KeyboardEvent) => void

/** A menu template. Its submenu has Electron's type, but is always a `Menu` of this runtime. */
type Template = Omit<MenuItemConstructorOptions, 'submenu' | 'click'> & {
  submenu?: readonly Template[] | Menu
  click?: Click
}

/** Removes the `&` that marks the access key of an entry. Two of them stand for one character. */
const plain = (label: string) => label.replace(/&(.?)/g, '$1')

const FRENCH_KEYS: Readonly<Record<string, string>> = { Shift: 'Maj', Space: 'Espace', Enter: 'Entrée' }

/**
 * Spells an accelerator for display: `CmdOrCtrl+Shift+Left` becomes `Ctrl+Shift+←`, or
 * `Ctrl+Maj+←` if the first system language is French. Key names without a translation stay as
 * they are.
 */
function written(accelerator: string): string {
  const isFrench = systemLanguages()[0]?.startsWith('fr')
  return accelerator
    .replace(/CommandOrControl|CmdOrCtrl|Control/gi, 'Ctrl')
    .replace('Left', '←')
    .replace('Right', '→')
    .replace(/[A-Z][a-z]+/g, (key) => (isFrench && FRENCH_KEYS[key]) || key)
}

export class MenuItem {
  readonly id: string | undefined
  readonly type: DeskMenuItem['kind']
  readonly role: string | undefined
  readonly accelerator: string | undefined
  readonly submenu: Menu | undefined
  readonly click: Click
  label: string
  enabled: boolean
  visible: boolean
  checked: boolean

  constructor(options: Template) {
    const { submenu } = options
    // A finished `Menu` is kept as the same object, while an array is built recursively through
    // this constructor.
    this.submenu = submenu instanceof Menu ? submenu : submenu && Menu.buildFromTemplate(submenu)
    // A submenu decides the type, even if the template names another one.
    this.type = this.submenu ? 'submenu' : ((options.type as DeskMenuItem['kind'] | undefined) ?? 'normal')
    this.id = options.id
    this.role = options.role
    this.accelerator = options.accelerator
    this.label = options.label ?? ''
    this.enabled = options.enabled ?? true
    this.visible = options.visible ?? true
    this.checked = options.checked ?? false
    this.click = options.click ?? (() => undefined)
  }
}

/** Returns the radio entries of which only one can be chosen: the neighbours up to the next entry of another kind. */
function radioGroup(items: readonly MenuItem[], chosen: MenuItem): MenuItem[] {
  const at = items.indexOf(chosen)
  // For the types normal, radio, radio, separator and a chosen index of 2, `before` is 0 and
  // `after` is 3, so entries 1 and 2 form the group. Without a neighbour of another kind before
  // them, -1 makes the slice start at 0.
  const before = items.slice(0, at).findLastIndex((item) => item.type !== 'radio')
  const after = items.findIndex((item, index) => index > at && item.type !== 'radio')
  return items.slice(before + 1, after < 0 ? undefined : after)
}

export class Menu extends EventEmitter {
  static #application: Menu | null = null
  readonly items: MenuItem[] = []
  #close: (() => void) | undefined

  static buildFromTemplate(template: readonly (Template | MenuItem)[]): Menu {
    const menu = new Menu()
    for (const item of template) menu.append(item instanceof MenuItem ? item : new MenuItem(item))
    return menu
  }

  static setApplicationMenu(menu: Menu | null): void {
    Menu.#application = menu
  }

  static getApplicationMenu(): Menu | null {
    return Menu.#application
  }

  append(item: MenuItem): void {
    this.items.push(item)
  }

  getMenuItemById(id: string): MenuItem | null {
    // Searches depth first, so the first match in drawing order wins if an id occurs twice.
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id)
      if (found) return found
    }
    return null
  }

  /** Opens the menu at a place in the window, or under the pointer. */
  popup({ window, x, y, callback }: PopupOptions = {}): void {
    // One coordinate alone is not enough: without both, the pointer decides.
    const place = x === undefined || y === undefined ? underPointer(window) : { x, y }
    this.#open(window, place, callback)
  }

  closePopup(): void {
    this.#close?.()
  }

  #open(window: BaseWindow | undefined, place: { x: number; y: number }, callback?: () => void): void {
    this.#close?.()
    // Keeps the menu beside each entry, because the group of a radio entry can only be found among
    // its neighbours.
    const byId = new Map<number, [Menu, MenuItem]>()
    const drawn = (menu: Menu): DeskMenuItem[] =>
      menu.items
        .filter((item) => item.visible)
        .map((item) => {
          const id = newId()
          byId.set(id, [menu, item])
          return {
            id,
            kind: item.type,
            label: plain(item.label),
            enabled: item.enabled,
            checked: item.checked,
            ...(item.accelerator && { accelerator: written(item.accelerator) }),
            ...(item.role === 'paste' && { pastes: true }),
            ...(item.submenu && { items: drawn(item.submenu) }),
          }
        })
    const end = () => {
      remove()
      this.#close = undefined
      callback?.()
      this.emit('menu-will-close', {})
    }
    const choose = (act: DeskAct) => {
      // An act that chooses nothing, or names an unknown number, leaves both undefined. The menu
      // then just ends.
      const [menu, item] = (act.act === 'choose' && act.item !== undefined && byId.get(act.item)) || []
      try {
        // `enabled` is read again here, because the application may have disabled the entry since
        // it was drawn.
        if (menu && item?.enabled) pick(menu, item, window)
      } finally {
        // Runs even if `click` throws, so that the menu doesn't stay on the screen.
        end()
      }
    }
    const parent = window && { window: window.id }
    const remove = show('menus', { id: newId(), ...parent, ...place, items: drawn(this) }, choose)
    // The end comes after the current code has finished, so a caller of `closePopup` gets control
    // back before its callback runs.
    this.#close = () => setImmediate(end)
    this.emit('menu-will-show', {})
  }
}

function underPointer(window: BaseWindow | undefined): { x: number; y: number } {
  // The pointer is in screen coordinates, but the menu's place counts from the window's content.
  // With the pointer at 500, 300 and the content at 400, 100, the menu opens at 100, 200. Without
  // a window, the screen position stays.
  const { x, y } = window?.getContentBounds() ?? { x: 0, y: 0 }
  return { x: pointer.x - x, y: pointer.y - y }
}

function pick(menu: Menu, item: MenuItem, window: BaseWindow | undefined): void {
  // The state changes before `click`, so the handler already reads the new value.
  if (item.type === 'checkbox') item.checked = !item.checked
  if (item.type === 'radio') for (const other of radioGroup(menu.items, item)) other.checked = other === item
  item.click(item, window, { triggeredByAccelerator: false })
  // Looks for the focused page only after `click`, which may have moved the focus.
  const focused = isEditCommand(item.role) && webContents.getAllWebContents().find((contents) => contents.isFocused())
  if (focused) edit(focused.page, item.role as EditCommand)
}
