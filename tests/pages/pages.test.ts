/*
 * Drives the title strip and the overlay in a forked application and checks what they show and
 * send. Requests are numbered, and the answer with the same number settles the promise that waits
 * for it. A test opens a page, pushes a state built from defaults plus a few changes, then reads
 * the page through scripts or asks what it sent. The tests share one process and one view, so each
 * begins by opening its page afresh.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, fork } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'

import type { OverlayState, TitleLabel, TitleState } from '../../src/shared/windows/localPage.ts'
import { DARK, LIGHT } from '../../src/shared/windows/palette.ts'
import type { PageTitleBar, TitleButton } from '../../src/shared/windows/titleBar.ts'

/** Tests the application's own pages in a real browser, with their real bridge. */

const root = join(import.meta.dirname, '../..')
/**
 * The application gets a configuration folder of its own, which is deleted at the end, so a run
 * neither reads nor changes the user's settings there.
 */
const home = mkdtempSync(join(tmpdir(), 'kivo-pages-'))
/**
 * Resolvers of the requests under way, by id. An entry is removed once its answer has come.
 */
const waiting = new Map<number, (answer: { value?: unknown; error?: string }) => void>()
let app: ChildProcess
let lastId = 0

/**
 * Sends one command and waits for its answer. The resolver is stored before the message leaves, so
 * the answer can't come too early. An error from the other process is thrown here with the
 * command's name in front. A command that the other side doesn't know gives undefined, not an
 * error.
 */
async function tell(command: string, ...args: unknown[]): Promise<unknown> {
  const id = ++lastId
  const answer = new Promise<{ value?: unknown; error?: string }>((resolve) => waiting.set(id, resolve))
  app.send({ id, command, args })
  const { value, error } = await answer
  if (error) throw new Error(`${command}: ${error}`)
  return value
}
const run = (code: string) => tell('run', code)
/**
 * The selector is quoted as JSON, so quotes inside it can't end the script's string. If nothing
 * matches, the script throws and the test fails.
 */
const click = (selector: string) => run(`document.querySelector(${JSON.stringify(selector)}).click()`)

before(async () => {
  app = fork(join(root, 'runtime/launch.ts'), [join(import.meta.dirname, 'main.ts')], {
    env: { ...process.env, XDG_CONFIG_HOME: home },
  })
  // Waits for the announcement with id 0. Without it the first command could be sent before the
  // other process listens.
  const ready = new Promise<unknown>((resolve) => waiting.set(0, resolve))
  app.on('message', (answer: { id: number; value?: unknown; error?: string }) => {
    waiting.get(answer.id)?.(answer)
    waiting.delete(answer.id)
  })
  await ready
})
after(async () => {
  // The listener is added before disconnecting, which is what makes the application exit. The
  // folder goes last, because a process that is still running could write to it.
  const ended = new Promise((resolve) => app.once('exit', resolve))
  app.disconnect()
  await ended
  rmSync(home, { recursive: true, force: true })
})

const TITLE_LABELS: Record<TitleLabel, string> = {
  menu: 'Menu',
  update: 'Restart to update',
  updateShort: 'Update',
  back: 'Back',
  forward: 'Forward',
  sidebarShow: 'Show the sidebar',
  sidebarHide: 'Hide the sidebar',
  surface: 'Chat or Code',
  chat: 'Chat',
  code: 'Code',
  kivoWorking: 'Kivo is working',
  kivoWaiting: 'Kivo is waiting',
  kivoAsking: 'Kivo asks',
  kivoFolders: '{count} folders',
  kivoPlaceWorking: '{folder}: working',
  kivoPlaceWaiting: '{folder}: waiting',
  kivoPlaceAsking: '{folder}: asking',
  kivoAwake: 'Awake',
  recording: 'Recording',
  recordingStop: 'Stop recording',
  remoteWaiting: 'Remote on',
  remoteAttached: 'Controlled',
  remoteAttachedBy: 'Controlled · {client}',
  remoteReconnecting: 'Reconnecting',
  remoteStop: 'Stop remote',
  remoteHint: 'Open Code there',
  remoteConfirming: 'A page asks',
}

/**
 * The label equals the id, so the expected tooltips below read like ids. Values in `more` replace
 * the defaults because they are spread last.
 */
