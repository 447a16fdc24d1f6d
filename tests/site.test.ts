/** Tests the development site, because people judge the application by what they see in it. */
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const MESSAGE = { role: 'textbox', name: 'Écrire à Kivo' }
const button = (name: string) => ({ role: 'button', name })
const link = (name: string) => ({ role: 'link', name })

/**
 * Starts the application on a new project and accepts the trust question. A test passes its own
 * home when it needs a path beside the project. The home must not contain "boutique" yet, or
 * mkdirSync throws.
 */
async function startInFolder(
  t: Parameters<typeof startKivo>[0],
  agentWith: string,
  home = newFolder('site'),
): Promise<Running> {
  const folder = join(home, 'boutique')
  mkdirSync(folder)
  const env = { KIVO_DATA_DIR: join(home, 'agent'), KIVO_DEV_WITH: agentWith }
  const { kivo } = await startKivo(t, { args: [`--open-folder=${folder}`], env })
  await kivo.press(button('Faire confiance à ce dossier'))
  return kivo
}

test('whoever uses only the keyboard goes on where they were, and where a search has led them', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.find(MESSAGE)
  await kivo.type('Des vacances\n')
  await kivo.find('Vous avez écrit « Des vacances »')
  await kivo.key('Ctrl+Shift+O')
  await kivo.gone('Vous avez écrit')

  // Typed without pressing the field first: the new conversation must already have the keyboard
  // there.
  await kivo.type('Un')
  await kivo.key('Ctrl+K')
  await kivo.find({ role: 'searchbox' })
  await kivo.type('rien')
  await kivo.key('Escape')
  await kivo.gone({ role: 'searchbox' })
  // Closing the search must give the keyboard back with the cursor after "Un", or the two parts
  // wouldn't join into "Un brouillon".
  await kivo.type(' brouillon')
  await soon('the rest of the draft', async () => (await kivo.find(MESSAGE)).value === 'Un brouillon')

  await kivo.key('Ctrl+K')
  await kivo.find({ role: 'searchbox' })
  // The capitals show that the search ignores case. The line break opens the result.
  await kivo.type('VACANCES\n')
  await kivo.find('Vous avez écrit « Des vacances »')
  await kivo.gone({ role: 'searchbox' })
  await kivo.type('À la mer\n')
  await kivo.find('Vous avez écrit « À la mer »')
  // Seeing both messages proves that the second one went to the conversation that was found, not
  // to a new one.
  await kivo.find('Vous avez écrit « Des vacances »')
  await kivo.key('Ctrl+Shift+O')
  await kivo.gone('Vous avez écrit')
  // The draft belongs to the new conversation and must survive the visit to another one.
  assert.equal((await kivo.find(MESSAGE)).value, 'Un brouillon')
})

test('in the smallest window the sidebar makes room again, and an address signs nobody out', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.press(link('Se connecter'))
  await kivo.type('marie@example.com\n')
  await kivo.find(button('marie@example.com'))
  const [window] = (await kivo.read()).windows
  assert.ok(window)
  // Asks for no size at all, so the window ends up at the smallest one it allows.
  await kivo.place(window.id, { ...window.bounds, width: 0, height: 0 })
  await kivo.gone(link('Réglages'))

  await kivo.key('Ctrl+B')
  await kivo.press(link('Réglages'))
  await kivo.find({ role: 'heading', name: 'Réglages' })
  // Following a link must fold the sidebar away again, since it leaves little room for the page at
  // this size.
  await kivo.gone(link('Réglages'))

  await kivo.key('Ctrl+B')
  await kivo.press(button('marie@example.com'))
  await kivo.press(button('Fermer'))
  // The address is still there after closing, so pressing it the first time signed nobody out.
  await kivo.press(button('marie@example.com'))
  await kivo.press(button('Se déconnecter'))
  await kivo.find(link('Se connecter'))
})

test('a long answer keeps its pace, and leaves a person who reads further up where they are', async (t) => {
  const home = newFolder('site')
  const kivo = await startInFolder(t, 'quick no-list', home)
  await kivo.press(MESSAGE)
  await kivo.type('/essai longue-reponse\n')
  await kivo.find('Essai terminé.')
  assert.ok((await kivo.find('Essai terminé.')).free, 'the newest is in sight')
  assert.match((await kivo.find({ role: 'combobox', name: 'Sessions' })).text, /longue-reponse/)

  // The agent works until the person has scrolled up.
  await kivo.type('lance until [ -e ../up ]; do sleep 0.1; done\n')
  await kivo.press(button('Autoriser'))
  await kivo.press(MESSAGE)
  await kivo.type('/essai inconnu\n')
  await kivo.find('Votre message partira dès que Kivo aura fini.')
  await kivo.scroll('Ligne 960 sur')
  // Written only after the scroll, so the waiting message and its answer arrive while the person
  // is reading further up.
  writeFileSync(join(home, 'up'), '')
  await kivo.find('Essais possibles')
  assert.ok((await kivo.find('Ligne 960 sur')).free, 'what the person reads stays in sight')
})

test('a message that is too long stays with the person', async (t) => {
  const kivo = await startInFolder(t, 'quick')
  await kivo.press(MESSAGE)
  await kivo.system.copy({ 'text/plain': 'x'.repeat(2_200_000) })
  await kivo.key('Ctrl+V')
  await kivo.key('Enter')
  await kivo.find('Ce message est trop long pour être envoyé.')
  // Selects the refused text and types over it. This works only if the keyboard is still in the
  // field, and the answer shows that a shorter message gets through.
  await kivo.key('Ctrl+A')
  await kivo.type('/essai inconnu\n')
  await kivo.find('Essais possibles')
})

test('a folder whose agent says nothing can be closed and opened again', async (t) => {
  const kivo = await startInFolder(t, 'silent')
  await kivo.find('Kivo CLI démarre…')
  await kivo.press(button('Fermer le dossier'))
  // This button exists only once the folder is closed, so the text found next comes from a second
  // start.
  await kivo.press(button('Rouvrir ce dossier'))
  await kivo.find('Kivo CLI démarre…')
})

test('a folder in which the agent works is closed only after a question', async (t) => {
  const kivo = await startInFolder(t, 'quick')
  await kivo.press(MESSAGE)
  await kivo.type('/essai silence\n')
  await kivo.find(button('Arrêter'))
  // The refusal comes first, because it must leave the agent at work for the second round.
  // Accepting ends the session.
  for (const [answer, next] of [
    ['Cancel', 'Arrêter'],
    ['OK', 'Rouvrir ce dossier'],
  ] as const) {
    await kivo.press(button('Fermer le dossier'))
    await kivo.answer(answer)
    await kivo.find(button(next))
  }
})
