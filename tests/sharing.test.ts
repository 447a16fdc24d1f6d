/*
 * Shares other programs' windows with a page and checks what reaches it. The page reports to its
 * server through /seen/ addresses, and serve() collects these reports and the page loads in one
 * list, in order of arrival. That list is the evidence: "page" alone means that the page was
 * loaded and saw nothing, while "stream" and a colour mean that it received a picture. The tests
 * cover the current request for a screen, two older ones that get the page cut, and a page that
 * changes during the choice.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { test } from 'node:test'
import { createCanvas } from '@napi-rs/canvas'

import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** A page that reports to its server when it sees a shared screen, and then the colour of it. */
const PAGE = `<!doctype html><meta charset="utf-8"><title>Réunion</title><body><script>
  const say = (text) => document.body.append(Object.assign(document.createElement('p'), { textContent: text }))
  const show = async (stream) => {
    // Whoever refuses that is asked again.
    while (!(await fetch('/seen/stream').catch(() => new Promise((done) => setTimeout(done, 20))))) {}
    const video = Object.assign(document.createElement('video'), { srcObject: stream, muted: true })
    await video.play()
    const context = new OffscreenCanvas(1, 1).getContext('2d')
    context.drawImage(video, 0, 0, 1, 1)
    const colour = [...context.getImageData(0, 0, 1, 1).data].slice(0, 3).map((value) => Math.round(value / 255)).join('')
    const answer = await fetch('/seen/' + colour)
    say('Vu : ' + colour + ' ' + answer.status)
    stream.getTracks()[0].stop()
  }
  const button = (name, act) => document.body.append(Object.assign(document.createElement('button'), {
    textContent: name,
    onclick: () => act().then(show).catch((error) => say(name + ' : ' + error.name)),
  }))
  const old = { video: { mandatory: { chromeMediaSource: 'desktop' } } }
  button('Montrer', () => navigator.mediaDevices.getDisplayMedia())
  button('Deux fois', () => {
    navigator.mediaDevices.getDisplayMedia().catch((error) => say('Première : ' + error.name))
    return navigator.mediaDevices.getDisplayMedia()
  })
  button('Ancienne', () => {
    onbeforeunload = (event) => event.preventDefault()
    return navigator.mediaDevices.getUserMedia(old)
  })
  button('Très ancienne', () => new Promise((take, fail) => navigator.webkitGetUserMedia(old, take, fail)))
  onkeydown = ({ key }) => key === 'p' && navigator.mediaDevices.getDisplayMedia().then(show, ({ name }) => say('Touche : ' + name))
</script><a href="/api/apart" target="_blank">À part</a>`

/** Opens another program's window with a single colour. */
async function showOther(kivo: Running, title: string, colour: string, x: number): Promise<void> {
  const canvas = createCanvas(320, 200)
  const context = canvas.getContext('2d')
  context.fillStyle = colour
  context.fillRect(0, 0, 320, 200)
  const file = join(newFolder('picture'), 'window.png')
  writeFileSync(file, canvas.toBuffer('image/png'))
  // At x 20 and 400 with a width of 320, the two windows of the first test don't overlap.
  await kivo.system.openOther(title, file, { x, y: 20, width: 320, height: 200 })
}

/** Serves the page. `pageMs` delays its response. */
function serve(seen: string[], pageMs = 0) {
  return ({ url = '' }: IncomingMessage, response: ServerResponse): boolean => {
    const isPage = url === '/' || url === '/api/apart'
    if (isPage) {
      // Noted when the request arrives, not when the delayed response leaves, so a test can act
      // while the page is still loading.
      seen.push('page')
      setTimeout(() => response.setHeader('Content-Type', 'text/html').end(PAGE), pageMs)
    } else if (url.startsWith('/seen/')) {
      seen.push(url.slice('/seen/'.length))
      response.end()
    }
    // True means that the request is dealt with here, even if the response follows later.
    return isPage || url.startsWith('/seen/')
  }
}

