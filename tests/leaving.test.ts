/*
 * Tests what becomes of a working agent when its page or the application is about to end. Most
 * tests run a main file in which the agent counts as busy all the time and only logs what it is
 * told, so the order of an ending can be read from the log. The last test uses real agents in two
 * projects. Each story triggers an ending, answers the question about it and then checks the
 * window, the log or the exit code.
 */
import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { button, openProject, project } from './panels/folder.ts'
import { soon } from './soon.ts'

/**
 * Its arguments choose what the agent waits for while it saves: “twice” for another quit, “late”
 * for another launch.
 */
const main = join(import.meta.dirname, 'leaving', 'main.ts')
const FIELD = { role: 'textbox', name: 'Écrire à Kivo' }

test('reloading, closing and quitting ask while the agent works, and a quit ends everything in order', async (t) => {
  const { kivo } = await startKivo(t, { main })
  await kivo.press(FIELD)
  // The draft shows whether the page survived: it stays after a cancelled reload and is gone after
  // a real one.
  await kivo.type('Brouillon')

  await kivo.key('Ctrl+R')
  await kivo.answer('Annuler')
  assert.equal((await kivo.find(FIELD)).value, 'Brouillon')
  await kivo.key('Ctrl+R')
  await kivo.answer('Recharger quand même')
  await soon('an empty field', async () => (await kivo.find(FIELD)).value === '')

  await kivo.frame('close')
  await kivo.answer('Annuler')
  await kivo.find(FIELD)

  await kivo.key('Ctrl+Q')
  await soon('the question', async () => (await kivo.read()).questions[0]?.message === 'Kivo travaille encore')
  await kivo.answer('Quitter quand même')
  assert.equal(await kivo.ended, 0)
  // Picks the steps of the ending out of the log in their order. Lines about a page that is gone
  // are left out, because the reload above caused one too.
  const steps = [...kivo.log.matchAll(/fermeture.*|agents: (?!page).*|tray: .*/g)].map(([step]) => step)
  // The request to quit appears twice. The first is held back so that the agents can save, the
  // second comes after that and closes the windows. Killing is the last step, after the end has
  // been logged.
  assert.deepEqual(steps, [
    'fermeture demandée',
    'agents: ending within 2500',
    'agents: saved',
    'fermeture demandée',
    'fermeture : fenêtres fermées',
    'fermeture : fin 0',
    'agents: killed',
  ])
})

test('a second quit lets the agents finish saving', async (t) => {
  const { kivo } = await startKivo(t, { main, args: ['twice'], env: { KIVOAI_DESKTOP_TRAY: '1' } })
  await kivo.find(FIELD)
  await kivo.key('Ctrl+Q')
  await kivo.answer('Quitter quand même')
  // The second quit must fall into the time in which the agents save. Sent earlier, it would not
  // test that.
  await soon('the end begins', () => kivo.log.includes('agents: ending'))
  await kivo.tray('menu')
  await kivo.choose('Quitter Kivo Desktop')
  assert.equal(await kivo.ended, 0)
  // The s flag lets the dots cross line breaks, so this compares the order of two lines that may
  // lie far apart.
  assert.match(kivo.log, /agents: saved\n.*fermeture : fenêtres fermées/s)
})

test('what is opened while the application ends is opened by its next start', async (t) => {
  const folder = join(newFolder('late'), 'Boutique')
  mkdirSync(folder)
  const { kivo } = await startKivo(t, { main, args: ['late'] })
  await kivo.press(FIELD)
  await kivo.key('Ctrl+Q')
  await kivo.answer('Quitter quand même')
  await soon('the end begins', () => kivo.log.includes('agents: ending'))
  // The running application is already ending and waits for just this launch, which still has to
  // succeed.
  assert.equal(await kivo.system.launch('--open-folder', folder), 0)
  await kivo.find('Boutique')
  // Splitting at a text that occurs twice gives three parts, so the log holds exactly two starts.
  assert.equal(kivo.log.split('INFO démarrage').length, 3)
})

test('back asks only where it would end the page in which the agent works', async (t) => {
  const { kivo } = await startKivo(t, { main })
  const settings = { role: 'heading', name: 'Réglages' }
  await kivo.press({ role: 'link', name: 'Réglages' })
  await kivo.find(settings)
  // Going back and forth between the chat and the settings stays within one page, so no question
  // comes and the agent keeps its page.
  await kivo.key('Alt+Left')
  await kivo.find(FIELD)
  await kivo.key('Alt+Right')
  await kivo.find(settings)

  // The number of parts is one more than the number of lost pages. Only differences are used, so
  // that does not matter.
  const pages = () => kivo.log.split('agents: page gone').length
  const before = pages()
  // After this reload the earlier entry of the history belongs to a page that no longer exists.
  // Going back would now end the present page, and so it must ask.
  await kivo.key('Ctrl+R')
  await kivo.answer('Recharger quand même')
  await soon('another page', () => pages() > before)
  // The mouse button for going back must lead to the same question as the keys and the button in
  // the window.
  await kivo.press(settings, { button: 'back' })
  await kivo.answer('Annuler')
  await kivo.find(settings)
  // One more page is gone since the count was taken, which is the reloaded one.
  assert.equal(pages(), before + 1, 'the browser did not go back by itself')
  await kivo.press({ role: 'button', name: 'Précédent' })
  await kivo.answer('Changer de page quand même')
  await kivo.find(FIELD)
})

