/*
 * Packs the application once, then checks the content of the package and drives it as an installed
 * program. The tests share the extracted folder, so what one of them changes there stays for the
 * next: the terminal test adds a link to a module, and the update test rebuilds `dist` with its
 * own keys. `startInstalled` gives each start a development site and a prepared home folder. The
 * tests then work through the visible French labels and look for the effects in files and in the
 * log.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, sign, X509Certificate } from 'node:crypto'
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
import { type DevSite, startSite } from '../dev/site/server.ts'
import { release } from '../release.config.ts'
import { type Running, start } from '../runtime/control.ts'
import { build } from '../scripts/build.ts'
import { packResources } from '../scripts/package.ts'
import { signatureLine } from '../scripts/updateFeed.ts'
import { appPaths, trayIconPath, windowIconPath } from '../src/main/core/paths.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { LINK_HANDLER_NAME } from '../src/main/system/desktopEntry.ts'
import { button, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const root = join(import.meta.dirname, '..')

/** Packs the application and extracts its archive in place, because Node can't load files from an archive. */
async function install(): Promise<string> {
  // Silences two levels of the packer's log; its errors still appear.
  for (const level of ['info', 'warn'] as const) mock.method(log, level, () => {})
  const resources = await packResources(newFolder('installed'))
  const archive = join(resources, 'app.asar')
  // The archive is extracted under another name and then replaced, so `app.asar` becomes a folder
  // and paths through it stay valid. The extraction must come before the removal, because it reads
  // the archive.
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
  // A file must match this list and also avoid the endings below. So `dist/main/index.js` passes,
  // `dist/main/index.js.map` fails by its ending, and a `README.md` at the top fails because no
  // folder allows it.
  const wanted = /^(?:package\.json|(?:dist|node_modules|assets\/(?:icons|tray))\/.*)$/
  const strange = files.filter((file) => !wanted.test(file) || /\.(?:ts|map|log|pem|env)$/.test(file))
  assert.deepEqual(strange, [])
  for (const needed of [windowIconPath, trayIconPath]) {
    // The icons of both platforms are checked, whichever one runs the test.
    for (const platform of ['linux', 'win32'] as const) assert.ok(existsSync(needed(appPaths(app), platform) ?? ''))
  }
  for (const file of files) {
    // Latin-1 turns every byte into one character, so binary files can be searched for these texts
    // too.
    const text = readFileSync(join(app, file), 'latin1')
    assert.ok(
      !text.includes('PRIVATE KEY-----') && !text.includes(root),
      `${file} holds a secret or a path of the project`,
    )
  }
  assert.deepEqual(readdirSync(join(resources, '..')), ['resources'], 'no empty program beside it')
  const { desktopName } = JSON.parse(readFileSync(join(app, 'package.json'), 'utf8'))
  assert.equal(desktopName, LINK_HANDLER_NAME, 'the desktop finds the application’s entry')
  // This also loads all dependencies of the package.
  assert.ok(createRequire(join(app, 'dist/main/index.js'))('electron-updater').AppImageUpdater)
  // The text recognition must not need a download.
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
    // The line breaks on both sides demand a whole line. Without them, version 1.2.3 would also be
    // found in 1.2.30.
    assert.ok(licenses.includes(`\n${name} ${version}\n`), `${name} has no licence`)
  }
})

