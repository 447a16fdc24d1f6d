/*
 * Runs an application from its start to its quit and checks what passes between a page, its
 * preload script and the main process. The top level does what must happen before the application
 * is ready, and `story` then loads pages, exchanges messages, reloads, crashes a page and quits.
 * The steps share one page and the `order` and `started` lists, so a step that is moved or added
 * can change what later checks expect.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { app, BaseWindow, ipcMain, protocol, session, type WebContents, WebContentsView } from 'electron'
import { serve, tell } from './site.ts'

/**
 * Collects lifecycle events for the single comparison in the exit listener.
 */
const order: string[] = []
const note = (what: string) => () => {
  order.push(what)
}

app.setPath('userData', process.env.STORY_FOLDER ?? '')
// A scheme must be registered before the application is ready. The `kivo-test` handler further
// down depends on it.
protocol.registerSchemesAsPrivileged([{ scheme: 'kivo-test', privileges: { standard: true, secure: true } }])
assert.equal(app.requestSingleInstanceLock(), true)
assert.deepEqual(app.getPreferredSystemLanguages(), ['fr-FR'])
assert.equal(app.isReady(), false)
app.on('ready', note('ready'))
for (const name of ['before-quit', 'will-quit', 'quit'] as const) app.on(name as 'quit', note(name))
app.on('web-contents-created', (_event, contents) => {
  assert.equal(contents.getURL(), '')
  order.push(`contents ${contents.id}`)
})

/**
 * The inline scripts need 'unsafe-inline', and the second frame needs the localhost entry.
 */
const POLICY = "default-src 'none'; script-src 'self' 'unsafe-inline'; frame-src 'self' http://localhost:*"

