/*
 * Starts the application and follows one conversation from the greeting to the echoed message,
 * then finds it again by search and quits, which must give exit code 0.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startKivo } from './kivo.ts'

test('the first window shows the site, takes a message and closes', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.find('Bonjour, que puis-je faire pour vous ?')
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('Où en est l’été ?')
  await kivo.press('Envoyer')
  await kivo.find('Vous avez écrit « Où en est l’été ? »')

  await kivo.press({ role: 'link', name: 'Nouvelle conversation' })
  await kivo.press({ role: 'button', name: 'Rechercher' })
  await kivo.type('rien de tel')
  await kivo.find('Aucune conversation ne contient ces mots.')
  // The selection lets the new text replace the failed search; “ÉTÉ” must then match “été”.
  await kivo.key('Ctrl+A')
  await kivo.type('ÉTÉ')
  await kivo.press({ role: 'link', name: 'Où en est' })
  await kivo.find('Vous avez écrit « Où en est l’été ? »')

  assert.ok((await kivo.picture()).length > 10_000)
  assert.equal(await kivo.quit(), 0)
})