test('a page sees the window that the person chose, and nothing without their click', async (t) => {
  const seen: string[] = []
  const { kivo } = await startKivo(t, { intercept: serve(seen) })
  await showOther(kivo, 'Facture', '#ff0000', 20)
  await showOther(kivo, 'Photos', '#0000ff', 400)

  // A key doesn't count as a click.
  await kivo.press({ role: 'button', name: 'Montrer' })
  await kivo.press({ role: 'button', name: 'Annuler' })
  await kivo.find('Montrer : NotAllowedError')
  await kivo.type('p')
  await kivo.find('Touche : NotAllowedError')
  assert.match(kivo.log, /partage d’écran refusé : sans clic de la personne dans la page/)

  await kivo.press({ role: 'button', name: 'Montrer' })
  await kivo.find('Que voulez-vous partager ?')
  const screen = await kivo.find({ role: 'option', name: 'Écran entier' })
  // The screen and the windows must be offered in the same view.
  assert.equal(screen.view.contents, (await kivo.find({ role: 'option', name: 'Facture' })).view.contents)
  // The application's own window bears the page's title and must not be on offer. The options are
  // already shown here, so its absence means something.
  await kivo.gone({ role: 'option', name: 'Réunion' })
  await kivo.gone('Avec le son de l’ordinateur')
  // The last choice counts. Facture is pure red, so each channel divided by 255 gives 1, 0, 0 and
  // the page says 100. Photos would give 001.
  await kivo.press({ role: 'option', name: 'Photos' })
  await kivo.press({ role: 'option', name: 'Facture' })
  await kivo.press({ role: 'button', name: 'Partager' })
  await kivo.find('Vu : 100 200')

  // Only one question is shown at a time, and Escape refuses it.
  await kivo.press({ role: 'button', name: 'Deux fois' })
  // The page reports its second request under this name. It fails at once, while the question of
  // the first stays open.
  await kivo.find('Deux fois : NotAllowedError')
  await kivo.find({ role: 'option', name: 'Photos' })
  await kivo.key('Escape')
  await kivo.find('Première : NotAllowedError')
  await kivo.gone({ role: 'option', name: 'Photos' })
  // Only the one accepted share left reports. The refused requests added nothing.
  assert.deepEqual(seen, ['page', 'stream', '100'])
})

test('a page that takes the older road to the screen is cut before it sees anything, and comes back', async (t) => {
  const seen: string[] = []
  const { kivo } = await startKivo(t, { intercept: serve(seen) })
  // The last round repeats the first in a window opened by the page's link, because a window of
  // its own must be cut and reloaded too.
  for (const [name, apart] of [
    ['Ancienne', false],
    ['Très ancienne', false],
    ['Ancienne', true],
  ] as const) {
    if (apart) {
      await kivo.press('À part')
      await soon('a window of its own', async () => (await kivo.read()).windows.at(-1)?.title === 'Réunion')
    }
    await kivo.press({ role: 'button', name })
    await kivo.find('Que voulez-vous partager ?')
    // Emptied in place, because serve() holds this same array. Without this, the loads from before
    // would end the wait below too early.
    seen.length = 0
    await kivo.press({ role: 'button', name: 'Partager' })
    await soon('the page is back', () => seen.length > 0)
    // A page whose end is reported late is loaded a second time.
    assert.deepEqual([...new Set(seen)], ['page'], name)
  }
  const notices = (await kivo.read()).notices.map(({ title }) => title)
  // One notice for each round, and none for anything else.
  assert.deepEqual(notices, Array(3).fill('Partage d’écran arrêté'))

  // The reloaded page may ask again.
  await kivo.press({ role: 'button', name: 'Montrer' })
  await kivo.press({ role: 'button', name: 'Partager' })
  await kivo.find('Vu :')
})

test('a cut page that goes on can send nothing of what it sees, and is loaded anew whatever it wants', async (t) => {
  // This entry point replaces the call that ends a page's process, so that it does nothing or acts
  // late.
  const main = join(import.meta.dirname, 'sharing/main.ts')
  // The page's process may still end, even while the page is being reloaded.
  const ends = ['', '290', '310', '330']
  // Each story has its own application and its own list, so they can run side by side.
  const stories = ends.map(async (ENDS_AFTER_MS) => {
    const seen: string[] = []
    // The page takes 500 ms to arrive, longer than the longest of the delays above, so a late end
    // can fall into the reload.
    const { kivo } = await startKivo(t, { main, intercept: serve(seen, 500), env: { ENDS_AFTER_MS } })
    await kivo.press({ role: 'button', name: 'Ancienne' })
    seen.length = 0
    await kivo.press({ role: 'button', name: 'Partager' })
    await soon('the page is loaded anew', () => seen.length > 0)
    // This page asks by the current way and is still waiting for an answer, so the list must hold
    // nothing but page loads. A "stream" here would come from the page that was cut.
    await kivo.press({ role: 'button', name: 'Montrer' })
    assert.deepEqual([...new Set(seen)], ['page'], ENDS_AFTER_MS)
    // Only a process that never ends is sure to need the forced reload. With a late end, either
    // way back is accepted.
    if (!ENDS_AFTER_MS) assert.match(kivo.log, /page rechargée de force/)
    await kivo.press({ role: 'button', name: 'Partager' })
    await kivo.find('Vu :')
  })
  await Promise.all(stories)
})

test('a page that changes while the person chooses gets nothing', async (t) => {
  const seen: string[] = []
  const { kivo } = await startKivo(t, { intercept: serve(seen) })
  await kivo.press({ role: 'button', name: 'Montrer' })
  await kivo.find({ role: 'option', name: 'Écran entier' })
  seen.length = 0
  // Ends the page's process while the question, which is in a view of its own, stays open.
  await kivo.system.crash((await kivo.find({ role: 'button', name: 'Montrer' })).view.contents)
  await soon('the page is loaded again', () => seen.length === 1)
  // The old choice can still be confirmed, but it was made for a page that is gone.
  await kivo.press({ role: 'button', name: 'Partager' })
  await soon('the refusal', () => kivo.log.includes('partage d’écran refusé : la page a changé pendant le choix'))
  assert.deepEqual(seen, ['page'])
})
