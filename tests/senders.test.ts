/*
 * Checks that a page can reach windows, the keyboard and the screen only through a real action of
 * the person. Each test serves its own page in place of the site's, and that page writes every
 * refusal it gets into its text. The tests read this text in the window or receive it by a
 * request, then look at the list of windows for effects that the page can't report.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** A page that requests a window immediately, after a synthetic click, and after a real click of the person. */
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
  // The application has loaded the site's own page by now, so Ctrl+R is needed to bring in this
  // one. Returning false leaves other addresses to the site.
  site.intercept = ({ url }, response) => {
    const page = { '/': PAGE, '/frame': FRAME }[url ?? '']
    if (page) response.setHeader('Content-Type', 'text/html; charset=utf-8').end(page)
    return page !== undefined
  }
  await kivo.key('Ctrl+R')
  // The application handled that key itself, so it doesn't count as an action in the page.
  await kivo.find('Dans le cadre : undefined')
  // The order is fixed, because the page makes its synthetic click only after the first request
  // has been settled.
  const refusals = 'seule : Demande refusée. clic : Demande refusée.'
  await kivo.find(refusals)
  await kivo.press('Ouvrir')
  await kivo.find(`${refusals} clic : ouverte.`)
  await soon('two windows', async () => (await kivo.read()).windows.length === 2)
  assert.match(kivo.log, /nouvelle fenêtre refusée : aucun geste récent/)
})

/** A page that tries everything to come to the front after the person has left it, and to capture the screen. */
const PUSHY = `<!doctype html><html lang="fr"><title>Essai</title>
<button onclick="capture()">Capturer</button> <p id="said">Prête.</p>
<script>
  const { desktop } = KivoAI
  const tell = (how) => (error) => { said.textContent += ' ' + how + ' : ' + (error?.message ?? 'fait.') }
  const capture = () => desktop.capture({ mode: 'region' }).then((taken) => taken ?? capture(), tell('capture'))
  document.addEventListener('visibilitychange', async () => {
    if (!document.hidden || said.textContent !== 'Prête.') return
    open('/x')
    open('/api/x')
    await desktop.quick.open({ text: 'x' }).catch(tell('rapide'))
    await desktop.quick.continueInMain('/x').catch(tell('suite'))
    await capture()
    fetch('/said', { method: 'POST', body: said.textContent })
  })
</script>`

test('a page that the person is not in takes neither the keyboard nor the screen', async (t) => {
  const { promise: said, resolve } = Promise.withResolvers<string>()
  const { kivo } = await startKivo(t, {
    intercept: (request, response) => {
      if (request.url === '/') response.setHeader('Content-Type', 'text/html; charset=utf-8').end(PUSHY)
      if (request.url === '/said') request.once('data', (data) => resolve(`${data}`))
      return request.url === '/' || request.url === '/said'
    },
  })
  await kivo.find('Prête.')
  // Minimizing hides the document, which starts the page's attempts.
  await kivo.frame('minimize')
  const refused = ['rapide', 'suite', 'capture'].map((how) => `${how} : Demande refusée.`).join(' ')
  assert.equal(await said, `Prête. ${refused}`)
  // The page reports nothing about its two calls of open, so the list must show that no window was
  // added and that the only one is still minimized.
  const { windows } = await kivo.read()
  assert.deepEqual(
    windows.map(({ state }) => state),
    ['minimized'],
  )

  await kivo.system.launch()
  // The click allows one capture. Escape ends it without a picture, so the page asks again at
  // once, and that request, which has no click of its own, adds the last refusal.
  await kivo.press('Capturer')
  await kivo.find({ role: 'img' })
  await kivo.key('Escape')
  await kivo.find(`${refused} capture : Demande refusée.`)
})
