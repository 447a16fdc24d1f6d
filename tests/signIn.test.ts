/*
 * Follows a sign-in from a page to the browser and back. A small script stands in for the browser
 * and writes the address it receives to a file. The test then launches the application with the
 * return address, and the page shows the result of its pending call.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const PAGE = `<!doctype html><title>Compte</title><button onclick="signIn()">Se connecter</button> <p id="said"></p>
<script>
  const signIn = async () => { said.textContent = JSON.stringify(await KivoAI.openAuthSession('https://compte.example/?a=1')) }
</script>`

test('a sign-in goes on in the browser and comes back to the page that asked for it', async (t) => {
  const folder = newFolder('browser')
  const opened = join(folder, 'opened')
  // This program replaces the person's browser.
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nprintf %s "$1" > ${opened}\n`, { mode: 0o755 })
  // The folder comes first in PATH, so its xdg-open is found before the system's.
  const { kivo, site } = await startKivo(t, { env: { PATH: `${folder}:${process.env.PATH}` } })
  await kivo.find({ role: 'textbox' })
  site.intercept = ({ url }, response) => {
    if (url === '/') response.setHeader('Content-Type', 'text/html; charset=utf-8').end(PAGE)
    return url === '/'
  }
  await kivo.key('Ctrl+R')
  await kivo.press('Se connecter')
  // Gives an empty text until the script has run, so the wait can go on instead of failing.
  const address = () => {
    try {
      return readFileSync(opened, 'utf8')
    } catch {
      return ''
    }
  }
  await soon('the browser', () => address() === 'https://compte.example/?a=1')
  assert.equal(await kivo.system.launch('kivoai://app-relay?code=abc'), 0)
  await kivo.find('{"outcome":"return","url":"kivoai://app-relay?code=abc"}')
  // Neither the code nor the query of the address may end up in the log.
  assert.doesNotMatch(kivo.log, /code=abc|a=1/)
})
