/*
 * Turns a `MenuContext` into templates of menu items, which the caller hands to Electron.
 * `buildAppMenu` puts the whole menu together from one function for each submenu, and the exported
 * parts can also be used alone, as for the tray. A click calls one of `context.actions`, except
 * where an item has a role that Electron carries out itself. Nothing is stored here: labels, ticks
 * and disabled items show the context at the time of building, so a change becomes visible only
 * when the menu is built again.
 */
import type { MenuItemConstructorOptions } from 'electron'

import { cutText, visible } from '../../shared/approvals/visible.ts'
import { PRODUCT_NAME } from '../../shared/config.ts'
import type { ShortcutKey } from '../../shared/core/desktopSettings.ts'
import {
  DEFAULT_CAPTURE_SHORTCUT,
  DEFAULT_QUICK_SHORTCUT,
  type SettingKey,
  SUGGESTED_CLIPBOARD_SHORTCUT,
  SUGGESTED_DICTATE_SHORTCUT,
} from '../../shared/core/settings.ts'
import { menuLabel } from '../../shared/menus/menuLabel.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import { shortcutLabel } from '../../shared/texts/shortcutLabel.ts'
import { wt } from '../../shared/texts/welcome.ts'
import type { MenuContext } from './menuContext.ts'

type Item = MenuItemConstructorOptions

/**
 * The same object stands for every separator in all menus, so it must not be changed.
 */
const LINE: Item = { type: 'separator' }
const MAX_FOLDER_LABEL = 80

/**
 * The click is wrapped so that Electron's own arguments, the item, window and event, don't reach
 * the action. Without `keys` the item has no accelerator at all.
 */
export function entry(context: MenuContext, key: MessageKey, click: () => void, keys?: string): Item {
  return { label: t(context.lang, key), click: () => click(), ...(keys && shown(keys, context)) }
}

/** Only macOS handles the keys of a menu. On other systems the windows handle them, and the menu only shows them. */
function shown(accelerator: string, { platform }: MenuContext): Item {
  return { accelerator, registerAccelerator: platform === 'darwin' }
}

/** Shows a key that the menu must not register, because it is handled elsewhere on every system. */
const told = (accelerator: string | null): Item => (accelerator ? { accelerator, registerAccelerator: false } : {})

/** Joins groups of items with a separator between them. Empty groups are left out. */
export function grouped(...groups: readonly (readonly Item[])[]): Item[] {
  // Empty groups go first, so that no separator stands at the start or twice in a row: `[a]`,
  // `[]`, `[b]` become a, separator, b.
  const filled = groups.filter((group) => group.length > 0)
  return filled.flatMap((group, at) => (at === 0 ? [...group] : [LINE, ...group]))
}

/**
 * The item needs no `click`, because Electron performs the action of a role. The label replaces
 * Electron's own, so that the item follows the application's language.
 */
function role(context: MenuContext, name: NonNullable<Item['role']>, key: MessageKey): Item {
  return { role: name, label: t(context.lang, key), registerAccelerator: context.platform === 'darwin' }
}

function updateItem(context: MenuContext): Item {
  const { installUpdate, checkUpdates } = context.actions
  // Only `undefined` means that no update is ready, so an empty string would still offer the
  // installation.
  return context.updateReady === undefined
    ? entry(context, 'menu.checkUpdates', checkUpdates)
    : entry(context, 'menu.installUpdate', installUpdate)
}

