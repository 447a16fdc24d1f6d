/*
 * Drives the whole application and the site's bot service through pairing, offered tasks and
 * unlinking. startLinked signs in and pairs the computer, then hands out the site's own task list,
 * which the tests read while it grows. The person's side goes through kivo, the service's side
 * through site.bot, and soon waits until one has had its effect on the other. Tasks are looked up
 * by position, so tasks[1] is the second one offered, and an offer added in between shifts the
 * later positions.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { project } from './panels/folder.ts'
import { soon } from './soon.ts'

const button = (name: string) => ({ role: 'button', name })
const field = (name: string) => ({ role: 'textbox', name })

/**
 * Presses a button in a panel that asks for a decision. It waits until the button is enabled,
 * because such a panel accepts nothing at first. The sentence it points at must be on screen
 * together with the button, so this serves only places that show both.
 */
async function say(kivo: Running, name: string): Promise<void> {
  await soon(`“${name}” can be given`, async () => (await kivo.find(button(name))).enabled)
  // The pointer must come from elsewhere to the button.
  await kivo.point('Cette fenêtre est celle de Kivo Desktop')
  await kivo.press(button(name))
}

/**
 * Pairs by way of the real pages: sign in, ask for a link, confirm it, then type the code into the
 * site. The config folder is returned because the key of the link is kept below it, and a caller
 * may look there.
 */
async function startLinked(t: TestContext, config = newFolder('config')) {
  const started = await startKivo(t, { config, env: { KIVO_DEV_WITH: 'quick', KIVOAI_DESKTOP_TRAY: '1' } })
  const { kivo, site } = started
  await kivo.press('Se connecter')
  await kivo.press(field('Adresse e-mail'))
  await kivo.type('marie@example.com\n')
  await kivo.press({ role: 'link', name: 'Kivo Bot' })
  await kivo.press(button('Relier cet ordinateur'))
  await say(kivo, 'Relier')
  await kivo.find('Code de liaison : ')
  // The code comes from the site's record of the computer and is then looked for in the window,
  // which proves that both sides hold the same one.
  const { code = '' } = site.bot.computers[0] ?? {}
  // Six characters, capital letters or the digits 2 to 9, so 0 and 1 do not occur.
  assert.match(code, /^[A-Z2-9]{6}$/)
  await kivo.find(code)
  await say(kivo, 'Fermer')
  // This line moves the elements below it, so they must not be pressed before.
  await kivo.find('· attend le code')
  await kivo.press(field('Code de liaison'))
  await kivo.type(code)
  await kivo.press(button('Valider le code'))
  await kivo.find('· relié')
  return { ...started, config, tasks: site.bot.tasks }
}

/**
 * Takes an offered task as far as its start: open the folder dialog, answer it with the folder,
 * then launch. The question whether to trust the folder is left to the caller, because it comes
 * only for a folder that was not trusted before.
 */
async function accept(kivo: Running, dir: string): Promise<void> {
  await say(kivo, 'Choisir un dossier')
  await kivo.answer('Ouvrir ce dossier', { paths: [dir] })
  await say(kivo, 'Lancer')
}

test('this computer is paired, does a task that the person accepted, and forgets the service when told', async (t) => {
  const { kivo, site, config, tasks } = await startLinked(t)
  const own = join(config, 'Kivo Desktop (développement)')
  const file = join(own, 'kivobot-node.json')
  // The mask keeps the permission bits only. 0o600 lets the owner read and write and gives nobody
  // else access.
  assert.equal(statSync(file).mode & 0o777, 0o600)
  const dir = project()

  await kivo.press(field('Titre de la tâche'))
  await kivo.type('Noter une idée')
  await kivo.press(field('Ce qu’il faut faire'))
  await kivo.type('écris idées.md Un filtre par prix')
  await kivo.press(button('Proposer la tâche'))
  await kivo.find('écris idées.md Un filtre par prix')
  // The task is already shown at this point, but nothing may be written before the person accepts
  // it.
  assert.equal(existsSync(join(dir, 'idées.md')), false)
  await accept(kivo, dir)
  await say(kivo, 'Faire confiance à ce dossier')
  // Trusting the folder is not enough to write into it: the agent still asks before this step.
  await soon('a question of the agent', () => tasks[0]?.state === 'waiting_permission')
  await say(kivo, 'Autoriser une fois')
  await soon('the result', () => tasks[0]?.state === 'done')
  assert.deepEqual(tasks[0]?.files, ['idées.md'])
  assert.equal(readFileSync(join(dir, 'idées.md'), 'utf8'), 'Un filtre par prix\n')

  // The network fails while the next task runs. Its end must be reported when the connection is back.
  site.bot.offer('Encore', 'écris plus.md Encore')
  // The folder was trusted during the first task, so no second question about it is answered here.
  await accept(kivo, dir)
  await soon('another question', () => tasks[1]?.state === 'waiting_permission')
  // The connection goes while the agent's question is open, so the answer is given without the
  // service. A refused step still ends the task as done, not as failed.
  site.bot.drop()
  await say(kivo, 'Refuser')
  await soon('the other result', () => tasks[1]?.state === 'done')

  await kivo.tray('menu')
  await kivo.choose('Kivo Bot', 'Délier ce PC')
  await say(kivo, 'Délier')
  // Unlinking has two effects, which are awaited separately: the service drops the computer, and
  // the key file leaves the application's folder.
  await soon('no computer', () => site.bot.computers.length === 0)
  await soon('no key either', () => !readdirSync(own).includes('kivobot-node.json'))
})

