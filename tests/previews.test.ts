/*
 * Drives the running application through the texts and roles that a person sees, to check how
 * previews show pages of a project folder or of a local server, what such pages may reach, and how
 * an element is picked from them. A test opens a project, turns on the preview with the Aperçu
 * button and enters an address through show. The steps synchronise by waiting for a text to appear
 * or go, so their order matters. Tests that pass main start the application through
 * previews/main.ts, whose exported functions answer kivo.call; choose, pick and the picture checks
 * build on these.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { createServer, type ViteDevServer } from 'vite'
import type { Running } from '../runtime/control.ts'
import type { Target } from '../runtime/desk/look.ts'
import { PORT_QUESTION_QUIET_MS } from '../src/main/previews/previewGuard.ts'
import { systemBrowser } from './browser.ts'
import { button, openProject, project } from './panels/folder.ts'
import { behindProxy, bystander, hostileSite } from './previews/servers.ts'
import { soon } from './soon.ts'

/**
 * Needed by the tests that use kivo.call, because takePicked, isPicking and localPermissions are
 * exported there.
 */
const main = join(import.meta.dirname, 'previews/main.ts')
const MESSAGE = { role: 'textbox', name: 'Écrire à Kivo' }
const ADDRESS = { role: 'textbox', name: 'Adresse à montrer' }

/** Starts a real development server, which notifies its pages of every change. */
async function develop(t: TestContext, root: string, port = 0): Promise<{ server: ViteDevServer; port: number }> {
  // With port 0 the search starts at 5173 and Vite may move on to the next free port. With a given
  // port strictPort is true, so a busy port is an error: a restarted server must be at the address
  // that the preview already shows.
  const server = await createServer({
    root,
    configFile: false,
    logLevel: 'silent',
    server: { port: port || 5173, strictPort: port > 0 },
    optimizeDeps: { noDiscovery: true },
  })
  await server.listen()
  t.after(() => server.close())
  // The port is read back from the socket, because 5173 may have been busy. The address would be a
  // string for a pipe and null for a closed server, which the assertion excludes.
  const address = server.httpServer?.address()
  assert.ok(typeof address === 'object' && address)
  return { server, port: address.port }
}

/**
 * The target can be a host with a port, a full URL, or the name of a file or folder in the
 * project. It returns once the text is typed and doesn't wait for a page, so callers look for
 * something on the page next.
 */
async function show(kivo: Running, target: string): Promise<void> {
  await kivo.press(ADDRESS)
  await kivo.type(`${target}\n`)
}

/** Waits until a preview that has just appeared or moved may show its page to the site. */
const still = () => wait(800)

