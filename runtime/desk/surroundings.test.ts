/*
 * Plays both sides of the simulated desk: each test makes a call as an application would, and most
 * then read what is on show from `deskHost.state()` and reply as the person through
 * `deskHost.act()`. The promise, event or callback of the first call then shows whether the reply
 * came back. The tests share one desk, one fake window and the `refused` set, so leftovers of one
 * test are visible to the next.
 */
import assert from 'node:assert/strict'
import { EventEmitter, once } from 'node:events'
import { test } from 'node:test'
import type { BaseWindow } from 'electron'
import { deskHost } from '../desk-host.ts'
import { dialog } from '../dialog.ts'
import { globalShortcut, pressGlobalShortcut } from '../global-shortcut.ts'
import { Menu } from '../menu.ts'
import { Notification } from '../notification.ts'
import { Tray } from '../tray.ts'
import { refused } from './surroundings.ts'

// Imported modules are evaluated before this line, so only text that is worked out at call time
// can follow it, such as the `Maj` and `Espace` expected below.
process.env.LANGUAGE = 'fr_FR'

/** The only parts of a window that these calls use. */
const window = Object.assign(new EventEmitter(), { id: 7 }) as unknown as BaseWindow & EventEmitter

/**
 * Items keep the order in which they were shown, so the last one belongs to the call just made. An
 * empty list fails the test here.
 */
const last = <Thing>(things: readonly Thing[]): Thing => {
  const thing = things.at(-1)
  assert.ok(thing)
  return thing
}

test('a message box answers with the button, and with the refusal when its window closes', async () => {
  const options = {
    message: 'Fermer ?',
    buttons: ['Fermer', 'Annuler'],
    defaultId: 1,
    cancelId: 1,
    checkboxLabel: 'Toujours',
  }
  // Not awaited yet: the question is on the desk as soon as the call returns, and the promise
  // stays pending until the `act` below answers it.
  const answered = dialog.showMessageBox(window, options)
  const question = last(deskHost.state().questions)
  assert.deepEqual([question.window, question.buttons, question.defaultButton], [7, options.buttons, 1])
  deskHost.act({ act: 'answer', question: question.id, button: 0, checked: true })
  assert.deepEqual(await answered, { response: 0, checkboxChecked: true })

  const left = dialog.showMessageBox(window, options)
  // Closing the window settles the question without an answer, so the response falls back to
  // `cancelId`, which is 1.
  window.emit('closed')
  assert.equal((await left).response, 1)
  assert.equal(deskHost.state().questions.length, 0)
})

test('a folder dialog gives the typed path, or nothing when it is cancelled', async () => {
  const options = { title: 'Dossier', buttonLabel: 'Ouvrir', properties: ['openDirectory' as const] }
  for (const [accepted, path, filePaths] of [
    [true, '/home/me/shop', ['/home/me/shop']],
    [false, '/home/me/shop', []],
    [true, '', []],
  ] as const) {
    const answered = dialog.showOpenDialog(options)
    const { id, buttons } = last(deskHost.state().questions)
    // The buttons are `Annuler` and `Ouvrir`, so an accepted case finds index 1 and a cancelled
    // one index 0. The path is sent in both cases, which shows that cancelling discards it.
    const button = buttons.findIndex((label) => (label === 'Ouvrir') === accepted)
    deskHost.act({ act: 'answer', question: id, button, paths: [path] })
    assert.deepEqual(await answered, { canceled: filePaths.length === 0, filePaths }, `${accepted} ${path}`)
  }
})

test('a menu runs the chosen entry and then says that it is closed', async () => {
  const heard: string[] = []
  const menu = Menu.buildFromTemplate([
    {
      label: 'Tom && Léa',
      type: 'checkbox',
      checked: true,
      accelerator: 'CommandOrControl+Shift+Space',
      click: (item) => heard.push(`${item.checked}`),
    },
    {
      label: 'Shortcut',
      submenu: ['Alt+Space', 'Aucun'].map((label) => ({ label, type: 'radio' as const, id: label })),
    },
    { label: 'Hidden', visible: false },
  ])
  const choose = async (
    pick?: (items: ReturnType<typeof deskHost.state>['menus'][0]['items']) => number | undefined,
  ) => {
    const closed = new Promise<void>((resolve) => menu.popup({ window, x: 4, y: 36, callback: resolve }))
    const open = last(deskHost.state().menus)
    assert.deepEqual([open.window, open.x, open.y], [7, 4, 36])
    const item = pick?.(open.items)
    // Without an item, the act only dismisses the menu, and the callback must still run or
    // `closed` stays pending.
    deskHost.act({ act: 'choose', menu: open.id, ...(item && { item }) })
    await closed
    assert.equal(deskHost.state().menus.length, 0)
  }
  await choose((items) => {
    // `&&` stands for one visible `&`, and the entry with `visible: false` must not be listed at
    // all.
    assert.deepEqual(
      items.map(({ label, accelerator }) => [label, accelerator]),
      [
        ['Tom & Léa', 'Ctrl+Maj+Espace'],
        ['Shortcut', undefined],
      ],
    )
    return items[0]?.id
  })
  // The entry starts checked and is toggled before its `click` runs, so the handler hears `false`.
  assert.deepEqual(heard, ['false'])
  // Choosing both radio entries in turn shows that the second choice clears the first.
  for (const label of ['Alt+Space', 'Aucun']) {
    await choose((items) => items[1]?.items?.find((item) => item.label === label)?.id)
  }
  assert.deepEqual([menu.getMenuItemById('Alt+Space')?.checked, menu.getMenuItemById('Aucun')?.checked], [false, true])
  await choose()
  assert.deepEqual(heard, ['false'])
})

test('a notice tells once what became of it, and a refused tray throws', async () => {
  const notice = new Notification({ title: 'Kivo a fini', body: 'boutique' })
  notice.show()
  // Listens before the click is sent, so that the event can't be missed.
  const clicked = once(notice, 'click')
  deskHost.act({ act: 'notice', notice: last(deskHost.state().notices).id, action: 'click' })
  await clicked
  assert.equal(deskHost.state().notices.length, 0)

  refused.add('tray')
  assert.throws(() => new Tray('icon.png'))
  // The set is shared, so a refusal left here would also apply to later tests.
  refused.delete('tray')
})

test('a global shortcut belongs to one program', () => {
  refused.add('Alt+Space')
  assert.equal(
    globalShortcut.register('Alt+Space', () => {}),
    false,
  )
  assert.equal(
    globalShortcut.register('CommandOrControl+Shift+K', () => {}),
    true,
  )
  // Order and spelling don't count: both this and the combination above normalize to
  // `ctrl+k+shift`, so it is already held.
  assert.equal(
    globalShortcut.register('Shift+Ctrl+K', () => {}),
    false,
  )
  assert.equal(pressGlobalShortcut('Ctrl+Shift+K'), true)
  globalShortcut.unregisterAll()
  assert.equal(pressGlobalShortcut('Ctrl+Shift+K'), false)
})
