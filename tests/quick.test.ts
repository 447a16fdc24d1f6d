/*
 * Tests the quick window: how it is called up and hidden, where it opens, and how it takes files,
 * copied content and dictation. Each test starts its own application with startKivo, and several
 * replace answers of its site through intercept to delay, redirect or break the page. The shortcut
 * shows the window and also hides it, so the tests keep track of its state and wait for unseen
 * before calling it up again. Texts found may belong to either window, which is why some steps
 * first wait for the keyboard focus.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { REPEAT_GAP_MS } from '../src/main/app/dictationGesture.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import type { Settings } from '../src/shared/core/settings.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const FIELD = { role: 'textbox', name: 'Écrire à Kivo' }

type Kivo = Awaited<ReturnType<typeof startKivo>>['kivo']

/** Returns the quick window, which is the only one without a system frame. */
async function quickWindow(kivo: Kivo) {
  return (await kivo.read()).windows.find(({ frame }) => frame === 'none')
}

/**
 * A window that doesn't exist and one that is hidden both count as not seen.
 */
async function isSeen(kivo: Kivo): Promise<boolean> {
  return (await quickWindow(kivo))?.visible === true
}

/** Presses a shortcut again. Without the pause, it would count as still held. */
async function pressAgain(kivo: Kivo, keys: string): Promise<void> {
  await wait(REPEAT_GAP_MS)
  await kivo.system.shortcut(keys)
}

const unseen = (kivo: Kivo) => soon('no quick window', async () => !(await isSeen(kivo)))

/** Makes a settings folder that contains these settings of the application. */
function settled(settings: Partial<Settings>): string {
  // The settings must be on disk before the application starts, so callers pass the returned
  // folder to startKivo as config. The file lies one level deeper, in the application's own
  // folder.
  const config = newFolder('quick')
  const folder = join(config, 'Kivo Desktop (développement)')
  mkdirSync(folder)
  writeFileSync(join(folder, 'settings.json'), JSON.stringify(settings))
  return config
}

test('the quick window comes from everywhere, keeps what was written, and goes on in a main window', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.find(FIELD)
  await kivo.system.shortcut('Alt+Space')
  await kivo.find('Une question rapide ?')
  // Typing before the window has the focus would put the letters into the main window, whose field
  // has the same name.
  await soon('the keyboard', async () => (await quickWindow(kivo))?.focused === true)
  await kivo.type('Bon')
  await kivo.key('Escape')
  await unseen(kivo)

  await kivo.tray('menu')
  await kivo.choose('Fenêtre rapide')
  await kivo.find('Une question rapide ?')
  // Together with Bon from before, this must give Bonjour, although the window was hidden in
  // between.
  await kivo.type('jour')
  // The window is visible here, so the same shortcut hides it.
  await pressAgain(kivo, 'Alt+Space')
  await unseen(kivo)
  await kivo.press({ role: 'button', name: 'Menu' })
  await kivo.choose('Fichier', 'Fenêtre rapide')
  await kivo.find('Une question rapide ?')
  await kivo.key('Ctrl+W')
  await unseen(kivo)
  // The application is already running. The second start passes its task on and ends with code 0.
  assert.equal(await kivo.system.launch('--kivoai-task=quick'), 0)
  await kivo.find('Une question rapide ?')
  // While the quick window's page is busy, the field of the main window is found.
  await soon('the whole word', async () => (await kivo.find(FIELD)).value === 'Bonjour')

  await kivo.type('\n')
  // The line break has sent the text. The answer is then looked for with the quick window hidden,
  // so it must be in the main window.
  await kivo.press('Continuer dans la fenêtre principale')
  await unseen(kivo)
  await kivo.find('Vous avez écrit « Bonjour »')

  const mine = { role: 'heading', name: 'Vous' }
  // The double click selects the word, and the right click opens the menu for that selection. The
  // text arrives with a space behind it, ready for more words.
  await kivo.press(mine, { clicks: 2 })
  await kivo.press(mine, { button: 'right' })
  await kivo.choose('Demander à Kivo AI')
  await soon('the selected text', async () => (await kivo.find(FIELD)).value === 'Vous ')
  await kivo.key('Escape')
  await unseen(kivo)

  // The quick window is hidden, so it doesn't keep the application running.
  await kivo.frame('close')
  assert.equal(await kivo.ended, 0)
})

