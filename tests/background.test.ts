/*
 * Checks what the tray, the progress of the window and the notices tell a person who may not be
 * looking at the application. The tests change its state through the functions of
 * background/main.ts, move its clock on with `pass`, and then count notices by their title. Each
 * helper reads the state afresh, so a test must first wait or let time pass before a count means
 * anything.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Running } from '../runtime/control.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const main = join(import.meta.dirname, 'background', 'main.ts')
const FIELD = { role: 'textbox', name: 'Écrire à Kivo' }

async function noticesOf(kivo: Running, title: string): Promise<number> {
  return (await kivo.read()).notices.filter((notice) => notice.title === title).length
}

async function trayOf(kivo: Running): Promise<string> {
  return (await kivo.read()).trays[0]?.tooltip ?? ''
}

test('an answer that is written while the window is closed announces its end and leads to its chat', async (t) => {
  const { kivo } = await startKivo(t, { main, env: { KIVOAI_DESKTOP_TRAY: '1' } })
  const bar = async () => (await kivo.read()).windows[0]?.progress
  await kivo.press(FIELD)
  await kivo.type('Raconte pendant 15 s\n')
  await soon('the tray tells of it', async () => (await trayOf(kivo)).includes('Kivo écrit une réponse'))
  // A missing progress counts as 1 here and as 0 after the 30 seconds, so both checks fail without
  // one.
  assert.ok(((await bar()) ?? 1) < 0.25)
  await kivo.press({ role: 'link', name: 'Nouvelle conversation' })
  await kivo.frame('close')
  await soon('no window', async () => (await kivo.read()).windows.every(({ visible }) => !visible))
  await kivo.call('pass', 30_000)
  assert.ok(((await bar()) ?? 0) > 0.25)

  await soon('the end', async () => !(await trayOf(kivo)).includes('Kivo écrit'))
  assert.equal(await bar(), undefined)
  assert.equal(await noticesOf(kivo, 'Kivo a fini'), 0)
  // The notice does not come at the moment the tray falls silent: the count is still 0 there, and
  // 1 after these 1.5 seconds.
  await kivo.call('pass', 1500)
  assert.equal(await noticesOf(kivo, 'Kivo a fini'), 1)
  await kivo.notice('Kivo a fini')
  await kivo.find('Vous avez écrit « Raconte pendant 15 s »')
  assert.ok((await kivo.read()).windows[0]?.focused)
})

test('the person learns that a closed window is still steered, and of no other that they do not see', async (t) => {
  const { kivo } = await startKivo(t, { main, env: { KIVOAI_DESKTOP_TRAY: '1' } })
  const told = () => noticesOf(kivo, 'Le pilotage à distance continue')
  const looks = async () => (await kivo.call('timesLooked')) as number
  // One more look only shows that the application has asked. The second shows that it came round
  // again after that answer, so a count of 0 notices is not just too early.
  const looked = async () => {
    const before = await looks()
    await soon('two more looks', async () => (await looks()) >= before + 2)
  }
  await kivo.find(FIELD)
  await kivo.call('steer')
  await kivo.find('Téléphone')
  assert.match(await trayOf(kivo), /pilot/i)

  // Windows hidden for a picture and a minimized window are out of sight but not closed, so
  // neither may raise the notice.
  await kivo.call('beginPicture')
  await looked()
  await kivo.call('endPicture')
  await kivo.frame('minimize')
  await looked()
  assert.equal(await told(), 0)

  assert.equal(await kivo.system.launch(), 0)
  await kivo.frame('close')
  await looked()
  assert.equal(await told(), 1)
  await kivo.notice('Le pilotage à distance continue')
  await kivo.find(FIELD)
  await looked()
  await kivo.frame('close')
  await looked()
  // The second close adds no notice, as the same remote control goes on.
  assert.equal(await told(), 1)
})

test('an update is announced only when nothing records a meeting', async (t) => {
  const { kivo } = await startKivo(t, { main })
  await kivo.find(FIELD)
  await kivo.call('record', true)
  await kivo.call('updateReady')
  await kivo.call('pass', 10 * 60_000)
  assert.equal(await noticesOf(kivo, 'Mise à jour prête'), 0)
  // The update was held back and not dropped: once the recording ends, the same ten minutes bring
  // its notice.
  await kivo.call('record', false)
  await kivo.call('pass', 10 * 60_000)
  assert.equal(await noticesOf(kivo, 'Mise à jour prête'), 1)
})
