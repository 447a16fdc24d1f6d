import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash, X509Certificate } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { startSite } from '../dev/site/server.ts'
import { release } from '../release.config.ts'
import { type Running, start } from '../runtime/control.ts'
import { newFolder } from './folder.ts'
import { soon } from './soon.ts'

const root = join(import.meta.dirname, '..')
const button = (name: string) => ({ role: 'button', name })

/** The application as an installer leaves it, with nothing of the project beside it. */
function install(): string {
  const app = join(newFolder('installed'), 'resources/app.asar')
  cpSync(join(root, 'dist'), join(app, 'dist'), { recursive: true, filter: (file) => !file.endsWith('.map') })
  cpSync(join(root, 'package.json'), join(app, 'package.json'))
  return join(app, 'dist/main/index.js')
}

/** A certificate of one day and its key, for a site that only those trust who are told the key. */
function makeCertificate(): string {
  const args =
    'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 1 -subj /CN=kivo -keyout - -out -'
  return execFileSync('openssl', args.split(' '), { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
}

/**
 * An installed application takes no other site and no other agent than people have: the address of the site leads to
 * the development site, and the development agent lies where Kivo CLI is installed.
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
  const env = {
    LANGUAGE: 'fr_FR',
    HOME: home,
    ELECTRON_FORCE_IS_PACKAGED: 'true',
    KIVOAI_DESKTOP_LOG_STDOUT: '1',
    KIVO_DEV_WITH: 'quick',
  }
  return start(t, { main: install(), args, env, config: join(home, '.config') })
}

test('an installed application shows the site, its agent works in a folder, and it starts with the computer', async (t) => {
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
