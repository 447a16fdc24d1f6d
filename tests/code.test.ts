/*
 * Runs the whole application on throwaway git projects and follows a folder through its life:
 * opened, trusted, worked in by an agent, left, found again, moved on the disk and taken off the
 * list. The stories act through the page as a person does. They watch the agents from outside: the
 * application's log gives the process ids, and the system tells which of them still run. An ended
 * agent stays in that list, so its length tells how many were started and its values tell how many
 * are left.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { settled } from './panels/folder.ts'
import { soon } from './soon.ts'

/** How long the application uses what it knows of a folder before it checks it again. */
const CHECKED_AGAIN_MS = 5000
const MESSAGE = { role: 'textbox', name: 'Écrire à Kivo' }
const button = (name: string) => ({ role: 'button', name })

/** Makes a project with a history, in its own folder. */
function project(name = 'boutique'): string {
  const home = newFolder('code')
  const dir = join(home, name)
  mkdirSync(dir)
  writeFileSync(join(dir, 'liste.ts'), '// TODO: filtrer par prix\nexport const produits = []\n')
  // A commit needs a name and an address. Given here, they make the commit work on a machine where
  // git has no configuration.
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', dir, '-c', 'user.name=a', '-c', 'user.email=a@b', ...args])
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'Début')
  return dir
}

/** Returns the process ids of the agents that the application has started. */
function pids(kivo: Running): number[] {
  // The last number of each line is the process id: "Kivo CLI démarré x 4321" gives 4321. The ids
  // come in the order of the starts, and those of ended agents remain.
  return [...kivo.log.matchAll(/Kivo CLI démarré \S+ (\d+)/g)].map(([, pid]) => Number(pid))
}

/** Returns for each agent whether it still runs. */
function agents(kivo: Running): boolean[] {
  return pids(kivo).map((pid) => {
    try {
      // Signal 0 reaches no process. The call returns true when the process exists and throws when
      // it is gone, which the catch turns into false.
      return process.kill(pid, 0)
    } catch {
      return false
    }
  })
}

async function openFolder(kivo: Running, dir: string): Promise<void> {
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press('Ouvrir un dossier')
  await kivo.answer('Ouvrir ce dossier', { paths: [dir] })
}

test('from a folder to a result: the agent works where the person lets it', async (t) => {
  const dir = project()
  const env = { KIVO_DATA_DIR: join(dir, '..', 'agent'), KIVO_DEV_WITH: 'quick' }
  const { kivo } = await startKivo(t, { env })
  await kivo.press('Se connecter')
  await kivo.press({ role: 'textbox', name: 'Adresse e-mail' })
  await kivo.type('marie@example.com\n')
  await kivo.find('marie@example.com')

  await openFolder(kivo, dir)
  await kivo.press(button('Pas maintenant'))
  await kivo.find('Kivo ne travaille pas dans un dossier sans votre accord.')
  // An empty list, not [false]: without the person's trust no agent was even started.
  assert.deepEqual(agents(kivo), [])
  await kivo.press(button('Faire confiance à ce dossier'))
  // The button that brings up this question and the one that answers it have the same name, so the
  // story waits for the question between the two presses.
  await kivo.find('Ce dossier vient-il d’une source de confiance ?')
  await kivo.press(button('Faire confiance à ce dossier'))

  await kivo.press(MESSAGE)
  await kivo.type('Fais le point\n')
  await kivo.find('Créer des fichiers')
  const notes = join(dir, 'POINT-DU-PROJET.md')
  assert.equal(existsSync(notes), false, 'nothing is written before the person agrees')
  await kivo.press(button('Autoriser une fois'))
  await kivo.find('git status --short')
  assert.match(readFileSync(notes, 'utf8'), /liste\.ts:1 : filtrer par prix/)
  await kivo.press(button('Refuser'))
  await kivo.find('Je n’ai pas vérifié l’état du dossier.')

  await kivo.press(MESSAGE)
  await kivo.type('lance sleep 60\n')
  await kivo.press(button('Autoriser une fois'))
  await kivo.press(button('Arrêter'))
  await kivo.find('Arrêté.')
  // Stopping ends the agent's turn, not its process.
  assert.deepEqual(agents(kivo), [true])

  // A reloaded page has no connection to the previous agents.
  await kivo.key('Ctrl+R')
  // The joined text is "false" only when exactly one agent was started and it has ended. A second
  // agent would give "false,true".
  await soon('the agent gone', () => agents(kivo).join() === 'false')
  await kivo.press(button('Ouvrir'))
  await kivo.press({ role: 'combobox', name: 'Sessions' })
  // The page gets the sessions late, and typing chooses only among those that it has.
  await kivo.press({ role: 'option', name: 'Fais le point' })
  await kivo.find('Je n’ai pas vérifié l’état du dossier.')

  await kivo.press({ role: 'combobox', name: 'Mode d’autorisation' })
  await kivo.type('Auto\n')
  await kivo.press(button('Passer en Autonome'))
  await kivo.press(MESSAGE)
  await kivo.type('écris idées.md Un filtre par prix\n')
  // No permission is pressed before this: in the mode chosen above, the agent writes the file
  // without asking.
  await kivo.find('idées.md est écrit.')
  assert.equal(readFileSync(join(dir, 'idées.md'), 'utf8'), 'Un filtre par prix\n')
  assert.equal(await kivo.quit(), 0)
  // The first agent ended with the reload. The second one, started when the session was opened
  // again, must end when the application quits.
  assert.deepEqual(agents(kivo), [false, false])
})