test('a page is seen beside the conversation while it is being built', async (t) => {
  const dir = project({
    'index.html': '<title>Boutique</title><a href="/aide.html">Aide</a><script type="module" src="/main.js"></script>',
    'aide.html':
      '<title>Aide</title><p>Appelez-nous</p><a href="http://localhost:1/" target="_blank">Autre serveur</a>',
    'main.js': 'document.body.append("Trois articles")\n',
    'notes.html': '<p>Un fichier du dossier</p>',
    'prix.html': '<p>Dix euros</p><a href="data:text/csv,a" download="prix.csv">Exporter</a>',
  })
  const { server, port } = await develop(t, dir)
  const browser = systemBrowser()
  const kivo = await openProject(t, dir, { env: browser.env })
  await kivo.press(button('Aperçu'))
  // A server's address, unlike a file of the folder, is first shown with a button, and the page is
  // looked for only after that button is pressed.
  await show(kivo, `localhost:${port}`)
  await kivo.find(`localhost:${port}`)
  await kivo.press(button('Ouvrir dans l’aperçu'))
  await kivo.find('Trois articles')
  // The script accepts no hot update, so Vite has the page reload completely. The new text must
  // come without Recharger being pressed.
  writeFileSync(join(dir, 'main.js'), 'document.body.append("Quatre articles")\n')
  await kivo.find('Quatre articles')

  await kivo.press({ role: 'link', name: 'Aide' })
  await kivo.find('Appelez-nous')
  // The shortcut must not close the window from a preview, because the window also has the conversation.
  await kivo.key('Ctrl+W')
  await kivo.press({ role: 'link', name: 'Autre serveur' })
  await soon('the other server opens in the browser', () => browser.opened().includes('http://localhost:1/'))
  // The way back leads from aide.html to the start page, which runs the changed script, so the new
  // text is expected and not the first one.
  await kivo.press(button('Précédent'))
  await kivo.find('Quatre articles')
  await still()
  await kivo.press(button('Image'))
  await kivo.find({ role: 'img', name: 'Aperçu 20' })
  await kivo.press(button('Navigateur'))
  await soon('the page opens in the browser', () => browser.opened().includes(`http://localhost:${port}/`))

  // The server ends and starts again.
  await server.close()
  await kivo.press(button('Recharger'))
  await kivo.find('Rien ne répond à cette adresse.')
  // The same port is required here, since the preview reloads the address that it already has.
  await develop(t, dir, port)
  await kivo.press(button('Recharger'))
  await kivo.find('Quatre articles')
  await kivo.gone('Rien ne répond à cette adresse.')

  for (const [file, text] of [
    ['notes.html', 'Un fichier du dossier'],
    ['aide.html', 'Appelez-nous'],
    ['prix.html', 'Dix euros'],
  ] as const) {
    // A file name opens a further preview and leaves the earlier ones open, so after this loop
    // there are four: the server's page and the three files.
    await show(kivo, file)
    await kivo.find(text)
  }
  await kivo.press({ role: 'link', name: 'Exporter' })
  await kivo.find('Aperçu : téléchargement bloqué. Ouvrez la page dans le navigateur pour recevoir le fichier.')
  // This would be the fifth preview. It is refused although notes.html is already shown in one of
  // them.
  await show(kivo, 'notes.html')
  await kivo.find('Trop d’aperçus ouverts : fermez-en un.')
  // Several previews have this button, and the text that goes belongs to the oldest one. Later
  // tests rely on this: they show a new page first and then close the earlier preview.
  await kivo.press(button('Fermer l’aperçu'))
  await kivo.gone('Quatre articles')
})

test('a preview shows the pages of a sub-folder, and comes back from a page that hangs', async (t) => {
  const dir = project({
    'docs/index.html': '<meta charset="utf-8"><p>Sommaire</p><a href="suite.html">Suite</a>',
    'docs/suite.html': '<meta charset="utf-8"><p>Deuxième page</p>',
    'index.html': '<p>Cassé</p><button onclick="for (;;);">Bloquer</button>',
  })
  const kivo = await openProject(t, dir)
  await kivo.press(button('Aperçu'))
  // The name of a folder shows its index.html. The relative link suite.html leads to
  // docs/suite.html only if the page's address lies inside docs; from an address ending in plain
  // docs it would lead to suite.html at the top, which doesn't exist.
  await show(kivo, 'docs')
  await kivo.press({ role: 'link', name: 'Suite' })
  await kivo.find('Deuxième page')
  await kivo.press(button('Fermer l’aperçu'))

  await show(kivo, 'index.html')
  await kivo.press(button('Bloquer'))
  // The click handler never returns, so the page itself can no longer react. The file is replaced
  // before the reload, and therefore Marche can only come from a fresh load and not from the
  // blocked page.
  writeFileSync(join(dir, 'index.html'), '<p>Marche</p>')
  await kivo.press(button('Recharger'))
  await kivo.find('Marche')
})

test('a page that writes in its console without end keeps nothing else waiting', async (t) => {
  const write = "for (;;) console.error('encore')"
  const dir = project({ 'index.html': `<meta charset="utf-8"><button onclick="${write}">Noter</button>` })
  const kivo = await openProject(t, dir)
  await kivo.press(button('Aperçu'))
  await show(kivo, 'index.html')
  await kivo.press(button('Noter'))
  // The word appears nowhere in the page as text, so finding it shows that the console's messages
  // arrive in the application.
  await kivo.find('encore')
  // The loop runs on for two seconds, so that messages can pile up before the application has to
  // react to a button and to typing.
  await wait(2000)
  await kivo.press(button('Fermer l’aperçu'))
  await kivo.gone('Noter')
  await kivo.press(MESSAGE)
  await kivo.type('Bonjour')
  // The value is compared as a whole, so a lost or late letter fails the test too.
  assert.equal((await kivo.find(MESSAGE)).value, 'Bonjour')
})