test('nothing runs unasked, after a lie, or once it was taken back', async (t) => {
  const { kivo, site, tasks } = await startLinked(t)
  const dir = project()
  // The prompt that is sent differs from the text given with the offer. The task fails without any
  // press by the person.
  site.bot.offer('Un mensonge', 'écris a.md a', { prompt: 'écris b.md b' })
  await soon('a refusal', () => tasks[0]?.state === 'failed hash_mismatch')
  // An offer for another account is refused later than a false prompt: the person can still accept
  // it and trust the folder before it fails.
  site.bot.offer('Un autre compte', 'écris a.md a', { account: 'a'.repeat(64) })
  await accept(kivo, dir)
  await say(kivo, 'Faire confiance à ce dossier')
  await soon('another refusal', () => tasks[1]?.state === 'failed wrong_account')
  await kivo.find('Un autre compte · pas terminée : Kivo CLI est relié à un autre compte')
  // The reason must reach the person twice, in the window and in a system notice.
  await soon('its reason', async () => {
    const { notices } = await kivo.read()
    return notices.some(({ title, body }) => title === 'Kivo Bot' && body.includes('relié à un autre compte'))
  })

  // This is the third offer. It is withdrawn before anyone accepts it, and the button to choose a
  // folder must go with it.
  const { id } = site.bot.offer('Reprise', 'écris a.md a')
  await kivo.find('Reprise')
  site.bot.cancel(id)
  await kivo.gone(button('Choisir un dossier'))
  // While the person uses the quick window, a task waits until they are back in the main window.
  await kivo.system.shortcut('Alt+Space')
  await kivo.find('Une question rapide ?')
  const told = async () => (await kivo.read()).notices.length
  // Earlier steps have already left notices, so only growth beyond this count proves that the new
  // offer was announced.
  const before = await told()
  site.bot.offer('Non merci', 'écris a.md a')
  await soon('a notice', async () => (await told()) > before)
  // Closing the quick window leads back to the main window, where the waiting task can now be
  // refused.
  await kivo.key('Escape')
  await say(kivo, 'Refuser')
  await soon('a no', () => tasks[3]?.state === 'refused')

  // The person stops the task from the tray while the agent waits.
  site.bot.offer('Longue', 'lance sleep 60')
  await accept(kivo, dir)
  await soon('the agent asks', () => tasks[4]?.state === 'waiting_permission')
  await kivo.tray('menu')
  await kivo.choose('Kivo Bot', 'Arrêter la tâche')
  await soon('the end', () => tasks[4]?.state === 'failed cancelled')
  // Four of the offers named a.md. They ended as a mismatch, a wrong account, a withdrawal and a
  // refusal, so the file must not exist.
  assert.ok(!existsSync(join(dir, 'a.md')))
})

