/*
 * Drives the running application through the widest permission mode, Sans limite: unlocked from
 * the menu, given to one session, kept for its folder, then locked again. Both tests build a fresh
 * home with desk(), start the application on it, and check what the window shows against
 * settings.json. The first also reads the agent's data folder and the system's process list. Its
 * steps depend on their order: the second folder is opened only after the unlock, and the lock
 * must fall while a command is at work.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const MESSAGE = { role: 'textbox', name: 'Écrire à Kivo' }
const MODE = { role: 'combobox', name: 'Mode d’autorisation' }
const button = (name: string) => ({ role: 'button', name })

/** Makes a home folder for the settings and the agent, and a project. */
function desk() {
  const home = newFolder('rights')
  // Without the recursive option mkdirSync throws on an existing folder, so a name can be used
  // only once in each home.
  const folder = (name: string) => {
    const dir = join(home, name)
    mkdirSync(dir)
    return dir
  }
  const config = folder('config')
  // Reads the file anew at each call, so a wait sees later writes. It throws if the file doesn't
  // exist yet.
  const saved = () => JSON.parse(readFileSync(join(config, 'Kivo Desktop (développement)', 'settings.json'), 'utf8'))
  return { folder, saved, config, env: { KIVO_DATA_DIR: folder('agent'), KIVO_DEV_WITH: 'quick' } }
}

/**
 * Compares whole lines, so a shell started as "sh -c sleep 61" doesn't count as "sleep 61".
 */
const running = (command: string) =>
  execFileSync('ps', ['-A', '-o', 'args='], { encoding: 'utf8' }).split('\n').includes(command)

/**
 * The folder must not be trusted yet, because the helper presses the button of the trust question.
 */
async function openFolder(kivo: Running, dir: string): Promise<void> {
  await kivo.system.launch(`--open-folder=${dir}`)
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.find(MODE)
}

async function chooseMode(kivo: Running, letters: string): Promise<void> {
  await kivo.press(MODE)
  await kivo.type(`${letters}\n`)
}

/**
 * One entry works both ways: it asks for a confirmation before it unlocks, and locks without one.
 */
async function pressLock(kivo: Running): Promise<void> {
  await kivo.press(button('Menu'))
  await kivo.choose('Fichier', 'Réglages rapides', 'Avancé', 'Débloquer le mode Sans limite')
}

test('the person unlocks the widest mode, gives it to one session, and takes it back at once', async (t) => {
  const { folder, saved, config, env } = desk()
  const { kivo } = await startKivo(t, { config, env })
  await kivo.find(MESSAGE)
  await openFolder(kivo, folder('avant'))

  await pressLock(kivo)
  // If cancelling unlocked the mode, the next press would lock it, and no question with Débloquer
  // would come.
  await kivo.answer('Annuler')
  await pressLock(kivo)
  await kivo.answer('Débloquer')
  await soon('the unlock', () => saved().unrestrictedUnlocked)
  // This session began before the unlock, so it must not offer the mode. Finding Autonome first
  // proves that the list is open, since nothing can be found in a closed one.
  await kivo.press(MODE)
  await kivo.find('Autonome')
  await kivo.gone('Sans limite')
  await kivo.key('Escape')

  const dir = folder('après')
  await openFolder(kivo, dir)
  await chooseMode(kivo, 'Auto')
  await kivo.press(button('Rester en Demander'))
  await kivo.find('Changement de mode refusé dans l’appli.')
  assert.equal((await kivo.find(MODE)).value, 'ask')
  await chooseMode(kivo, 'Sans')
  await kivo.press(button('Passer en Sans limite'))
  await soon('the widest mode', async () => (await kivo.find(MODE)).value === 'unrestricted')
  await kivo.press('Dossier')
  await kivo.press({ role: 'checkbox', name: 'Garder le mode choisi' })
  await kivo.press(button('Garder ce mode'))
  // Joins all the agent's folder files. The wait below tests that their directory exists first,
  // because readdirSync would throw.
  const kept = () =>
    readdirSync(join(env.KIVO_DATA_DIR, 'folders'))
      .map((name) => readFileSync(join(env.KIVO_DATA_DIR, 'folders', name), 'utf8'))
      .join()
  await soon(
    'the mode kept',
    () => existsSync(join(env.KIVO_DATA_DIR, 'folders')) && /"keptMode": "unrestricted"/.test(kept()),
  )
  await kivo.press('Dossier')

  await kivo.press(MESSAGE)
  await kivo.type('publie\n')
  await kivo.find('La publication est prête.')
  await kivo.press(MESSAGE)
  await kivo.type('lance sleep 61\n')
  await soon('a command at work', () => running('sleep 61'))
  await pressLock(kivo)
  await kivo.find(
    'Session fermée : le mode Sans limite vient d’être bloqué dans les réglages avancés de Kivo Desktop. Rouvrez-la pour continuer.',
  )
  // Checked once, without waiting: the command must have ended by the time the window says that
  // the session is closed.
  assert.equal(running('sleep 61'), false)
  await soon('no folder left with the mode', () => /"keptMode": "auto"/.test(kept()))
  assert.deepEqual([saved().unrestrictedUnlocked, saved().unrestrictedCleanup], [false, false])

  await kivo.press('Rouvrir ce dossier')
  await soon('the mode below', async () => (await kivo.find(MODE)).value === 'auto')
  // A session that never had the mode can continue.
  await kivo.frame('close')
  await kivo.press(MESSAGE)
  await kivo.type('lis rien.txt\n')
  await kivo.find('Je n’ai pas pu lire')
})

test('without an agent the widest mode can be locked, what is left to do is told, and nothing unlocks it', async (t) => {
  const { saved, config, env } = desk()
  const folder = join(config, 'Kivo Desktop (développement)')
  // Written before the start, so the application begins with the mode unlocked and the first press
  // locks it.
  mkdirSync(folder)
  writeFileSync(join(folder, 'settings.json'), JSON.stringify({ version: 1, unrestrictedUnlocked: true }))
  const { kivo } = await startKivo(t, { config, env: { ...env, KIVOAI_KIVO_COMMAND: '[]' } })
  await kivo.find(MESSAGE)
  const told = async (title: string) => {
    await soon(title, async () => (await kivo.read()).questions[0]?.message === title)
    await kivo.answer('OK')
  }
  await pressLock(kivo)
  await told('Mode Sans limite bloqué')
  await soon('what is owed', () => saved().unrestrictedCleanup)
  await pressLock(kivo)
  await told('Mode Sans limite pas débloqué')
  assert.equal(saved().unrestrictedUnlocked, false)
})
