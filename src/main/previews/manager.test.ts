/*
 * Runs the real `PreviewManager` against a fake window whose pages do nothing but record calls.
 * The tests play the browser's part through the listeners in `page.heard` and the session rules in
 * `state.rules`, and the person's part through the switches in `state`. What the manager does then
 * shows in `pages`, `told`, `opened` and `questions`. The fake pages report nothing by themselves,
 * so a test must send events in the order in which a browser would.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Rect, Size } from '../../shared/site/desktop.ts'
import { PreviewManager, type SessionRules } from './manager.ts'
import type { PreviewPage, PreviewWindow } from './preview.ts'
import type { PageListeners } from './previewPage.ts'

const OWNER = 1
const FOLDER = '/work/shop'
const FOLDER_ID = `f_${'1b'.repeat(12)}`
const BOUNDS = { x: 0, y: 0, width: 400, height: 300 }
const SERVER = { url: 'http://localhost:5173/' }

/** Creates the previews of one window. Their pages only record the calls that they get. */
function setUp(t: TestContext) {
  const pages: (PreviewPage & { address: string; screens: (Size | undefined)[]; heard: PageListeners })[] = []
  // These values are read when the manager asks for them, so a test can change an answer between
  // two calls.
  const state = { clicked: true, accepts: true, covering: [] as Rect[], rules: undefined as SessionRules | undefined }
  const told: string[] = []
  const opened: string[] = []
  const questions: string[] = []
  const window: PreviewWindow = {
    win: {},
    closed: false,
    siteArea: () => ({ x: 0, y: 40, width: 1000, height: 700 }),
    zoomFactor: () => 1,
    onLayout: () => () => {},
    createPage: (heard) => {
      const page = {
        ...{ id: 10 + pages.length, gone: false, focused: false, address: '', title: 'Page', screens: [], heard },
        bounds: undefined as Rect | undefined,
        // Loading ends at once and sends no event. A test has to call `onNavigated` and `onLoaded`
        // itself.
        load: async (address: string) => {
          page.address = address
        },
        ...{ reload: () => {}, canGoBack: () => false, goBack: () => {}, close: () => {} },
        // An area without width or height is stored as undefined, which stands for a page that
        // isn't visible.
        place: (bounds: Rect) => {
          page.bounds = bounds.width > 0 && bounds.height > 0 ? bounds : undefined
        },
        setScreen: (screen: Size | undefined) => page.screens.push(screen),
        // This refusal is useful: a test that gets "no picture" knows that the manager's own
        // checks let the capture through to the page.
        capture: () => Promise.reject(new Error('no picture')),
        run: () => new Promise<never>(() => {}),
        screens: [] as (Size | undefined)[],
      }
      pages.push(page)
      return page
    },
  }
  const manager = new PreviewManager({
    ...{ lang: 'en', captureName: '', elementName: '', pickerScript: () => '', resolve: async () => [] },
    resolveProxy: async () => 'DIRECT',
    openSession: async (rules) => {
      state.rules = rules
    },
    windowOf: (owner) => (owner === OWNER ? window : undefined),
    connFolder: (owner, connId) => (owner === OWNER && connId === 'c' ? FOLDER : null),
    // The known folder ends with "/", unlike the one from `connFolder`. Tests with `FOLDER_ID`
    // therefore pass only if both spellings count as the same folder.
    folderPath: (id) => (id === FOLDER_ID ? `${FOLDER}/` : '/other'),
    // A failure is recorded by its reason and any other event by its type, so "refused" in `told`
    // is the reason of a failed load.
    send: (_, { event }) => told.push(event.type === 'failed' ? event.reason : event.type),
    ...{ openExternal: (address) => opened.push(address), openPath: (file) => opened.push(file) },
    ...{ allowOpen: () => true, hearKeys: () => () => {}, focusSite: () => {}, askPort: async () => undefined },
    gestures: { take: () => state.clicked },
    // The origin is recorded before the answer, so questions that were answered with no count too.
    askOrigin: async ({ origin }) => {
      questions.push(origin)
      return state.accepts
    },
    coveringRects: () => state.covering,
  })
  t.after(() => manager.closeOwner(OWNER))
  const show = async (target: object = SERVER, bounds: object = BOUNDS) => {
    const { previewId } = await manager.show(OWNER, { connId: 'c', target, bounds })
    // This is the page created last. It belongs to the returned id only if this call created a
    // page.
    const page = pages.at(-1)
    assert.ok(page)
    return { id: previewId, page }
  }
  return { manager, pages, show, state, told, opened, questions }
}

test('a new server needs a click and a yes, once for its folder', async (t) => {
  const { manager, pages, show, state, questions } = setUp(t)
  state.clicked = false
  await assert.rejects(show(), { code: 'gesture_required' })
  state.clicked = true
  state.accepts = false
  await assert.rejects(show(), { code: 'refused', message: 'Adresse non ouverte dans l’aperçu.' })
  assert.equal(pages.length, 0)
  state.accepts = true
  const { id } = await show()
  // From here on there is no click. Another path on the accepted server and a file of the
  // connection's folder must both work without one.
  state.clicked = false
  await show({ url: 'http://localhost:5173/other' })
  await manager.navigate(OWNER, id, { folderId: FOLDER_ID, path: 'a b.html' })
  assert.equal(pages[0]?.address, `kivoai-preview://${id}/a%20b.html`)
  // Another host and port make a new origin, which needs a click again. The attempt fails before
  // the question, as the very first one did, so `questions` holds just the refused and the
  // accepted one.
  await assert.rejects(manager.navigate(OWNER, id, { url: 'http://127.0.0.1:9/' }), { code: 'gesture_required' })
  assert.deepEqual(questions, ['http://localhost:5173', 'http://localhost:5173'])
})