function button(id: string, more: Partial<TitleButton> = {}): TitleButton {
  return { id, label: id, icon: 'globe', text: false, pressed: null, disabled: false, badge: 0, menu: false, ...more }
}

/**
 * The buttons cover the special cases: a badge above 99, a plain button, a disabled one and one
 * with a menu.
 */
const BAR: PageTitleBar = {
  title: 'Trip',
  subtitle: 'Lisbon',
  surface: 'code',
  sidebar: { open: true },
  create: { label: 'New chat', hint: 'Ctrl+O' },
  search: { label: 'Search', hint: 'Ctrl+K' },
  actions: [
    button('one', { badge: 150 }),
    button('two'),
    button('three', { disabled: true }),
    button('menu', { menu: true }),
  ],
}

/**
 * The merge is shallow: a `page` or `nav` in `more` replaces the whole default object, so a test
 * that changes one part has to spread `BAR` itself.
 */
function titleState(more: Partial<TitleState> = {}): TitleState {
  return {
    kind: 'title',
    lang: 'en',
    colors: LIGHT,
    title: 'Kivo Desktop',
    fullscreen: false,
    menuButton: true,
    menuOpen: false,
    update: null,
    notice: null,
    nav: { back: true, forward: false },
    page: BAR,
    chrome: true,
    kivo: null,
    recording: null,
    remote: null,
    labels: TITLE_LABELS,
    ...more,
  }
}

/**
 * The client's name holds patterns that `String.replace` treats specially in a replacement string:
 * `$&` would insert the matched text, here `{client}`. The tooltip has to show the name unchanged.
 */
const BUSY: Partial<TitleState> = {
  update: '1.4.0',
  kivo: { working: 1, places: [{ name: 'shop', state: 'working' }] },
  recording: 'recording',
  remote: { state: 'attached', client: "$& $' phone" },
}

/** Returns the tooltips of the visible elements, in reading order. */
const tooltips = () =>
  run(
    '[...document.querySelectorAll("[title]")].filter((e) => e.title && e.checkVisibility({visibilityProperty: true})).map((e) => e.title)',
  )

test('the title strip shows the controls of the application and those that the page declared', async () => {
  await tell('open', 'title.html?os=linux&lang=en', 1600, 36)
  assert.deepEqual(await tell('heard'), [['ready']])
  await tell('push', titleState(BUSY))
  assert.deepEqual(await tooltips(), [
    'Menu',
    'Hide the sidebar',
    'Back (Alt+←)',
    'Forward (Alt+→)',
    'New chat (Ctrl+O)',
    'Trip · Lisbon',
    'one (150)',
    'two',
    'three',
    'menu',
    'Search (Ctrl+K)',
    'Recording',
    'Stop recording',
    "Controlled · $& $' phone",
    'Stop remote',
    'shop: working',
    'Restart to update (1.4.0)',
  ])
  // The tooltip above gives the full number, 150, while the small counter stops at 99+.
  assert.equal(await run('document.querySelector(".count").textContent'), '99+')

  // With no labels at all, the strip still has to draw and fall back to the bare name of the
  // folder.
  await tell('push', titleState({ ...BUSY, labels: {} as typeof TITLE_LABELS }))
  assert.equal(await run('document.querySelector("#kivo").title'), 'shop', 'the folder is named without any text, too')

  // While a question is shown, the page's controls are hidden, but the strip keeps the site's colour.
  await tell('push', titleState({ page: null }))
  assert.deepEqual(await tooltips(), ['Menu', 'Back (Alt+←)', 'Forward (Alt+→)'])
  assert.equal(await run('getComputedStyle(document.body).backgroundColor'), 'rgb(243, 243, 250)')

  // On macOS the shortcuts are written differently, and without a menu button the back button
  // comes first, 80 pixels from the left edge.
  await tell('open', 'title.html?os=darwin&lang=en', 1600, 36)
  await tell('push', titleState({ page: null, menuButton: false }))
  assert.deepEqual(await tooltips(), ['Back (⌘[)', 'Forward (⌘])'])
  assert.equal(await run('document.querySelector("#back").getBoundingClientRect().x'), 80)
})