/** Makes a certificate for one day, with its key. Only a browser that is told to trust the key accepts the site. */
function makeCertificate(): string {
  // Key and certificate both go to the standard output, so one text holds the two. The arguments
  // are split at spaces, so none of them may contain one.
  const args =
    'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 1 -subj /CN=kivo -keyout - -out -'
  return execFileSync('openssl', args.split(' '), { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
}

/**
 * Starts an installed application, which accepts only the real site and agent. So the site's address is mapped to the
 * development site, and the development agent is placed where Kivo CLI is installed. The caller must close the welcome
 * assistant.
 */
async function startInstalled(
  t: TestContext,
  home: string,
  { intercept, env: more }: { intercept?: DevSite['intercept']; env?: Record<string, string> } = {},
): Promise<Running> {
  const pem = makeCertificate()
  const site = await startSite({ pem })
  site.intercept = intercept
  t.after(() => site.close())
  // Skips whatever precedes the certificate in the text. The browser's switch expects the SHA-256
  // hash of the public key in its SPKI form, written in base64.
  const { publicKey } = new X509Certificate(pem.slice(pem.indexOf('-----BEGIN CERTIFICATE')))
  const key = createHash('sha256').update(publicKey.export({ type: 'spki', format: 'der' }))
  // The rules are an array inside a template, which joins them with a comma, as in `MAP a c,MAP b
  // c`. Both addresses of the release lead to the same development site.
  const args = [
    `--host-resolver-rules=${[release.siteUrl, release.updateUrl].map((url) => `MAP ${new URL(url).host} ${new URL(site.origin).host}`)}`,
    `--ignore-certificate-errors-spki-list=${key.digest('base64')}`,
  ]
  mkdirSync(join(home, '.local/bin'), { recursive: true })
  symlinkSync(join(root, 'dev/agent/kivo'), join(home, '.local/bin/kivo'))
  // The program with which the system opens files.
  mkdirSync(join(home, 'bin'))
  // Writes each opened path as a line into `opened` in the home folder, where the test of the
  // licences reads it. Its folder comes first in `PATH`, so it is found before the system's
  // program.
  writeFileSync(join(home, 'bin/xdg-open'), '#!/bin/sh\necho "$1" >> "$HOME/opened"\n', { mode: 0o755 })
  // `more` comes last, so a test can replace any of these values.
  const env = {
    LANGUAGE: 'fr_FR',
    HOME: home,
    PATH: `${join(home, 'bin')}:${process.env.PATH}`,
    ELECTRON_FORCE_IS_PACKAGED: 'true',
    KIVOAI_DESKTOP_LOG_STDOUT: '1',
    KIVO_DEV_WITH: 'quick',
    ...more,
  }
  const kivo = await start(t, { main: join(app, 'dist/main/index.js'), args, env, config: join(home, '.config') })
  // The assistant must have appeared before it can be closed, and must be gone before a test
  // presses anything behind it.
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

  // On macOS, the licences of the platform are in this place.
  const shipped = join(resources, 'LICENSES.chromium.html')
  // An empty file is enough, as the test checks which paths are opened and not what they contain.
  writeFileSync(shipped, '')
  await kivo.press(button('Menu'))
  await kivo.choose('Aide', 'À propos de Kivo Desktop')
  await kivo.press('Licences')
  const opened = join(home, 'opened')
  const both = [shipped, appPaths(app).licenses]
  // The two paths may arrive in either order. Until the first one does, `opened` doesn't exist and
  // reading it would throw.
  await soon(
    'the licences open',
    () => existsSync(opened) && both.every((file) => readFileSync(opened, 'utf8').includes(`${file}\n`)),
  )
  await kivo.key('Escape')
  await kivo.gone('Licences')

  await kivo.press({ role: 'link', name: 'Réglages' })
  await kivo.press('Kivo Desktop')
  // Used twice: first while the entry can't be written, then when it can.
  const tickAndConfirm = async () => {
    await kivo.press({ role: 'checkbox', name: 'Lancer au démarrage de l’ordinateur' })
    const yes = button('Lancer au démarrage')
    // The button can be visible before it accepts a press.
    await soon('the yes can be given', async () => (await kivo.find(yes)).enabled)
    // The pointer must come from elsewhere to the button.
    await kivo.point(button('Annuler'))
    await kivo.press(yes)
    await kivo.gone(yes)
  }
  const entry = join(home, '.config/autostart/fr.kivoai.desktop.desktop')
  // A folder at the place of the entry makes writing the file fail, whatever the rights of the
  // user.
  mkdirSync(entry, { recursive: true })
  await tickAndConfirm()
  await soon('the entry cannot be written', () => kivo.log.includes('lancement au démarrage non modifié'))
  rmSync(entry, { recursive: true })
  // The page must show that the setting is still off. Otherwise this would turn it off, without a question.
  await tickAndConfirm()
  await soon('it starts with the computer', () => existsSync(entry))
  assert.match(readFileSync(entry, 'utf8'), /^Exec="\/.*" --hidden$/m)
  assert.equal(await kivo.quit(), 0)
})

test('installed, it has terminals as long as their module is the one that was shipped', async (t) => {
  // Both starts open this same folder, but each has a new home folder, so the question of trust
  // comes up again.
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
  // The file appears in `folder`, which shows that the shell runs and also that it started in the
  // opened folder.
  await kivo.type('touch fait\n')
  await soon('the shell works', () => existsSync(join(folder, 'fait')))
  // The link points to a file that was shipped, so it brings no new code, just one more name in
  // the module's folder. The running application must notice it at the next terminal, although the
  // first one worked.
  symlinkSync('index.js', join(`${app}.unpacked`, 'node_modules/@lydell/node-pty/autre.js'))
  await startShell(kivo)
  await kivo.find('Le terminal est coupé : des fichiers')
  await kivo.kill()

  // The link is still there, so a new start must report the terminal as unavailable before one is
  // asked for.
  const next = await open()
  await next.find('Terminal indisponible')
  await next.find('Le terminal est coupé : des fichiers du terminal de Kivo Desktop ont été modifiés')
})

test('an update takes the place of the AppImage, and starts when the old version has ended', async (t) => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const id = 'test-updates'
  const keys = { [id]: publicKey.export({ type: 'spki', format: 'der' }).toString('base64') }
  // Puts the public key of this test into the shared application, so that it accepts the list
  // signed below.
  await build({ dist: join(app, 'dist'), keys: { updates: { keys } } })

  const home = newFolder('home')
  const image = join(home, 'kivo-desktop-0.1.0-linux-x86_64.AppImage')
  // This script plays the new version. It notes its start in UTC with milliseconds, to be compared
  // with the log of the old one.
  const next = Buffer.from('#!/bin/sh\ndate -u +%FT%T.%3NZ >> "$HOME/started"\n')
  writeFileSync(image, 'old', { mode: 0o755 })
  const file = 'kivo-desktop-linux-x86_64.AppImage'
  const sha512 = createHash('sha512').update(next).digest('base64')
  // JSON is also valid YAML, so this text can be served as `latest-linux.yml`. Hash and size must
  // belong to exactly the bytes of `next`.
  const list = JSON.stringify({ version: '9.0.0', files: [{ url: file, sha512, size: next.length }] })
  // The signature covers the exact text of `list`, so the list has to be served unchanged. Ed25519
  // takes no separate digest, hence the `null`.
  const feed: Record<string, string | Buffer> = {
    'latest-linux.yml': list,
    'latest-linux.yml.sig': signatureLine(id, sign(null, Buffer.from(list), privateKey)),
    [file]: next,
  }
  const intercept: DevSite['intercept'] = ({ url = '' }, response) => {
    // Removes the folder and the query, so `/desktop/latest-linux.yml?a=1` becomes
    // `latest-linux.yml`. The result tells whether the request was answered here.
    const content = feed[url.replace(/^\/desktop\/|\?.*/g, '')]
    if (content !== undefined) response.end(content)
    return content !== undefined
  }
  const autostart = join(home, '.config/autostart/fr.kivoai.desktop.desktop')
  mkdirSync(join(autostart, '..'), { recursive: true })
  // An entry left by an AppImage at another place. The start must correct the path in `Exec` and
  // keep `--hidden` and the line it doesn't know.
  writeFileSync(autostart, '[Desktop Entry]\nExec="/before/Kivo.AppImage" --hidden\nX-KDE-autostart-after=panel\n')
  const env = { APPIMAGE: image, XDG_CACHE_HOME: join(home, '.cache'), XDG_DATA_HOME: join(home, 'data') }
  const kivo = await startInstalled(t, home, { intercept, env })
  assert.equal(
    readFileSync(autostart, 'utf8'),
    `[Desktop Entry]\nExec="${image}" --hidden\nX-KDE-autostart-after=panel\n`,
  )
  const links = readFileSync(join(home, 'data/applications', LINK_HANDLER_NAME), 'utf8')
  assert.ok(existsSync(/^Icon=(.*)$/m.exec(links)?.[1] ?? ''))

  await kivo.press(button('Menu'))
  await kivo.choose('Aide', 'Vérifier les mises à jour')
  await kivo.answer('OK')
  const update = button('Redémarrer pour mettre à jour')
  await kivo.find(update)
  // Without the image at its place the update can't go ahead. The application must say so and keep
  // running, which the quick question then shows.
  renameSync(image, `${image}.moved`)
  await kivo.press(update)
  await kivo.notice('Mise à jour pas prête')
  assert.equal(await kivo.system.launch('--kivoai-task=quick'), 0, 'a further start is still handed over')
  await kivo.find('Une question rapide ?')
  await kivo.key('Escape')

  renameSync(`${image}.moved`, image)
  await kivo.press(update)
  assert.equal(await kivo.ended, 0)
  const started = join(home, 'started')
  // The shell creates the file before `date` writes to it, so its existence alone isn't enough.
  await soon('the new version starts', () => existsSync(started) && readFileSync(started, 'utf8') !== '')
  const [, end = ''] = /^(\S+) INFO fermeture : fin/m.exec(kivo.log) ?? []
  // Times of this form sort as text in the order of time: `10:00:00.250Z` comes after
  // `10:00:00.249Z`. The line break in `started` makes an equal time count as later.
  assert.ok(end !== '' && readFileSync(started, 'utf8') > end, `${readFileSync(started, 'utf8')} and ${end}`)
  // The new version lies under the old file name, so whatever pointed to that path still works.
  assert.deepEqual(readFileSync(image), next)
})