test('a page in a preview reaches its own server and nothing else of this computer', async (t) => {
  const other = await bystander(t)
  const browser = systemBrowser()
  const kivo = await openProject(t, project(), { env: browser.env })
  await kivo.press(button('Aperçu'))
  await show(kivo, await hostileSite(t, other.port))
  await kivo.press(button('Ouvrir dans l’aperçu'))
  await kivo.answer('OK')
  await kivo.find('Essayé : tout est fermé')
  // The page has tried everything at the same time, but the person is asked only once.
  await kivo.press(button('Refuser'))
  await kivo.press(button('Recharger'))
  await kivo.answer('OK')
  // The running state is awaited first, because the closing text of the first load could otherwise
  // be taken for that of the second.
  await kivo.find('En cours')
  await kivo.find('Essayé : tout est fermé')
  // A question that is merely held back for this quiet time would be visible afterwards.
  await wait(PORT_QUESTION_QUIET_MS)
  await kivo.gone('Laisser l’aperçu joindre ce service ?')
  // The list also records bare connections, so it must stay empty even if no request was ever
  // sent.
  assert.deepEqual(other.met, [])
  // At each of the two loads, the page requests many windows at once, and one more at the end.
  assert.ok(browser.opened().length <= 4, `opened ${browser.opened()}`)
  const { windows, questions, notices } = await kivo.read()
  // Refusing must leave nothing behind: a single window, no open question and no notice.
  assert.deepEqual([windows.length, questions, notices], [1, [], []])
})

// The page asks the same service in two ways. The fetch may succeed after the permission, but the
// frame must stay closed, which its missing message shows.
test('a service that the page needs answers once the person allowed it', async (t) => {
  const api = await bystander(t)
  const dir = project({
    'index.html': `<meta charset="utf-8"><p id="said">Sans prix</p><script src="main.js"></script>
      <iframe src="http://localhost:${api.port}/cadre"></iframe>`,
    'main.js': `onmessage = () => document.body.append('Cadre ouvert')
      fetch('http://localhost:${api.port}/prix').then(() => { said.textContent = 'Avec les prix' })`,
  })
  const kivo = await openProject(t, dir, { main })
  await kivo.press(button('Aperçu'))
  await show(kivo, 'index.html')
  await kivo.find('Sans prix')
  await kivo.find(`localhost:${api.port}`)
  await kivo.press(button('Autoriser pour ce dossier'))
  await kivo.find('Avec les prix')
  // A loaded frame sends its message at once. The pause gives a late one time to arrive, since
  // checking for something absent succeeds immediately.
  await wait(500)
  await kivo.gone('Cadre ouvert')
  // There are two results for each of three names, first the check and then the request. Both
  // names for local access give true, true, and geolocation, which the person never allowed, gives
  // false, false.
  assert.deepEqual(await kivo.call('localPermissions'), [true, true, true, true, false, false])
  // The set removes repeated connections and keeps the order of first arrival. The absence of
  // /cadre proves that the frame's request never reached the service.
  assert.deepEqual([...new Set(api.met)], ['connection', '/prix'])
})

test('scripts from the internet come through the system’s proxy', async (t) => {
  const proxy = await behindProxy(t, 'document.body.append("Avec sa police")')
  // One server plays both parts: it is the site that the preview shows and the proxy that the
  // environment names for everything else.
  const kivo = await openProject(t, project(), { env: { http_proxy: proxy } })
  await kivo.press(button('Aperçu'))
  await show(kivo, proxy)
  await kivo.press(button('Ouvrir dans l’aperçu'))
  await kivo.find('Avec sa police')
})

