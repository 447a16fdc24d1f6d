/*
 * Follows a session that is shared with another device, from the offer through the request to
 * steer it until its end. The tests press the application's own buttons, and `/essai` messages
 * make the agent report what the other device does. Results are read from the window, the tray,
 * the notices and the log.
 */
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const MESSAGE = { role: 'textbox', name: 'Écrire à Kivo' }
const button = (name: string) => ({ role: 'button', name })
/**
 * Shared means that another device may ask to steer, and steered that one has been allowed to. The
 * two sentences differ by a few letters, so don't mix them up.
 */
const SHARED = 'Cette session est pilotable depuis un autre appareil'
const STEERED = 'Cette session est pilotée depuis un autre appareil'

/** Starts an agent in a folder. */
async function atWork(t: TestContext, home = newFolder('piloting')): Promise<Running> {
  // The agent's data goes beside the project, not into it. `home` must not contain `boutique` yet,
  // or creating it throws.
  const dir = join(home, 'boutique')
  mkdirSync(dir)
  const env = { KIVO_DATA_DIR: join(home, 'agent'), KIVO_DEV_WITH: 'quick', KIVOAI_DESKTOP_TRAY: '1' }
  const { kivo } = await startKivo(t, { args: [`--open-folder=${dir}`], env })
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.find(MESSAGE)
  return kivo
}

/**
 * Goes through the dialogs until the session is offered. The folder panel is toggled by the same
 * button at the start and the end, so it has to be closed when this is called.
 */
async function share(kivo: Running): Promise<void> {
  await kivo.press('Dossier')
  await kivo.press(button('Piloter depuis un autre appareil'))
  await kivo.press(button('Piloter à distance'))
  await kivo.press(button('Continuer sans masque'))
  await kivo.find(SHARED)
  await kivo.press('Dossier')
}

/** Makes the agent report something about the other device. */
async function agentSays(kivo: Running, what: string): Promise<void> {
  await kivo.press(MESSAGE)
  await kivo.type(`/essai ${what}\n`)
}

/**
 * Without a tray icon the text is empty, so a wait for some words goes on instead of throwing.
 */
const tip = async (kivo: Running) => (await kivo.read()).trays[0]?.tooltip ?? ''

test('a session is steered from elsewhere with a yes for each page, seen everywhere, and stopped from three places', async (t) => {
  const kivo = await atWork(t)
  await kivo.press('Dossier')
  await kivo.press(button('Piloter depuis un autre appareil'))
  await kivo.press(button('Annuler'))
  await kivo.find('Pilotage à distance annulé.')
  await kivo.press('Dossier')

  await share(kivo)
  await kivo.find('Pilotable à distance')
  await soon('the tray', async () => /Session pilotable à distance/.test(await tip(kivo)))
  await agentSays(kivo, 'pilotage')
  await kivo.find('Navigateur annoncé par Kivo AI : Firefox sur Android')
  await kivo.press(button('Laisser piloter'))
  await kivo.find(STEERED)
  await kivo.find('Pilotée à distance · Firefox sur Android')
  await soon('the tray', async () => /Session pilotée à distance/.test(await tip(kivo)))
  await agentSays(kivo, 'avertissement')
  await kivo.find('La connexion de l’autre appareil est lente.')

  // The first of the three places, used while steered. The others, the shorter button and the tray
  // menu, end a session that is merely shared, which is why it is shared anew before each.
  await kivo.press(button('Arrêter le pilotage'))
  await kivo.gone(STEERED)
  await kivo.gone('Pilotée à distance')

  await share(kivo)
  await kivo.press(button('Arrêter'))
  await kivo.gone(SHARED)

  await share(kivo)
  await soon('the tray', async () => /Session pilotable à distance/.test(await tip(kivo)))
  await kivo.tray('menu')
  await kivo.choose('Arrêter le pilotage à distance')
  await kivo.gone(SHARED)
  await soon('the tray', async () => !/distance/.test(await tip(kivo)))
})

test('a closed window tells of its shared session and of who wants to steer it, and a reload ends that', async (t) => {
  const home = newFolder('piloting')
  const kivo = await atWork(t, home)
  await share(kivo)
  // The other device asks only when the window is closed.
  await kivo.press(MESSAGE)
  // Keeps the agent busy until the file `closed` appears beside the project. The next message
  // waits in the queue meanwhile, so the request to steer comes after the window has been closed
  // and the file written.
  await kivo.type('lance until [ -e ../closed ]; do sleep 0.1; done\n')
  await kivo.press(button('Autoriser'))
  await agentSays(kivo, 'pilotage')
  await kivo.find('Votre message partira dès que Kivo aura fini.')
  await kivo.frame('close')
  const told = async (title: string) => (await kivo.read()).notices.some((notice) => notice.title === title)
  await soon('that it goes on', () => told('Le pilotage à distance continue'))
  writeFileSync(join(home, 'closed'), '')
  await kivo.notice('Une page veut piloter une session')
  await kivo.press(button('Laisser piloter'))
  await kivo.find(STEERED)

  await kivo.key('Ctrl+R')
  await kivo.gone('Pilotée à distance')
  // The log has to say that the agent ended with the page and that 0 are left.
  await soon('no agent left', () => /Kivo CLI arrêté \S+ 0 page_closed/.test(kivo.log))
})

test('an agent that tells nonsense of the other device, or the same again and again, is asked about once', async (t) => {
  const kivo = await atWork(t)
  await share(kivo)
  await agentSays(kivo, 'pilotage')
  await kivo.press(button('Refuser'))
  await kivo.find(SHARED)
  await agentSays(kivo, 'pilotage-menteur')
  await kivo.press(button('Refuser'))
  await kivo.gone(button('Laisser piloter'))
  // Two refusals are expected, one for each message to the agent. A third would mean that the
  // repeated reports had asked again.
  assert.equal(kivo.log.match(/page qui veut piloter refusée/g)?.length, 2)

  // A broken connection ends the sharing by itself, with the reason shown.
  await agentSays(kivo, 'pilotage-rompu')
  await kivo.find('Votre compte n’est plus connecté sur l’autre appareil.')
  await kivo.gone('Pilotable à distance')
})
