/*
 * Walks a page through loading, refusal, history, failure, a lost network, a crash and closing,
 * and checks which events came and where the page stands. Reading the event recorder empties it,
 * so a comparison covers just the steps since the previous reading. The site's handlers add the
 * server's view: one notes requests for an address that must stay unvisited, another holds a
 * picture back until it is released. Later steps rely on the history that earlier ones left.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { app, BaseWindow, BrowserWindow, net, type WebContents, WebContentsView } from 'electron'
import { system } from '../system.ts'
import { serve, tell } from './site.ts'

app.setPath('userData', process.env.STORY_FOLDER ?? '')

const EVENTS = [
  'did-start-navigation',
  'will-frame-navigate',
  'will-navigate',
  'will-redirect',
  'did-navigate',
  'did-navigate-in-page',
  'did-fail-load',
  'did-finish-load',
  'did-stop-loading',
] as const

/** Records the page's events. The returned function returns those since its last call, with their paths. */
function listen(page: WebContents, site: string): () => string[] {
  let heard: string[] = []
  for (const name of EVENTS) {
    // The address comes either on the event or as the second argument. `did-fail-load` has a
    // number there and `did-finish-load` nothing, so those are recorded by name alone.
    page.on(name as 'did-navigate', (event: object, url?: unknown) => {
      const address = 'url' in event ? event.url : url
      heard.push(typeof address === 'string' ? `${name} ${address.replace(site, '')}` : name)
    })
  }
  return () => {
    const all = heard
    heard = []
    return all
  }
}