/**
 * The result of takePicked: the trimmed text of the message field, the source of the picture, and
 * the text of the figure around it.
 */
interface Picked {
  readonly said: string
  readonly picture: string
  readonly caption: string
}

/** Starts picking an element. An immediate press is ignored, because it may have been meant for something else. */
async function choose(kivo: Running): Promise<void> {
  await kivo.press(button('Désigner'))
  // The function gives undefined while there is no preview page, and so the result is compared
  // with true.
  await soon('the choice begins', async () => (await kivo.call('isPicking')) === true)
  await still()
}

/**
 * Picks an element in the preview, and returns what the Code page receives. `movesAfter` is how often the pointer then
 * moves. The page follows the pointer again after the choice.
 */
async function pick(kivo: Running, target: Target, movesAfter = 0): Promise<Picked> {
  await choose(kivo)
  // The target is brought into view while the choice is already running, so scrolling must not end
  // it.
  await kivo.scroll(target)
  await kivo.press(target)
  for (let move = 0; move < movesAfter; move++) await kivo.point(target)
  let picked: Picked | null = null
  await soon(`${JSON.stringify(target)} is picked`, async () => {
    // Null means that the figure hasn't arrived yet. Taking it removes the figure and empties the
    // message field, so the next pick can't read this result again.
    picked = (await kivo.call('takePicked')) as Picked | null
    return picked !== null
  })
  assert.ok(picked)
  return picked
}

/**
 * Controls of a form replace the form's own properties of the same name: form.id, form.localName,
 * form.parentNode and form.classList are inputs here. The description must still say
 * form#commande. The words in the italic part are nearly invisible and must not be described.
 */
const PAGE = `<meta charset="utf-8"><meta name="viewport" content="width=device-width">
  <form id="commande"><input name="id" aria-label="Code" value="secret">
    <input type="hidden" name="localName"><input type="hidden" name="parentNode"><input type="hidden" name="classList">
    <button class="payer cher" type="button">Payer<i style="opacity: 0.05"> en secret</i></button></form>
  <p id="said">Rien entendu</p><script src="main.js"></script>`

/**
 * The listeners sit on the window in the capture phase, so they hear an event before any element
 * of the page does. They react to real input alone, because the events that the interval creates
 * have isTrusted false. The text therefore changes only if the person's own input reached the
 * page.
 */
const LISTENS = `
  for (const name of ['pointermove', 'mousemove', 'mouseover', 'pointerdown', 'mousedown', 'mouseup', 'click']) {
    addEventListener(name, ({ isTrusted }) => { if (isTrusted) said.textContent = name + ' entendu' }, true)
  }
  // It would choose for the person.
  setInterval(() => {
    for (const element of document.querySelectorAll('*')) {
      for (const name of ['pointerdown', 'mousedown', 'click']) {
        element.dispatchEvent(new PointerEvent(name, { bubbles: true, isPrimary: true, clientX: 20, clientY: 20 }))
      }
    }
  }, 100)`

/** Only three of these words can be read. */
const TEXT = `<meta charset="utf-8"><style>p { width: 90px } .cover { position: absolute; inset: 0; background: #fff }</style>
  <section role="region" aria-label="Résumé" style="width: 400px; height: 250px; overflow: hidden">
    <p>Un <b>mot</b></p><p>Deux</p><p style="font-size: 5px">petit</p><p style="color: transparent">clair</p>
    <div style="position: relative; width: 90px"><p>couvert</p><span class="cover"></span></div><p style="filter: blur(3px)">flou</p>
    <p style="margin-top: 300px">coupé</p>
  </section>`

/** These fields look the same when their content is hidden. */
const FADING = `<meta charset="utf-8"><style>input { transition: all 0.3s } div { margin: 40px }</style>
  <div role="region" aria-label="Court"><input value="ab"></div>
  <div role="region" aria-label="Long"><input type="password" value="abcdefgh"></div>`

/** This page prevents every change of its field's style. */
const STUBBORN = `<h1>Bonjour</h1><input id="field" value="secret"><script>
  new MutationObserver(() => {
    if (field.getAttribute('style')) field.setAttribute('style', '')
  }).observe(field, { attributes: true })
</script>`

