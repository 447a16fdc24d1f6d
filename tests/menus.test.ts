import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

test('the menus do what they say, in the strip, in the tray and under the right button', async (t) => {
  const folder = join(newFolder('menus'), 'R&D')
  mkdirSync(folder)
  const { kivo } = await startKivo(t, { env: { KIVOAI_DESKTOP_TRAY: '1' } })
  await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })

  await kivo.press({ role: 'button', name: 'Menu' })
  await kivo.choose('Aide', 'À propos de Kivo Desktop')
  await kivo.find('Centre d’aide')
  await kivo.press('Copier les informations')
  await kivo.find('Informations copiées')
  await kivo.key('Escape')
  await kivo.gone('Centre d’aide')

  assert.equal(await kivo.system.launch(`--open-folder=${folder}`), 0)
  await kivo.find('R&D')
  await kivo.tray('menu')
  await kivo.choose('Réglages rapides', 'Afficher les notifications de Kivo Desktop')
  await kivo.tray('menu')
  await kivo.choose('Réglages rapides', 'Tous les réglages…')
  await kivo.find({ role: 'heading', name: 'Kivo Desktop' })

  await kivo.frame('close')
  await soon('a hidden window', async () => (await kivo.read()).windows.every((one) => !one.visible))
  await kivo.tray('click')
  await soon('the window again', async () => (await kivo.read()).windows.some((one) => one.visible))
})
