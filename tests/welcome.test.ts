/*
 * Drives the welcome assistant from start to finish on simulated computers, with agents that are
 * absent, old or broken. newComputer gives a test an empty home folder, a local site and an
 * application built by makeApp, whose release of the agent is signed with a key made for the run.
 * Its begin function starts that application, and may be called again to see what a second start
 * remembers. The last two tests use startKivo instead, as they concern windows and not the
 * installation. Checks look at the screen, at the files in the home folder and at what the
 * installed command prints.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { startSite } from '../dev/site/server.ts'
import { type Running, start } from '../runtime/control.ts'
import { build } from '../scripts/build.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { makeRelease, newSigner, writeRelease } from '../src/main/onboarding/fixture.ts'
import { preferredTargets } from '../src/main/onboarding/kivoRelease.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const project = join(import.meta.dirname, '..')
const button = (name: string) => ({ role: 'button', name })
/**
 * The release below holds an agent for this one target, the first that the application would
 * prefer on the computer running the tests.
 */
const [target = ''] = preferredTargets(process.platform, process.arch)

/** Makes an application that includes the development agent, in a release that this test signs and it trusts. */
async function makeApp(): Promise<string> {
  const app = newFolder('welcome')
  const signer = newSigner()
  const { owner, pem } = signer
  // The build receives the owner and public part of the same signer that signs the release below.
  // With another signer the application would have no reason to accept the agent.
  await build({ dist: join(app, 'dist'), keys: { kivoCli: { keys: [{ owner, pem }] } } })
  cpSync(join(project, 'package.json'), join(app, 'package.json'))
  cpSync(join(project, 'assets'), join(app, 'assets'), { recursive: true })
  // The released agent is a small shell script that hands its arguments on to the development
  // agent of the project.
  const agent = `#!/bin/sh\nexec "${join(project, 'dev/agent/kivo')}" "$@"\n`
  writeRelease(join(app, '.cache/kivo-cli/linux'), makeRelease(signer, '0.7.0', { [target]: agent }))
  return join(app, 'dist/main/index.js')
}

/** Prepares a computer on which the application has never run, with its own home folder. */
async function newComputer(t: TestContext, env: Record<string, string> = {}) {
  const home = newFolder('home')
  const site = await startSite()
  t.after(() => site.close())
  const main = await makeApp()
  // Each call starts the application on the same home, settings and site. The test's own env is
  // spread last, so its entries replace the defaults above it.
  const begin = () =>
    start(t, {
      main,
      config: join(home, '.config'),
      env: {
        ...{ HOME: home, SHELL: '/bin/sh', PATH: '/usr/bin:/bin', LANGUAGE: 'fr_FR', KIVOAI_SITE: site.origin },
        ...{ KIVOAI_DESKTOP_TEST: '1', KIVOAI_DESKTOP_ONBOARDING: '1', KIVOAI_DESKTOP_LOG_STDOUT: '1' },
        KIVO_DEV_WITH: 'quick',
        ...env,
      },
    })
  return { home, begin }
}

/**
 * Reads the record inside the config folder that begin passes on, so it works only for a home from
 * newComputer and once the application has written the file.
 */
const record = (home: string) =>
  JSON.parse(readFileSync(join(home, '.config', 'Kivo Desktop (développement)', 'onboarding.json'), 'utf8'))

