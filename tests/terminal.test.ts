import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Running } from '../runtime/control.ts'
import { PANEL_ARM_MS } from '../src/shared/panels/arming.ts'
import { button, openProject, project, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const HINT = 'Cliquez ici pour démarrer le terminal.'
const tab = (name: string) => ({ role: 'tab', name })

/** Clicks at the place of a text, even if another element receives the click. */
async function click(kivo: Running, text: string): Promise<void> {
  await kivo.point(text)
  await kivo.hold()
  await kivo.release()
}

async function openTerminal(kivo: Running): Promise<void> {
  await kivo.press(button('Terminal'))
  await kivo.find('Aucun terminal')
  await settled()
  await addTerminal(kivo)
}

async function addTerminal(kivo: Running): Promise<void> {
  await kivo.press(button('Nouveau terminal'))
  await click(kivo, HINT)
  await kivo.gone(HINT)
}

/** Returns the environment for a shell without any settings of this computer. */
function shellOf(dir: string, shell = 'bash') {
  const home = join(dir, '..')
  writeFileSync(join(home, '.bashrc'), "PS1='prêt> '\n")
  return { SHELL: `/bin/${shell}`, HOME: home }
}

/** Returns a command that runs for hours. Another run of these tests on this computer has other ones. */
const long = (seconds: number) => `sleep ${seconds}.${process.pid}`

const running = (command: string) =>
  execFileSync('ps', ['-A', '-o', 'args='], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line === command)

test('shells beside the conversation: typed in, drawn, kept while nobody looks, and ended with the application', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir, { env: shellOf(dir) })
  await openTerminal(kivo)
  await kivo.find('prêt>')
  await kivo.type('echo "où: $(basename $PWD) 日本 $TERM_PROGRAM"\n')
  await kivo.find('où: boutique 日本 KivoDesktop')

  // A program that uses the whole screen must follow its size, and restore the screen at the end.
  await kivo.type('seq 500 > n; less n\n')
  await kivo.type('G')
  await kivo.find('500')
  await kivo.type('q')
  await kivo.find('où: boutique 日本 KivoDesktop')
  // This is far more output than the page can draw at once.
  await kivo.type('seq 1000000; echo f""in\n')
  await kivo.find('1000000')
  await kivo.find('fin')
  // A hidden window must not block the output, and must show all of it when it is visible again.
  await kivo.type('sleep 1; seq 3000000; echo f""ini; touch ../fini\n')
  await kivo.frame('minimize')
  await soon('all of it is written', () => existsSync(join(dir, '../fini')))
  await kivo.tray('click')
  await kivo.find('fini')
  await click(kivo, 'fini')
  await kivo.type('yes oui\n')
  await wait(500)
  await kivo.key('Ctrl+C')
  await kivo.type(`${long(7655)} & clear; echo arr""êté\n`)
  await kivo.find('arrêté')

  await addTerminal(kivo)
  await kivo.find(tab('bash 2'))
  // A program sends a query to the terminal. When the output is drawn again later, the query must not be answered into
  // the shell.
  await kivo.type(`${long(7654)} & printf '\\033[6n'; read -rsdR; echo deux""ième\n`)
  await kivo.find('deuxième')
  await kivo.press(button('Terminal'))
  await kivo.gone(tab('bash 2'))
  await kivo.press(button('Terminal'))
  await kivo.find('deuxième')
  await settled()
  await click(kivo, 'deuxième')
  await kivo.type('echo pro""pre\n')
  await kivo.find('propre')
  await kivo.press(tab('bash 1'))
  await kivo.find('arrêté')

  await click(kivo, 'arrêté')
  await kivo.press('arrêté', { clicks: 2 })
  await kivo.press(button('Envoyer la sélection à Kivo'))
  await soon('the word in the message', async () => {
    return (await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })).value === 'arrêté '
  })
  assert.equal(running(long(7655)).length, 1)
  await kivo.press(button('Fermer le terminal'))
  await kivo.gone(tab('bash 1'))
  await soon('what ran in it has ended', () => running(long(7655)).length === 0)

  assert.equal(running(long(7654)).length, 1)
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.key('Ctrl+Q')
  await soon('the question', async () => (await kivo.read()).questions.length > 0)
  const { questions } = await kivo.read()
  assert.deepEqual([questions.length, questions[0]?.message], [1, 'Un terminal tourne encore dans l’outil de code'])
  await kivo.answer('Quitter quand même')
  assert.equal(await kivo.ended, 0)
  assert.deepEqual(running(long(7654)), [])
})