// Ten controls are clicked and seven messages are expected. Forward is off in `nav`, Code is the
// surface already shown, and button three is disabled, so these three send nothing.
test('every control tells what was clicked, and those of a page with a window of its own nothing', async () => {
  await tell('open', 'title.html?os=linux&lang=en', 1600, 36)
  await tell('push', titleState(BUSY))
  // Throws away the messages from opening the page, so that the indexes used below count clicks
  // alone.
  await tell('heard')
  const controls = [
    '#menu',
    '#back',
    '#forward',
    '#chat',
    '#code',
    '#actions > :nth-child(2)',
    '#actions > :nth-child(3)',
  ]
  const lights = ['#recording button', '#remote button', '#update']
  for (const control of [...controls, ...lights]) await click(control)
  const x = await run('Math.round(document.querySelector("#chat").getBoundingClientRect().x)')
  const heard = (await tell('heard')) as [string, { kind?: string; id?: string; anchor?: { x: number } }][]
  // Joins channel, kind and id and drops the absent parts: a click on the second action gives
  // `title-click action two`, while the menu message has neither kind nor id and gives just
  // `menu`.
  assert.deepEqual(
    heard.map(([channel, message]) => [channel, message?.kind, message?.id].filter(Boolean).join(' ')),
    [
      'menu',
      'title-click back',
      'title-click chat',
      'title-click action two',
      'title-click stopRecording',
      'title-click stopRemote',
      'install-update',
    ],
  )
  // The anchor's y of 36 is the height of the strip, so it marks the lower edge.
  assert.deepEqual(heard[0]?.[1], { x: 6, y: 36 })
  assert.equal(heard[2]?.[1].anchor?.x, x)

  await tell('push', titleState({ ...BUSY, page: { ...BAR, modal: true } }))
  // A button counts as reachable when the element at its centre is the button or lies inside it,
  // and no ancestor is inert. This also rules out buttons that are visible but covered by
  // something else.
  const reachable = `[...document.querySelectorAll('button')].filter((button) => {
    const { x, y, width, height } = button.getBoundingClientRect()
    const hit = document.elementFromPoint(x + width / 2, y + height / 2)
    return !button.closest('[inert]') && hit && button.contains(hit)
  }).map((button) => button.ariaLabel)`
  assert.deepEqual(await run(reachable), ['Menu', 'Stop recording', 'Stop remote', 'Restart to update'])
})

// Narrows the strip step by step and checks that the controls vanish from the front of one fixed
// list, and that they all return when there is room again.
test('where room is short the title goes first, then the buttons of the page from the first one on', async () => {
  await tell('open', 'title.html?os=linux&lang=en', 1600, 36)
  await tell('push', titleState())
  const shown = `[...document.querySelectorAll('#title, #actions > *, #search')]
    .filter((e) => e.checkVisibility({ visibilityProperty: true })).map((e) => e.ariaLabel ?? e.id)`
  const all = ['one (150)', 'two', 'three', 'menu', 'Search (Ctrl+K)']
  let last = ['title', ...all]
  assert.deepEqual(await run(shown), last)
  for (let width = 1600; width >= 420; width -= 20) {
    await tell('resize', width, 36)
    // The new size reaches the page with a delay. Two animation frames let the layout settle
    // before it is measured.
    await run('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))')
    const now = (await run(shown)) as string[]
    // What is left must be the tail of what was there before. If six entries become four,
    // `slice(2)` expects two, three, menu and the search. An entry that vanishes out of turn or
    // comes back while the strip shrinks fails here.
    assert.deepEqual(now, last.slice(last.length - now.length), `at ${width} pixels`)
    last = now
  }
  // Makes sure that at least one of the page's buttons did give way. If nothing were ever hidden,
  // the comparisons in the loop would pass without testing anything.
  assert.ok(last.length < all.length)
  const beside = `document.querySelector('#search').getBoundingClientRect().left
    - document.querySelector('#surface').getBoundingClientRect().right`
  assert.ok(((await run(beside)) as number) >= 4, 'the search is whole in the smallest window')
  await tell('resize', 1600, 36)
  await run('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))')
  assert.deepEqual(await run(shown), ['title', ...all])
})

