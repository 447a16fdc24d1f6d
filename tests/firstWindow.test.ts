import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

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
  await kivo.key('Ctrl+A')
  await kivo.type('ÉTÉ')
  await kivo.press({ role: 'link', name: 'Où en est' })
  await kivo.find('Vous avez écrit « Où en est l’été ? »')

  assert.ok((await kivo.picture()).length > 10_000)
  assert.equal(await kivo.quit(), 0)
})

test('a start with the session shows no window as long as the icon can bring it back', async (t) => {
  const args = ['--hidden']
  const { kivo } = await startKivo(t, { args, env: { KIVOAI_DESKTOP_TRAY: '1' } })
  await kivo.tray('menu')
  await soon('a loaded page', async () => (await kivo.read()).windows.some(({ title }) => title === 'Kivo Desktop'))
  // By then any other first window has shown itself.
  await wait(1700)
  assert.deepEqual(
    (await kivo.read()).windows.map(({ visible }) => visible),
    [false],
  )
  await kivo.choose('Ouvrir Kivo Desktop')
  await kivo.find('Bonjour, que puis-je faire pour vous ?')

  const { kivo: other } = await startKivo(t, { args, refused: ['tray'] })
  await other.find('Bonjour, que puis-je faire pour vous ?')
})
