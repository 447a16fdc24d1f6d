/*
 * Takes the site through a failed reload, a retry without an answer and a working one, and checks
 * what the window offers each time.
 */
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { startKivo } from './kivo.ts'

const GREETING = 'Bonjour, que puis-je faire pour vous ?'
const RETRY = { role: 'button', name: 'Réessayer' }

test('a server that takes requests and never answers does not hold the window', async (t) => {
  const { kivo, site } = await startKivo(t)
  await kivo.find(GREETING)
  // Breaking the connection makes the reload fail at once.
  site.intercept = (_, response) => {
    response.destroy()
    return true
  }
  await kivo.key('Ctrl+R')
  await kivo.find(RETRY)
  // The request is taken but gets no reply.
  site.intercept = () => true
  await kivo.press(RETRY)
  await kivo.find({ role: 'button', name: 'Reconnexion…' })
  // The window waits 20 s for an answer.
  await wait(10_000)
  await kivo.find(RETRY)
  site.intercept = undefined
  await kivo.press(RETRY)
  await kivo.find(GREETING)
})