/** Returns the application's menu: the menu bar on macOS, elsewhere the menu of the title strip's button. */
export function buildAppMenu(context: MenuContext): Item[] {
  const { lang, platform } = context
  const isMac = platform === 'darwin'
  const submenu = (key: MessageKey, items: Item[]): Item => ({ label: t(lang, key), submenu: items })
  // Built once and given to both places, but shown in only one: the application's own menu on
  // macOS, the File menu elsewhere.
  const settings = submenu('menu.appSettings', settingsItems(context))
  return [
    ...(isMac ? [{ label: PRODUCT_NAME, submenu: macItems(context, settings) }] : []),
    submenu('menu.file', fileItems(context, settings)),
    submenu('menu.edit', editItems(context)),
    submenu('menu.view', viewItems(context)),
    ...(isMac
      ? [
          {
            ...submenu(
              'menu.window',
              grouped(
                [role(context, 'minimize', 'menu.minimize'), role(context, 'zoom', 'menu.zoomWindow')],
                [role(context, 'front', 'menu.front')],
              ),
            ),
            // macOS adds the open windows to a menu with this role.
            role: 'window' as const,
          },
        ]
      : []),
    { ...submenu('menu.help', helpItems(context)), role: 'help' },
  ]
}

/**
 * `services`, `hide`, `hideOthers` and `unhide` are roles that only macOS has, so this list must
 * not be used on another system.
 */
function macItems(context: MenuContext, settings: Item): Item[] {
  const { actions } = context
  return grouped(
    [entry(context, 'menu.about', actions.about), updateItem(context)],
    [settings],
    [role(context, 'services', 'menu.services')],
    [
      role(context, 'hide', 'menu.hide'),
      role(context, 'hideOthers', 'menu.hideOthers'),
      role(context, 'unhide', 'menu.showAll'),
    ],
    [entry(context, 'menu.quit', actions.quit, 'Cmd+Q')],
  )
}

/** Returns the items that start something new. Their keys work in every program. */
export function startItems(context: MenuContext, { meeting = false } = {}): Item[] {
  const { actions, settings } = context
  // `keys` is null when the person has switched the shortcut off. The item then stays in the menu
  // without a key.
  const everywhere = (key: MessageKey, click: () => void, keys: string | null): Item => ({
    ...entry(context, key, click),
    ...told(keys),
  })
  // The meeting item appears only when the caller asks for it, and has no key. The File menu
  // doesn't ask.
  return [
    everywhere('menu.quick', actions.quickWindow, settings.quickShortcut),
    everywhere('menu.capture', actions.capture, settings.captureShortcut),
    ...(meeting ? [entry(context, 'menu.meeting', actions.meeting)] : []),
    everywhere('menu.clipboard', actions.clipboard, settings.clipboardShortcut),
    everywhere('menu.dictate', actions.dictate, settings.dictateShortcut),
  ]
}

function fileItems(context: MenuContext, settings: Item): Item[] {
  const { actions, platform } = context
  const isMac = platform === 'darwin'
  // Unlike the key of a new window, this one is only shown, on macOS too, because `told` never
  // registers it.
  const newChat = { ...entry(context, 'menu.newChat', actions.newChat), ...told('CommandOrControl+Shift+O') }
  return grouped(
    [newChat, entry(context, 'menu.newWindow', actions.newWindow, 'CommandOrControl+N')],
    startItems(context),
    codeFolderItems(context),
    isMac ? [] : [settings],
    [
      entry(context, 'menu.closeWindow', actions.closeWindow, 'CommandOrControl+W'),
      ...(isMac ? [] : [entry(context, 'menu.quit', actions.quit, 'Ctrl+Q')]),
    ],
  )
}

function editItems(context: MenuContext): Item[] {
  // The roles act on whatever has the focus. On macOS the editing keys, such as Cmd+C, depend on
  // these menu items, so removing one can also take its key away.
  return grouped(
    [role(context, 'undo', 'menu.undo'), role(context, 'redo', 'menu.redo')],
    [
      role(context, 'cut', 'menu.cut'),
      role(context, 'copy', 'menu.copy'),
      role(context, 'paste', 'menu.paste'),
      role(context, 'pasteAndMatchStyle', 'menu.pasteAndMatchStyle'),
      role(context, 'selectAll', 'menu.selectAll'),
    ],
  )
}