test('signing in ends no agent, and leads back to it', async (t) => {
  const { kivo } = await startKivo(t, { args: [`--open-folder=${project()}`], env: { KIVO_DEV_WITH: 'quick' } })
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.press(MESSAGE)
  await kivo.type('lis liste.ts\n')
  await kivo.find('Il commence ainsi')
  await kivo.press({ role: 'link', name: 'Se connecter' })
  await kivo.press({ role: 'textbox', name: 'Adresse e-mail' })
  await kivo.type('marie@example.com\n')
  await kivo.find(button('marie@example.com'))
  await kivo.find('Il commence ainsi')
  // Still one entry, and true: the answer above comes from the same agent, not from one started
  // after the sign-in.
  assert.deepEqual(agents(kivo), [true])
})

test('an agent that the person leaves while it starts, or with a message that waits, goes on when they come back', async (t) => {
  const dir = project()
  const env = { KIVO_DATA_DIR: join(dir, '..', 'agent'), KIVO_DEV_WITH: 'quick' }
  const { kivo } = await startKivo(t, { env, args: [`--open-folder=${dir}`] })
  const lookElsewhere = async () => {
    await kivo.system.openUrl('kivoai://new')
    await kivo.find('Bonjour, que puis-je faire pour vous ?')
  }
  const comeBack = async () => {
    await kivo.press({ role: 'link', name: 'Code' })
    await kivo.press({ role: 'link', name: 'boutique' })
  }
  await kivo.press(button('Faire confiance à ce dossier'))
  // Nothing is awaited after the press that gives the trust, so the person leaves while the agent
  // may still be starting.
  await lookElsewhere()
  await comeBack()
  await kivo.press(MESSAGE)
  // Each line is a message of its own. The first one leads to a request for permission, so the
  // second has to wait until that is answered.
  await kivo.type('/essai plus-tard\n/essai liste\n')
  await kivo.press(button('Refuser'))
  await lookElsewhere()
  await comeBack()
  // The answer to the second message, which was still to come when the person left.
  await kivo.find('Essais possibles')
})

test('a folder from outside opens where it disturbs no agent, and what can’t be opened is told', async (t) => {
  const [dir, other] = [project(), project('blog')]
  const { kivo } = await startKivo(t, { args: [`--open-folder=${dir}`], env: { KIVO_DEV_WITH: 'quick' } })
  // The person has opened the folder outside the page, so the question needs no click in the page.
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.find(MESSAGE)
  const windows = async () => (await kivo.read()).windows.filter((window) => window.visible).length

  await kivo.system.launch(`--open-folder=${other}`)
  await kivo.find({ role: 'heading', name: 'blog' })
  // The first window has a running agent, so the other folder gets a window of its own.
  assert.equal(await windows(), 2)
  await kivo.press(button('Pas maintenant'))
  // Another spelling of the first folder's path. It must lead to the window that already shows
  // this folder, not open a third one.
  await kivo.system.launch(`--open-folder=${dir}/.git/..`)
  await soon('the first window in front', async () => (await kivo.read()).windows.at(-1)?.id === 1)
  // The second folder was not trusted, so the only agent is that of the first, and opening its
  // folder again has neither ended it nor started another.
  assert.deepEqual([await windows(), agents(kivo)], [2, [true]])

  // The link lies inside a project and has a harmless name. Only the place it leads to shows that
  // it is the root of the disk.
  symlinkSync('/', join(dir, 'tout'))
  for (const [folder, why] of [
    [join(dir, 'tout'), 'Choisissez un dossier de projet, pas la racine d’un disque.'],
    [join(dir, 'liste.ts'), 'Ce chemin n’est pas un dossier.'],
  ]) {
    await kivo.system.launch(`--open-folder=${folder}`)
    await soon('the reason', async () => (await kivo.read()).questions[0]?.detail === why)
    // The question must be gone before the next folder is tried, because the wait above looks at
    // the first open question only.
    await kivo.answer('OK')
  }

  // When the application is killed, the agent's input closes and the agent ends by itself.
  const [agent = 0] = pids(kivo)
  // The agent's parent is the application. SIGKILL can't be caught, so the application gets no
  // chance to end its agents itself.
  process.kill(Number(execFileSync('ps', ['-o', 'ppid=', '-p', String(agent)])), 'SIGKILL')
  await kivo.ended
  await soon('no agent left', () => agents(kivo).join() === 'false')
})

