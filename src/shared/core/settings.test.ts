/*
 * Checks how stored or submitted settings are turned into a complete, valid record. Whole records
 * go through `sanitizeSettings` and single changes through `updateSetting`, and both replace an
 * unreadable value with its default instead of failing. Shortcuts, window places and recent
 * folders have readers of their own, which are tested directly at their limits.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  defaultSettings,
  normalizeAccelerator,
  readFolders,
  readQuickBounds,
  readWindow,
  type SettingKey,
  type Settings,
  sanitizeSettings,
  updateSetting,
} from './settings.ts'

test('a shortcut has one way to be written', () => {
  // Aliases, letter case, spaces and the order of modifiers are evened out: `meta` becomes
  // `Super`, and `shift+cmdorctrl` is turned round. Function keys need no modifier.
  for (const [written, accelerator] of [
    ['ctrl+shift+a', 'Control+Shift+A'],
    ['shift+cmdorctrl+space', 'CommandOrControl+Shift+Space'],
    [' Option + Return ', 'Alt+Enter'],
    ['meta+ALTGR+Command+pagedown', 'Command+AltGr+Super+PageDown'],
    ['f13', 'F13'],
    ['Shift+F5', 'Shift+F5'],
    ['Alt+plus', 'Alt+Plus'],
    ['Alt+\\', 'Alt+\\'],
    ['Alt+7', 'Alt+7'],
  ] as const) {
    assert.equal(normalizeAccelerator(written), accelerator, written)
    // The result is itself valid input, so a stored shortcut stays the same however often it is
    // read.
    assert.equal(normalizeAccelerator(accelerator), accelerator, 'reading it again changes nothing')
  }
  // Shift alone isn't enough for a letter, and one modifier under two names counts as a repeat.
  // `constructor` is a member that plain objects inherit, so a careless table lookup would find
  // it. The padded text has 61 characters and is refused, although spaces around a shortcut are
  // otherwise accepted.
  for (const unusable of [
    'Shift+A',
    'A',
    'Ctrl+A+B',
    'Ctrl+',
    'Ctrl++',
    'Ctrl',
    'Ctrl+Control+A',
    'Ctrl+Esc',
    'Alt+F25',
    'Alt+F0',
    'Alt+é',
    'Alt+constructor',
    'Control+Alt+Shift+Super+K',
    `Ctrl+A${' '.repeat(55)}`,
    '',
    42,
    undefined,
  ]) {
    assert.equal(normalizeAccelerator(unusable), undefined, String(unusable))
  }
})

test('what is no record reads as the defaults, and what the record does not know disappears', () => {
  const defaults = defaultSettings()
  for (const raw of [[], 3, 'text', null, undefined, { version: 7, unknown: 1 }, new Map([['badge', false]])]) {
    assert.deepEqual(sanitizeSettings(raw), defaults)
  }
  assert.equal(defaults.quickShortcut, 'Alt+Space')
  assert.equal(defaults.captureShortcut, 'CommandOrControl+Shift+Space')
})

test('every value survives being stored, in the order of the record', () => {
  // `satisfies` makes the type check fail here when a required setting is missing from this
  // record.
  const stored = {
    version: 1,
    closeToTray: false,
    launchAtLogin: true,
    startHidden: false,
    quickShortcut: null,
    captureShortcut: 'Alt+Shift+C',
    clipboardShortcut: 'Alt+Shift+V',
    dictateShortcut: 'F8',
    pinnedTitles: true,
    quickAlwaysOnTop: false,
    quickBounds: { x: -20, y: 30, width: 700, height: 500 },
    autoUpdate: false,
    kivoCliAutoUpdate: false,
    askWhereToSave: true,
    sitePermissions: { microphone: true, camera: false },
    notifications: false,
    notifyDone: 'never',
    notifyWait: 'always',
    notifyQuestion: 'always',
    notificationSound: false,
    keepAwake: false,
    badge: false,
    preferredEditor: 'cursor',
    siteLang: 'en',
    window: { width: 1200, height: 800, maximized: true, x: 10, y: -10 },
    trayHintShown: true,
    siteTheme: { color: '#123456', mode: 'dark' },
    codeFolders: [{ path: '/home/me/shop', lastOpened: 1_700_000_000_000 }],
    codeSalt: '0123456789abcdef0123456789abcdef',
    codeTrustMigrated: true,
    unrestrictedUnlocked: true,
    unrestrictedCleanup: true,
  } satisfies Settings
  // Taking `version` out lets the 7 be added as the last member. The result must still have
  // version 1 in first place.
  const { version: _, ...values } = stored
  // Comparing JSON texts also compares the order of the members, which `deepEqual` ignores.
  assert.equal(JSON.stringify(sanitizeSettings({ ...values, version: 7 })), JSON.stringify(stored))
  const reversed = Object.fromEntries(Object.entries(stored).reverse())
  assert.equal(JSON.stringify(sanitizeSettings(reversed)), JSON.stringify(stored))
})

test('a value that cannot be read becomes its default, whatever stood there before', () => {
  // `off` turns a shortcut off, while unreadable text restores the default, which is null for the
  // clipboard shortcut. Permissions are read one by one, so a bad `microphone` doesn't cost the
  // valid `camera`.
  for (const [key, value, result] of [
    ['quickShortcut', 'Shift+Q', 'Alt+Space'],
    ['quickShortcut', 'off', null],
    ['quickShortcut', undefined, 'Alt+Space'],
    ['clipboardShortcut', 'Shift+Q', null],
    ['badge', 0, true],
    ['notifyDone', 'sometimes', 'background'],
    ['preferredEditor', 'vim', 'auto'],
    ['siteLang', 'FR', null],
    ['sitePermissions', { microphone: 'yes', camera: false }, { microphone: null, camera: false }],
    ['sitePermissions', [], { microphone: null, camera: null }],
    ['siteTheme', [], null],
    ['codeSalt', 'ABCDEF0123456789ABCDEF0123456789', ''],
  ] as const) {
    // These values differ from the defaults, so a bad value that merely left the old one in place
    // would be noticed: `Shift+Q` must give `Alt+Space`, not `F9`.
    const before = sanitizeSettings({ quickShortcut: 'F9', clipboardShortcut: 'F7', badge: false, notifyDone: 'never' })
    assert.deepEqual(updateSetting(before, key, value), { ...before, [key]: result }, `${key} ${String(value)}`)
  }
  const current = defaultSettings()
  // The former name is no key for updates, so the record stays as it was. The cast is needed
  // because the type excludes that name.
  assert.deepEqual(updateSetting(current, 'globalShortcut' as SettingKey, 'F3'), current)
})

test('the former name of the quick shortcut counts only while the present one is absent', () => {
  // Presence decides, not validity: an unreadable `quickShortcut` gives the default and doesn't
  // fall back to the former name.
  for (const [stored, shortcut] of [
    [{ globalShortcut: 'Alt+Shift+K' }, 'Alt+Shift+K'],
    [{ globalShortcut: null }, null],
    [{ globalShortcut: 'Alt+Shift+K', quickShortcut: null }, null],
    [{ globalShortcut: 'Alt+Shift+K', quickShortcut: 'bad' }, 'Alt+Space'],
  ] as const) {
    assert.equal(sanitizeSettings(stored).quickShortcut, shortcut, JSON.stringify(stored))
  }
})

test('saved places keep to what a screen can hold', () => {
  const size = { width: 800, height: 600, maximized: false }
  // Halves round upwards, so 599.5 becomes 600 and -2.5 becomes -2. The strict comparison tells -0
  // from 0, so -0.4 must end as plain 0. A bad or incomplete position is dropped and the size
  // kept, but a bad size rejects the whole record. A width of 199.6 is refused, although it would
  // round to 200.
  for (const [raw, window] of [
    [
      { width: 800.4, height: 599.5, x: -0.4, y: -2.5, maximized: 1 },
      { ...size, x: 0, y: -2 },
    ],
    [{ width: 800, height: 600, x: 100_000, y: 0 }, size],
    [{ width: 800, height: 600, x: 5 }, size],
    [{ width: 199.6, height: 600 }, null],
    [{ width: 800, height: 20_001 }, null],
    [{ width: '800', height: 600 }, null],
    [{ width: Number.NaN, height: 600 }, null],
    [[800, 600], null],
  ] as const) {
    assert.deepEqual(readWindow(raw), window, JSON.stringify(raw))
  }
  // Here a bad or missing position rejects everything, unlike for the window. Positions of exactly
  // 100,000 either way still count, and 360 by 240 is accepted while a width of 359 is not.
  for (const [raw, bounds] of [
    [
      { x: 100_000, y: -100_000, width: 360, height: 240 },
      { x: 100_000, y: -100_000, width: 360, height: 240 },
    ],
    [{ x: 100_000.1, y: 0, width: 360, height: 240 }, null],
    [{ x: 0, y: 0, width: 359, height: 240 }, null],
    [{ x: 0, y: 0, width: 360, height: 4001 }, null],
    [{ width: 360, height: 240 }, null],
  ] as const) {
    assert.deepEqual(readQuickBounds(raw), bounds, JSON.stringify(raw))
  }
})

test('recent folders are whole paths, each once, and not more than twelve', () => {
  const read = (...paths: unknown[]) => readFolders(paths.map((path) => ({ path }))).map((folder) => folder.path)
  // Upper and lower case make no difference for these Windows paths and the first spelling stays,
  // but slashes are not unified, so `c:/work` counts as another folder.
  assert.deepEqual(read('C:\\Work', 'c:\\work', 'c:/work'), ['C:\\Work', 'c:/work'])
  // `C:work` depends on the current folder of its drive, so it isn't a whole path. The path with a
  // tab is dropped too.
  assert.deepEqual(read('\\\\server\\share', '/', '\\\\\\x', 'work', './a', 'C:work', '', '/a\tb', 7), [
    '\\\\server\\share',
    '/',
  ])
  // With its slash this path has 4097 characters, one more than the longest accepted path below.
  assert.deepEqual(read(`/${'a'.repeat(4096)}`), [])
  assert.deepEqual(read(`/${'a'.repeat(4095)}`).length, 1)
  const many = Array.from({ length: 20 }, (_, index) => `/${index}`)
  assert.deepEqual(read(...many), many.slice(0, 12))
  const opened = [12.5, -1, 'now', Number.POSITIVE_INFINITY].map((lastOpened, index) => ({
    path: `/${index}`,
    lastOpened,
  }))
  // Five entries go in and four come out, because null is no folder. An unusable time becomes 0
  // and doesn't cost the folder its place, while 12.5 is rounded to 13.
  assert.deepEqual(
    readFolders([null, ...opened]).map((folder) => folder.lastOpened),
    [13, 0, 0, 0],
  )
  // An object with numbered members isn't a list, so nothing is read from it.
  assert.deepEqual(readFolders({ 0: { path: '/a' } }), [])
})
