/** Tests what a main window promises other components, with the runtime's windows and views but without pages. */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { registerHooks } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'

import type { MainWindowOptions } from '../src/main/windows/options.ts'
import type { ApprovalViewState } from '../src/shared/approvals/kinds.ts'
import { DARK, LIGHT } from '../src/shared/windows/palette.ts'
import type { PageTitleBar } from '../src/shared/windows/titleBar.ts'

const root = join(import.meta.dirname, '..')
const platform = pathToFileURL(join(root, 'runtime', 'index.ts')).href
// Sends each import of electron to the project's own runtime. The hook must be in place before the
// imports below, which is why they are dynamic.
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron'
      ? { url: platform, format: 'module-typescript', shortCircuit: true }
      : next(specifier, context),
})
const { session, WebContentsView } = await import('electron')
const { appPaths } = await import('../src/main/core/paths.ts')
const { SettingsStore } = await import('../src/main/core/settingsStore.ts')
const { MainWindow } = await import('../src/main/windows/mainWindow.ts')

const SITE = 'http://127.0.0.1:9'
const QUESTION = { kind: 'approval' } as ApprovalViewState

const folder = mkdtempSync(join(tmpdir(), 'kivo-window-'))
const windows: InstanceType<typeof MainWindow>[] = []
// The windows go first, since their settings are stored in the folder that is then removed.
after(() => {
  for (const window of windows) window.close()
  rmSync(folder, { recursive: true })
})

/** Waits for the events of a call, which come in the next turns of the event loop. */
async function settled(): Promise<void> {
  // One event can cause another a turn later, so a single turn would not be enough.
  for (let turn = 0; turn < 10; turn++) await nextTurn()
}

/**
 * Opens a window whose callbacks write a word into told, in the order of their calls. The given
 * options come last and replace the defaults, so a replaced callback no longer writes there.
 * failLoad pretends that the main frame could not load the site.
 */
function openWindow(wanted: Partial<MainWindowOptions> = {}) {
  const told: string[] = []
  const tell = (what: string) => () => void told.push(what)
  const window = new MainWindow({
    lang: 'fr',
    site: { origin: SITE, allowedOrigins: [SITE] },
    settings: new SettingsStore(folder),
    paths: { ...appPaths(root), siteBridgeScript: '', shellBridgeScript: '' },
    appVersion: '1.0.0',
    devtools: false,
    siteSession: session.fromPartition('site'),
    shellSession: session.fromPartition('shell'),
    primary: false,
    initialPath: '/',
    hiddenStart: false,
    // By default nothing hides, minimises or holds back the window, so closing it really closes
    // it.
    comesQuietly: () => false,
    hideOnClose: () => false,
    minimizeOnClose: () => false,
    beforeClose: () => true,
    beforeLeavePage: () => true,
    onHiddenByClose: tell('hidden'),
    onApprovalRearm: tell('armed again'),
    onApprovalHidden: tell('question gone'),
    onTrustedView() {},
    onSitePageGone() {},
    onFocus() {},
    onClosed: tell('closed'),
    ...wanted,
  })
  windows.push(window)
  return { window, told, failLoad: () => window.site.webContents.emit('did-fail-load', {}, -102, '', SITE, true) }
}

test('a question stays above all views, and waits its time again when something had covered it', () => {
  const { window, told, failLoad } = openWindow()
  // Reads the children anew at each call, because their order is what changes here.
  const views = () => window.win.contentView.children
  // In a new window the last view is the overlay, which only a question may cover.
  const overlay = views().at(-1)
  const view = () => new WebContentsView()
  const [preview, panel, laterPreview, laterPanel] = [view(), view(), view(), view()]
  const host = window.previewHost()
  host.attach(preview)
  window.attachAboveSite(panel)
  window.showApproval(QUESTION)
  const question = views().at(-1)
  host.attach(laterPreview)
  window.attachAboveSite(laterPanel)
  const { site, title } = window
  // From bottom to top. A later preview or panel goes below the earlier ones of its kind, and all
  // panels lie above all previews.
  assert.deepEqual(views(), [site, laterPreview, preview, laterPanel, panel, title, overlay, question])
  assert.deepEqual(told, [], 'what lies below covers nothing')

  // The failed load covers the question for a moment. It returns to the top, but has to wait its
  // time again, so that nobody presses what they could not see.
  failLoad()
  assert.deepEqual(views().slice(-2), [overlay, question])
  assert.deepEqual(told, ['armed again'])

  host.detach(preview)
  // Taking the question away is reported once and leaves the other views in their order.
  window.showApproval(null)
  assert.deepEqual(views(), [site, laterPreview, laterPanel, panel, title, overlay])
  assert.deepEqual(told, ['armed again', 'question gone'])
})