test('a new person on a new computer has everything after six steps, and is not asked again', async (t) => {
  const { home, begin } = await newComputer(t)
  const kivo: Running = await begin()
  const step = (n: number) => kivo.find(`Étape ${n} sur 6`)
  await kivo.find('Vous n’êtes pas encore connecté.')
  await kivo.press(button('Se connecter'))
  await kivo.press({ role: 'textbox', name: 'Adresse e-mail' })
  await kivo.type('marie@example.org\n')

  await step(2)
  await kivo.press(button('Installer Kivo CLI'))
  await kivo.find('Kivo CLI 0.7.0 est installé.')
  await kivo.find('C’est fait : ouvrez un nouveau terminal pour vous servir de Kivo CLI.')
  // The login shell gets HOME and nothing else, so it can find kivo only through its profile
  // files, as a newly opened terminal would, and not through a PATH inherited from the test.
  const login = ['-l', '-c', 'kivo --version']
  assert.equal(execFileSync('sh', login, { env: { HOME: home }, encoding: 'utf8' }), 'Kivo CLI 0.7.0\n')
  await kivo.press(button('Continuer'))

  await step(3)
  await kivo.press(button('Relier Kivo CLI'))
  await kivo.press('Autoriser')
  await kivo.find('Kivo CLI est relié au compte camille@kivoai.example.')
  await kivo.press(button('Continuer'))
  await step(4)
  await kivo.press(button('Continuer'))

  await step(5)
  assert.equal(await kivo.system.shortcut('Alt+Space'), true)
  await kivo.find('Une question rapide ?')
  await kivo.key('Escape')
  await kivo.find({ role: 'listitem', name: 'Ouvrir la fenêtre rapide' })
  await kivo.press({ role: 'switch', name: 'Kivo avec ce que j’ai copié' })
  // The switch may take effect a moment after it is pressed, so the shortcut is tried through soon
  // and not asserted at once.
  await soon('the shortcut works', () => kivo.system.shortcut('Alt+Shift+Space'))
  await kivo.find('Une question rapide ?')
  await kivo.key('Escape')
  await kivo.press(button('Continuer'))
  await step(6)
  await kivo.press(button('Terminer'))
  await kivo.gone('Étape 6 sur 6')
  const { seen, steps, finishedAt } = record(home)
  // The comparison is exact: of the six steps, only shortcuts and startup leave an entry in steps.
  // The finishing time differs with each run, so only its type is checked.
  assert.deepEqual([seen, steps, typeof finishedAt], [true, { shortcuts: 'done', startup: 'done' }, 'number'])
  assert.equal(await kivo.quit(), 0)

  // The home is the same, so the record just checked is found again: the main window opens alone,
  // and the assistant comes back only through the help menu.
  const again = await begin()
  await again.find({ role: 'textbox', name: 'Écrire à Kivo' })
  assert.equal((await again.read()).windows.length, 1)
  await again.press({ role: 'button', name: 'Menu' })
  await again.choose('Aide', 'Assistant de bienvenue…')
  await again.find('Étape 1 sur 6')
})

test('an older agent is replaced by the one that the application carries, and the person is told', async (t) => {
  const env = { KIVOAI_DESKTOP_ONBOARDING: '', KIVOAI_DESKTOP_KIVO_AUTO: '1', KIVOAI_DESKTOP_TRAY: '1', CI: '' }
  const { home, begin } = await newComputer(t, env)
  const [bin, older] = [join(home, '.local/bin'), join(home, '.local/share/kivo/versions/0.6.0')]
  for (const folder of [bin, older]) mkdirSync(folder, { recursive: true })
  const agent = `#!/bin/sh\nexec "${join(project, 'dev/agent/kivo')}" --with=version:0.6.0 "$@"\n`
  writeFileSync(join(older, 'kivo'), agent, { mode: 0o755 })
  // The command is a link into a folder named after the version. Running it through the link,
  // before and after, shows which version a person would get.
  symlinkSync(join(older, 'kivo'), join(bin, 'kivo'))
  const version = () => execFileSync(join(bin, 'kivo'), ['--version'], { encoding: 'utf8' })
  assert.equal(version(), 'Kivo CLI 0.6.0\n')

  const kivo = await begin()
  await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })
  // When the setting is switched off and on again, the application looks for an update at once.
  for (const _ of ['off', 'on']) {
    await kivo.tray('menu')
    await kivo.choose('Réglages rapides', 'Mettre à jour Kivo CLI automatiquement')
  }
  // The new version is announced for the next Code session, yet the command in the home folder
  // must already answer with it.
  await kivo.find('Kivo CLI 0.7.0 est installé ; il servira à la prochaine session de Code.')
  assert.equal(version(), 'Kivo CLI 0.7.0\n')
})

