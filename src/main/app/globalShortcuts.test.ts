/*
 * Checks how the shortcuts are registered, changed, suspended and repeated. `desk` simulates a
 * system that refuses a shortcut held by anyone, and records the notices and actions. The tests
 * change the settings or the list of windows, call `sync` where the windows changed, and compare
 * what is registered afterwards.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ShortcutKey } from '../../shared/core/desktopSettings.ts'
import { defaultSettings, type Settings } from '../../shared/core/settings.ts'
import type { Application } from '../application.ts'
import { ShortcutSlots } from '../core/shortcutSlots.ts'
import { GlobalShortcuts } from './globalShortcuts.ts'

/** Creates the shortcuts on a system where other programs have registered those in `others`. */
function desk(settings: Partial<Settings>, ...others: string[]) {
  const held = new Map<string, () => void>()
  // Holds the first word of each notice, which is the shortcut itself when another program has it.
  const told: string[] = []
  const done: string[] = []
  const windows = { all: [] as { focused: boolean; siteContentsId: number }[] }
  const record = { ...defaultSettings(), ...settings }
  const shortcuts = new GlobalShortcuts({
    context: { lang: 'en', settings: { get: () => record } },
    notifications: { notice: ({ body }: { body: string }) => told.push(body.split(' ')[0] ?? '') },
    onboarding: { firstRun: false, gestureSeen: () => {} },
    pages: { showsSettings: () => true },
    quickHandOver: { clipboard: () => done.push('clipboard') },
    quickWindow: { toggle: () => done.push('quick') },
    shortcutSlots: new ShortcutSlots({
      // `held.set` returns the map, so `Boolean` makes a successful registration true.
      register: (keys, handler) => !others.includes(keys) && !held.has(keys) && Boolean(held.set(keys, handler)),
      unregister: (keys) => void held.delete(keys),
    }),
    windows,
  } as unknown as Application)
  // The settings are stored only if `change` doesn't throw, so a refused change leaves the record
  // as it was.
  const change = (patch: Partial<Record<ShortcutKey, string | null>>) => {
    shortcuts.change(patch)
    Object.assign(record, patch)
  }
  const report = (keys: string) => held.get(keys)?.()
  return { shortcuts, change, told, windows, done, report, held: () => [...held.keys()].sort() }
}

test('shortcuts change all or none, and two of them may change places', () => {
  const { shortcuts, change, held, told } = desk({ captureShortcut: 'Alt+C' }, 'Alt+X')
  shortcuts.start()
  assert.deepEqual([held(), told], [['Alt+C', 'Alt+Space'], []])
  // Each shortcut still belongs to the other action at this point, and the system refuses one that
  // is held. Both must be released before either is registered again.
  change({ quickShortcut: 'Alt+C', captureShortcut: 'Alt+Space' })
  assert.deepEqual(held(), ['Alt+C', 'Alt+Space'])
  // `Alt+Q` is free, but `Alt+X` is not. The whole change fails, and the two earlier shortcuts
  // must be registered afterwards.
  assert.throws(() => change({ quickShortcut: 'Alt+Q', clipboardShortcut: 'Alt+X' }), { code: 'shortcut_taken' })
  assert.deepEqual(held(), ['Alt+C', 'Alt+Space'])
  change({ quickShortcut: null })
  assert.deepEqual(held(), ['Alt+Space'])
})

test('a shortcut that is taken at the start is told, until it is changed', () => {
  const { shortcuts, change, told } = desk({}, 'Alt+Space', 'Alt+Shift+M')
  shortcuts.start()
  assert.deepEqual([told, shortcuts.taken], [['Alt+Space'], ['quickShortcut']])
  assert.equal(shortcuts.quickFallback(), 'Alt+Shift+K')
  change({ quickShortcut: 'Alt+Shift+K' })
  assert.deepEqual(shortcuts.taken, [])
})

test('on the settings page the shortcuts rest, and a new one is still tried', () => {
  const { shortcuts, change, held, windows } = desk({}, 'Alt+X')
  shortcuts.start()
  const window = { focused: true, siteContentsId: 1 }
  windows.all.push(window)
  shortcuts.sync()
  // `showsSettings` is true for any page here, so one focused window is enough to release them
  // all.
  assert.deepEqual(held(), [])
  assert.throws(() => change({ quickShortcut: 'Alt+X' }))
  change({ quickShortcut: 'Alt+Q' })
  // The successful trial must not leave `Alt+Q` registered while the page is open.
  assert.deepEqual(held(), [])
  // Nothing is registered now, so this clash can only be found by comparing the settings. It has a
  // code of its own.
  assert.throws(() => change({ clipboardShortcut: 'Alt+Q' }), { code: 'shortcut_same' })
  windows.all.pop()
  shortcuts.sync()
  assert.deepEqual(held(), ['Alt+Q', 'CommandOrControl+Shift+Space'])
})

test('two shortcuts that are equal in the file are told as such, until one of them is changed', () => {
  const { shortcuts, change, told, windows } = desk({ clipboardShortcut: 'Alt+Space' })
  shortcuts.start()
  // The quick shortcut keeps the keys, and the clipboard one counts as taken. The notice starts
  // with `Each` instead of naming a shortcut.
  assert.deepEqual([told, shortcuts.taken], [['Each'], ['clipboardShortcut']])
  const window = { focused: true, siteContentsId: 1 }
  windows.all.push(window)
  shortcuts.sync()
  // Only the other shortcut is cleared, yet the clipboard one must stop counting as taken once the
  // page is left.
  change({ quickShortcut: null })
  windows.all.pop()
  shortcuts.sync()
  assert.deepEqual(shortcuts.taken, [])
})

test('a held shortcut acts once, however often the system reports it', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const { shortcuts, done, report } = desk({ clipboardShortcut: 'Alt+Shift+Space' })
  shortcuts.start()
  const hold = () => {
    // The reports of both shortcuts alternate while the date stands still, so each needs its own
    // record of being held.
    for (let repeat = 0; repeat < 5; repeat++) for (const keys of ['Alt+Space', 'Alt+Shift+Space']) report(keys)
  }
  hold()
  assert.deepEqual(done, ['quick', 'clipboard'])
  // A pause of 700 ms makes the next report a new press, even though no release is reported.
  t.mock.timers.tick(700)
  hold()
  assert.deepEqual(done, ['quick', 'clipboard', 'quick', 'clipboard'])
})
