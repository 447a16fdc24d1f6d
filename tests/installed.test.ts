import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash, X509Certificate } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createRequire } from 'node:module'
import { join, relative } from 'node:path'
import { mock, type TestContext, test } from 'node:test'
import { extractAll } from '@electron/asar'
import { log } from 'electron-builder'
import { startSite } from '../dev/site/server.ts'
import { release } from '../release.config.ts'
import { type Running, start } from '../runtime/control.ts'
import { packResources } from '../scripts/package.ts'
import { appPaths, trayIconPath, windowIconPath } from '../src/main/core/paths.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { button, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const root = join(import.meta.dirname, '..')

/** The folder of a package, its archive unpacked in place: Node alone loads nothing from one. */
async function install(): Promise<string> {
  for (const level of ['info', 'warn'] as const) mock.method(log, level, () => {})
  const resources = await packResources(newFolder('installed'))
  const archive = join(resources, 'app.asar')
  extractAll(archive, `${archive}.all`)
  rmSync(archive)
  renameSync(`${archive}.all`, archive)
  return resources
}

const resources = await install()
const app = join(resources, 'app.asar')

test('a package holds what the application needs, its licences, and nothing of the project or of tests', () => {
  const files = readdirSync(app, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(app, join(entry.parentPath, entry.name)))
  const wanted = /^(?:package\.json|(?:dist|node_modules|assets\/(?:icons|tray))\/.*)$/
  const strange = files.filter((file) => !wanted.test(file) || /\.(?:ts|map|log|pem|env)$/.test(file))
  assert.deepEqual(strange, [])
  for (const needed of [windowIconPath, trayIconPath]) {
    for (const platform of ['linux', 'win32'] as const) assert.ok(existsSync(needed(appPaths(app), platform) ?? ''))
  }
  for (const file of files) {
    const text = readFileSync(join(app, file), 'latin1')
    assert.ok(
      !text.includes('PRIVATE KEY-----') && !text.includes(root),
      `${file} holds a secret or a path of the project`,
    )
  }
  // With all that it loads in turn.
  assert.ok(createRequire(join(app, 'dist/main/index.js'))('electron-updater').AppImageUpdater)
  // Nothing is downloaded to read the text of a capture.
  const { ocr, ocrLicenses } = appPaths(app)
  for (const file of [
    'ocr.html',
    'tesseract-core-simd-lstm.wasm',
    'lang/fra.traineddata.gz',
    'lang/eng.traineddata.gz',
  ]) {
    assert.ok(existsSync(join(ocr, file)), file)
  }
  assert.match(readFileSync(ocrLicenses, 'utf8'), /trained data/)
  const licenses = readFileSync(appPaths(app).licenses, 'utf8')
  for (const file of files.filter((name) => /^node_modules\/(?:@[^/]+\/)?[^/]+\/package\.json$/.test(name))) {
    const { name, version } = JSON.parse(readFileSync(join(app, file), 'utf8'))
    assert.ok(licenses.includes(`\n${name} ${version}\n`), `${name} has no licence`)
  }
})

