/*
 * Replaces the site's page with one that records and refuses to be left, then calls the functions
 * exported by commands/main.ts in place of the tray, the captures and the recording light. What
 * the page shows tells whether each call reached it.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** A page that shows requests for meeting notes, and that asks to stay after the person has clicked in it. */
const PAGE = `<!doctype html><title>Réunion</title><button onclick="textContent = 'Enregistre'">Enregistrer</button>
<p id="said"></p>
<script>
  addEventListener('beforeunload', (event) => event.preventDefault())
  addEventListener('kivoai-desktop-meeting', () => { said.textContent = 'Notes de réunion demandées' })
</script>`

test('a recording page is told, out of the picture while one is taken, and stopped whatever it wants', async (t) => {
  const { kivo, site } = await startKivo(t, { main: join(import.meta.dirname, 'commands', 'main.ts') })
  await kivo.find({ role: 'textbox' })
  site.intercept = ({ url }, response) => {
    if (url === '/') response.setHeader('Content-Type', 'text/html; charset=utf-8').end(PAGE)
    // True only for the page itself, which has been answered here.
    return url === '/'
  }
  await kivo.key('Ctrl+R')
  await kivo.press('Enregistrer')
  await kivo.call('askForNotes')
  await kivo.find('Notes de réunion demandées')

  await kivo.key('Ctrl+N')
  const seen = async () => (await kivo.read()).windows.filter(({ visible, state }) => visible && state !== 'minimized')
  await soon('two windows', async () => (await seen()).length === 2)
  // A window that the person minimized must stay so after the picture, hence one window back and
  // not two.
  await kivo.frame('minimize')
  await kivo.call('beginPicture')
  assert.deepEqual(await seen(), [])
  await kivo.call('endPicture')
  await soon('one window back', async () => (await seen()).length === 1)
  await kivo.find('Enregistre')

  await kivo.call('stopRecording')
  // The button has its first text again, so the page was loaded anew despite its beforeunload
  // handler.
  await kivo.find('Enregistrer')
})