test('folders that are opened at once from outside get a window each', async (t) => {
  const names = ['boutique', 'blog']
  const { kivo } = await startKivo(t, { env: { KIVO_DEV_WITH: 'quick' } })
  await kivo.find(MESSAGE)
  // The launches don't wait for each other, so the second folder can arrive while the first is
  // still being opened.
  await Promise.all(names.map((name) => kivo.system.launch(`--open-folder=${project(name)}`)))
  for (const name of names) {
    await kivo.find({ role: 'heading', name })
  }
  // Two windows, not three: the one open from the start takes one of the folders.
  assert.equal((await kivo.read()).windows.filter((window) => window.visible).length, 2)
})

test('a person who looks elsewhere is told when the agent waits and when it is done, and led there', async (t) => {
  const dir = project()
  const { kivo } = await startKivo(t, { env: { KIVO_DATA_DIR: join(dir, '..', 'agent'), KIVO_DEV_WITH: 'quick' } })
  await openFolder(kivo, dir)
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.press(MESSAGE)
  await kivo.type('lance ls\n')
  await kivo.press(button('Refuser'))
  assert.deepEqual((await kivo.read()).notices, [], 'the person had it before them')
  /** Stops the agent while the person acts, so that it neither asks nor ends before they look elsewhere. */
  const beforeAgent = async (act: () => Promise<void>) => {
    // Without an agent, NaN makes process.kill throw. A 0 would instead stop the process group of
    // the test itself.
    const [agent = Number.NaN] = pids(kivo)
    process.kill(agent, 'SIGSTOP')
    await act()
    process.kill(agent, 'SIGCONT')
  }

  await kivo.press(MESSAGE)
  await beforeAgent(async () => {
    await kivo.type('/essai plus-tard\n')
    // The window is minimized before the agent goes on, so its request comes when the person no
    // longer sees the page.
    await kivo.frame('minimize')
  })
  await kivo.notice('Kivo attend votre autorisation · boutique')
  await beforeAgent(async () => {
    await kivo.press(button('Autoriser une fois'))
    await kivo.press({ role: 'link', name: 'Nouvelle conversation' })
    await kivo.frame('minimize')
  })
  await kivo.notice('Kivo a fini · boutique')
  // The page showed a new conversation when the window was minimized. Nothing but the notice has
  // led back to the folder since.
  await kivo.find('Essai terminé.')
})

test('an installed application keeps the settings of tests from its agent', async (t) => {
  const home = newFolder('home')
  const agent = join(home, '.local/bin/kivo')
  mkdirSync(dirname(agent), { recursive: true })
  writeFileSync(agent, '#!/bin/sh\nenv > "$HOME/seen"\necho "Kivo CLI 0.7.0"\n', { mode: 0o755 })
  // ELECTRON_FORCE_IS_PACKAGED makes Electron report the application as packaged, and HOME leads
  // it to the agent written above.
  const env = { ELECTRON_FORCE_IS_PACKAGED: 'true', HOME: home, KIVO_BASE_URL: 'http://localhost', KIVO_TEXT: 'été' }
  const { kivo } = await startKivo(t, { main: join(import.meta.dirname, 'code/main.ts'), env })
  await kivo.call('agentStatus')
  const seen = readFileSync(join(home, 'seen'), 'utf8').match(/^(?:KIVO_|XDG_CONFIG_HOME).*/gm)
  // KIVO_BASE_URL and XDG_CONFIG_HOME must be missing. KIVO_TEXT stays, which shows that the
  // name's beginning alone doesn't remove a variable, and its accent must arrive intact.
  assert.deepEqual(seen, ['KIVO_TEXT=été'])
})

test('the list of folders follows what happens to them on the disk', async (t) => {
  const dir = project()
  const { kivo } = await startKivo(t)
  await openFolder(kivo, dir)
  await kivo.press(button('Pas maintenant'))
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press(button('Copier le chemin : boutique'))
  await kivo.find('Copié')
  await kivo.press({ role: 'link', name: 'Nouvelle conversation' })
  await kivo.press(MESSAGE)
  await kivo.key('Ctrl+V')
  // Pasting into the message shows what the clipboard really holds.
  await soon('the path', async () => (await kivo.find(MESSAGE)).value === dir)

  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press({ role: 'link', name: 'boutique' })
  await kivo.press(button('Fichiers'))
  await kivo.press({ role: 'treeitem', name: 'liste.ts' })
  await kivo.find('filtrer par prix')
  await settled()
  await kivo.press('filtrer par prix')
  await kivo.type('jamais enregistré')

  renameSync(dir, `${dir}-2`)
  // Before this time has passed, the list may still show the folder as it was before the move.
  await wait(CHECKED_AGAIN_MS)
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press({ role: 'link', name: 'boutique · introuvable' })
  // The folder is gone from its path, yet the text typed into its file is still there.
  await kivo.find('jamais enregistré')
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press(button('Retrouver : boutique'))
  await kivo.answer('Ouvrir ce dossier', { paths: [`${dir}-2`] })
  await kivo.press(button('Pas maintenant'))
  // What was never saved came along.
  await kivo.find('jamais enregistré')
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press(button('Retirer : boutique-2'))
  await kivo.gone('boutique-2')
  // Taking a folder off the list leaves it on the disk.
  assert.ok(existsSync(`${dir}-2`))
})