test('nothing runs in a shell that the person did not type or confirm', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir, { env: shellOf(dir) })
  const copy = (text: string) => kivo.system.copy({ 'text/plain': text })
  await openTerminal(kivo)
  await kivo.find('prêt>')

  await kivo.type('touch derrière')
  await copy('touch vo\x1b[201~lé\n')
  const asked = Date.now()
  await kivo.key('Ctrl+V')
  await kivo.find('Coller plusieurs lignes ?')
  // The person continues to type. No key may answer the question or reach the shell.
  await kivo.type('\n')
  // On a slow computer this key comes so late that it refuses. The next one would then be meant for the shell.
  const isLate = Date.now() - asked > PANEL_ARM_MS
  await settled()
  await kivo.key(isLate ? 'Escape' : 'Enter')
  await kivo.gone('Coller plusieurs lignes ?')
  await wait(300)
  assert.ok(!existsSync(join(dir, 'volé')) && !existsSync(join(dir, 'derrière')))

  // In the shell, Escape changes the meaning of the next key.
  if (isLate) await kivo.key('Ctrl+U')
  await kivo.key('Ctrl+U')
  await kivo.key('Ctrl+V')
  await settled()
  await kivo.press(button('Coller'))
  await kivo.gone('Coller plusieurs lignes ?')
  await kivo.key('Enter')
  await soon('the confirmed command runs', () => existsSync(join(dir, 'volé')))

  await copy('touch caché\x0f')
  await kivo.key('Shift+Insert')
  await kivo.find('Coller des caractères de contrôle ?')
  await settled()
  await kivo.press(button('Coller sans eux'))
  await kivo.find('touch caché')
  await wait(300)
  assert.ok(!existsSync(join(dir, 'caché')))

  // A single line needs no question. A panel that the page has moved needs a click before it accepts keys.
  await kivo.key('Ctrl+U')
  await copy('echo un > un')
  await kivo.key('Ctrl+V')
  await kivo.find('echo un > un')
  await kivo.press(button('Fichiers'))
  await settled()
  await kivo.key('Enter')
  await wait(300)
  assert.ok(!existsSync(join(dir, 'un')))
  await click(kivo, 'echo un > un')
  await kivo.key('Enter')
  await soon('the line runs', () => existsSync(join(dir, 'un')) && readFileSync(join(dir, 'un'), 'utf8') === 'un\n')
})

test('a word is taken back, an old tab found again, one closed, and an address told before it opens', async (t) => {
  const dir = project()
  const main = join(import.meta.dirname, 'terminal/main.ts')
  const kivo = await openProject(t, dir, { env: shellOf(dir), main })
  await openTerminal(kivo)
  for (const name of ['bash 2', 'bash 3']) {
    await addTerminal(kivo)
    await kivo.find(tab(name))
  }
  await kivo.find('prêt>')
  await kivo.type('touch un deux trois')
  await kivo.key('Ctrl+W')
  await kivo.key('Ctrl+W')
  await kivo.type('quatre\n')
  await soon('the command runs', () => existsSync(join(dir, 'quatre')))
  assert.deepEqual([existsSync(join(dir, 'un')), existsSync(join(dir, 'deux'))], [true, false])

  await kivo.press(tab('bash 1'))
  await kivo.find('prêt>')
  await settled()
  await click(kivo, 'prêt>')
  const [address, text] = ['https://pirate.example/vol', 'https://banque.example']
  await kivo.type(`clear; echo; printf '\\033]8;;${address}\\033\\\\%s\\033]8;;\\033\\\\\\n' ${text}\n`)
  await kivo.gone('printf')
  await kivo.point(text)
  await soon('the address', async () => (await kivo.call('tooltip')) === address)
  await kivo.point(tab('bash 1'))
  await soon('no address', async () => (await kivo.call('tooltip')) === '')

  // The second click hits the tab that moves up.
  await kivo.press(button('Fermer le terminal'), { clicks: 2 })
  await kivo.gone(tab('bash 1'))
  await wait(500)
  await kivo.find(tab('bash 2'))
})

