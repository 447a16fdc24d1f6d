/*
 * Chooses entries in the application's menus as a person would, and checks what each one leads to.
 * The first story goes through the strip, the tray and the right button with a real window, the
 * second watches how the tray names chats and folders while the agent works, and the third makes
 * the system fail to open things. A tray menu has to be opened before an entry is chosen or its
 * texts are read, so each choice there follows its own opening.
 */
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { CONTACT_EMAIL, HELP_URL } from '../src/shared/config.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/**
 * The page has a fixed size for its picture, which gives the right click something to hit. The
 * address holds the data itself and no file name, so the name offered for saving can't come from
 * it.
 */
const PICTURE = `<!doctype html><title>Image</title><img alt="Un point" width="99" height="99" src="data:image/png;base64,\
iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==">`
const FIELD = { role: 'textbox', name: 'Écrire à Kivo' }

/** Returns all texts of the tray's menu. */
async function trayMenu(kivo: Running): Promise<string> {
  await kivo.tray('menu')
  // The menu just opened is the last in the list. As JSON, each label stands in quotes, so a
  // pattern with quotes matches a whole label and not a part of one.
  return JSON.stringify((await kivo.read()).menus.at(-1))
}

test('the menus do what they say, in the strip, in the tray and under the right button', async (t) => {
  // The ampersand would reveal a label that loses or doubles it on its way into a menu.
  const folder = join(newFolder('menus'), 'R&D')
  mkdirSync(folder)
  const { kivo, site } = await startKivo(t, { env: { KIVOAI_DESKTOP_TRAY: '1' } })
  await kivo.find(FIELD)

  await kivo.press({ role: 'button', name: 'Menu' })
  await kivo.choose('Aide', 'À propos de Kivo Desktop')
  await kivo.find('Centre d’aide')
  // The search begins before the first press and is shared by all tries, so a confirmation seen
  // late during one try still counts in the next.
  const isCopied = kivo.find('Informations copiées').then(() => true)
  // The confirmation shows only briefly. A slow test may miss it, and copies again.
  await soon('a confirmation', async () => {
    await kivo.press('Copier les informations')
    // Gives up after one second with false, which makes soon press the button again.
    return Promise.race([isCopied, wait(1000, false)])
  })
  await kivo.key('Escape')
  await kivo.gone('Centre d’aide')
  await kivo.press(FIELD)
  // Pasting into the field is how the copied text is read back.
  await kivo.key('Ctrl+V')
  await soon('the information', async () => /^Kivo.Desktop \d/.test((await kivo.find(FIELD)).value))

  // The application already runs, so this second launch must hand over the folder and end with
  // code 0.
  assert.equal(await kivo.system.launch(`--open-folder=${folder}`), 0)
  await kivo.find('R&D')
  await kivo.press({ role: 'button', name: 'Pas maintenant' })
  await kivo.tray('menu')
  await kivo.choose('Réglages rapides', 'Afficher les notifications de Kivo Desktop')
  await kivo.tray('menu')
  await kivo.choose('Réglages rapides', 'Tous les réglages…')
  await kivo.find({ role: 'heading', name: 'Kivo Desktop' })

  await kivo.frame('close')
  // Closing only hides the window while the tray is in use; the click on the tray below brings it
  // back.
  await soon('a hidden window', async () => (await kivo.read()).windows.every((one) => !one.visible))
  await kivo.tray('menu')
  await kivo.choose('Ouvrir un dossier dans Code…')
  await soon('a dialog', async () => (await kivo.read()).questions.length > 0)
  assert.equal((await kivo.read()).questions[0]?.window, undefined, 'a hidden window would hide its dialog too')
  await kivo.answer('Annuler')
  await kivo.tray('click')
  await soon('the window again', async () => (await kivo.read()).windows.some((one) => one.visible))

  // From here on the root answers with the picture, but nothing shows until a page is loaded from
  // it. The field is therefore still found below, and Ctrl+R brings the picture.
  site.intercept = ({ url }, response) => {
    if (url === '/') response.setHeader('Content-Type', 'text/html; charset=utf-8').end(PICTURE)
    return url === '/'
  }
  await kivo.press({ role: 'checkbox', name: 'Demander où enregistrer chaque téléchargement' })
  await kivo.press('Nouvelle conversation')
  await kivo.find(FIELD)
  await kivo.key('Ctrl+R')
  await kivo.press({ role: 'img', name: 'Un point' }, { button: 'right' })
  await kivo.choose('Enregistrer l’image sous…')
  await soon('a name for it', async () => /\/download\.png$/.test((await kivo.read()).questions[0]?.path ?? ''))
})

test('the tray names pinned chats and folders as they are called, and a folder is busy as long as the agent works', async (t) => {
  const home = newFolder('menus')
  const folder = join(home, 'R&D')
  mkdirSync(folder)
  const { kivo } = await startKivo(t, {
    main: join(import.meta.dirname, 'commands', 'main.ts'),
    args: [`--open-folder=${folder}`],
    env: { KIVOAI_DESKTOP_TRAY: '1', KIVO_DATA_DIR: join(home, 'agent'), KIVO_DEV_WITH: 'quick' },
  })
  await kivo.press({ role: 'button', name: 'Faire confiance à ce dossier' })
  await kivo.press(FIELD)
  await kivo.call('pin', 'Budget R&D')
  assert.match(await trayMenu(kivo), /"Budget R&D"/)
  assert.doesNotMatch(await trayMenu(kivo), /Kivo y travaille/)
  // The agent keeps working on this command until it is stopped, which leaves time to see the
  // folder marked as busy.
  await kivo.type('/essai silence\n')
  await soon('a busy folder', async () => /"R&D \(Kivo y travaille\)"/.test(await trayMenu(kivo)))
  await kivo.press({ role: 'button', name: 'Arrêter' })
  await soon('a free folder', async () => !/Kivo y travaille/.test(await trayMenu(kivo)))

  // Three clicks select the whole paragraph, and the right click then offers that selection for
  // the message.
  await kivo.press('Arrêté.', { clicks: 3 })
  await kivo.press('Arrêté.', { button: 'right' })
  await kivo.choose('Ajouter à mon message')
  await soon('the text', async () => (await kivo.find(FIELD)).value.trim() === 'Arrêté.')

  await kivo.tray('menu')
  await kivo.choose('Dossiers récents', 'Retirer de la liste', 'R&D')
  await soon('no folder', async () => /Aucun dossier récent/.test(await trayMenu(kivo)))
})

test('the person is told which address or file the system can’t open', async (t) => {
  const bin = newFolder('bin')
  // Stands in for the system's opener and fails each time with code 3. Its folder comes first in
  // PATH, so it is found before a real one.
  writeFileSync(join(bin, 'xdg-open'), '#!/bin/sh\nexit 3\n', { mode: 0o755 })
  const { kivo } = await startKivo(t, { env: { PATH: `${bin}:${process.env.PATH}` } })
  await kivo.press({ role: 'button', name: 'Menu' })
  await kivo.choose('Aide', 'À propos de Kivo Desktop')
  for (const [link, target] of [
    ['Centre d’aide', HELP_URL],
    ['Écrire à l’équipe Kivo AI', CONTACT_EMAIL],
    ['Licences', 'LICEN'],
  ] as const) {
    await kivo.press(link)
    await soon(`a notice about ${target}`, async () =>
      (await kivo.read()).notices.some(({ body }) => body.includes(target)),
    )
    // One notice after each link means that a new one replaces the last instead of piling up.
    assert.equal((await kivo.read()).notices.length, 1)
  }
})