test('whatever is wrong is refused before a view exists', async (t) => {
  const { manager, pages, show } = setUp(t)
  // In order: an address on the internet, missing bounds, a connection that this owner doesn't
  // have, and a folder other than the connection's.
  for (const [payload, code] of [
    [{ connId: 'c', target: { url: 'https://example.com/' }, bounds: BOUNDS }, 'refused'],
    [{ connId: 'c', target: SERVER }, 'invalid'],
    [{ connId: 'd', target: SERVER, bounds: BOUNDS }, 'no_connection'],
    [{ connId: 'c', target: { folderId: `f_${'2c'.repeat(12)}`, path: '' }, bounds: BOUNDS }, 'refused'],
  ] as const) {
    await assert.rejects(manager.show(OWNER, payload), { code })
  }
  assert.equal(pages.length, 0)
  const { id } = await show()
  // An id is valid only together with its owner, so window 2 can't use the preview of window 1.
  // The calls throw directly instead of returning a rejected promise, hence `assert.throws`.
  for (const act of [() => manager.reload(2, id), () => manager.hide(OWNER, 'v_x'), () => manager.back(OWNER, null)]) {
    assert.throws(act, { code: 'unknown' })
  }
  assert.throws(() => manager.setDevice(OWNER, id, 'watch'), { code: 'invalid' })
})

test('the Code page hears of an error once, and a page cannot flood it', async (t) => {
  const { show, state, told, manager, opened } = setUp(t)
  const { id, page } = await show()
  page.heard.onFailed(-102, 'ERR_CONNECTION_REFUSED')
  // A load event that follows a failure must not be told as a success, and the failed address must
  // not open in the browser.
  page.heard.onLoaded()
  await manager.openExternal(OWNER, id)
  // `splice(0)` also empties the lists, so each check sees only what came after the previous one.
  assert.deepEqual([told.splice(0), opened.splice(0)], [['refused'], []])
  page.heard.onNavigated()
  page.heard.onLoaded()
  await manager.openExternal(OWNER, id)
  assert.deepEqual([told.splice(0), opened.splice(0)], [['loaded'], [SERVER.url]])

  // Of 150 errors 100 are told. `onLeaving` must not reset the count, or a page could go on
  // forever by starting navigations that are blocked. The download after the loop falls under the
  // same limit.
  for (let count = 0; count < 150; count++) {
    // A blocked link starts a navigation too.
    page.heard.onLeaving()
    page.heard.onConsole('error', 'x', '', 0)
  }
  assert.equal(told.splice(0).length, 100)
  state.rules?.onDownload(page.id)
  assert.equal(told.length, 0)
  page.heard.onConsole('info', 'x', '', 0)
  // The limit opens again only with a completed navigation, which itself tells nothing.
  page.heard.onNavigated()
  page.heard.onConsole('warning', 'x', '', 0)
  state.rules?.onDownload(page.id)
  state.rules?.onDownload(undefined)
  assert.equal(told.length, 2)
})

test('a small screen stays when the page changes, and what is near may be asked for', async (t) => {
  const { manager, show, state } = setUp(t)
  const { id, page } = await show({ folderId: FOLDER_ID, path: '' })
  manager.setDevice(OWNER, id, 'phone')
  page.heard.onNavigated()
  // The screen is set once by `setDevice` and again after the navigation. The view becomes 390
  // wide, although its bounds offer 400.
  assert.deepEqual(page.screens, [
    { width: 390, height: 844 },
    { width: 390, height: 844 },
  ])
  assert.equal(page.bounds?.width, 390)
  // Both the permission and the address count: the local network is granted to a preview's
  // address, with or without the final "/", but not to another site, and a preview doesn't get the
  // location.
  for (const [permission, address, granted] of [
    ['local-network-access', `kivoai-preview://${id}/`, true],
    ['loopback-network', `kivoai-preview://${id}`, true],
    ['local-network', 'https://example.com/', false],
    ['geolocation', `kivoai-preview://${id}/`, false],
  ] as const) {
    assert.equal(state.rules?.grants(permission, address), granted, permission)
  }
})

test('a picture is taken of what the person sees, and has seen for a moment', async (t) => {
  const { manager, show, state } = setUp(t)
  const first = await show()
  const refusal = async () => String(await manager.capture(OWNER, first.id).catch((error: Error) => error.message))
  assert.match(await refusal(), /vient d’apparaître/)
  await wait(700)
  // The page reaches from x = 0 to 400. A cover from 398 overlaps it by 2 pixels, which is
  // tolerated, while one from 397 overlaps by 3 and is refused.
  state.covering = [{ x: 398, y: 42, width: 100, height: 100 }]
  assert.equal(await refusal(), 'no picture')
  state.covering = [{ x: 397, y: 42, width: 100, height: 100 }]
  assert.match(await refusal(), /recouvre/)
  state.covering = []
  // Another preview moves in the same window.
  const second = await show(SERVER, { ...BOUNDS, x: 500 })
  assert.match(await refusal(), /vient d’apparaître/)
  manager.setBounds(OWNER, second.id, { ...BOUNDS, x: 300 })
  assert.match(await refusal(), /recouvre/)
  manager.hide(OWNER, second.id)
  // The site area is 700 high, so a page at y = 900 lies outside it. The other preview is hidden
  // and the wait is over, which leaves this as the only reason to refuse.
  manager.setBounds(OWNER, first.id, { ...BOUNDS, y: 900 })
  await wait(700)
  assert.match(await refusal(), /caché ou trop petit/)
})
