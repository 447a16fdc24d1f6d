import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { createServer, type ViteDevServer } from 'vite'
import type { Running } from '../runtime/control.ts'
import { systemBrowser } from './browser.ts'
import { button, openProject, project } from './panels/folder.ts'
import { soon } from './soon.ts'

const ADDRESS = { role: 'textbox', name: 'Adresse à montrer' }

/** A real development server, which tells its pages of every change. */
async function develop(t: TestContext, root: string, port = 0): Promise<{ server: ViteDevServer; port: number }> {
  const server = await createServer({
    root,
    configFile: false,
    logLevel: 'silent',
    server: { port: port || 5173, strictPort: port > 0 },
    optimizeDeps: { noDiscovery: true },
  })
  await server.listen()
  t.after(() => server.close())
  const address = server.httpServer?.address()
  assert.ok(typeof address === 'object' && address)
  return { server, port: address.port }
}

async function show(kivo: Running, target: string): Promise<void> {
  await kivo.press(ADDRESS)
  await kivo.type(`${target}\n`)
}

/** A preview that has only just appeared or moved shows nothing to others yet. */
const still = () => wait(800)

test('a page is seen beside the conversation while it is being built', async (t) => {
  const dir = project({
    'index.html': '<title>Boutique</title><a href="/aide.html">Aide</a><script type="module" src="/main.js"></script>',
    'aide.html':
      '<title>Aide</title><p>Appelez-nous</p><a href="http://localhost:1/" target="_blank">Autre serveur</a>',
    'main.js': 'document.body.append("Trois articles")\n',
    'notes.html': '<p>Un fichier du dossier</p>',
    'prix.html': '<p>Dix euros</p>',
  })
  const { server, port } = await develop(t, dir)
  const browser = systemBrowser()
  const kivo = await openProject(t, dir, { env: browser.env })
  await kivo.press(button('Aperçu'))
  await show(kivo, `localhost:${port}`)
  await kivo.find(`localhost:${port}`)
  await kivo.press(button('Ouvrir dans l’aperçu'))
  await kivo.find('Trois articles')
  writeFileSync(join(dir, 'main.js'), 'document.body.append("Quatre articles")\n')
  await kivo.find('Quatre articles')

  await kivo.press({ role: 'link', name: 'Aide' })
  await kivo.find('Appelez-nous')
  await kivo.press({ role: 'link', name: 'Autre serveur' })
  await soon('the other server opens in the browser', () => browser.opened().includes('http://localhost:1/'))
  await kivo.press(button('Précédent'))
  await kivo.find('Quatre articles')
  await still()
  await kivo.press(button('Image'))
  await kivo.find({ role: 'img', name: 'Aperçu 20' })
  await kivo.press(button('Navigateur'))
  await soon('the page opens in the browser', () => browser.opened().includes(`http://localhost:${port}/`))

  // The server ends, and comes back.
  await server.close()
  await kivo.press(button('Recharger'))
  await kivo.find('Rien ne répond à cette adresse.')
  await develop(t, dir, port)
  await kivo.press(button('Recharger'))
  await kivo.find('Quatre articles')
  await kivo.gone('Rien ne répond à cette adresse.')

  for (const [file, text] of [
    ['notes.html', 'Un fichier du dossier'],
    ['aide.html', 'Appelez-nous'],
    ['prix.html', 'Dix euros'],
  ] as const) {
    await show(kivo, file)
    await kivo.find(text)
  }
  await show(kivo, 'notes.html')
  await kivo.find('Trop d’aperçus ouverts : fermez-en un.')
  await kivo.press(button('Fermer l’aperçu'))
  await kivo.gone('Quatre articles')
  await kivo.picture('/tmp/shots/preview.png')
})