test('however small the window, what is on can be seen and ended; a ready update gives way', async () => {
  await tell('open', 'title.html?os=linux&lang=en', 1600, 36)
  // Lists the elements that lie entirely inside the right-hand area. Visibility alone isn't
  // enough, since an element that is cut off at the edge still counts as visible.
  const whole = `(() => {
    const room = document.querySelector('#right').getBoundingClientRect()
    return [...document.querySelectorAll('.light, #kivo, #update')].filter((e) => {
      const { left, right } = e.getBoundingClientRect()
      return e.checkVisibility() && left >= room.left && right <= room.right
    }).map((e) => e.id)
  })()`
  // Pairs a state with the indicators that must stay whole at all the widths, in the order in
  // which the strip shows them.
  for (const [on, lights] of [
    [{ recording: 'recording' }, ['recording']],
    [{ kivo: { waiting: 1 } }, ['kivo']],
    [{ recording: 'recording', kivo: { waiting: 1 } }, ['recording', 'kivo']],
    [BUSY, ['recording', 'remote', 'kivo']],
  ] as const) {
    await tell('push', titleState({ update: '1.4.0', ...on }))
    for (const width of [1600, 700, 600, 580, 540, 520, 480, 460, 420]) {
      await tell('resize', width, 36)
      await run('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))')
      const seen = (await run(whole)) as string[]
      // Compares the leading entries alone, so the update button may follow or be missing. At 1600
      // pixels there is room for everything, and there it has to be the last one.
      assert.deepEqual(seen.slice(0, lights.length), lights, `${lights} at ${width} pixels`)
      if (width === 1600) assert.equal(seen.at(-1), 'update')
    }
  }
})

test('the title page draws the number for the taskbar button', async () => {
  await tell('open', 'title.html?os=win32&lang=en', 800, 36)
  // Replaces `fillText` for one call to record the text and the font size, then puts the original
  // back. The doubled backslash leaves a single one in the script that the page runs.
  const sizes = `((text) => {
    const { fillText } = CanvasRenderingContext2D.prototype
    let drawn
    CanvasRenderingContext2D.prototype.fillText = function (...args) { drawn = [args[0], this.font.match(/\\d+px/)[0]] }
    const picture = __kivoaiBadge(text)
    CanvasRenderingContext2D.prototype.fillText = fillText
    return [...drawn, picture.startsWith('data:image/png;base64,')]
  })`
  // Longer texts get a smaller font, and text beyond three characters is cut: `1234` is drawn as
  // `123` at 13 pixels.
  for (const [text, label, size] of [
    ['7', '7', '21px'],
    ['9+', '9+', '17px'],
    ['1234', '123', '13px'],
  ])
    assert.deepEqual(await run(`${sizes}(${JSON.stringify(text)})`), [label, size, true])
})

/**
 * The title is the mode itself, so the visible words tell which mode the page shows.
 */
function overlayState(mode: OverlayState['mode'], more: Partial<OverlayState> = {}): OverlayState {
  const labels = { title: mode, body: 'Why', retry: 'Again', retrying: 'Trying', splash: 'Loading' }
  return { kind: 'overlay', lang: 'en', mode, retrying: false, leaving: false, colors: DARK, labels, ...more }
}

/** Returns the visible text, which includes the state of the button. */
const words = () => run('document.body.innerText.trim().split(/\\s*\\n\\s*/)')
/**
 * Sends the key to the page's window. The name goes into the script unescaped, so it can't contain
 * a quote.
 */
const press = (key: string) =>
  run(`dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', bubbles: true, cancelable: true }))`)

test('a problem is told, and the button and keys try again unless that is under way', async () => {
  await tell('open', 'overlay.html?os=linux&lang=en', 900, 700)
  assert.deepEqual(await tell('heard'), [['ready']])
  // No problem has been pushed yet, so this key must do nothing. The two retries expected below
  // come from the click and F5, and `a` isn't a key for it.
  await press('Enter')
  await tell('push', overlayState('offline'))
  assert.deepEqual(await words(), ['offline', 'Why', 'Again'])
  assert.equal(await run('document.activeElement.id'), 'retry')
  await click('#retry')
  await press('F5')
  await press('a')
  assert.deepEqual(await tell('heard'), [['retry'], ['retry']])

  // Takes the focus away, so that the later checks can tell whether the page claims it again. With
  // nothing focused the active element is the body, whose id is empty.
  await run('document.activeElement.blur()')
  await tell('push', overlayState('offline', { retrying: true }))
  assert.deepEqual(await words(), ['offline', 'Why', 'Trying'])
  await click('#retry')
  await press('Enter')
  assert.deepEqual(await tell('heard'), [])

  await tell('push', overlayState('offline'))
  assert.equal(await run('document.activeElement.id'), '', 'the same problem takes no focus')
  await tell('push', overlayState('unreachable'))
  assert.equal(await run('document.activeElement.id'), 'retry')

  await tell('push', overlayState('splash', { leaving: true }))
  // Splitting an empty text gives one empty string, so this means that no words are visible.
  assert.deepEqual(await words(), [''])
  assert.equal(await run('document.querySelector("#splash").alt'), 'Loading')
})