test('what is typed while a shell starts reaches it in order', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir, { env: shellOf(dir) })
  await kivo.press(button('Terminal'))
  await kivo.find('Aucun terminal')
  await settled()
  const names = ['un', 'deux', 'trois', 'quatre', 'cinq', 'six']
  for (const name of names) {
    await kivo.press(button('Nouveau terminal'))
    await click(kivo, HINT)
    await kivo.type(`touch ${name}\n`)
  }
  await soon('every command has run', () => names.every((name) => existsSync(join(dir, name))))
})

test('a folder without trust has no terminal', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir, { trust: false, env: shellOf(dir) })
  await kivo.press(button('Terminal'))
  await kivo.find('Faites confiance à ce dossier pour utiliser le terminal.')
  await settled()
  await kivo.press(button('Faire confiance…'))
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.find('Aucun terminal')
  await settled()
  await click(kivo, 'Aucun terminal')
  await kivo.key('Tab')
  await kivo.key('Enter')
  await kivo.find(tab('bash 1'))
  await kivo.find('prêt>')
  await kivo.type('touch fait\n')
  await soon('the shell works', () => existsSync(join(dir, 'fait')))
})

const MESSAGE = { role: 'textbox', name: 'Écrire à Kivo' }

async function write(kivo: Running, text: string): Promise<void> {
  await kivo.press(MESSAGE)
  await kivo.type(`${text}\n`)
}

test('what the person runs, and what is left to review, outlive crashes of the agent and the page, but no quit', async (t) => {
  const dir = project()
  // The application lists the processes of a terminal before it ends them. On a busy machine, that takes a while.
  const tools = join(dir, '..', 'tools')
  mkdirSync(tools)
  writeFileSync(join(tools, 'ps'), '#!/bin/sh\nsleep 1\nexec /bin/ps "$@"\n', { mode: 0o755 })
  const env = { ...shellOf(dir), KIVO_DATA_DIR: join(dir, '..', 'agent'), PATH: `${tools}:${process.env.PATH}` }
  const kivo = await openProject(t, dir, { env })
  await openTerminal(kivo)
  await kivo.find('prêt>')
  await kivo.type(`echo serveur; ${long(7811)} &\n`)
  await soon('it runs', () => running(long(7811)).length === 1)
  await write(kivo, 'écris README.md Autre chose')
  await kivo.press(button('Autoriser une fois'))
  await kivo.find('À relire')

  await write(kivo, '/essai mourir')
  await kivo.find(button('Rouvrir ce dossier'))
  // A change right after a turn may still count as the agent's. This one must count as the person's.
  await wait(1000)
  writeFileSync(join(dir, 'src/prix.ts'), 'export const prix = 4\n')
  assert.equal(running(long(7811)).length, 1)
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press(button('Retirer : boutique'))
  await kivo.find('Un terminal tourne encore dans ce dossier.')
  await kivo.press({ role: 'link', name: 'boutique' })
  await kivo.find('serveur')
  await kivo.find('À relire')
  await kivo.gone('prix.ts')

  const { view } = await kivo.find(MESSAGE)
  await kivo.system.crash(view.contents)
  await soon('the crash is noticed', () => kivo.log.includes('page du site arrêtée'))
  await kivo.press(button('Ouvrir'))
  await kivo.find('serveur')
  await kivo.find('À relire')
  assert.equal(running(long(7811)).length, 1)

  await write(kivo, '/essai mourir')
  await kivo.find(button('Rouvrir ce dossier'))
  await kivo.key('Ctrl+Q')
  await kivo.answer('Quitter quand même')
  assert.equal(await kivo.ended, 0)
  assert.deepEqual(running(long(7811)), [])
})
