import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { project } from './panels/folder.ts'
import { soon } from './soon.ts'

const button = (name: string) => ({ role: 'button', name })
const field = (name: string) => ({ role: 'textbox', name })

async function say(kivo: Running, name: string): Promise<void> {
  await soon(`“${name}” can be given`, async () => (await kivo.find(button(name))).enabled)
  // From somewhere else to the button, as a hand does.
  await kivo.point('Cette fenêtre est celle de Kivo Desktop')
  await kivo.press(button(name))
}

async function startLinked(t: TestContext, config = newFolder('config')) {
  const started = await startKivo(t, { config, env: { KIVO_DEV_WITH: 'quick' } })
  const { kivo, site } = started
  await kivo.press('Se connecter')
  await kivo.press(field('Adresse e-mail'))
  await kivo.type('marie@example.com\n')
  await kivo.press({ role: 'link', name: 'Kivo Bot' })
  await kivo.press(button('Relier cet ordinateur'))
  await say(kivo, 'Relier')
  await kivo.find('Code de liaison : ')
  const { code = '' } = site.bot.computers[0] ?? {}
  assert.match(code, /^[A-Z2-9]{6}$/)
  await kivo.find(code)
  await say(kivo, 'Fermer')
  // What this line pushes down would not be where it is pressed.
  await kivo.find('· pending')
  await kivo.press(field('Code de liaison'))
  await kivo.type(code)
  await kivo.press(button('Valider le code'))
  await kivo.find('· active')
  return { ...started, config, tasks: site.bot.tasks }
}

async function accept(kivo: Running, dir: string): Promise<void> {
  await say(kivo, 'Choisir un dossier')
  await kivo.answer('Ouvrir ce dossier', { paths: [dir] })
  await say(kivo, 'Lancer')
}

test('this computer is paired, does a task that the person accepted, and forgets the service when told', async (t) => {
  const { kivo, site, config, tasks } = await startLinked(t)
  const own = join(config, 'Kivo Desktop (développement)')
  const file = join(own, 'kivobot-node.json')
  assert.equal(statSync(file).mode & 0o777, 0o600)
  const dir = project()

  await kivo.press(field('Titre de la tâche'))
  await kivo.type('Noter une idée')
  await kivo.press(field('Ce qu’il faut faire'))
  await kivo.type('écris idées.md Un filtre par prix')
  await kivo.press(button('Proposer la tâche'))
  await kivo.find('écris idées.md Un filtre par prix')
  assert.equal(existsSync(join(dir, 'idées.md')), false)
  await accept(kivo, dir)
  await say(kivo, 'Faire confiance à ce dossier')
  await soon('a question of the agent', () => tasks[0]?.state === 'waiting_permission')
  await say(kivo, 'Autoriser une fois')
  await soon('the result', () => tasks[0]?.state === 'done')
  assert.deepEqual(tasks[0]?.files, ['idées.md'])
  assert.equal(readFileSync(join(dir, 'idées.md'), 'utf8'), 'Un filtre par prix\n')

  // The network goes while the next one runs: its end is told once the link is there again.
  site.bot.offer('Encore', 'écris plus.md Encore')
  await accept(kivo, dir)
  await soon('another question', () => tasks[1]?.state === 'waiting_permission')
  site.bot.drop()
  await say(kivo, 'Refuser')
  await soon('the other result', () => tasks[1]?.state === 'done')

  await kivo.tray('menu')
  await kivo.choose('Kivo Bot', 'Délier ce PC')
  await say(kivo, 'Délier')
  await soon('no computer', () => site.bot.computers.length === 0)
  await soon('no key either', () => !readdirSync(own).includes('kivobot-node.json'))
})

test('nothing runs unasked, after a lie, or once it was taken back', async (t) => {
  const { kivo, site, tasks } = await startLinked(t)
  const dir = project()
  site.bot.offer('Un mensonge', 'écris a.md a', { prompt: 'écris b.md b' })
  await soon('a refusal', () => tasks[0]?.state === 'failed hash_mismatch')
  site.bot.offer('Un autre compte', 'écris a.md a', { account: 'a'.repeat(64) })
  await accept(kivo, dir)
  await say(kivo, 'Faire confiance à ce dossier')
  await soon('another refusal', () => tasks[1]?.state === 'failed wrong_account')

  const { id } = site.bot.offer('Reprise', 'écris a.md a')
  await kivo.find('Reprise')
  site.bot.cancel(id)
  await kivo.gone(button('Choisir un dossier'))
  // It waits until the person is back in the window.
  await kivo.system.shortcut('Alt+Space')
  await kivo.find('Une question rapide ?')
  const told = async () => (await kivo.read()).notices.length
  const before = await told()
  site.bot.offer('Non merci', 'écris a.md a')
  await soon('a notice', async () => (await told()) > before)
  await kivo.key('Escape')
  await say(kivo, 'Refuser')
  await soon('a no', () => tasks[3]?.state === 'refused')

  // Stopped from the tray while the agent waits.
  site.bot.offer('Longue', 'lance sleep 60')
  await accept(kivo, dir)
  await soon('the agent asks', () => tasks[4]?.state === 'waiting_permission')
  await kivo.tray('menu')
  await kivo.choose('Kivo Bot', 'Arrêter la tâche')
  await soon('the end', () => tasks[4]?.state === 'failed cancelled')
  assert.ok(!existsSync(join(dir, 'a.md')))
})

test('without a keychain nothing is linked', async (t) => {
  const { kivo, site } = await startKivo(t, { refused: ['keychain'] })
  await kivo.press('Se connecter')
  await kivo.press(field('Adresse e-mail'))
  await kivo.type('marie@example.com\n')
  await kivo.press({ role: 'link', name: 'Kivo Bot' })
  await kivo.press(button('Relier cet ordinateur'))
  await kivo.notice('Kivo Bot')
  assert.equal(site.bot.computers.length, 0)
})
