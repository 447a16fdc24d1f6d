/*
 * Checks that reload and close reach the focused window and no other. The fake application holds
 * only what these two actions and the building of the menu context touch. The actions are built
 * once and then run against four kinds of focus, so the test also proves that they look up the
 * window when clicked.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultSettings } from '../../shared/core/settings.ts'
import type { Application } from '../application.ts'
import { Menus } from './menus.ts'

test('the menu reloads and closes the window that the person is in', () => {
  const seen: string[] = []
  const quickWindow = { focused: true, hide: () => seen.push('hide quick'), reload: () => seen.push('reload quick') }
  const main = { win: { close: () => seen.push('close main') } }
  const about = { close: () => seen.push('close about') }
  let front: object | undefined
  const menus = new Menus({
    background: {},
    context: { settings: { get: defaultSettings } },
    explorerEntries: {},
    pages: { reload: () => seen.push('reload main') },
    platform: { focusedWindow: () => front },
    quickHandOver: {},
    updater: {},
    quickWindow,
    windows: { all: [main], current: () => main },
  } as unknown as Application)
  const { closeWindow, reload } = menus.context().actions
  for (const [window, expected] of [
    [quickWindow, ['reload quick', 'hide quick']],
    [main.win, ['reload main', 'close main']],
    [undefined, ['reload main', 'close main']],
    [about, ['close about']],
  ] as const) {
    // With the about window in front, reload must do nothing, so only its close is expected. With
    // no focused window, both fall back to the main one.
    front = window
    quickWindow.focused = window === quickWindow
    reload()
    closeWindow()
    assert.deepEqual(seen.splice(0), expected)
  }
})