function viewItems(context: MenuContext): Item[] {
  // The number given to `zoom` is a direction: 1 enlarges, -1 reduces and 0 goes back to the
  // normal size.
  const { actions, devtools, platform } = context
  const isMac = platform === 'darwin'
  return grouped(
    [entry(context, 'menu.reload', actions.reload, 'CommandOrControl+R')],
    [
      entry(context, 'menu.back', actions.back, isMac ? 'Cmd+[' : 'Alt+Left'),
      entry(context, 'menu.forward', actions.forward, isMac ? 'Cmd+]' : 'Alt+Right'),
    ],
    [
      entry(context, 'menu.zoomIn', () => actions.zoom(1), 'CommandOrControl+='),
      entry(context, 'menu.zoomOut', () => actions.zoom(-1), 'CommandOrControl+-'),
      entry(context, 'menu.zoomReset', () => actions.zoom(0), 'CommandOrControl+0'),
    ],
    [entry(context, 'menu.fullscreen', actions.toggleFullscreen, isMac ? 'Ctrl+Cmd+F' : 'F11')],
    devtools ? [entry(context, 'menu.devtools', actions.devtools, isMac ? 'Alt+Cmd+I' : 'Ctrl+Shift+I')] : [],
  )
}

function helpItems(context: MenuContext): Item[] {
  const { actions, lang, platform } = context
  // On macOS the About item is left out because the application's own menu has it. The update item
  // stays in both menus there.
  return grouped(
    [
      entry(context, 'menu.helpCenter', actions.helpCenter),
      entry(context, 'menu.whatsNew', actions.whatsNew),
      entry(context, 'menu.shortcuts', actions.shortcuts, platform === 'darwin' ? 'Cmd+/' : 'Ctrl+/'),
      { label: wt(lang, 'menu.welcome'), click: () => actions.welcome() },
      entry(context, 'menu.contact', actions.contact),
    ],
    [updateItem(context)],
    platform === 'darwin' ? [] : [entry(context, 'menu.about', actions.about)],
  )
}

/** Returns the most used settings, for this menu and the tray's. */
export function settingsItems(context: MenuContext): Item[] {
  const { actions, lang, platform, settings } = context
  // `more` comes last, so it can replace the tick that was read from the settings. Only the value
  // `true` gives a tick.
  const tick = (key: MessageKey, setting: SettingKey, more: Item = {}): Item => ({
    type: 'checkbox',
    label: t(lang, key),
    checked: settings[setting] === true,
    // Electron flips the tick before it calls the listener, so `checked` is the new value and must
    // not be negated.
    click: ({ checked }) => actions.setSetting(setting, checked),
    ...more,
  })
  // `startHidden` means something only together with `launchAtLogin`. If `startHidden` is stored
  // as true while `launchAtLogin` is false, its item is disabled and has no tick, but the stored
  // value is kept for later.
  const { launchAtLogin, startHidden } = settings
  return grouped(
    [
      ...(platform === 'darwin' ? [] : [tick('settings.closeToTray', 'closeToTray')]),
      tick('settings.launchAtLogin', 'launchAtLogin'),
      tick('settings.startHidden', 'startHidden', { checked: launchAtLogin && startHidden, enabled: launchAtLogin }),
      tick('settings.notifications', 'notifications'),
      tick('settings.quickOnTop', 'quickAlwaysOnTop'),
      ...(context.updatesAvailable ? [tick('settings.autoUpdate', 'autoUpdate')] : []),
      tick('settings.kivoCliAutoUpdate', 'kivoCliAutoUpdate'),
    ],
    [
      shortcutChoices(context, 'settings.quickShortcut', 'quickShortcut', DEFAULT_QUICK_SHORTCUT),
      shortcutChoices(context, 'settings.captureShortcut', 'captureShortcut', DEFAULT_CAPTURE_SHORTCUT),
      shortcutChoices(context, 'menu.clipboard', 'clipboardShortcut', SUGGESTED_CLIPBOARD_SHORTCUT),
      shortcutChoices(context, 'menu.dictate', 'dictateShortcut', SUGGESTED_DICTATE_SHORTCUT),
    ],
    [
      entry(context, 'settings.trustedManage', actions.manageTrusted),
      ...(context.explorerMenuOn ? [entry(context, 'settings.explorerRemove', actions.removeExplorerMenu)] : []),
      { label: t(lang, 'menu.advanced'), submenu: [tick('settings.unrestricted', 'unrestrictedUnlocked')] },
      entry(context, 'menu.allSettings', actions.allSettings),
    ],
  )
}