async function story(): Promise<void> {
  const site = await serve({
    '/': (request, response) => {
      response.setHeader('Content-Security-Policy', POLICY)
      // The second frame belongs to another site, so it has its own process.
      const foreign = `http://localhost:${request.headers.host?.split(':')[1]}/frame`
      // `seen` becomes 21 * 2 = 42 only if the preload script set `early` before this script. Each
      // frame reports whether it has the bridge.
      return `<title>Accueil</title><script>seen = early.factor * 2; told = []; focused = document.hasFocus()
        onmessage = ({ data }) => told.push(data)</script>
        <iframe src="/frame"></iframe><iframe src="${foreign}"></iframe>`
    },
    '/frame': '<script>parent.postMessage("kivo" in window || "early" in window, "*")</script>',
  })
  const started: unknown[] = []
  ipcMain.on('started', (event, details) => {
    started.push(details)
    assert.equal(event.senderFrame?.url, details.address)
    assert.equal(event.senderFrame?.parent, null)
  })
  ipcMain.handle('ask', (_event, ...args) => ({ args, map: new Map([['é', new Uint8Array([1, 2])]]) }))

  const window = new BaseWindow({ width: 900, height: 630 })
  const view = new WebContentsView({
    webPreferences: {
      session: session.fromPartition('persist:site'),
      preload: join(import.meta.dirname, 'bridge.cjs'),
      additionalArguments: ['--one=1'],
    },
  })
  window.contentView.addChildView(view)
  view.setBounds({ x: 0, y: 0, width: 900, height: 500 })
  // `persist:site` already exists, and only one session can be stored on disk.
  assert.throws(() => session.fromPartition('persist:other'), /share its cookies/)
  const page: WebContents = view.webContents
  await page.loadURL(`${site}/`)

  // A single entry shows that the preload script ran in the main frame but in neither iframe.
  assert.deepEqual(started, [{ argument: '--one=1', address: `${site}/`, origin: site, isMainFrame: true }])
  assert.equal(page.getTitle(), 'Accueil')
  const run = (code: string) => page.executeJavaScript(`(async () => { ${code} })()`)
  // The message of a frame in another process may arrive after the page has loaded.
  await run('while (told.length < 2) await new Promise((done) => setTimeout(done, 5))')
  // The page has the view's height of 500, not the window's 630. Both `false` values mean that the
  // frames got no bridge.
  assert.deepEqual(await run('return [innerWidth, innerHeight, seen, ...told]'), [900, 500, 42, false, false])
  // The values go to the handler and back. JSON would turn the undefined argument into null, the
  // date into a string and the map into an empty object.
  assert.deepEqual(
    await run(`const { args, map } = await kivo.ask(undefined, new Date(5), { $: 1 }, 'é'.repeat(5e6))
      return [args[0] === undefined, args[1].getTime(), args[2], args[3].length, [...map.get('é')]]`),
    [true, 5, { $: 1 }, 5_000_000, [1, 2]],
  )
  // `twice` calls the page's function across the bridge: 1 + 4 = 5, then 5 + 4 = 9. Setting
  // `kivo.ask` to null has no effect, so its type is still 'function'.
  assert.deepEqual(
    await run(`const failures = []
      try { kivo.fail() } catch (error) { failures.push(error instanceof Error, error.message) }
      await kivo.missing().catch((error) => failures.push(error.message))
      kivo.ask = null
      return [...failures, kivo.nested.twice((n) => n + 4), (await kivo.nested.later()).getTime(), typeof kivo.ask]`),
    [
      true,
      'too far',
      "Error invoking remote method 'missing': Error: No handler registered for 'missing'",
      9,
      0,
      'function',
    ],
  )
  await run('got = []; kivo.onPush((...values) => got.push(...values))')
  // A script must see all messages that were sent before it, whether in one turn of the event loop or in many.
  for (let n = 0; n < 3000; n++) {
    // Messages 0 to 2000 go out in one turn, and the other 999 each get their own.
    page.send('push', n)
    if (n > 2000) await nextTurn()
  }
  // Gives false if a message is out of place and the count otherwise, so one comparison covers
  // both order and loss.
  assert.equal(await run('return got.every((n, at) => n === at) && got.length'), 3000)

  const shell = session.fromPartition('shell')
  shell.protocol.handle('kivo-test', async (request) => {
    const headers = { 'Content-Type': 'text/html', 'Content-Security-Policy': "default-src 'none'" }
    // The policy forbids the inline script, so the title stays 'own' only if the handler's headers
    // take effect.
    return new Response(`<title>own</title><script>document.title = 'broken'</script>${request.url}`, { headers })
  })
  const own = new WebContentsView({
    webPreferences: { session: shell, preload: join(import.meta.dirname, 'bridge.cjs') },
  })
  await own.webContents.loadURL('kivo-test://app/page.html?a#b')
  assert.equal(own.webContents.getTitle(), 'own')
  assert.equal(own.webContents.getURL(), 'kivo-test://app/page.html?a#b')
  // Index 1 is right only before the reloads below, since each new document of the first page adds
  // an entry.
  assert.partialDeepStrictEqual(started[1], { address: 'kivo-test://app/page.html?a#b', origin: 'kivo-test://app' })

  // A document may be left while its bridge script is starting. The next document must get its own bridge.
  for (const pause of [0, 1, 2, 4]) {
    // Listening starts before the reload, so the event can't be missed.
    const came = once(page, 'did-navigate')
    page.reload()
    await came
    await sleep(pause)
    page.reload()
    await once(page, 'did-navigate')
    // Waiting without this check would hang if loading had already stopped.
    if (page.isLoading()) await once(page, 'did-stop-loading')
    assert.equal(await run('return early.factor'), 21)
  }

  // A crashed page must work again after a reload, and each new document must know at once that it is focused.
  page.focus()
  const gone = once(page, 'render-process-gone')
  page.forcefullyCrashRenderer()
  await gone
  // Neither the crash nor the reloads may add a history entry.
  const entries = page.navigationHistory.length()
  for (const time of ['after the crash', 'once more']) {
    page.reload()
    await once(page, 'did-finish-load')
    assert.deepEqual(await run('return [early.factor, typeof kivo, focused]'), [21, 'object', true], time)
  }
  assert.equal(page.navigationHistory.length(), entries)

  // A window that refuses to close stops the quit. A later quit starts from the beginning.
  window.once('close', (event) => event.preventDefault())
  app.quit()
  await new Promise((resolve) => setTimeout(resolve, 50))
  assert.equal(window.isDestroyed(), false)
  app.once('will-quit', (event) => event.preventDefault())
  app.quit()
  await once(app, 'will-quit')
  // The delay lets `story` return before the last quit ends the process.
  setTimeout(() => app.quit(), 20)
  process.on('exit', () => {
    // The first quit stops at the window, the second at the prevented 'will-quit', and the third
    // reaches 'quit'.
    const quits = ['before-quit', 'before-quit', 'will-quit', 'before-quit', 'will-quit', 'quit']
    // Two contents in all: the reloads and the crash made no new ones.
    assert.deepEqual(order, ['ready', 'contents 1', 'contents 2', ...quits])
  })
}

tell(story)
