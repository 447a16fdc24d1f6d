import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type DesktopSettings, readDesktopPatch, readSetupStep, toDesktopSettings } from './desktopSettings.ts'
import { defaultSettings, updateSetting } from './settings.ts'

const current = toDesktopSettings(defaultSettings())

function answer(change: unknown, settings: DesktopSettings = current, platform: NodeJS.Platform = 'win32') {
  const result = readDesktopPatch(change, settings, platform)
  return result.ok ? result.patch : result.error
}

test('the page sees the settings under its own names', () => {
  let settings = updateSetting(defaultSettings(), 'sitePermissions', { microphone: true, camera: false })
  settings = updateSetting(settings, 'launchAtLogin', true)
  const view = toDesktopSettings(settings, { explorerMenu: false })
  assert.deepEqual(
    [view.microphone, view.camera, view.openAtLogin, view.explorerMenu, current.microphone, current.explorerMenu],
    ['allow', 'deny', true, false, 'ask', null],
  )
})

test('a change is taken whole or refused', () => {
  const withExplorer = { ...current, explorerMenu: false }
  const hostile = Object.defineProperty({}, 'badge', {
    enumerable: true,
    get: () => {
      throw new Error('read')
    },
  })
  for (const [change, result, settings] of [
    [{ notifyDone: 'never', badge: false, camera: 'ask', preferredEditor: 'cursor' }, undefined],
    [{ notifications: 'yes' }, 'invalid'],
    [{ camera: 'always' }, 'invalid'],
    [{ notifyDone: 'ask' }, 'invalid'],
    [{ badge: true, launchAtLogin: true }, 'invalid'],
    [{ toString: true }, 'invalid'],
    [{}, 'invalid'],
    [[], 'invalid'],
    [null, 'invalid'],
    ['badge', 'invalid'],
    [new Map([['badge', true]]), 'invalid'],
    [hostile, 'invalid'],
    [Object.fromEntries(Array.from({ length: 24 }, (_, index) => [`badge${index}`, true])), 'invalid'],
    // The first error in the order of the members is reported.
    [{ quickShortcut: 42, badge: 1 }, 'shortcut_invalid'],
    [{ badge: 1, quickShortcut: 42 }, 'invalid'],
    [{ explorerMenu: true }, 'unavailable'],
    [{ explorerMenu: 1 }, 'invalid'],
    [{ explorerMenu: null }, {}],
    [{ explorerMenu: true }, undefined, withExplorer],
  ] as const) {
    assert.deepEqual(answer(change, settings), result ?? change)
  }
})

test('a new shortcut takes no key away from the system, from editing or from typing', () => {
  for (const [change, windows, mac] of [
    [{ quickShortcut: '' }, { quickShortcut: null }],
    [{ quickShortcut: 'shift+ctrl+k' }, { quickShortcut: 'Control+Shift+K' }],
    [{ quickShortcut: 'Alt+K' }, { quickShortcut: 'Alt+K' }],
    [{ quickShortcut: 'K' }, 'shortcut_invalid'],
    [{ quickShortcut: undefined }, 'shortcut_invalid'],
    [{ quickShortcut: 'Alt+F4' }, 'shortcut_reserved'],
    [{ quickShortcut: 'CmdOrCtrl+Alt+Delete' }, 'shortcut_reserved', { quickShortcut: 'CommandOrControl+Alt+Delete' }],
    [{ quickShortcut: 'CommandOrControl+Q' }, 'shortcut_editing', 'shortcut_reserved'],
    [{ quickShortcut: 'Control+Shift+Z' }, 'shortcut_editing'],
    [{ quickShortcut: 'Control+Alt+K' }, 'shortcut_altgr', { quickShortcut: 'Control+Alt+K' }],
    [{ quickShortcut: 'CmdOrCtrl+AltGr+E' }, 'shortcut_altgr', { quickShortcut: 'CommandOrControl+AltGr+E' }],
    [{ quickShortcut: 'Control+Alt+F5' }, { quickShortcut: 'Control+Alt+F5' }],
    [{ quickShortcut: 'Control+Alt+Left' }, { quickShortcut: 'Control+Alt+Left' }],
    [{ clipboardShortcut: 'Control+Shift+V' }, 'shortcut_editing'],
    [{ clipboardShortcut: 'Control+Shift+K' }, { clipboardShortcut: 'Control+Shift+K' }],
    [{ clipboardShortcut: 'Alt+K' }, 'shortcut_weak'],
    [{ dictateShortcut: 'Control+Super+K' }, 'shortcut_weak'],
    [{ dictateShortcut: 'F9' }, 'shortcut_weak'],
  ] as const) {
    assert.deepEqual(answer(change), windows, JSON.stringify(change))
    assert.deepEqual(answer(change, current, 'darwin'), mac ?? windows, `${JSON.stringify(change)} on macOS`)
  }
})

test('no two shortcuts are the same after the change', () => {
  const { quickShortcut, captureShortcut } = current
  assert.equal(answer({ captureShortcut: quickShortcut }), 'shortcut_same')
  assert.equal(answer({ clipboardShortcut: 'Alt+Shift+K', dictateShortcut: 'Shift+Alt+K' }), 'shortcut_same')
  const swap = { quickShortcut: captureShortcut, captureShortcut: quickShortcut }
  assert.deepEqual(answer(swap), swap)
  const none = { quickShortcut: null, captureShortcut: null }
  assert.deepEqual(answer(none), none)
  const control = { clipboardShortcut: 'Control+Shift+Space' }
  assert.equal(answer(control), 'shortcut_same')
  assert.deepEqual(answer(control, current, 'darwin'), control)

  const alike = { ...current, clipboardShortcut: quickShortcut }
  for (const change of [{ badge: false }, { dictateShortcut: 'Alt+Shift+D' }, { clipboardShortcut: null }]) {
    assert.deepEqual(answer(change, alike), change, 'two that are equal already keep nothing else from changing')
  }
})

test('a page may reopen two steps of the welcome', () => {
  assert.deepEqual(['kivoCli', 'kivoLink', 'account', 'git', null].map(readSetupStep), [
    'kivoCli',
    'kivoLink',
    undefined,
    undefined,
    undefined,
  ])
})