test('what belongs to a page goes with it: with the next one, the platform’s error page or a crash', () => {
  const gone: number[] = []
  const crashed: boolean[] = []
  const { window, failLoad } = openWindow({
    onSitePageGone: (owner, hasCrashed) => {
      gone.push(owner)
      crashed.push(hasCrashed)
    },
  })
  const page = window.site.webContents
  // Neither event ends the page: the first load was given up, and the second failure belongs to a
  // frame within the page, as its last argument says.
  page.emit('did-fail-load', {}, -3, '', SITE, true)
  page.emit('did-fail-load', {}, -102, '', SITE, false)
  assert.deepEqual(gone, [], 'a load that was given up, and a frame of the page')
  for (const end of [
    () => failLoad(),
    () => page.emit('did-navigate', {}, SITE),
    () => page.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 5 }),
  ]) {
    // Gives the page a modal state, so that each ending can show that it clears it.
    window.strip.setPageBar({ modal: true } as PageTitleBar)
    end()
    assert.equal(window.pageModal, false)
    // splice empties the list as it reads it, so each ending must report the page exactly once.
    assert.deepEqual(gone.splice(0), [page.id])
  }
  page.emit('did-navigate', {}, SITE)
  // The site reports that it is ready. Parts of its page may never finish loading.
  window.siteReady()
  page.emit('did-navigate', {}, SITE)
  // The crash counts until the site is ready again. The navigation right after it is therefore
  // still reported as crashed, and the one after siteReady is not.
  assert.deepEqual(crashed, [false, false, true, true, false])
})

test('what a gateway answers for the site is a problem, not a page', () => {
  const { window } = openWindow()
  const page = window.site.webContents
  // A 502 comes from something in front of the site, so the error page is shown and the title of
  // the answer is ignored. A 404 is an answer of the site and keeps its title.
  for (const [status, pageTitle, title, isError] of [
    [502, 'Bad Gateway', 'Kivo Desktop', true],
    [404, 'Not Found', 'Not Found · Kivo Desktop', false],
  ] as const) {
    page.emit('did-navigate', {}, SITE, status, '')
    page.emit('page-title-updated', {}, pageTitle)
    assert.deepEqual([window.showsErrorPage, window.win.getTitle()], [isError, title])
  }
})

test('only the button of the start screen cuts off a page that has begun to come', () => {
  const { window, failLoad } = openWindow()
  const page = window.site.webContents
  const loads: string[] = []
  // Records the addresses instead of loading them, so each retry that has an effect leaves one
  // entry.
  page.loadURL = async (url) => void loads.push(url)
  const begin = () => page.emit('did-navigate', {}, SITE, 200, '')
  begin()
  window.retry()
  // At the start screen a retry loads again even though a page has begun to arrive. Emptying the
  // list keeps this load out of the last check.
  assert.equal(loads.splice(0).length, 1)
  failLoad()
  window.retry()
  begin()
  window.retry()
  // Two retries followed the failure, but only the first one loaded. By the second a page was
  // already coming, and it must not be cut off.
  assert.deepEqual(loads, [SITE])
})

test('behind the site the window has the colour of its present theme', () => {
  const { window } = openWindow()
  const painted: string[] = []
  window.site.setBackgroundColor = (color) => void painted.push(color)
  for (const mode of ['dark', 'light'] as const) window.strip.setSiteTheme({ mode, color: null })
  assert.deepEqual(painted, [DARK.background, LIGHT.background])
})

test('the site fills what the title strip leaves, and the previews are told', () => {
  const { window } = openWindow()
  const host = window.previewHost()
  let calls = 0
  const stop = host.onLayout(() => {
    calls += 1
  })
  window.win.emit('resize')
  const [width = 0, height = 0] = window.win.getContentSize()
  // The strip takes 36 pixels at the top. A content area 700 high, for example, would leave 664
  // for the site.
  assert.deepEqual(host.siteArea(), { x: 0, y: 36, width, height: height - 36 })
  window.zoom(1)
  // One call comes from the change of size and one from the zoom, since both change the layout.
  assert.equal(calls, 2)
  // From here on the listener is removed, so the next zoom must not raise the count.
  stop()
  window.zoom(0)
  assert.equal(calls, 2)
})

