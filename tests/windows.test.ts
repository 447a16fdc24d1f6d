/*
 * Exercises the windows of the application through keys and title strip buttons, and starts it
 * twice on one config folder to see that the first window returns to its place.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const FIELD = { role: 'textbox', name: 'Écrire à Kivo' }

test('windows open beside each other, act on their keys, and the first keeps its place', async (t) => {
  const config = newFolder('place')
  const { kivo } = await startKivo(t, { config })
  await kivo.press(FIELD)
  const windows = async () => (await kivo.read()).windows.filter((window) => window.visible)
  const [first] = await windows()
  assert.ok(first)

  await kivo.key('Ctrl+N')
  await soon('two windows', async () => (await windows()).length === 2)
  const second = (await windows()).at(-1)
  // A new window is shifted by 32 pixels both ways: a first window at 100, 50 puts the second at
  // 132, 82.
  assert.deepEqual([second?.bounds.x, second?.bounds.y], [first.bounds.x + 32, first.bounds.y + 32])
  // The keys below go to the window in front, so the test waits until the second one holds the
  // field.
  await soon('the site in front', async () => (await kivo.find(FIELD)).window.id === second?.id)
  await kivo.key('Ctrl+,')
  await kivo.find({ role: 'heading', name: 'Réglages' })
  await kivo.key('Alt+Left')
  await kivo.gone({ role: 'heading', name: 'Réglages' })

  // Only x and width change, so the comparison after the restart also covers a height and y that
  // were kept.
  const wider = { ...first.bounds, x: 60, width: 900 }
  await kivo.place(first.id, wider)
  await kivo.key('Ctrl+W')
  await soon('one window', async () => (await windows()).length === 1)
  await kivo.key('Ctrl+Q')
  // The first run must have ended before the second starts on the same config folder.
  assert.equal(await kivo.ended, 0)

  const { kivo: again } = await startKivo(t, { config })
  await again.find(FIELD)
  assert.deepEqual((await again.read()).windows[0]?.bounds, wider)
})

test('the title strip does what it shows and gives the keyboard back', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.press(FIELD)
  await kivo.press({ role: 'radio', name: 'Code' })
  await kivo.find('Kivo travaille dans vos dossiers')
  await kivo.press({ role: 'button', name: 'Précédent' })
  await kivo.press(FIELD)
  await kivo.press({ role: 'button', name: 'Masquer la barre latérale' })
  await kivo.gone('Vos conversations apparaîtront ici.')
  // Nothing in the page is clicked after the button, so the shortcut works only if the strip gave
  // the keyboard back.
  await kivo.key('Ctrl+B')
  await kivo.find('Vos conversations apparaîtront ici.')
})
