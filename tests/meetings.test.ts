/*
 * Runs the whole application against a page that records, and checks the light that tells the
 * person so. Each story serves PAGE at the site's root through an intercept, presses its buttons,
 * and reads windows, trays and questions back from the running application. The first follows the
 * light through a second window, the tray and several ways to stop; the second tries to leave
 * during a recording; the third gives a page the computer's sound. Steps build on the state left
 * by earlier ones, so their order matters.
 */
import assert from 'node:assert/strict'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'

import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** A page that records, and asks to stay when it is closed. */
const PAGE = `<!doctype html><meta charset="utf-8"><title>Réunion</title><body><script>
  onbeforeunload = (event) => event.preventDefault()
  for (const [name, act] of Object.entries({
    Enregistrer: () => KivoAI.desktop.meeting.setRecording(true),
    Finir: () => KivoAI.desktop.meeting.setRecording(false),
    Entendre: () => navigator.mediaDevices.getDisplayMedia({ audio: true }).then(
      (stream) => document.body.append('Entendu : ' + stream.getTracks()[0].getSettings().displaySurface),
      (error) => document.body.append('Pas de son : ' + error.name)),
    Treize: async () => { for (let call = 0; call < 13; call++) await KivoAI.desktop.meeting.setRecording(false) },
  })) {
    const button = Object.assign(document.createElement('button'), { textContent: name })
    button.onclick = () => act().catch(({ message }) => document.body.append(message))
    document.body.append(button)
  }
</script>`

test('the light shows wherever the person looks, until the page stops or is stopped', async (t) => {
  let loads = 0
  const intercept = ({ url }: IncomingMessage, response: ServerResponse): boolean => {
    if (url !== '/') return false
    // Later shows that a stop from outside the page reloads it exactly once.
    loads += 1
    response.setHeader('Content-Type', 'text/html').end(PAGE)
    return true
  }
  const { kivo } = await startKivo(t, { intercept })
  const tray = async () => (await kivo.read()).trays[0]
  await kivo.find('Enregistrer')
  // Read before any recording, so that this image serves as the unlit one to compare with.
  const plain = await tray()
  const isLit = (on: boolean) =>
    soon(on ? 'a light' : 'no light', async () => {
      const now = await tray()
      // Image and tooltip must both match the wanted state. With on false, the image must equal
      // the plain one and the text must be absent; a change in only one of them keeps soon
      // waiting.
      return (now?.image !== plain?.image) === on && now?.tooltip.includes('Enregistrement en cours') === on
    })
  await kivo.press('Enregistrer')
  await kivo.find('Enregistrement en cours')
  await isLit(true)
  await kivo.key('Ctrl+N')
  // The new window records nothing, yet must show the light too. Without this wait, the next find
  // might be satisfied by the first window, which is lit already.
  await soon('another window in front', async () => (await kivo.read()).windows[1]?.focused === true)
  await kivo.find('Enregistrement en cours')
  await kivo.frame('close')
  await soon('one window', async () => (await kivo.read()).windows.length === 1)

  await kivo.press('Finir')
  await kivo.gone('Enregistrement en cours')
  await isLit(false)

  // The page doesn't end these recordings itself: the first stop is a button, the second an entry
  // of the tray's menu.
  for (const stop of [
    () => kivo.press({ role: 'button', name: 'Arrêter' }),
    async () => {
      await kivo.tray('menu')
      await kivo.choose('Arrêter l’enregistrement (recharger les pages concernées)')
    },
  ]) {
    await kivo.press('Enregistrer')
    await kivo.find('Enregistrement en cours')
    const before = loads
    await stop()
    await kivo.gone('Enregistrement en cours')
    await isLit(false)
    assert.equal(loads, before + 1)
    await kivo.find('Enregistrer')
  }
  // Thirteen calls in a row are more than are accepted. The refusal rejects the loop, and the
  // button's catch writes its message into the page.
  await kivo.press('Treize')
  await kivo.find('Demande refusée.')
})

test('a recording ends with no window or quit unasked, and its page keeps it from a reload', async (t) => {
  const intercept = ({ url }: IncomingMessage, response: ServerResponse): boolean => {
    if (url === '/') response.setHeader('Content-Type', 'text/html').end(PAGE)
    return url === '/'
  }
  const { kivo } = await startKivo(t, { intercept })
  await kivo.find('Enregistrer')
  await kivo.key('Ctrl+N')
  await soon('another window in front', async () => (await kivo.read()).windows[1]?.focused === true)
  // The second window records, so the first remains to show that the light goes out once the
  // recorder is closed.
  await kivo.press('Enregistrer')
  await kivo.find('Enregistrement en cours')
  for (const [leave, yes] of [
    [() => kivo.frame('close'), 'Fermer quand même'],
    [() => kivo.key('Ctrl+Q'), 'Quitter quand même'],
  ] as const) {
    await leave()
    await soon(yes, async () => {
      const [question] = (await kivo.read()).questions
      return question?.message === 'Une réunion est en cours d’enregistrement' && question.buttons[0] === yes
    })
    // Cancelling keeps both window and recording, on which the next round and the reload below
    // rely.
    await kivo.answer('Annuler')
  }
  await kivo.key('Ctrl+R')
  // A reload that is held back leaves no sign to wait for, so a fixed half second gives a question
  // time to appear before its absence is checked.
  await wait(500)
  assert.deepEqual((await kivo.read()).questions, [])
  await kivo.find('Enregistrement en cours')
  await kivo.frame('close')
  await kivo.answer('Fermer quand même')
  await kivo.gone('Enregistrement en cours')
})

test('a page hears the computer once, after the person’s yes, and the light stays until it is reloaded', async (t) => {
  const intercept = ({ url }: IncomingMessage, response: ServerResponse): boolean => {
    if (url === '/') response.setHeader('Content-Type', 'text/html').end(PAGE)
    return url === '/'
  }
  const { kivo } = await startKivo(t, { intercept, main: join(import.meta.dirname, 'meetings/main.ts') })
  const light = 'Son de l’ordinateur donné à une page de Kivo AI'
  await kivo.find('Entendre')
  // Not awaited here, because the promise settles only after the question is answered.
  const refused = kivo.call('askForSound')
  await kivo.answer('Annuler')
  assert.equal(await refused, 'refused')
  assert.equal(await kivo.call('askForSound'), 'refused', 'nobody is asked again without a click')
  // No recording runs, so the button changes nothing, but pressing it is the click that lets the
  // page ask again.
  await kivo.press('Finir')
  const allowed = kivo.call('askForSound')
  assert.equal(await kivo.call('askForSound'), 'refused', 'one question at a time')
  await kivo.answer('Commencer')
  assert.equal(await allowed, 'yes')
  // The yes alone lights nothing; the light comes when the page takes the sound.
  await kivo.gone(light)

  // The page may see only itself, so the person is not asked what to show.
  await kivo.press('Entendre')
  await kivo.find('Entendu : browser')
  await kivo.find(light)
  // The first capture used up the yes, so this one brings the ordinary choice of what to share,
  // and Escape refuses it.
  await kivo.press('Entendre')
  await kivo.find('Que voulez-vous partager ?')
  await kivo.key('Escape')
  await kivo.find('Pas de son : NotAllowedError')
  // Ending a recording doesn't take back the sound, so the light must stay.
  await kivo.press('Finir')
  await kivo.find(light)
  await kivo.press({ role: 'button', name: 'Éteindre' })
  await kivo.gone(light)
  // A script had added this text, so its disappearance proves that the page was loaded anew.
  await kivo.gone('Entendu : browser')
})
