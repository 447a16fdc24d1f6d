/*
 * Serves pages written for each story in place of the site's own, and checks what such a page may
 * do: open addresses and windows, save files, use devices and sockets, ask questions and send
 * notifications. The pages built on TRIALS write the outcome of each attempt into their own text,
 * where find reads it, while the application is observed from outside through its windows,
 * questions, log and the addresses given to a browser. Both sides matter, since a page may see a
 * refusal although something still happened.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { WebSocketServer } from 'ws'
import { newFolder } from '../src/main/core/testFolder.ts'
import { systemBrowser } from './browser.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** The beginning of a page that shows the result of each of its attempts. */
const TRIALS = `<meta charset="utf-8"><body><script>
  const add = (tag, members) => document.body.append(Object.assign(document.createElement(tag), members))
  const attempt = (name, act) => Promise.try(act).then(
    (value) => add('p', { textContent: name + ' : ' + (value ?? 'oui') }),
    (error) => add('p', { textContent: name + ' : ' + error.name }))
  const button = (name, act) => add('button', { textContent: name, onclick: () => attempt(name, act) })
</script>`

/** Serves these pages instead of the site's own. An address in place of a page makes a redirect. */
function serve(pages: Record<string, string>) {
  // The key is the whole address as requested, query included. An address that isn't listed
  // returns false and is left to the site itself.
  return ({ url = '' }: IncomingMessage, response: ServerResponse): boolean => {
    const found = pages[url]
    if (found?.startsWith('https:')) response.writeHead(302, { Location: found }).end()
    else if (found) response.setHeader('Content-Type', 'text/html').end(found)
    return found !== undefined
  }
}

test('a page leads outside through the browser alone, and no oftener than the person acts', async (t) => {
  // Takes the place of the system's browser through the environment and keeps the addresses it was
  // told to open.
  const browser = systemBrowser()
  const outside = 'https://ailleurs.example'
  const answer = serve({
    '/': `${TRIALS}
      <p><a href="${outside}/lien">Ailleurs</a></p>
      <p><a href="${outside}/fenetre" target="_blank">Fenêtre</a></p>
      <p><a href="/detour">Détour</a></p>
      <p><a href="/static/symbol.svg" target="_blank">Image</a></p>
      <p><a href="/oauth/depart" target="_blank">Compte</a></p>
      <p><a href="/settings" target="_blank">Réglages</a></p>
      <script>for (const name of ['pub1', 'pub2']) attempt(name, () => String(open('${outside}/' + name)))</script>`,
    '/detour': `${outside}/detour`,
    '/oauth/depart': `${outside}/compte`,
  })
  // Collects what each request sends, so one request with another browser name, or with none,
  // fails the pattern at the end of the story.
  const agents = new Set<string | undefined>()
  const { kivo } = await startKivo(t, {
    env: browser.env,
    intercept(request, response) {
      agents.add(request.headers['user-agent'])
      return answer(request, response)
    },
  })
  // Counts visible windows only, because one made for an address that goes to the browser may
  // exist for a moment without being shown.
  const windows = async (count: number) =>
    soon(`${count} windows`, async () => (await kivo.read()).windows.filter((one) => one.visible).length === count)

  // Both addresses are opened by script during loading, with no click. Only pub1 reaches the
  // browser, as the list below shows.
  await kivo.find('pub2 : null')
  await kivo.press('Ailleurs')
  await kivo.press('Fenêtre')
  await kivo.press('Détour')
  await kivo.press('Compte')
  // Five are pub1 and one for each of the four links pressed. Two of those links are redirects of
  // the site, so the address is judged after the redirect as well.
  await soon('every address in the browser', () => browser.opened().length === 5)
  const expected = ['pub1', 'lien', 'fenetre', 'detour', 'compte'].map((name) => `${outside}/${name}`)
  // Each address has a program of its own, and these don't end in the order in which they began.
  assert.deepEqual(browser.opened().sort(), expected.sort())
  await windows(1)

  // A file of the site gets a window of its own, whereas the settings below are a page of the
  // application and stay in the first window despite their target.
  await kivo.press('Image')
  await windows(2)
  await kivo.frame('close')
  await windows(1)
  await kivo.press({ role: 'link', name: 'Réglages' })
  await kivo.find({ role: 'heading', name: 'Réglages' })
  await windows(1)
  for (const agent of agents) assert.match(agent ?? '', /Chrome\/\S+ Safari\/\S+ KivoDesktop\/\d[\w.-]*$/)
})