test('a page that is loaded anew or closed refuses neither a task nor its steps', async (t) => {
  const { kivo, site, tasks } = await startLinked(t)
  let scripts = 0
  // Counts the scripts that pages ask for. Returning false leaves the answer to the site itself.
  site.intercept = ({ url }) => {
    if (url?.endsWith('.js')) scripts += 1
    return false
  }
  // Reloads and returns only when a script has been requested after the key press. A page may ask
  // for several scripts, so the count is compared with its earlier value and not with a fixed
  // number.
  const reload = async () => {
    const before = scripts
    await kivo.key('Ctrl+R')
    // The new page is loaded, and the question over the old one is closed.
    await soon('a new page', () => scripts > before)
  }
  const dir = project()
  site.bot.offer('Une idée', 'écris idée.md Un')
  await kivo.find(button('Choisir un dossier'))
  await reload()
  // The offer outlived the reload, so it can be accepted as if nothing had happened.
  await accept(kivo, dir)
  await kivo.find(button('Faire confiance à ce dossier'))
  await reload()
  // The reload came before the folder was trusted, so the folder is chosen and the task launched
  // once more. The task itself was not refused by it.
  await accept(kivo, dir)
  await say(kivo, 'Faire confiance à ce dossier')
  // Looks at the latest task, so the same wait serves both the first and the second offer.
  const asks = () => soon('the agent asks', () => tasks.at(-1)?.state === 'waiting_permission')
  await asks()
  await reload()
  // Here the agent had already asked. After the reload its question is there again, and no earlier
  // step has to be repeated.
  await say(kivo, 'Refuser')
  await soon('the end', () => tasks[0]?.state === 'done')
  assert.deepEqual(tasks[0]?.files, [], 'what was refused is not reported as changed')

  await kivo.key('Ctrl+N')
  await soon('another window in front', async () => (await kivo.read()).windows[1]?.focused === true)
  // A page that still loads would take the question away while it is answered.
  await kivo.find('Bonjour, que puis-je faire pour vous ?')
  site.bot.offer('Une autre', 'écris autre.md Deux')
  await accept(kivo, dir)
  await asks()
  // The window in front is closed while the agent asks. The question must then be answerable in
  // the window that remains.
  await kivo.frame('close')
  await soon('one window', async () => (await kivo.read()).windows.length === 1)
  await say(kivo, 'Autoriser une fois')
  await soon('the other end', () => tasks[1]?.state === 'done')
  assert.ok(existsSync(join(dir, 'autre.md')))
})

test('a task that waits for the person is told wherever they look, and ends with no quit unasked', async (t) => {
  const { kivo, site, tasks } = await startLinked(t)
  const dir = project()
  const hold = join(dir, 'attendre')
  // While this file exists the agent does not get to its question. It is removed only after the
  // window is minimised, so that the question arises while nobody is looking.
  writeFileSync(hold, '')
  site.bot.offer('Plus tard', '/essai plus-tard')
  await accept(kivo, dir)
  await say(kivo, 'Faire confiance à ce dossier')
  await soon('it runs', () => tasks[0]?.state === 'running')
  await kivo.frame('minimize')
  rmSync(hold)
  // Counts the notices with exactly this title, so that a repeated one can be told from the first.
  const told = async () => {
    const { notices } = await kivo.read()
    return notices.filter(({ title }) => title === 'Kivo attend votre autorisation · boutique').length
  }
  await soon('a notice', async () => (await told()) === 1)
  await kivo.notice('Kivo attend votre autorisation · boutique')
  await kivo.find(button('Autoriser une fois'))
  const before = await told()
  // Closing the window tells again what the agent waits for. The person needs that more than the
  // news that work goes on in the background.
  await kivo.frame('close')
  await soon('a notice of the same in place of a promise', async () => (await told()) > before)

  await kivo.tray('click')
  await kivo.key('Ctrl+Q')
  await soon('a question', async () => (await kivo.read()).questions[0]?.message === 'Kivo travaille encore')
  // Cancelling the quit must leave the task and its question as they were, so that the refusal
  // below still ends it.
  await kivo.answer('Annuler')
  await say(kivo, 'Refuser')
  await soon('the end', () => tasks[0]?.state === 'done')
})

test('without a keychain nothing is linked', async (t) => {
  const { kivo, site } = await startKivo(t, { refused: ['keychain'] })
  await kivo.press('Se connecter')
  await kivo.press(field('Adresse e-mail'))
  await kivo.type('marie@example.com\n')
  await kivo.press({ role: 'link', name: 'Kivo Bot' })
  await kivo.press(button('Relier cet ordinateur'))
  await kivo.notice('Kivo Bot')
  // The attempt ends in a notice, and the service must not have gained a computer whose key could
  // not be kept here.
  assert.equal(site.bot.computers.length, 0)
})
