/*
 * Checks the application menu, its submenus and the tray's menu as plain templates, without
 * starting Electron, whose import here is types alone. `context` supplies a French Windows state
 * that each test changes where needed. `labels` and `below` reduce the templates to short strings,
 * so that order, separators and disabled items can be compared at once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MenuItemConstructorOptions } from 'electron'

import { defaultSettings } from '../../shared/core/settings.ts'
import { buildAppMenu, codeFolderItems, settingsItems, shortcutChoices, startItems } from './appMenu.ts'
import type { MenuActions, MenuContext } from './menuContext.ts'
import { type TrayState, trayMenu, trayTooltip } from './trayMenu.ts'

function context(changes: Partial<MenuContext> = {}): MenuContext {
  // The proxy answers any property with a function that returns the property's name, so new
  // actions need no stub here.
  const actions = new Proxy({}, { get: (_, name) => () => `${String(name)}` }) as MenuActions
  return {
    lang: 'fr',
    platform: 'win32',
    settings: defaultSettings(),
    devtools: false,
    updateReady: undefined,
    updatesAvailable: true,
    recentFolders: [],
    busyFolders: [],
    explorerMenuOn: false,
    actions,
    ...changes,
  }
}

/**
 * Separators become '—' and disabled items stand in parentheses, which lets one string comparison
 * cover the label and the state.
 */
const labels = (items: readonly MenuItemConstructorOptions[]) =>
  items.map(({ type, label, enabled }) => (type === 'separator' ? '—' : enabled === false ? `(${label})` : label))
/**
 * Finds a submenu by its exact label. The label is also the assertion's message, so a failure
 * names the missing entry.
 */
const below = (items: readonly MenuItemConstructorOptions[], label: string) => {
  const item = items.find((one) => one.label === label)
  assert.ok(Array.isArray(item?.submenu), label)
  return item.submenu as MenuItemConstructorOptions[]
}

test('what starts something new stands first, and the tray has the meeting notes among it', () => {
  const starts = ['Fenêtre rapide', 'Capture d’écran', 'Kivo avec ce que j’ai copié', 'Dicter']
  assert.deepEqual(labels(below(buildAppMenu(context()), 'Fichier')).slice(0, 7), [
    'Nouvelle conversation',
    'Nouvelle fenêtre',
    '—',
    ...starts,
  ])
  // The meeting notes are inserted at index 2, between the capture and the clipboard entry; the
  // other starts keep their order.
  assert.deepEqual(labels(startItems(context(), { meeting: true })), starts.toSpliced(2, 0, 'Notes de réunion'))
})

test('only a Mac’s menu takes keys, and no menu takes those of the whole system', () => {
  // Pairs each accelerator with its registerAccelerator flag. With `false`, Electron shows the
  // keys beside the item but doesn't register them; items without keys drop out.
  const keys = (platform: NodeJS.Platform) =>
    below(buildAppMenu(context({ platform })), 'Fichier').flatMap(({ accelerator, registerAccelerator }) =>
      accelerator ? `${accelerator} ${registerAccelerator}` : [],
    )
  assert.ok(keys('darwin').includes('CommandOrControl+N true'))
  assert.ok(keys('linux').includes('CommandOrControl+N false'))
  assert.ok(keys('darwin').includes('Alt+Space false'))
  assert.ok(keys('darwin').includes('CommandOrControl+Shift+O false'))
})

test('folders of one name are told apart, and their names are shown as they are', () => {
  // The first two names differ only in case, the third holds an ampersand, and the last is 100
  // characters long.
  const folders = ['/a/app', '/b/App', '/w/R&D', `/w/${'x'.repeat(100)}`]
  const items = (platform: NodeJS.Platform, busyFolders: string[] = []) =>
    below(codeFolderItems(context({ recentFolders: folders, busyFolders, platform })), 'Dossiers récents')
  // Equal names get their parent folder added. The ampersand is doubled because Windows would take
  // a single one as a mnemonic mark, and the long name is cut to 79 characters plus the ellipsis,
  // 80 in all.
  assert.deepEqual(labels(items('win32')).slice(0, 4), ['app (a)', 'App (b)', 'R&&D', `${'x'.repeat(79)}…`])
  assert.equal(items('darwin')[2]?.label, 'R&D')
  // The busy path is written in another case than the recent one, yet on Windows both must count
  // as the same folder, whose entry is then disabled.
  const forget = below(items('win32', ['/W/r&d']), 'Retirer de la liste')
  assert.ok(labels(forget).includes('(R&&D (Kivo y travaille))'))
})

test('the quick settings show what holds', () => {
  const settings = { ...defaultSettings(), startHidden: true, launchAtLogin: false, quickShortcut: 'Alt+Shift+K' }
  const hidden = settingsItems(context({ settings })).find(({ label }) => label?.startsWith('Démarrer réduit'))
  // startHidden is true here, but it has no effect without launchAtLogin, so the item must be both
  // unchecked and disabled.
  assert.deepEqual([hidden?.checked, hidden?.enabled], [false, false])
  const { submenu } = shortcutChoices(context({ settings }), 'settings.quickShortcut', 'quickShortcut', 'Alt+Space')
  const choices = (submenu as MenuItemConstructorOptions[]).map(({ label, checked }) => `${label} ${checked}`)
  // A shortcut that is neither the default nor empty gets its own line between the two, and it
  // alone is checked.
  assert.deepEqual(choices, ['Alt+Espace false', 'Alt+Maj+K true', 'Aucun false'])
})

test('the tray tells what runs, and how to stop it', () => {
  const state: TrayState = { badge: 3, activity: 'Appel en cours', recording: null, remote: '' }
  // Splits the joined labels at the separators, giving one string for each group.
  const groups = (menu: MenuItemConstructorOptions[]) => labels(menu).join().split(',—,')
  // The second extra group is empty and must leave no trace, not even a doubled separator.
  const plain = groups(trayMenu(context(), { ...state, activity: null }, [[{ label: 'Kivo Bot' }], []]))
  assert.match(plain[0] ?? '', /^Ouvrir Kivo.Desktop,(.+,)?Nouvelle conversation,(.+,)?Fenêtre rapide,/)
  assert.deepEqual(plain.slice(2), ['Kivo Bot', 'Réglages rapides', 'Quitter Kivo\u00a0Desktop'])
  assert.ok(groups(trayMenu(context({ updateReady: '2.0.0' }), state)).includes('Redémarrer pour mettre à jour'))
  const busy = { ...state, recording: 'recording', remote: 'attached' } as const
  assert.deepEqual(labels(trayMenu(context(), busy)).slice(0, 8), [
    '(● Enregistrement en cours)',
    'Arrêter l’enregistrement (recharger les pages concernées)',
    '—',
    '(● Session pilotée à distance)',
    'Arrêter le pilotage à distance',
    '—',
    '(Appel en cours)',
    '—',
  ])
  // The activity 'Appel en cours' is absent because a recording takes its place in the tooltip,
  // though the menu above shows both.
  assert.equal(trayTooltip('en', busy), 'Kivo\u00a0Desktop · 3 to review · Recording · Session controlled remotely')
})
