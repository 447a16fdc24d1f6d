/*
 * Starts the application with a main script that also exports `signIn`, then ends the sign-in once
 * by closing its window and once by accepting.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

test('the agent is linked in a window of its own, and closing that window gives up', async (t) => {
  const { kivo } = await startKivo(t, { main: join(import.meta.dirname, 'agentSignIn', 'main.ts') })
  await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })
  const windows = async () => (await kivo.read()).windows.length
  for (const [act, outcome] of [
    [() => kivo.frame('close'), false],
    [() => kivo.press('Autoriser'), true],
  ] as const) {
    // The promise is awaited only after the act, because the act is what settles it. Waiting for
    // the second window to go lets the next round count from one again.
    const signedIn = kivo.call('signIn')
    await kivo.find('Autoriser Kivo CLI')
    assert.equal(await windows(), 2)
    await act()
    assert.equal(await signedIn, outcome)
    await soon('its window gone', async () => (await windows()) === 1)
  }
})