/** A certificate of one day and its key, for a site that only those trust who are told the key. */
function makeCertificate(): string {
  const args =
    'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 1 -subj /CN=kivo -keyout - -out -'
  return execFileSync('openssl', args.split(' '), { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
}

/**
 * An installed application takes no other site and no other agent than people have: the address of the site leads to
 * the development site, and the development agent lies where Kivo CLI is installed. Whoever starts it closes the welcome.
 */
async function startInstalled(t: TestContext, home: string): Promise<Running> {
  const pem = makeCertificate()
  const site = await startSite({ pem })
  t.after(() => site.close())
  const { publicKey } = new X509Certificate(pem.slice(pem.indexOf('-----BEGIN CERTIFICATE')))
  const key = createHash('sha256').update(publicKey.export({ type: 'spki', format: 'der' }))
  const args = [
    `--host-resolver-rules=MAP ${new URL(release.siteUrl).host} ${new URL(site.origin).host}`,
    `--ignore-certificate-errors-spki-list=${key.digest('base64')}`,
  ]
  mkdirSync(join(home, '.local/bin'), { recursive: true })
  symlinkSync(join(root, 'dev/agent/kivo'), join(home, '.local/bin/kivo'))
  // What the system opens files with.
  mkdirSync(join(home, 'bin'))
  writeFileSync(join(home, 'bin/xdg-open'), '#!/bin/sh\necho "$1" >> "$HOME/opened"\n', { mode: 0o755 })
  const env = {
    LANGUAGE: 'fr_FR',
    HOME: home,
    PATH: `${join(home, 'bin')}:${process.env.PATH}`,
    ELECTRON_FORCE_IS_PACKAGED: 'true',
    KIVOAI_DESKTOP_LOG_STDOUT: '1',
    KIVO_DEV_WITH: 'quick',
  }
  const kivo = await start(t, { main: join(app, 'dist/main/index.js'), args, env, config: join(home, '.config') })
  await kivo.find('Étape 1 sur 6')
  await kivo.frame('close')
  await kivo.gone('Étape 1 sur 6')
  return kivo
}

test('installed, it shows the site and its licences, its agent works in a folder, and it starts with the computer', async (t) => {
  const home = newFolder('home')
  const kivo = await startInstalled(t, home)
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press('Ouvrir un dossier')
  const folder = join(home, 'boutique')
  mkdirSync(folder)
  await kivo.answer('Ouvrir ce dossier', { paths: [folder] })
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('écris idées.md Un filtre par prix\n')
  await kivo.press(button('Autoriser une fois'))
  await soon('the agent writes the file', () => existsSync(join(folder, 'idées.md')))

  // Where a Mac has those of the platform.
  const shipped = join(resources, 'LICENSES.chromium.html')
  writeFileSync(shipped, '')
  await kivo.press(button('Menu'))
  await kivo.choose('Aide', 'À propos de Kivo Desktop')
  await kivo.press('Licences')
  const opened = join(home, 'opened')
  const both = [shipped, appPaths(app).licenses]
  await soon(
    'the licences open',
    () => existsSync(opened) && both.every((file) => readFileSync(opened, 'utf8').includes(`${file}\n`)),
  )
  await kivo.key('Escape')
  await kivo.gone('Licences')

  await kivo.press({ role: 'link', name: 'Réglages' })
  await kivo.press('Kivo Desktop')
  await kivo.press({ role: 'checkbox', name: 'Lancer au démarrage de l’ordinateur' })
  const yes = button('Lancer au démarrage')
  await soon('the yes can be given', async () => (await kivo.find(yes)).enabled)
  // From somewhere else to the button, as a hand does.
  await kivo.point(button('Annuler'))
  await kivo.press(yes)
  const entry = join(home, '.config/autostart/fr.kivoai.desktop.desktop')
  await soon('it starts with the computer', () => existsSync(entry))
  assert.match(readFileSync(entry, 'utf8'), /^Exec="\/.*" --hidden$/m)
  assert.equal(await kivo.quit(), 0)
})

test('installed, it has terminals as long as their module is the one that was shipped', async (t) => {
  const folder = join(newFolder('project'), 'boutique')
  mkdirSync(folder)
  const open = async () => {
    const kivo = await startInstalled(t, newFolder('home'))
    await kivo.press({ role: 'link', name: 'Code' })
    await kivo.press('Ouvrir un dossier')
    await kivo.answer('Ouvrir ce dossier', { paths: [folder] })
    await kivo.press(button('Faire confiance à ce dossier'))
    await kivo.press(button('Terminal'))
    return kivo
  }
  const startShell = async (kivo: Running) => {
    await kivo.press(button('Nouveau terminal'))
    await kivo.point('Cliquez ici pour démarrer le terminal.')
    await kivo.hold()
    await kivo.release()
  }

  const kivo = await open()
  await kivo.find('Aucun terminal')
  await settled()
  await startShell(kivo)
  await kivo.gone('Cliquez ici pour démarrer le terminal.')
  await kivo.type('touch fait\n')
  await soon('the shell works', () => existsSync(join(folder, 'fait')))
  symlinkSync('index.js', join(`${app}.unpacked`, 'node_modules/@lydell/node-pty/autre.js'))
  await startShell(kivo)
  await kivo.find('Le terminal est coupé : des fichiers')
  await kivo.kill()

  const next = await open()
  await next.find('Terminal indisponible')
  await next.find('Le terminal est coupé : des fichiers du terminal de Kivo Desktop ont été modifiés')
})