async function story(): Promise<void> {
  const asked: string[] = []
  // The promise's executor runs at once, so this empty function is replaced before anything can
  // call it.
  let letPictureCome = () => {}
  const pictureComes = new Promise<void>((resolve) => {
    letPictureCome = resolve
  })
  const site = await serve({
    '/a': '<title>a</title><a id="b" href="/b">b</a>',
    '/b': '<title>b</title>',
    '/late': '<title>late</title><img src="/picture">',
    '/picture': (_request, response) => {
      pictureComes.then(() => response.end())
      return undefined
    },
    '/away': (_request, response) => {
      response.writeHead(302, { location: '/secret' })
      return ''
    },
    '/secret': () => {
      asked.push('/secret')
      return 'secret'
    },
    '/guarded': '<script>onbeforeunload = (event) => event.preventDefault()</script>',
  })
  const window = new BaseWindow({ width: 800, height: 600 })
  const view = new WebContentsView()
  window.contentView.addChildView(view)
  view.setBounds({ x: 0, y: 0, width: 800, height: 500 })
  const page = view.webContents
  const heard = listen(page, site)
  /** Runs a script and waits for an event that it causes. The event may come before the script has returned. */
  const run = async (code: string, event: string) => {
    const told = once(page, event)
    await page.executeJavaScript(`${code}; void 0`, true)
    await told
  }

  // A page that navigates takes the focus from the other pages of its window, unless its preferences forbid that.
  const quiet = new WebContentsView({ webPreferences: { focusOnNavigation: false } })
  window.contentView.addChildView(quiet)
  quiet.webContents.focus()
  await quiet.webContents.loadURL(`${site}/b`)

  const loading = page.loadURL(`${site}/a`)
  assert.equal(page.getURL(), `${site}/a`, 'the address is known before it has come')
  await loading
  // The load's promise may settle before loading has stopped. Waiting without the check could
  // hang, as the event may already have passed.
  if (page.isLoading()) await once(page, 'did-stop-loading')
  const loaded = (path: string) => [`did-navigate ${path}`, 'did-finish-load', 'did-stop-loading']
  assert.deepEqual(heard(), ['did-start-navigation /a', ...loaded('/a')])
  assert.equal(page.isFocused(), true)
  await quiet.webContents.loadURL(`${site}/a`)
  assert.equal(page.isFocused(), true)
  window.contentView.removeChildView(quiet)
  quiet.webContents.close()

  await run(`document.querySelector('#b').click()`, 'did-stop-loading')
  // A click in the page causes two more events than `loadURL` did above. They are the ones in
  // which the application can refuse.
  const wishes = ['did-start-navigation /b', 'will-frame-navigate /b', 'will-navigate /b']
  assert.deepEqual(heard(), [...wishes, ...loaded('/b')])
  assert.equal(page.navigationHistory.getActiveIndex(), 1)

  // A refused navigation or redirect keeps the old page, and the server gets no request.
  page.once('will-navigate', (event) => event.preventDefault())
  await run(`location.href = '/secret'`, 'did-stop-loading')
  page.once('will-redirect', (event) => event.preventDefault())
  await assert.rejects(page.loadURL(`${site}/away`), /ERR_ABORTED/)
  assert.deepEqual([asked, page.getURL()], [[], `${site}/b`])
  assert.equal(heard().includes('did-fail-load'), false)

  await page.loadURL(`${site}/b#part`)
  // The fragment added a third entry, which now gets the address `/b`. Going back to index 1 and
  // then pushing `/c` drops that entry, so the history is `/a`, `/b`, `/c` and not four long.
  await run(`history.replaceState({}, '', '/b')`, 'did-navigate-in-page')
  assert.equal(page.getURL(), `${site}/b`)
  page.navigationHistory.goBack()
  await once(page, 'did-navigate-in-page')

  await run(`history.pushState({}, '', '/c')`, 'did-navigate-in-page')
  assert.equal(page.getURL(), `${site}/c`)
  const history = () => page.navigationHistory.getAllEntries().map(({ url }) => url.replace(site, ''))
  assert.deepEqual(history(), ['/a', '/b', '/c'])
  heard()
  // From index 2 the offset -2 leads to 0. The later entries remain, so `canGoToOffset(2)` is true
  // afterwards.
  page.navigationHistory.goToOffset(-2)
  await once(page, 'did-finish-load')
  assert.deepEqual(
    heard()
      .filter((event) => event !== 'did-stop-loading')
      .slice(0, 2),
    ['did-start-navigation /a', 'did-navigate /a'],
  )
  assert.deepEqual([page.navigationHistory.getActiveIndex(), page.navigationHistory.canGoToOffset(2)], [0, true])

  // A page can't open a window itself.
  const wanted: string[] = []
  page.setWindowOpenHandler(({ url, disposition }) => {
    wanted.push(url, disposition)
    return { action: 'deny' }
  })
  assert.equal(await page.executeJavaScript(`window.open('/secret') === null`, true), true)
  // Gives an unwanted request time to reach the server before `asked` is checked.
  await sleep(100)
  assert.deepEqual([wanted, asked], [[`${site}/secret`, 'foreground-tab'], []])

  // Chromium blocks port 9 itself, so no connection is tried. The failed address still becomes the
  // page's address.
  await assert.rejects(page.loadURL('http://127.0.0.1:9/'), { errno: -312, code: 'ERR_UNSAFE_PORT' })
  assert.equal(page.getURL(), 'http://127.0.0.1:9/')

  // A script for the page waits until it has loaded. A script for its frame runs immediately.
  const came = page.loadURL(`${site}/late`)
  await once(page, 'dom-ready')
  // Not awaited yet: the picture holds up the page's load, and this script waits for that load, so
  // waiting here would never end.
  const done = page.executeJavaScript('document.readyState')
  assert.equal(await page.mainFrame.executeJavaScript('document.readyState'), 'interactive')
  letPictureCome()
  assert.equal(await done, 'complete')
  await came

  await assert.rejects(page.loadURL('nonsense'), { code: 'ERR_INVALID_URL' })
  assert.equal(page.isLoading(), false)

  // Without a network no server is reached, not even one on this machine.
  system.set({ online: false })
  await once(system, 'changed')
  assert.equal(net.isOnline(), false)
  await assert.rejects(page.loadURL(`${site}/b`), { errno: -106 })
  assert.equal(await page.executeJavaScript('navigator.onLine'), false)
  system.set({ online: true })
  await once(system, 'changed')
  await page.loadURL(`${site}/b`)

  const crash = once(page, 'render-process-gone')
  // The script's promise never resolves, so only the crash can end the call. The rejection is
  // expected before the crash is forced, so it is not left unhandled.
  const never = assert.rejects(page.executeJavaScript('new Promise(() => {})'))
  page.forcefullyCrashRenderer()
  await never
  const [, details] = await crash
  assert.deepEqual([details.reason, page.isCrashed()], ['crashed', true])
  await page.loadURL(`${site}/a`)
  assert.equal(page.isCrashed(), false)
  assert.equal(await page.executeJavaScript('document.title'), 'a')

  // Closing a `BaseWindow` doesn't close the pages of its views.
  window.close()
  await once(window, 'closed')
  assert.equal(page.isDestroyed(), false)
  page.close()
  await once(page, 'destroyed')
  // A page that the person has used may refuse to close, but the application decides.
  const guarded = new BrowserWindow({ width: 300, height: 300 })
  await guarded.loadURL(`${site}/a`)
  assert.equal(guarded.getTitle(), 'a', 'a window is named after its page')
  // Refusing this event keeps the window's title at `a` while the page's own title becomes `b`.
  guarded.once('page-title-updated', (event) => event.preventDefault())
  await guarded.loadURL(`${site}/b`)
  assert.deepEqual([guarded.getTitle(), guarded.webContents.getTitle()], ['a', 'b'])
  await guarded.loadURL(`${site}/guarded`)
  // The click counts as a user gesture. Without one, Chromium ignores a page's wish to stay open.
  await guarded.webContents.executeJavaScript('document.body.click()', true)
  app.quit()
  await once(guarded.webContents, 'will-prevent-unload')
  // The page's refusal also calls off the quit. The pause gives a wrong closing time to show.
  await sleep(50)
  assert.equal(guarded.isDestroyed(), false)
  const child = new BaseWindow({ parent: guarded })
  // Here `preventDefault` overrules the page's refusal, so the window closes and takes its child
  // along.
  guarded.webContents.once('will-prevent-unload', (event) => event.preventDefault())
  guarded.close()
  await once(guarded, 'closed')
  assert.equal(child.isDestroyed(), true)
  app.quit()
}

// Without a listener Electron quits when the last window closes, which would end the story at
// `window.close()`.
app.on('window-all-closed', () => {})
tell(story)