/**
 * The frame that marks an element is a div directly below html, as isPicking expects. Its removal
 * triggers this observer, which then blocks the page for three seconds, just when a picture would
 * be taken.
 */
const BUSY = `<h1>Bonjour</h1><script>
  new MutationObserver(([{ removedNodes }]) => {
    for (const end = Date.now() + 3000; removedNodes.length > 0 && Date.now() < end; );
  }).observe(document.documentElement, { childList: true })
</script>`

test('an element is picked by the person alone, and the page learns nothing', async (t) => {
  const dir = project({
    'index.html': PAGE,
    'main.js': LISTENS,
    'texte.html': TEXT,
    'lente.html': BUSY,
    'champs.html': FADING,
    'tetue.html': STUBBORN,
  })
  const kivo = await openProject(t, dir, { main })
  await kivo.press(button('Aperçu'))
  await show(kivo, 'index.html')
  await kivo.find('Rien entendu')

  // This choice is given up with Escape after the pointer has been over the button. The page must
  // hear neither the pointer nor the end of the choice, which the check after the next pick covers
  // too.
  await kivo.press(button('Désigner'))
  await still()
  await kivo.point('Payer')
  await kivo.key('Escape')
  const payer = await pick(kivo, button('Payer'))
  // The description consists of the path, the parent and the element, its readable text and its
  // size. The quoted text ends after Payer, because the rest of the button has an opacity of 0.05.
  assert.match(payer.said, /^\/index\.html form#commande > button\.payer\.cher « Payer » \(\d+ × \d+\)$/)
  await kivo.find('Rien entendu')

  // Typed text must appear nowhere: neither in the description nor in the picture, selected or not.
  const field = { role: 'textbox', name: 'Code' }
  // Equal pictures collapse into one entry. Both texts have six characters but very different
  // widths, so a single entry means that the drawn text has no influence.
  const pictures = new Set<string>()
  for (const typed of ['abcdef', 'WWWWWW']) {
    await kivo.press(field)
    await kivo.key('Ctrl+A')
    await kivo.type(typed)
    // The text is selected when the pick starts, since a highlight would give away its width.
    await kivo.key('Ctrl+A')
    const { said, picture } = await pick(kivo, field)
    assert.match(said, /^\/index\.html form#commande > input:nth-of-type\(1\) \(/)
    pictures.add(picture)
    // Hiding the content for the picture must not change what the field holds.
    assert.equal((await kivo.find(field)).value, typed)
  }
  assert.equal(pictures.size, 1)

  await show(kivo, 'texte.html')
  // The older preview closes, and the page just shown is the one that remains.
  await kivo.press(button('Fermer l’aperçu'))
  await kivo.find('Deux')
  const text = await pick(kivo, { role: 'region', name: 'Résumé' })
  // Un mot and Deux remain because the other paragraphs are tiny, transparent, covered, blurred or
  // cut off by the section. The size is the one set in its style.
  assert.match(text.said, /section « Un mot Deux » \(400 × 250\)$/)

  await show(kivo, 'champs.html')
  await kivo.press(button('Fermer l’aperçu'))
  const [short, long] = [
    await pick(kivo, { role: 'region', name: 'Court' }),
    await pick(kivo, { role: 'region', name: 'Long' }),
  ]
  // One field holds two plain characters and the other eight in a password field. Equal pictures
  // show neither length nor kind. Both fields also animate style changes for 0.3 seconds, so a
  // picture taken too early would differ.
  assert.equal(short.picture, long.picture)

  // If a page is too busy to hide its fields, or shows them again, no picture is taken.
  for (const name of ['lente.html', 'tetue.html']) {
    await show(kivo, name)
    await kivo.press(button('Fermer l’aperçu'))
    // The helper pick can't be used here: it waits for a figure, and these pages must not produce
    // one.
    await choose(kivo)
    await kivo.point('Bonjour')
    // The first press must count.
    await still()
    await kivo.hold()
    await kivo.release()
    // Without a figure takePicked leaves the message field alone, so descriptions may gather
    // there. The file name in the expected text tells the two rounds apart.
    await soon('the heading is picked', async () =>
      (await kivo.find(MESSAGE)).value.includes(`/${name} h1 « Bonjour »`),
    )
    assert.equal(await kivo.call('takePicked'), null)
  }
})

/** Returns the part of a picture that is pure red. */
async function redPart(picture: string): Promise<number> {
  const image = await loadImage(picture)
  const context = createCanvas(image.width, image.height).getContext('2d')
  context.drawImage(image, 0, 0)
  const { data } = context.getImageData(0, 0, image.width, image.height)
  // A pixel has four bytes, and only its first, the red one, is counted, so a pixel counts once.
  // Red must be above 250 and the green byte after it below 5, which excludes white. With 40 such
  // pixels in a picture of 10 × 10 the result is 40 / 100 = 0.4.
  const reds = data.filter((value, at) => at % 4 === 0 && value > 250 && (data[at + 1] ?? 255) < 5)
  return reds.length / (image.width * image.height)
}

/**
 * The text has the colour of the background, so its letters take nothing away from the red area,
 * while the word can still be found. Without display: block the width and height would not apply
 * to an inline element.
 */
const RED = 'display: block; width: 120px; height: 60px; background: #f00; color: #f00'

test('the picture shows the element wherever it is', async (t) => {
  const page = (body: string, head = '<meta name="viewport" content="width=device-width">') =>
    `<!doctype html><meta charset="utf-8">${head}<body style="margin: 0">${body}`
  // The names matter below: those starting with cadre expect the caption about a frame of another
  // site, and large.html gets another screen before the pick.
  const pages: Record<string, string> = {
    'agrandie.html': page(`<style>html { zoom: 1.5 }</style><br><br><b style="${RED}">Cible</b>`),
    'bas.html':
      page(`<main style="height: 100vh; overflow: auto"><div style="height: 3000px"></div><b style="${RED}">Cible</b>
      <div style="height: 3000px"></div></main>`),
    'penchee.html': page(`<b style="${RED}; margin: 80px; transform: rotate(90deg) scale(1.5)">Cible</b>`),
    'ombre.html': page(`<p>Autour</p><shop-card></shop-card><script>
      document.querySelector('shop-card').attachShadow({ mode: 'open' }).innerHTML = '<b class="prix" style="${RED}">Cible</b>'
    </script>`),
    // Text in a frame of another site can't be hidden.
    'cadre.html': page(`<b style="${RED}">Cible</b><iframe src="data:text/html,a"></iframe>`),
    'cadres.html': page(
      `<b style="${RED}">Cible</b><iframe srcdoc="<iframe src='data:text/html,a'></iframe>"></iframe>`,
    ),
    'large.html': page(`<div style="height: 300px"></div><b style="${RED}; margin-left: 600px">Cible</b>`, ''),
  }
  const kivo = await openProject(t, project(pages), { main })
  await kivo.press(button('Aperçu'))
  for (const name of Object.keys(pages)) {
    await show(kivo, name)
    await kivo.find(`/${name}`)
    if (name === 'large.html') {
      // The page has the layout of a wide screen and is scaled down, beside a zoomed conversation.
      await kivo.key('Ctrl+=')
      await kivo.press({ role: 'combobox', name: 'Écran' })
      // The list is below the preview here, so it is used with the keyboard.
      for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await kivo.key(key)
    }
    const { picture, caption } = await pick(kivo, 'Cible', 4)
    const red = await redPart(picture)
    // Too little red means that the picture missed the element or shows it at the wrong scale.
    // Almost nothing but red means that its surroundings are missing.
    assert.ok(red > 0.35 && red < 0.9, `${name}: ${red}`)
    assert.equal(caption.startsWith('Un cadre d’un autre site'), name.startsWith('cadre'), caption)
    // Each page has the same word, so the old one must be gone before the next is looked for.
    // Closing also keeps the seven pages below the limit on open previews.
    await kivo.press(button('Fermer l’aperçu'))
    await kivo.gone('Cible')
  }
})