test('the close button closes, minimises, hides or asks', async () => {
  const yes = () => true
  // The rule before closing may answer at once or later, and a failed answer keeps the window
  // open. Minimising replaces hiding only where the window would have been hidden. On its own it
  // changes nothing.
  for (const [wanted, outcome] of [
    [{}, 'closed'],
    [{ beforeClose: () => false }, 'open'],
    [{ beforeClose: () => Promise.resolve(false) }, 'open'],
    [{ beforeClose: () => Promise.resolve(true) }, 'closed'],
    [{ beforeClose: () => Promise.reject(new Error('no box')) }, 'open'],
    [{ hideOnClose: yes }, 'hidden'],
    [{ hideOnClose: yes, minimizeOnClose: yes }, 'minimised'],
    [{ minimizeOnClose: yes }, 'closed'],
  ] as const) {
    const { window, told } = openWindow(wanted)
    window.firstShow()
    window.win.close()
    await settled()
    const state = () => (window.win.isMinimized() ? 'minimised' : 'open')
    // The first callback tells the outcome. Without one the window is still there, either
    // minimised or open.
    assert.equal(told[0] ?? state(), outcome, JSON.stringify(Object.keys(wanted)))
    // Unlike the close button, this call asks no rule, so it also closes the windows that stayed
    // open above.
    window.close()
    await settled()
    assert.equal(told.at(-1), 'closed', 'for good, whatever the rules say')
    // A closed window must bear a late call without an error and without coming back.
    window.showAndFocus()
    assert.equal(window.visible, false)
  }
})

test('a page that closes itself takes its window along', async () => {
  const { window, told } = openWindow()
  window.firstShow()
  // The page ends itself here, and nothing calls the window directly.
  window.site.webContents.close()
  await settled()
  assert.deepEqual(told, ['closed'])
})

test('the primary window opens where it was, if that can still be reached', () => {
  const settings = new SettingsStore(folder)
  const place = { x: 200, y: 120, width: 900, height: 640 }
  const { window: first } = openWindow({ settings, primary: true })
  first.firstShow()
  first.win.setBounds(place)
  // The place is stored when the application is about to quit, so the next primary window can open
  // there.
  first.prepareQuit()
  assert.deepEqual(openWindow({ settings, primary: true }).window.bounds, place)

  const { window: second } = openWindow({ settings, cascadeFrom: place })
  // A further window is moved by 32 in both directions, from 200 to 232 and from 120 to 152, so it
  // does not hide the one below.
  assert.deepEqual(second.bounds, { ...place, x: 232, y: 152 })
  second.prepareQuit()
  assert.deepEqual(settings.get().window, { ...place, maximized: false }, 'only the primary window is remembered')

  // No usual screen reaches as far as 5000, so the stored place cannot be used and the window must
  // open further left.
  settings.set('window', { ...place, x: 5000, maximized: true })
  const { window: lost } = openWindow({ settings, primary: true })
  assert.ok((lost.bounds?.x ?? 5000) < 1000)
  lost.prepareQuit()
  // The window has not been shown yet and so is not maximised. Storing that as its state would
  // lose what the person had chosen.
  assert.equal(settings.get().window?.maximized, true, 'a window that nobody opened stays maximised for the next time')
  lost.showAndFocus()
  assert.equal(lost.win.isMaximized(), true)
  // Entering and leaving full screen, then minimising, must not make the window forget that it was
  // maximised.
  lost.toggleFullscreen()
  lost.toggleFullscreen()
  lost.win.minimize()
  lost.showAndFocus()
  assert.equal(lost.win.isMaximized(), true, 'it comes back as it was')
  settings.flush()
})

test('after a start in the background the window waits for the person', () => {
  const { window, failLoad } = openWindow({ hiddenStart: true })
  // A ready site or a failed load would be a reason to show the window. After a hidden start
  // neither may do so, only a request to show it.
  window.siteReady()
  failLoad()
  assert.equal(window.visible, false)
  window.showAndFocus()
  assert.equal(window.visible, true)
})
