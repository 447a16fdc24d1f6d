/*
 * Changes settings from the page and from the menu, and checks that each change reaches
 * settings.json, or doesn't when the person declines or the value is refused. Global shortcuts are
 * tried before, during and after the visit to the settings, as they must rest while the person may
 * be pressing new ones. One step measures a pixel of the screen to see whether an open question
 * follows the system's colours.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** Returns the lightness of the question's card, below its last line. */
async function lightnessOfQuestion(kivo: Running): Promise<number> {
  const { window, view, x, y } = await kivo.find('Cette fenêtre est celle de Kivo Desktop')
  const picture = await loadImage(await kivo.picture())
  const context = createCanvas(picture.width, picture.height).getContext('2d')
  context.drawImage(picture, 0, 0)
  // The text's position is relative to its view, the view's to the window's content, and the
  // content's to the window, so the offsets are added to get a point of the picture.
  const left = window.bounds.x + window.content.x + view.bounds.x + x
  const top = window.bounds.y + window.content.y + view.bounds.y + y + 14
  // Takes the green value, from 0 to 255. The limits of 200 and 80 used below leave a wide gap
  // between a light card and a dark one.
  return context.getImageData(Math.round(left), Math.round(top), 1, 1).data[1] ?? 0
}

test('settings change at once, or when the person says yes, and shortcuts rest meanwhile', async (t) => {
  const config = newFolder('settings')
  const saved = () => JSON.parse(readFileSync(join(config, 'Kivo Desktop (développement)', 'settings.json'), 'utf8'))
  // The system refuses these keys from the start, as if another program held them.
  const { kivo } = await startKivo(t, { config, refused: ['CommandOrControl+Shift+Space'] })
  const told = async () => (await kivo.read()).notices.map(({ title }) => title)
  await soon('a taken shortcut is told', async () => (await told()).includes('Raccourci indisponible'))
  assert.equal(await kivo.system.shortcut('Alt+Space'), true)
  await kivo.find('Une question rapide ?')
  await kivo.key('Escape')
  await kivo.gone('Une question rapide ?')
  assert.equal(await kivo.system.shortcut('CommandOrControl+Shift+Space'), false)

  await kivo.press('Réglages')
  await kivo.press('Kivo Desktop')
  // The next line tries the shortcut only once, so the suspension must have happened before it.
  await soon('the shortcuts rest', () => kivo.log.includes('raccourcis globaux suspendus'))
  assert.equal(await kivo.system.shortcut('Alt+Space'), false)

  const tick = { role: 'checkbox', name: 'Notifications' } as const
  await kivo.press(tick)
  await soon('a plain setting is kept', () => saved().notifications === false)

  // The page and the menu must not give two shortcuts the same keys. The page would then refuse every later change.
  await kivo.press({ role: 'button', name: 'Raccourci de la fenêtre rapide' })
  await kivo.key('Alt+Shift+Space')
  await soon('a new shortcut', () => saved().quickShortcut === 'Alt+Shift+Space')
  await kivo.press({ role: 'button', name: 'Menu' })
  // Offers the keys that the quick window has just received to another shortcut, which must be
  // refused.
  await kivo.choose('Fichier', 'Réglages rapides', 'Kivo avec ce que j’ai copié', 'Alt+Maj+Espace')
  await soon('a refusal', async () => (await kivo.read()).notices.some(({ body }) => /différent des autres/.test(body)))
  await kivo.press(tick)
  await soon('a setting can still be changed', () => saved().notifications === true)

  const login = { role: 'checkbox', name: 'Lancer au démarrage de l’ordinateur' } as const
  await kivo.press(login)
  await kivo.find('Lancer Kivo Desktop au démarrage de l’ordinateur ?')
  // An open question must follow the system's colours.
  await soon('a light question', async () => (await lightnessOfQuestion(kivo)) > 200)
  await kivo.system.darkMode(true)
  await soon('a dark question', async () => (await lightnessOfQuestion(kivo)) < 80)
  await kivo.press({ role: 'button', name: 'Annuler' })
  await kivo.gone('Lancer Kivo Desktop au démarrage de l’ordinateur ?')
  assert.equal(saved().launchAtLogin, false)

  await kivo.press('Nouvelle conversation')
  // The new keys must work, not those registered at the start.
  await soon('the shortcuts are back', async () => await kivo.system.shortcut('Alt+Shift+Space'))
})