test('a file of the site opens beside it, and one to save leaves no window behind', async (t) => {
  const config = newFolder('config')
  const downloads = newFolder('saved')
  // Names the folder for downloads in the way Linux desktops do, so the file lands where the story
  // can read it.
  writeFileSync(join(config, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${downloads}"\n`)
  const waiting: ServerResponse[] = []
  let isLost = false
  const { kivo } = await startKivo(t, {
    config,
    intercept({ url = '' }, response) {
      if (url === '/') {
        response.setHeader('Content-Type', 'text/html')
        response.end(
          ['notes', 'rapport', 'lent', 'perdu']
            .map((name) => `<a href="/api/${name}" target="_blank">${name}</a> `)
            .join(''),
        )
      } else if (url === '/api/notes')
        response.setHeader('Content-Type', 'text/plain; charset=utf-8').end('Trois idées')
      else if (url === '/api/rapport') response.setHeader('Content-Disposition', 'attachment').end('%PDF')
      else if (url === '/api/lent') waiting.push(response)
      else if (url === '/api/perdu') {
        isLost = true
        response.destroy()
      } else return false
      return true
    },
  })
  const shown = async () => (await kivo.read()).windows.filter((window) => window.visible)
  // Counts hidden windows too, unlike shown. A window left behind out of sight would therefore be
  // noticed.
  const oneWindow = () => soon('one window', async () => (await kivo.read()).windows.length === 1)

  await kivo.press('notes')
  await kivo.find('Trois idées')
  await kivo.frame('close')
  await oneWindow()

  await kivo.press('rapport')
  // The log tells when the file is complete; reading the folder earlier could find a partial one.
  await soon('the file', () => kivo.log.includes('téléchargement terminé'))
  assert.equal((await shown()).length, 1)
  await oneWindow()
  const saved = readdirSync(downloads).map((name) => readFileSync(join(downloads, name), 'utf8'))
  assert.deepEqual(saved, ['%PDF'])

  await kivo.press('lent')
  await soon('an empty window', async () => waiting.length === 1 && (await shown()).length === 2)
  assert.equal((await shown()).at(-1)?.title, 'Kivo Desktop')
  // Status 204 says that there is nothing to show, so the waiting window has no more use and must
  // close.
  waiting[0]?.writeHead(204).end()
  await oneWindow()

  await kivo.press('perdu')
  // Before the click takes effect there is also just one window. Waiting for the request first
  // keeps the next check from passing too early.
  await soon('the file is asked for', () => isLost)
  await oneWindow()
})

test('a network that leads to its own page shows it in the browser once, however often the site is tried', async (t) => {
  const browser = systemBrowser()
  // The root redirects to another host, as networks do that want a sign-in before they let anyone
  // through.
  const { kivo } = await startKivo(t, { env: browser.env, intercept: serve({ '/': 'https://portail.example/' }) })
  // Splitting at a text that occurs twice gives three parts, so this waits for at least two failed
  // loads.
  await soon('a second try', () => kivo.log.split('chargement du site sans résultat').length >= 3)
  await soon('the page in the browser', () => browser.opened().length > 0)
  assert.deepEqual(browser.opened(), ['https://portail.example/'])
  // The second try must not even ask for the browser again, since a refused request would stand in
  // the log.
  assert.doesNotMatch(kivo.log, /ouverture refusée/)
})

test('a page gets what the person allows it, and nothing else', async (t) => {
  // Port 0 lets the system pick a free port, which is known only after the server listens. The
  // page below needs that number in its text.
  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  t.after(() => sockets.close())
  // Records the path of each connection that really arrives, whatever the page was told.
  const reached: (string | undefined)[] = []
  sockets.on('connection', (_socket, { url }) => reached.push(url))
  await once(sockets, 'listening')
  const { port } = sockets.address() as AddressInfo
  const { kivo } = await startKivo(t, {
    intercept: serve({
      '/': `${TRIALS}<script>
        const { mediaDevices, clipboard, permissions, usb } = navigator
        const listen = () => mediaDevices.getUserMedia({ audio: true }).then((stream) => stream.getTracks()[0].readyState)
        const look = (name) => permissions.query({ name }).then(({ state }) => state)
        const connect = (path) => new Promise((resolve) => {
          const socket = new WebSocket('ws://127.0.0.1:${port}' + path)
          socket.onopen = () => resolve('ouvert')
          socket.onerror = () => resolve('refusé')
        })
        button('Micro', () => Promise.any([listen(), listen()]).catch(({ errors }) => errors.length + ' refus'))
        button('Encore', listen)
        button('Caméra', () => mediaDevices.getUserMedia({ video: true }).then((stream) => stream.getTracks()[0].readyState))
        button('État du micro', () => look('microphone'))
        button('État de la caméra', () => look('camera'))
        button('Appareil', () => usb.requestDevice({ filters: [] }))
        button('Copie', () => clipboard.writeText('texte'))
        button('Lieu', () => look('geolocation'))
        button('Relais', () => connect('/code/rc/abc'))
        button('Flux', () => new WebSocketStream('ws://127.0.0.1:${port}/code/rc/abc').opened.then(() => 'ouvert'))
        button('Direct', () => connect('/live'))
        attempt('Copie sans clic', () => clipboard.writeText('piège'))
        frame = document.createElement('iframe')
        document.body.append(frame)
        attempt('Micro du cadre', () => frame.contentWindow.navigator.mediaDevices.getUserMedia({ audio: true }))
      </script>`,
    }),
  })
  await kivo.find('Copie sans clic : NotAllowedError')
  // The frame gets no microphone of its own accord, and no question is shown for it.
  await kivo.find('Micro du cadre : NotAllowedError')

  await kivo.press('Micro')
  // The button asks for the microphone twice at once. One answer settles both, which gives the two
  // refusals counted by the page.
  await kivo.answer('Refuser')
  await kivo.find('Micro : 2 refus')
  // Each attempt follows from a click, so copying works here though it failed without one. The
  // refused microphone stays refused without a new question, and the relay path is closed to both
  // kinds of socket while another path on the same server opens.
  for (const [name, outcome] of [
    ['Encore', 'NotAllowedError'],
    ['État du micro', 'denied'],
    ['Appareil', 'NotFoundError'],
    ['Copie', 'oui'],
    ['Lieu', 'denied'],
    ['Relais', 'refusé'],
    ['Flux', 'WebSocketError'],
    ['Direct', 'ouvert'],
  ] as const) {
    await kivo.press({ role: 'button', name })
    await kivo.find(`${name} : ${outcome}`)
  }
  // The refused sockets never reached the server, so they were stopped before connecting and not
  // merely reported as failed.
  assert.deepEqual(reached, ['/live'])
  assert.deepEqual((await kivo.read()).questions, [])

  await kivo.press('Caméra')
  // The refusal of the microphone doesn't extend to the camera, which has its own question and its
  // own state.
  await kivo.answer('Autoriser')
  await kivo.find('Caméra : live')
  await kivo.press('État de la caméra')
  await kivo.find('État de la caméra : granted')
})

test('a page that asks for everything at once leaves a handful of questions, and no shell without trust', async (t) => {
  const [config, home] = [newFolder('config'), newFolder('home')]
  const projects = Array.from({ length: 9 }, (_, at) => join(home, `projet${at}`))
  const data = join(config, 'Kivo Desktop (développement)')
  for (const dir of [...projects, data]) mkdirSync(dir)
  const codeFolders = projects.map((path) => ({ path, lastOpened: 1 }))
  // Nine folders are known from the start but the list of those with trust is empty, so starting
  // in any of them has to ask the person.
  writeFileSync(join(data, 'settings.json'), JSON.stringify({ codeFolders }))
  writeFileSync(join(data, 'code-trust.json'), '{ "version": 1, "migrated": true, "folders": [] }')
  const [shell, started] = [join(home, 'shell'), join(home, 'démarré')]
  // This shell leaves a file behind as its first act, which is the proof that it was started.
  writeFileSync(shell, `#!/bin/sh\ntouch "${started}"\nexec sh\n`, { mode: 0o755 })

  const { kivo } = await startKivo(t, {
    config,
    env: { SHELL: shell, KIVO_DEV_WITH: 'quick' },
    intercept: serve({
      '/': '<a href="/code">Code</a>',
      '/code': `${TRIALS}<p id="refused"></p><script>
        const { code, desktop } = KivoAI
        let refused = 0
        const ask = (act) => act().catch(({ message }) => {
          if (message === 'Une confirmation attend déjà votre réponse.') document.querySelector('#refused').textContent = ++refused + ' refus'
        })
        const terminal = async (connId) => {
          let panelId
          for (let at = 0; at < 50; at++) ({ panelId } = await code.panels.newTerminal(connId))
          code.panels.setBounds(panelId, { x: 200, y: 200, width: 600, height: 300 })
        }
        button('Tout', async () => {
          for (let at = 0; at < 100; at++) ask(() => desktop.kivoBot.pcUnlink())
          for (const { folderId } of await code.recentFolders())
            ask(() => code.start(folderId, { allowUntrusted: true }).then(({ connId }) => terminal(connId)))
        })
      </script>`,
    }),
  })
  await kivo.press('Code')
  await kivo.press({ role: 'button', name: 'Tout' })
  // The page keeps count of the requests turned down because a question already waits. The rest
  // stand in line, five at most here, however many the page sends.
  await kivo.find('5 refus')
  await kivo.find('1 sur 5')
  await kivo.press({ role: 'button', name: 'Annuler' })
  // Cancelling the first question leaves four. Each press removes one more: three, then two, then
  // a single one shown without a count, then none.
  for (const left of ['1 sur 3', '1 sur 2', undefined, undefined]) {
    await kivo.press({ role: 'button', name: 'Pas maintenant' })
    if (left) await kivo.find(left)
  }

  await kivo.press('Faites confiance à ce dossier pour utiliser le terminal.')
  await kivo.type('ls\n')
  // Keys typed into the terminal must not start the shell as long as the folder has no trust.
  assert.equal(existsSync(started), false)
  await kivo.press({ role: 'button', name: 'Faire confiance…' })
  await kivo.press({ role: 'button', name: 'Faire confiance à ce dossier' })
  await kivo.press({ role: 'button', name: 'Nouveau terminal' })
  // With trust given, the terminal still asks for a click before it starts. Here that click is
  // made in parts: pointing, holding and releasing.
  await kivo.point('Cliquez ici pour démarrer le terminal.')
  await kivo.hold()
  await kivo.release()
  await soon('the shell', () => existsSync(started))
})

// The site may notify without asking, and both ways to query the permission must agree on that.
test('a notification of the site leads back to its page', async (t) => {
  const { kivo } = await startKivo(t, {
    intercept: serve({
      '/': `${TRIALS}<script>
        new Notification('Réponse prête', { body: 'Tout est dans les réglages.', data: { url: '/settings' } })
        attempt('Droit', () => Notification.permission)
        attempt('État', () => navigator.permissions.query({ name: 'notifications' }).then(({ state }) => state))
      </script>`,
    }),
  })
  await kivo.find('Droit : granted')
  await kivo.find('État : granted')
  // The window is put away first, so the focus checked at the end can come only from following the
  // notification.
  await kivo.frame('minimize')
  await kivo.notice('Réponse prête')
  await kivo.find({ role: 'heading', name: 'Réglages' })
  assert.equal((await kivo.read()).windows[0]?.focused, true)
})