/** Returns the choices for one shortcut: the suggested one, the current one, and none. */
export function shortcutChoices(context: MenuContext, label: MessageKey, key: ShortcutKey, offered: string): Item {
  const { actions, lang, platform, settings } = context
  const current = settings[key]
  // With A suggested, a current B gives A, B, none. A current A, or none, gives just A, none. The
  // current value is therefore in the list exactly once, and exactly one item is marked.
  const choices = [offered, ...(current === null || current === offered ? [] : [current]), null]
  return {
    label: t(lang, label),
    submenu: choices.map((choice) => ({
      type: 'radio',
      label: shortcutLabel(choice, lang, platform),
      checked: choice === current,
      // The last choice stores null, which switches the shortcut off.
      click: () => actions.setSetting(key, choice),
    })),
  }
}

/** Returns the items for the agent's folders, for this menu and the tray's. */
export function codeFolderItems(context: MenuContext): Item[] {
  const { actions, lang, recentFolders, busyFolders } = context
  // The path is shortened to the folder's name first, then made visible and cut. `menuLabel` comes
  // last, so that the cut can't split what it produces.
  const label = (path: string) =>
    menuLabel(cutText(visible(folderLabel(path, recentFolders)).text, MAX_FOLDER_LABEL), context.platform)
  // Capitals are ignored, so a folder counts as busy even if the two lists spell its path
  // differently.
  const isBusy = (path: string) => busyFolders.some((busy) => busy.toLowerCase() === path.toLowerCase())
  // A busy folder can't be forgotten. Its item stays in the list, disabled and with a label that
  // says why, while the folder can still be opened from the list above.
  const forget = recentFolders.map((path) =>
    isBusy(path)
      ? { label: t(lang, 'menu.forgetBusy', { folder: label(path) }), enabled: false }
      : { label: label(path), click: () => actions.forgetRecentFolder(path) },
  )
  // An empty list still gives one disabled item, so the submenu is never empty.
  const recent: Item[] =
    recentFolders.length === 0
      ? [{ label: t(lang, 'menu.recentNone'), enabled: false }]
      : [
          ...recentFolders.map((path) => ({ label: label(path), click: () => actions.openRecentFolder(path) })),
          LINE,
          {
            label: t(lang, 'menu.forgetFolder'),
            submenu: [{ label: t(lang, 'menu.forgetHint'), enabled: false }, LINE, ...forget],
          },
          entry(context, 'menu.clearRecent', actions.clearRecentFolders),
        ]
  return [
    entry(context, 'menu.openFolder', actions.openFolder),
    { label: t(lang, 'menu.recentFolders'), submenu: recent },
  ]
}

/**
 * Accepts both kinds of slash on every system and drops empty parts: `/work/app/` and `\work\app`
 * both give `work`, `app`.
 */
const segments = (path: string) => path.split(/[\\/]/).filter((name) => name !== '')
/**
 * A root such as `/` has no parts, so the path itself serves as its name.
 */
const folderName = (path: string) => segments(path).at(-1) ?? path

/** Returns the folder's name. If another folder in the list has the same name, the parent's name is added. */
function folderLabel(path: string, all: readonly string[]): string {
  const name = folderName(path)
  const parent = segments(path).at(-2)
  // Names are compared without regard to capitals: `/a/app` and `/b/App` become `app (a)` and `App
  // (b)`. A folder directly under `/` has no parent to add and keeps its plain name.
  const isAlike = all.some((other) => other !== path && folderName(other).toLowerCase() === name.toLowerCase())
  return isAlike && parent !== undefined ? `${name} (${parent})` : name
}
