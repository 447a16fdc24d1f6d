import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultSettings } from '../../shared/core/settings.ts'
import type { Application } from '../application.ts'
import { Menus } from './menus.ts'

test('the menu reloads and closes the window that the person is in', () => {
  const seen: string[] = []
  const quickWindow = { focused: true, hide: () => seen.push('hide quick'), reload: () => seen.push('reload quick') }
  const main = { win: { close: () => seen.push('close main') } }
  const menus = new Menus({
    background: {},
    context: { settings: { get: defaultSettings } },
    explorerEntries: {},
    pages: { reload: () => seen.push('reload main') },
    quickHandOver: {},
    updater: {},
    quickWindow,
    windows: { current: () => main },
  } as unknown as Application)
  const { closeWindow, reload } = menus.context().actions
  for (const focused of [true, false]) {
    quickWindow.focused = focused
    reload()
    closeWindow()
  }
  assert.deepEqual(seen, ['reload quick', 'hide quick', 'reload main', 'close main'])
})