test('the quick window opens where the person is, or where they put it, and comes back after a crash', async (t) => {
  const config = newFolder('quick')
  // The second screen is smaller than the first, so a place calculated for the wrong one gives
  // different numbers.
  const env = { ELECTRON_RUNTIME_DISPLAYS: '1440x900,1280x800' }
  const { kivo, site } = await startKivo(t, { config, env })
  await kivo.find(FIELD)
  const [main] = (await kivo.read()).windows
  assert.ok(main)
  // Works only while the window is hidden, because the shortcut would otherwise hide it. The
  // bounds are read after the page's text is found, when the window has its place.
  const opensAt = async () => {
    await pressAgain(kivo, 'Alt+Space')
    await kivo.find('Une question rapide ?')
    const { x, y, width, height } = (await quickWindow(kivo))?.bounds ?? {}
    return [x, y, width, height]
  }
  // The main window moves to the given screen, and the pointer is then put on it. Screen 1 starts
  // at x = 1440, the width of screen 0.
  const personIsOn = async (display: 0 | 1) => {
    await kivo.place(main.id, { x: 1440 * display + 20, y: 20, width: 900, height: 700 })
    await kivo.point('Réglages')
  }
  await personIsOn(1)
  // The window is centred across the screen: (1280 - 680) / 2 = 300, added to the screen's start
  // at 1440. Its top is at 16 percent of the height: 800 × 0.16 = 128.
  assert.deepEqual(await opensAt(), [1440 + 300, 128, 680, 560])
  await kivo.key('Escape')
  await unseen(kivo)
  await personIsOn(0)
  // The same calculation on the first screen gives (1440 - 680) / 2 = 380 and 900 × 0.16 = 144.
  assert.deepEqual(await opensAt(), [380, 144, 680, 560])

  const quick = await quickWindow(kivo)
  assert.ok(quick)
  await kivo.place(quick.id, { x: 40, y: 60, width: 500, height: 400 })
  const saved = () => readFileSync(join(config, 'Kivo Desktop (développement)', 'settings.json'), 'utf8')
  // The place is written to the settings a little after the move. Waiting for it here means that
  // the crash can't come first.
  await soon('its place is kept', () => /"quickBounds":\s*\{\s*"x":\s*40\b/.test(saved()))
  await kivo.system.crash(quick.views[0]?.contents ?? 0)
  // The window is still visible after its page has crashed, so this press hides it.
  await pressAgain(kivo, 'Alt+Space')
  await unseen(kivo)
  await personIsOn(1)
  // The person is on the second screen, but the place they chose on the first one takes
  // precedence, size included.
  assert.deepEqual(await opensAt(), [40, 60, 500, 400])

  // Without its page, the window must still hide, and load the page when it is available again.
  site.intercept = ({ url }, response) => {
    if (url === '/quick') response.destroy()
    return url === '/quick'
  }
  // Returning true from intercept means that the request is dealt with. The connection is cut for
  // /quick alone, and this reload runs into it.
  await kivo.key('Ctrl+R')
  await soon('a failed load', () => /fenêtre rapide : chargement en échec -\d+ \S+ \S+\/quick\n/.test(kivo.log))
  await kivo.key('Escape')
  await unseen(kivo)
  site.intercept = undefined
  // The bounds don't matter here. What counts is that the text of the page is found again.
  await opensAt()
})

test('files come from every side, and what cannot come is told', async (t) => {
  const folder = newFolder('files')
  const file = (name: string, content = 'x') => {
    writeFileSync(join(folder, name), content)
    return join(folder, name)
  }
  const large = file('film.mp4')
  // Growing the file this way writes no content. Its 33 MB are just above the limit of 32 MB per
  // file.
  truncateSync(large, 33 * 1024 * 1024)
  const away = join(folder, 'ailleurs.txt')
  // The link lies in a local folder but points to a network path, so the refusal has to consider
  // where it leads.
  symlinkSync('/net/server/share/a.txt', away)

  const { kivo } = await startKivo(t, { args: ['--attach', file('devis.pdf')] })
  await kivo.find({ role: 'button', name: 'devis.pdf' })
  await soon('the main window', async () => (await kivo.read()).windows.every(({ visible }) => visible))
  assert.equal((await quickWindow(kivo))?.focused, true, 'the main window leaves the keyboard where it is')

  // Six of these seven must be refused, for five different reasons, as the two programs share one.
  // The last, with spaces and accents in its name, must still arrive, so one bad file doesn't stop
  // the others.
  const given = [large, away, join(folder, 'gone.txt'), file('outil.exe'), file('jeu.sh'), folder, file('é t é.csv')]
  assert.equal(await kivo.system.launch(...given.flatMap((path) => ['--attach', path])), 0)
  await kivo.find({ role: 'button', name: 'é t é.csv' })
  await kivo.find('Trop volumineux : 32 Mo par fichier, 64 Mo en tout.')
  await kivo.find('Les fichiers du réseau ne peuvent pas être joints d’ici.')
  await kivo.find('Un élément n’a pas pu être lu.')
  await kivo.find('Les dossiers ne peuvent pas être joints.')
  await kivo.find('Les programmes ne peuvent pas être joints.')

  // When several files are dropped on the icon together, they arrive one by one, but without a pause between them.
  const dropped = Array.from({ length: 12 }, (_, at) => file(`${at + 1}.txt`))
  await Promise.all(dropped.map((path) => kivo.system.openFile(path)))
  await kivo.find('Dix fichiers au plus à la fois.')
  await kivo.find({ role: 'button', name: '10.txt' })
  // This comes after the notice and the tenth file, when the refused ones have been dealt with.
  await kivo.gone({ role: 'button', name: '11.txt' })
  await kivo.press(FIELD)
  await kivo.type('Lis-les\n')
  await kivo.find('[devis.pdf]')
})

test('signed out, the quick window keeps what it is given until the person has signed in', async (t) => {
  const folder = newFolder('files')
  const [quote, terms] = ['devis.pdf', 'conditions.pdf'].map((name) => join(folder, name))
  assert.ok(quote && terms)
  for (const path of [quote, terms]) writeFileSync(path, 'x')
  let signedIn = false
  const { kivo } = await startKivo(t, {
    args: ['--attach', quote],
    // Until the sign-in, both start pages lead to /auth. The request that signs in only sets the
    // flag and returns false, so the site still answers it as usual.
    intercept: ({ url, method }, response) => {
      if (url === '/api/session' && method === 'POST') signedIn = true
      if (signedIn || !['/', '/quick'].includes(url ?? '')) return false
      response.writeHead(302, { Location: '/auth' }).end()
      return true
    },
  })
  const signIn = { role: 'textbox', name: 'Adresse e-mail' }
  await soon('the quick window', async () => (await quickWindow(kivo))?.focused === true)
  await kivo.find(signIn)
  await kivo.system.launch('--attach', terms)
  // The sign-in page shows no attachments, so the log has to tell that both were received: one
  // from the start and one from the second launch.
  await soon('both files', () => kivo.log.match(/fichiers vers Kivo : 1 joint/g)?.length === 2)
  await kivo.press(signIn)
  // The address is left half written on purpose. It later shows whether hiding and showing the
  // window reloaded the page.
  await kivo.type('moi@')
  // Escape closes a dialog of the page, and only then hides the window.
  await kivo.key('Ctrl+K')
  await kivo.find({ role: 'searchbox' })
  await kivo.key('Escape')
  await kivo.gone({ role: 'searchbox' })
  assert.equal(await isSeen(kivo), true)
  // The window may lie over what the person needs to read for the sign-in.
  await kivo.key('Escape')
  await unseen(kivo)
  await kivo.system.shortcut('Alt+Space')
  await soon('the quick window', async () => (await quickWindow(kivo))?.focused === true)
  // A reload would begin now.
  await wait(500)
  await soon('the address so far', async () => (await kivo.find(signIn)).value === 'moi@')
  // This completes the address and sends it. The files given before the sign-in must then appear
  // on the page that follows.
  await kivo.type('exemple.fr\n')
  await kivo.find({ role: 'button', name: 'devis.pdf' })
  await kivo.find({ role: 'button', name: 'conditions.pdf' })
  assert.equal((await quickWindow(kivo))?.focused, true)

  // The person signs out and in again in the main window. Meanwhile the quick window is hidden and shows the sign-in
  // page.
  signedIn = false
  await kivo.key('Ctrl+R')
  await soon('the page for signing in', async () => (await quickWindow(kivo))?.title === 'Se connecter · Kivo AI')
  await kivo.key('Escape')
  await unseen(kivo)
  // Nothing reloads the hidden window here. Showing it must be enough to replace the sign-in page
  // with the real one.
  signedIn = true
  await pressAgain(kivo, 'Alt+Space')
  await kivo.find('Une question rapide ?')
})

/** A page for the quick window that gives its conversation an address, as many sites do. */
const TALK = `<!doctype html><html lang="fr"><title>Essai</title>
<button onclick="history.pushState(null, '', '/c/1')">Demander</button> <p id="said"></p>
<script>addEventListener('kivoai-desktop-shown', () => { said.textContent = location.pathname + ' est de retour' })</script>`

test('a conversation with its own address stays in the quick window, and learns when it is shown', async (t) => {
  const { kivo } = await startKivo(t, {
    intercept: ({ url }, response) => {
      // Both addresses give the same page, since a reload in the conversation asks for /c/1 and no
      // longer for /quick.
      const isTalk = url === '/quick' || url === '/c/1'
      if (isTalk) response.setHeader('Content-Type', 'text/html; charset=utf-8').end(TALK)
      return isTalk
    },
  })
  await kivo.find(FIELD)
  await kivo.system.shortcut('Alt+Space')
  await kivo.press('Demander')
  // The first round checks the address that the page set by itself, the second the same address
  // after a real load.
  for (const isReloaded of [false, true]) {
    if (isReloaded) {
      await kivo.key('Ctrl+R')
      // The reload empties the line, so the text found afterwards comes from a new event and not
      // from the first round.
      await kivo.gone('/c/1 est de retour')
      await kivo.find('Demander')
    }
    await kivo.key('Escape')
    await unseen(kivo)
    await pressAgain(kivo, 'Alt+Space')
    await kivo.find('/c/1 est de retour')
  }
})

test('what was copied comes along, unless it is a secret, and the page has it only with a yes', async (t) => {
  const config = settled({ clipboardShortcut: 'Alt+V' })
  const { kivo } = await startKivo(t, { config })
  await kivo.find(FIELD)
  const copy = async (formats: Record<string, string | Buffer>) => {
    await kivo.system.copy(formats)
    await pressAgain(kivo, 'Alt+V')
  }
  await copy({ 'text/plain': 'Trois mots copiés' })
  await kivo.find('Texte copié : Trois mots copiés')
  await copy({ 'image/png': readFileSync(join(import.meta.dirname, '../assets/icons/linux/256x256.png')) })
  await kivo.find(/* Its name ends with the time. */ 'Image copiée')
  // The text has 20,000 × 8 characters and a short end, well over the limit of 100,000. The limit
  // falls exactly after 12,500 repeats, so the quoted end consists of whole words.
  await copy({ 'text/plain': `${'Un mot. '.repeat(20_000)}La fin.` })
  await kivo.find('Texte copié : Un mot.')
  const [cut] = (await kivo.read()).notices
  // French typography uses special spaces in numbers and quotation marks. They are turned into
  // plain ones before comparing.
  assert.equal(
    cut?.body.replace(/\s/g, ' '),
    'Il a plus de 100 000 caractères : Kivo n’en a que le début, jusqu’à « … Un mot. Un mot. Un mot. Un mot. Un mot. ».',
  )
  const list = join(newFolder('copied'), 'liste.txt')
  writeFileSync(list, 'x')
  // File managers offer a file both as a list of addresses and as plain text. The file itself must
  // be attached, not its path as text.
  await copy({ 'text/uri-list': `file://${list}\r\n`, 'text/plain': list })
  await kivo.find({ role: 'button', name: 'liste.txt' })
  // The second format marks the copied text as a secret, so neither its text nor a preview of it
  // may appear.
  await copy({ 'text/plain': 'hunter2', 'x-kde-passwordManagerHint': 'secret' })
  await kivo.find('Votre gestionnaire de mots de passe garde ce qui est copié : rien n’a été lu.')
  await kivo.gone('Texte copié : hunter2')

  // The clipboard still holds the marked secret. Even the person's consent to the page's request
  // doesn't hand it over.
  await kivo.press('Coller le texte copié')
  await kivo.answer('Coller')
  await kivo.find(
    'Le presse-papiers contient un élément marqué comme secret par votre gestionnaire de mots de passe : il n’a pas été lu.',
  )
  // Copied without the shortcut, so the page's button is the only way by which this text can
  // arrive.
  await kivo.system.copy({ 'text/plain': 'la suite' })
  await kivo.press('Coller le texte copié')
  await kivo.answer('Annuler')
  await kivo.find('Presse-papiers non lu.')
  await kivo.press(FIELD)
  await kivo.type('Voici')
  await kivo.press('Coller le texte copié')
  await kivo.answer('Coller')
  // The pasted text is joined to what was written, with a space on both sides. The refused attempt
  // before it added nothing.
  await soon('both texts', async () => (await kivo.find(FIELD)).value === 'Voici la suite ')
})

test('dictation that the person gave up before the page came does not begin later', async (t) => {
  // Carries a function from the intercepted request to the test, which can then decide when the
  // page may load.
  const asked = Promise.withResolvers<() => void>()
  const { kivo, site } = await startKivo(t)
  await kivo.find(FIELD)
  site.intercept = ({ url }, response) => {
    if (url !== '/quick') return false
    // The held request ends in a redirect to the same address. The interception must be gone by
    // then, or the page would never come.
    site.intercept = undefined
    asked.resolve(() => response.writeHead(302, { Location: '/quick' }).end())
    return true
  }
  await kivo.tray('menu')
  await kivo.choose('Dicter')
  // Escape must fall in the time when the page has been asked for but hasn't arrived.
  const letPageCome = await asked.promise
  await kivo.key('Escape')
  await unseen(kivo)
  letPageCome()
  await kivo.system.shortcut('Alt+Space')
  await kivo.find('Une question rapide ?')
  // A forgotten start of dictation would show up within this pause; without it the check could
  // pass too early.
  await wait(300)
  await kivo.gone('Dictée en cours : parlez.')
})

test('a held shortcut dictates once, until any of its keys is let go', async (t) => {
  const { kivo, site } = await startKivo(t, { config: settled({ dictateShortcut: 'Alt+D' }) })
  await kivo.find(FIELD)
  // Five presses without a pause look like the repeats of a held key, so they count as one.
  const hold = async () => {
    for (let repeat = 0; repeat < 5; repeat++) await kivo.system.shortcut('Alt+D')
  }

  // If the person releases the keys before the page has loaded, dictation must not start.
  const held = Promise.withResolvers<() => void>()
  site.intercept = ({ url }, response) => {
    if (url !== '/quick') return false
    site.intercept = undefined
    held.resolve(() => response.writeHead(302, { Location: '/quick' }).end())
    return true
  }
  await hold()
  const letPageCome = await held.promise
  // Typing the letter ends with its key going up, which counts as letting go of the shortcut while
  // the page is still held back.
  await kivo.type('d')
  letPageCome()
  await kivo.find('Une question rapide ?')
  await kivo.key('Escape')
  await unseen(kivo)
  await kivo.system.shortcut('Alt+Space')
  await kivo.find('Une question rapide ?')
  await kivo.gone('Dictée en cours : parlez.')

  await hold()
  await kivo.find('Dictée en cours : parlez.')
  // Letting go of Alt is enough to end the dictation. The second round below ends it with the
  // letter instead.
  await kivo.key('Alt')
  await kivo.find('Dictée terminée.')
  // The person also releases the other key.
  await kivo.type('d')
  await kivo.key('Escape')
  await unseen(kivo)
  await hold()
  await kivo.find('Dictée en cours : parlez.')
  await kivo.type('d')
  await kivo.find('Dictée terminée.')
})