test('a link asks before it ends the page in which the agent works', async (t) => {
  const { kivo } = await startKivo(t, {
    main,
    // Answers every request with the same bare page, which shows its own address. A link can then
    // be followed only by loading another page, and the text tells which one came.
    intercept: ({ url }, response) => {
      // This page never navigates by itself.
      const page = `<meta charset="utf-8"><p>${url}</p><textarea aria-label="Écrire à Kivo">`
      response.setHeader('Content-Type', 'text/html').end(page)
      return true
    },
  })
  await kivo.press(FIELD)
  await kivo.type('Brouillon')
  await kivo.frame('minimize')
  await kivo.system.openUrl('kivoai://new')
  await kivo.answer('Annuler')
  assert.equal((await kivo.find(FIELD)).value, 'Brouillon')
  await kivo.system.openUrl('kivoai://new')
  await soon('the question', async () => (await kivo.read()).questions.length === 1)
  // A second link arrives while the question about the first is still open. One answer settles
  // both, and the newest link is the one that is opened.
  await kivo.system.openUrl('kivoai://c/newest')
  await kivo.answer('Changer de page quand même')
  await kivo.find('/c/newest')
  // The draft is gone, so this really is another page.
  assert.equal((await kivo.find(FIELD)).value, '')
})

test('with a tray the agent can finish out of sight, and the next start brings its window back', async (t) => {
  const { kivo } = await startKivo(t, { main, env: { KIVOAI_DESKTOP_TRAY: '1' } })
  await kivo.find(FIELD)
  await kivo.key('Ctrl+N')
  await soon('two windows', async () => (await kivo.read()).windows.filter((one) => one.visible).length === 2)
  await kivo.frame('close')
  await kivo.answer('Finir en arrière-plan')
  await soon('one window', async () => (await kivo.read()).windows.filter((one) => one.visible).length === 1)
  // The closed window is only hidden. It still exists, because the agent needs its page to finish.
  assert.equal((await kivo.read()).windows.length, 2)
  await kivo.notice('Kivo continue en arrière-plan')
  await soon('the window again', async () => (await kivo.read()).windows.every((one) => one.visible))
  await kivo.frame('close')
  await kivo.answer('Finir en arrière-plan')
  await soon('one window', async () => !(await kivo.read()).windows.every((one) => one.visible))
  // Remembers the window that stayed visible, to compare it with the one that has the focus after
  // the launch.
  const rest = (await kivo.read()).windows.find((one) => one.visible)
  assert.equal(await kivo.system.launch(), 0)
  await soon('both windows', async () => (await kivo.read()).windows.every((one) => one.visible))
  // The launch brings the hidden window back but leaves the focus with the window the person was
  // using.
  assert.equal((await kivo.read()).windows.find((one) => one.focused)?.id, rest?.id, 'the person goes on there')
})

test('a second window with an agent asks before it closes, and then tells what it waits for and how it ends', async (t) => {
  const [first, second] = [project(), project()]
  const env = { KIVO_DATA_DIR: join(first, '..', 'agent'), KIVOAI_DESKTOP_TRAY: '1' }
  const kivo = await openProject(t, first, { env })
  await kivo.find(FIELD)
  // The second project gets a window of its own, and the steps below happen there.
  await kivo.system.launch(`--open-folder=${second}`)
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.gone(button('Faire confiance à ce dossier'))
  const say = async (text: string) => {
    // The field is disabled until the agent has started, and text typed before that would be lost.
    await soon('the agent is there', async () => (await kivo.find(FIELD)).enabled)
    await kivo.press(FIELD)
    await kivo.type(`${text}\n`)
  }
  const visible = async () => (await kivo.read()).windows.filter((window) => window.visible).length
  const told = async (title: string) => (await kivo.read()).notices.filter((notice) => notice.title === title).length

  await say('/essai plus-tard')
  await kivo.find(button('Refuser'))
  await kivo.frame('close')
  await kivo.answer('Finir en arrière-plan')
  await soon('what it waits for', async () => (await told('Kivo attend votre autorisation · boutique')) === 1)
  // The notice about what the agent waits for takes the place of the general one about work in the
  // background.
  assert.equal(await told('Kivo continue en arrière-plan'), 0)
  assert.equal(await visible(), 1)
  await kivo.tray('click')
  await soon('both windows', async () => (await visible()) === 2)
  // Both windows are visible again, and the notice has to lead to the one whose agent asks.
  await kivo.notice('Kivo attend votre autorisation · boutique')
  await kivo.press(button('Refuser'))

  await say('Une question')
  await kivo.find('Kivo a une question · boutique')
  await kivo.frame('minimize')
  const agents = [...kivo.log.matchAll(/Kivo CLI démarré \S+ (\d+)/g)]
  // The log names the process of each agent that started, and the last one belongs to the second
  // window. SIGKILL gives it no chance to end in order, so the application has to notice the loss
  // itself.
  process.kill(Number(agents.at(-1)?.[1]), 'SIGKILL')
  await soon('that it failed', async () => (await told('Kivo s’est arrêté · boutique')) === 1)
})