test('the start shows the symbol where the site has its own, and speaks up only when it is slow', async () => {
  await tell('open', 'overlay.html?os=linux&lang=en', 900, 700)
  const place =
    '(({ x, y, width, height }) => [x, y, width, height])(document.querySelector("#splash").getBoundingClientRect())'
  // The symbol is centred across: (900 - 80) / 2 = 410. Its top is at 308, two pixels above the
  // exact middle of 310.
  assert.deepEqual(await run(place), [410, 308, 80, 80])
  // In the page, time passes only in `later`: 25 seconds at once.
  await run(`{
    const timers = new Map()
    let last = 0
    window.setTimeout = (task, ms) => {
      if (ms < 25_000) timers.set(++last, task)
      return last
    }
    window.clearTimeout = (id) => timers.delete(id)
    window.later = () => {
      const due = [...timers.values()]
      timers.clear()
      for (const task of due) task()
    }
  }`)
  // Runs the timers collected so far. Timers of 25 seconds or more get an id but are never run.
  // The list is cleared first, so a timer that a task starts waits for the next call. The
  // replacement has to be in place before the first push, which may start timers.
  const later = () => run('later()')
  await tell('push', overlayState('splash'))
  assert.deepEqual(await words(), [''], 'nothing to read in the first seconds')
  await later()
  assert.deepEqual(await words(), ['Loading is taking longer than usual.', 'Try again'])
  // Pushing the same mode again keeps the notice and just changes its language.
  await tell('push', overlayState('splash', { lang: 'fr' }))
  assert.deepEqual(await words(), ['Le chargement prend plus de temps que prévu.', 'Réessayer'])

  await tell('heard')
  await click('#status-retry')
  assert.deepEqual(await words(), ['Le chargement prend plus de temps que prévu.', 'Reconnexion…'])
  // A second click while reconnecting must not send another retry, so one is expected.
  await click('#status-retry')
  assert.deepEqual(await tell('heard'), [['retry']])
  await later()
  assert.deepEqual(await words(), ['Le chargement prend plus de temps que prévu.', 'Réessayer'])

  // Another mode in between resets the wait, unlike the repeated splash above.
  await tell('push', overlayState('offline'))
  await tell('push', overlayState('splash'))
  assert.deepEqual(await words(), [''], 'a new start says nothing at first')
})

test('a page takes its colours and language from its address before it is drawn', async () => {
  await tell('open', 'overlay.html', 900, 700)
  // The fallback for an address whose `dark` is missing or neither 1 nor 0. A language that is
  // missing or unknown, like `de`, becomes French.
  const systemDark = await run('matchMedia("(prefers-color-scheme: dark)").matches')
  for (const [query, dark, lang] of [
    ['dark=1&lang=en', true, 'en'],
    ['dark=0&lang=fr', false, 'fr'],
    ['dark=yes&lang=de', systemDark, 'fr'],
    ['', systemDark, 'fr'],
  ] as const) {
    await tell('open', `overlay.html?${query}`, 900, 700)
    // Runs the script through a new element and reads the class and language once it has loaded.
    // If it couldn't be loaded, the promise would stay open.
    const boot = `new Promise((done) => {
      const script = document.createElement('script')
      script.src = 'theme-boot.js'
      script.onload = done
      document.head.append(script)
    }).then(() => [document.documentElement.classList.contains('dark'), document.documentElement.lang])`
    assert.deepEqual(await run(boot), [dark, lang], query)
  }
})
