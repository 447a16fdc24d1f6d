/*
 * Checks, in a real window with a project open, who gets the keys and which panels stay visible.
 * The first story moves the focus between panels and windows and then types without clicking, so
 * the text shows where the keyboard is. The second narrows the window and follows which panel
 * gives way to which.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { button, openProject, project, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const file = { role: 'treeitem', name: 'a.txt' }

test('in the panels the application’s keys act, and the keyboard comes back to the one that had it', async (t) => {
  const kivo = await openProject(t, project({ 'a.txt': 'un\n' }))
  // Windows open and close with a delay, so the count is awaited rather than read once.
  const windows = (count: number) =>
    soon(`${count} windows`, async () => (await kivo.read()).windows.filter(({ visible }) => visible).length === count)
  await kivo.press(button('Fichiers'))
  await kivo.find(file)
  await settled()
  await kivo.press(file)
  await kivo.find({ role: 'tab', name: 'a.txt' })
  await settled()
  await kivo.press('un')

  await kivo.key('Ctrl+N')
  await windows(2)
  await kivo.frame('close')
  await windows(1)
  // No press comes before this: the text must land in the file that was clicked before the second
  // window opened.
  await kivo.type('vingt-et-')
  await kivo.find('vingt-et-')

  // The focused panel closes. The window must still receive the person's keys.
  await kivo.press(file)
  await kivo.key('Ctrl+B')
  await kivo.gone(file)
  await kivo.key('Ctrl+N')
  await windows(2)
})

test('in a small window one panel takes the place of another, and the message keeps its own', async (t) => {
  const kivo = await openProject(t, project({ 'a.txt': 'un\n' }))
  const [window] = (await kivo.read()).windows
  assert.ok(window)
  // Only the size changes. At 800 pixels there is room for the message and one panel.
  await kivo.place(window.id, { ...window.bounds, width: 800, height: 600 })
  await kivo.press(button('Fichiers'))
  await kivo.find(file)
  await settled()
  await kivo.press(file)
  await kivo.find({ role: 'tab', name: 'a.txt' })
  // Opening the file closes the list that it was chosen from.
  await kivo.gone(file)
  await kivo.press(button('Aperçu'))
  await kivo.gone({ role: 'tab', name: 'a.txt' })
  const address = { role: 'textbox', name: 'Adresse à montrer' }
  const [message, beside] = [await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' }), await kivo.find(address)]
  // The preview must stand to the right of the message, not cover it or lie below it.
  assert.ok(beside.x - message.x > 200, 'side by side')
  await kivo.press(button('Fichiers'))
  await kivo.find(file)
  await kivo.gone(address)

  // Neither a dialog of the page nor its menu disappears behind a panel.
  await kivo.key('Ctrl+K')
  await kivo.press({ role: 'searchbox', name: 'Rechercher' })
  await kivo.key('Escape')
  await kivo.find(file)
  await kivo.press(button('Dossier'))
  await kivo.press(button('Piloter depuis un autre appareil'))
  await kivo.find(button('Piloter à distance'))
})
