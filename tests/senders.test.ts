import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** Asks for a window at once, again with a click that it makes up, and when the person clicks. */
const PAGE = `<!doctype html><html lang="fr"><title>Essai</title>
<button onclick="ask('clic')">Ouvrir</button> <p id="said"></p> <iframe src="/frame"></iframe>
<script>
  const ask = (how) => KivoAI.desktop.openWindow('/code').then(
    () => { said.textContent += how + ' : ouverte. ' },
    (error) => { said.textContent += how + ' : ' + error.message + ' ' })
  ask('seule').then(() => document.querySelector('button').click())
</script>`
const FRAME = `<!doctype html><p id="has"></p><script>has.textContent = 'Dans le cadre : ' + typeof KivoAI</script>`

test('a page gets a window only when the person clicks, and its frames get nothing', async (t) => {
  const { kivo, site } = await startKivo(t)
  await kivo.find({ role: 'textbox' })
  site.intercept = ({ url }, response) => {
    const page = { '/': PAGE, '/frame': FRAME }[url ?? '']
    if (page) response.setHeader('Content-Type', 'text/html; charset=utf-8').end(page)
    return page !== undefined
  }
  await kivo.key('Ctrl+R')
  // The application kept that key for itself, so nothing was done in the page.
  await kivo.find('Dans le cadre : undefined')
  const refusals = 'seule : Demande refusée. clic : Demande refusée.'
  await kivo.find(refusals)
  await kivo.press('Ouvrir')
  await kivo.find(`${refusals} clic : ouverte.`)
  await soon('two windows', async () => (await kivo.read()).windows.length === 2)
  assert.match(kivo.log, /nouvelle fenêtre refusée : aucun geste récent/)
})