test('an agent that the assistant can’t update where it lies, or that does not start, gives way to a new one', async (t) => {
  const folder = newFolder('older')
  const older = `#!/bin/sh\nexec "${join(project, 'dev/agent/kivo')}" --with=version:0.2.9 "$@"\n`
  writeFileSync(join(folder, 'kivo'), older, { mode: 0o755 })
  // The old agent lies outside the home folder and comes first in PATH, so it is the one the
  // assistant finds. The update has to put a new agent elsewhere and prefer that one.
  const { home, begin } = await newComputer(t, { PATH: `${folder}:/usr/bin:/bin` })
  const kivo = await begin()
  await kivo.press(button('Continuer'))
  await kivo.find('Kivo CLI 0.2.9 est installé.')
  await kivo.press(button('Mettre à jour Kivo CLI'))
  await kivo.find('Kivo CLI est passé à la version 0.7.0.')
  await kivo.find('Kivo CLI 0.7.0 est installé.')

  const agent = join(home, '.local/bin/kivo')
  // rmSync throws when nothing is there, so this also proves that the update installed its agent
  // in the home folder. Removing it first matters: writing to an existing path would follow a
  // link, and would not apply the mode.
  rmSync(agent)
  writeFileSync(agent, '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  await kivo.press({ role: 'button', name: 'Menu' })
  await kivo.choose()
  await kivo.press('Étape 2 sur 6')
  // A file that exists but exits with 1 counts as not installed, and the assistant offers a fresh
  // installation.
  await kivo.find('Kivo CLI n’est pas installé.')
  await kivo.press(button('Installer Kivo CLI'))
  await kivo.find('Kivo CLI 0.7.0 est installé.')
})

test('the assistant hides nothing that its window’s owner asks or shows, and follows what happens elsewhere', async (t) => {
  const home = newFolder('home')
  const [bin, folder] = [join(home, '.local/bin'), join(home, 'boutique')]
  for (const dir of [bin, folder]) mkdirSync(dir, { recursive: true })
  const agent = join(bin, 'kivo')
  writeFileSync(agent, `#!/bin/sh\nexec "${join(project, 'dev/agent/kivo')}" "$@"\n`, { mode: 0o755 })
  const { kivo } = await startKivo(t, {
    args: [`--open-folder=${folder}`],
    env: {
      ...{ HOME: home, PATH: '/usr/bin:/bin', KIVOAI_KIVO_BIN: '', KIVO_DEV_WITH: 'quick' },
      ...{ KIVOAI_DESKTOP_ONBOARDING: '1', KIVOAI_DESKTOP_TRAY: '1' },
    },
  })
  // The folder given at the start raises a question of trust. It must be within reach although the
  // assistant is due to open as well.
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.press('Étape 1 sur 6')
  await kivo.press(button('Continuer'))

  await kivo.find('Kivo CLI 0.7.0 est installé.')
  // The agent disappears while the assistant is open. After a visit to the main window, the step
  // must show the new state and not the one it found earlier.
  rmSync(agent)
  const backToMain = async () => {
    await kivo.press(button('Menu'))
    await kivo.choose()
  }
  await backToMain()
  await kivo.press('Étape 2 sur 6')
  await kivo.find('Kivo CLI n’est pas installé.')

  for (const step of [3, 4, 5]) {
    await kivo.press(button('Continuer'))
    await kivo.find(`Étape ${step} sur 6`)
  }
  const copied = { role: 'switch', name: 'Kivo avec ce que j’ai copié' }
  // The switch is off at first, then the setting is changed from the tray. The assistant is not
  // touched in between, so it has to follow by itself.
  assert.equal((await kivo.find(copied)).checked, false)
  await kivo.tray('menu')
  await kivo.choose('Réglages rapides', 'Kivo avec ce que j’ai copié', 'Alt+Maj+Espace')
  await soon('the switch', async () => (await kivo.find(copied)).checked)

  // The quick window stays open in a corner.
  await kivo.system.shortcut('Alt+Space')
  await kivo.find('Une question rapide ?')
  // The quick window is recognised by having no frame.
  const quick = (await kivo.read()).windows.find(({ frame }) => frame === 'none')
  await kivo.place(quick?.id ?? 0, { x: 0, y: 560, width: 420, height: 320 })
  await backToMain()
  // With the assistant still open, the search of the main window must appear, take a press and
  // close on Escape.
  await kivo.key('Ctrl+K')
  await kivo.press({ role: 'searchbox' })
  await kivo.key('Escape')
  await kivo.press(button('Modifier les raccourcis'))
  await kivo.press({ role: 'heading', name: 'Kivo Desktop' })
  // Going back from the settings must return to step 5, so that one more press on Continuer leads
  // to step 6.
  await kivo.key('Alt+Left')
  await kivo.press(button('Continuer'))
  await kivo.find('Étape 6 sur 6')
})

test('the assistant fits on the screen of its owner', async (t) => {
  const env = { ELECTRON_RUNTIME_DISPLAYS: '800x600,1600x1000', KIVOAI_DESKTOP_ONBOARDING: '1' }
  const { kivo } = await startKivo(t, { env })
  const { window } = await kivo.find(button('Continuer'))
  const { x, y, width, height } = window.bounds
  // The window must lie wholly within the first screen, which is 800 by 600; the message shows the
  // bounds if it does not.
  assert.ok(x >= 0 && x + width <= 800 && y >= 0 && y + height <= 600, JSON.stringify({ x, y, width, height }))

  await kivo.frame('close')
  await kivo.gone(button('Continuer'))
  // The assistant is closed by now, so the first window in the list is the main one.
  const [main] = (await kivo.read()).windows
  // On Windows the frame of a maximised window reaches a little beyond its screen.
  await kivo.place(main?.id ?? 0, { x: 792, y: 0, width: 1616, height: 1000 })
  await kivo.press(button('Menu'))
  await kivo.choose('Aide', 'Assistant de bienvenue…')
  // A width of 880 can't fit on the 800 pixels of the first screen, so the assistant was sized for
  // the second. The main window begins at 792, still 8 pixels inside the first screen: its left
  // edge alone would point to the wrong one.
  assert.equal((await kivo.find(button('Continuer'))).window.bounds.width, 880)
})
