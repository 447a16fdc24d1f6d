/*
 * Turns the groups that buildContextMenu returns into a native Electron menu and runs the chosen
 * entry on the page. Labels are adapted to the platform, and the groups are joined by separators
 * into one template. A click leads to `act`, which looks up the entry's action name and uses the
 * value the entry carries, or the position of the right click.
 */
import { type ContextMenuParams, clipboard, Menu, type WebContents } from 'electron'
import { menuLabel } from '../../shared/menus/menuLabel.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { log } from '../core/log.ts'
import { buildContextMenu, type ContextItem } from './contextItems.ts'

/** What the context menu needs to know about the page, and the actions that Electron doesn't provide. */
export interface ContextMenuOptions {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  readonly devtools: boolean
  readonly onCodePage: boolean
  openExternal(address: string): void
  askKivo(text: string): void
  addToMessage(text: string): void
  openInNewWindow(path: string): void
}

/** Shows the context menu, unless it would be empty. */
export function showContextMenu(page: WebContents, place: ContextMenuParams, options: ContextMenuOptions): void {
  const groups = buildContextMenu(place, options)
  if (groups.length === 0) return
  const items = groups.map((group) =>
    group.map((item) => ({
      label: menuLabel(item.label, process.platform),
      enabled: item.enabled,
      click: () => {
        // The menu stays open while the page lives on, so the page can be gone by the time of the
        // click. Calling methods on a destroyed WebContents would throw.
        if (!page.isDestroyed()) act(page, place, item, options)
      },
    })),
  )
  // A separator goes before each group except the first: groups of 2 and 3 items give 2 + 1 + 3 =
  // 6 entries, with none at the top or bottom.
  const template = items.flatMap((group, at) => (at === 0 ? group : [{ type: 'separator' as const }, ...group]))
  Menu.buildFromTemplate(template).popup()
}

function act(page: WebContents, place: ContextMenuParams, { action, value }: ContextItem, options: ContextMenuOptions) {
  // The Record type makes the compiler demand a handler for each action that ContextItem allows.
  // The handlers are functions, so building the table runs nothing.
  const acts: Record<ContextItem['action'], () => unknown> = {
    suggestion: () => page.replaceMisspelling(value),
    'add-to-dictionary': () => page.session.addWordToSpellCheckerDictionary(value),
    'ask-kivo': () => options.askKivo(value),
    'add-to-message': () => options.addToMessage(value),
    'open-link': () => options.openExternal(value),
    'open-in-new-window': () => options.openInNewWindow(value),
    'copy-link': () => clipboard.writeText(value).catch((error) => log.warn('adresse non copiée', error)),
    'copy-image': () => page.copyImageAt(place.x, place.y),
    'save-image': () => page.downloadURL(value),
    undo: () => page.undo(),
    redo: () => page.redo(),
    cut: () => page.cut(),
    copy: () => page.copy(),
    paste: () => page.paste(),
    'paste-plain': () => page.pasteAndMatchStyle(),
    'select-all': () => page.selectAll(),
    inspect: () => page.inspectElement(place.x, place.y),
  }
  acts[action]()
}
