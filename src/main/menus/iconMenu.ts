/*
 * Keeps the pinned chats and puts them in the Dock menu on macOS and in the jump list on Windows,
 * while the tray's menu fetches them through `trayItems`. A changed list passes from `setPinned`
 * to `apply`, which first tells the owner and then updates the platform's own menu. Language and
 * settings are read anew from the context at each build, so after a change to those `apply` has to
 * be called again.
 */
import { app, type JumpListCategory, Menu, type MenuItemConstructorOptions } from 'electron'

import { ICON_TASK_ARG } from '../../shared/core/iconTasks.ts'
import { menuLabel } from '../../shared/menus/menuLabel.ts'
import { type PinnedChat, pinnedEntries, pinnedLink, samePinned } from '../../shared/system/pinned.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import { entry } from './appMenu.ts'
import type { MenuContext } from './menuContext.ts'

export interface IconMenuDeps {
  /** Whether the Windows jump list may be changed. Windows keeps it only for the installed application. */
  readonly writable: boolean
  context(): MenuContext
  openChat(id: string): void
  /** Called when the pinned chats have changed, to rebuild the tray's menu. */
  onChange(): void
}

/** The menus that the system shows on the application's icon, and the pinned chats in them. */
export class IconMenu {
  readonly #deps: IconMenuDeps
  #pinned: readonly PinnedChat[] = []

  constructor(deps: IconMenuDeps) {
    this.#deps = deps
  }

  setPinned(list: readonly PinnedChat[]): void {
    // An equal list stops here, which spares rebuilding the tray's menu and the system's menus.
    if (samePinned(list, this.#pinned)) return
    this.#pinned = list
    this.apply()
  }

  #entries() {
    const { lang, settings } = this.#deps.context()
    // Makes the numbered text that pinnedEntries can use in place of a title, depending on the
    // pinnedTitles setting.
    const hidden = (n: number) => t(lang, 'jump.pinnedHidden', { n })
    return pinnedEntries(this.#pinned, settings.pinnedTitles, hidden, t(lang, 'jump.untitled'))
  }

  #items(): MenuItemConstructorOptions[] {
    return this.#entries().map(({ id, label }) => ({
      label: menuLabel(label, process.platform),
      click: () => this.#deps.openChat(id),
    }))
  }

  /** Returns the pinned chats for the tray's menu. */
  trayItems(): MenuItemConstructorOptions[] {
    const submenu = this.#items()
    // Without pinned chats the result is an empty array, so the caller can spread it and no empty
    // submenu appears.
    return submenu.length === 0 ? [] : [{ label: t(this.#deps.context().lang, 'jump.pinned'), submenu }]
  }

  apply(): void {
    this.#deps.onChange()
    if (process.platform === 'darwin') this.#setDock()
    // On Linux neither branch runs, and the onChange call above is the whole update.
    if (process.platform === 'win32' && this.#deps.writable) this.#setJumpList()
  }

  #setDock(): void {
    const context = this.#deps.context()
    const chats = this.#items()
    // A failure is logged and goes no further, so it can't break the caller that changed the
    // pinned chats.
    try {
      const menu = Menu.buildFromTemplate([
        entry(context, 'menu.newChat', context.actions.newChat),
        entry(context, 'menu.quick', context.actions.quickWindow),
        ...(chats.length > 0 ? [{ type: 'separator' as const }, ...chats] : []),
      ])
      // `app.dock` is undefined outside macOS, hence the optional call.
      app.dock?.setMenu(menu)
    } catch (error) {
      log.warn('menu du Dock non posé', error)
    }
  }

  #setJumpList(): void {
    const { lang } = this.#deps.context()
    // A jump list entry can't call back into the running process as a Dock item does. It starts
    // the application's own executable with `args`, which must therefore carry all that the entry
    // means.
    const task = (title: string, args: string) => ({
      type: 'task' as const,
      title,
      description: title,
      program: process.execPath,
      args,
      iconPath: process.execPath,
      iconIndex: 0,
    })
    try {
      // Windows rejects a whole category if it contains an item that the person has just removed.
      const removed = new Set(app.getJumpListSettings().removedItems.map(({ args }) => args))
      // Removed entries are recognised by their arguments, not their titles. A chat that was
      // renamed, or whose title is now hidden, still matches because its link is built from the
      // id.
      const chats = this.#entries()
        .map(({ id, label }) => task(label, pinnedLink(id)))
        .filter(({ args }) => !removed.has(args))
      const categories: JumpListCategory[] = [
        ...(chats.length > 0 ? [{ type: 'custom' as const, name: t(lang, 'jump.pinned'), items: chats }] : []),
        {
          type: 'tasks',
          items: [
            task(t(lang, 'menu.newChat'), ICON_TASK_ARG['new-chat']),
            task(t(lang, 'menu.quick'), ICON_TASK_ARG.quick),
          ],
        },
      ]
      const answer: unknown = app.setJumpList(categories)
      // setJumpList reports a refusal by its return value instead of throwing, so the catch below
      // wouldn't see it. Both 'ok' and no value count as success.
      if (answer !== 'ok' && answer !== undefined) log.warn('Jump List :', answer)
    } catch (error) {
      log.warn('Jump List non posée', error)
    }
  }
}
