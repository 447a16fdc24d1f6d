/*
 * Runs the panel manager against the host that `testPanels` sets up. A test mounts panels as the
 * site's page would, sends requests as a panel's page with `ask`, and checks the replies, the
 * events that the panel got and the messages told to the site's page. Operations such as `trash`
 * need a click, and a click counts only once the panel has been in place for a moment, so those
 * tests call `atTime` first and move the clock by hand. Three tests near the end use
 * `UnsavedTexts` directly, with bare objects as views.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { newFolder } from '../core/testFolder.ts'
import { AREA, connId, OWNER, type TestPage, testPanels } from './fixture.ts'
import type { PanelView } from './host.ts'
import { UnsavedTexts } from './unsavedTexts.ts'

const typesOf = (page: TestPage) => page.events.map(({ type }) => type)

/** Sends a request and returns its value, the refusal with plain spaces, or the confirmation that it needs. */
async function ask({ panels }: ReturnType<typeof testPanels>, page: TestPage, op: string, args: object = {}) {
  const reply = await panels.call(page.id, { op, args })
  if (reply.ok) return reply.value
  // `confirm` comes before the message, so a test sees a value such as `always` when the manager
  // asks back. Replacing the no-break spaces lets the patterns below be written with plain ones.
  return reply.confirm ?? reply.message.replaceAll('\u00a0', ' ')
}

function atTime(t: TestContext): (ms: number) => void {
  // Call this before `testPanels`, so that the times of mounting come from the mocked clock too.
  // `tick` moves the date and fires due timeouts together, while promises and `setImmediate` still
  // run for real, so awaited requests can finish.
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: 1_000_000 })
  return (ms) => t.mock.timers.tick(ms)
}

test('a panel that another covers comes back when that one goes', () => {
  const { panels, window, hooks, mount } = testPanels()
  const under = mount('explorer')
  const over = mount('editor')
  assert.deepEqual([under.page.at, over.page.at], [null, { x: 0, y: 36, width: 300, height: 300 }])
  const { keyboardBack } = hooks
  panels.unmount(OWNER, over.panelId)
  assert.equal(hooks.keyboardBack, keyboardBack + 1, 'nobody types into a panel that is gone')
  assert.ok(under.page.at)
  assert.equal(panels.visibleRects(window.win).length, 1)

  // The page leaves the Code page. Its panels come back only when they get a new place.
  hooks.leaveCode()
  hooks.layOut()
  assert.equal(under.page.at, null)
  panels.setBounds(OWNER, under.panelId, AREA, 0)
  assert.ok(under.page.at)

  panels.setBounds(7, under.panelId, { ...AREA, x: 500 }, 0)
  panels.unmount(7, under.panelId)
  // If page 7 had moved the panel, `x` would not be 0, and if it had closed it, there would be no
  // first rectangle. Both calls are ignored without an error.
  assert.equal(panels.visibleRects(window.win)[0]?.x, 0, 'another page has no say')
})

test('a page holds so many panels and no more, and hears of those that it did not close', () => {
  const { panels, told, mount } = testPanels()
  const [first] = Array.from({ length: 24 }, () => mount('explorer'))
  assert.throws(() => mount('explorer'), /Trop de panneaux/)
  first?.page.listeners.onCrash('killed')
  mount('search')
  assert.deepEqual(told, [{ type: 'closed', panelId: first?.panelId, reason: 'crashed', connId: connId('a') }])
  assert.throws(() => panels.mount(OWNER + 1, { connId: connId('b'), kind: 'git', bounds: AREA, radius: 0 }), /refusée/)
  panels.connEnded(connId('a'))
  // One message is from the crash. The other 24 are for the panels that were open when the
  // connection ended: 23 explorers and the search panel, which took the place of the crashed one.
  assert.equal(told.length, 25)
})

test('a connection that has crashed opens no panel', () => {
  let folder: string | null = newFolder('crashed')
  const cliOf = () => ({ live: false, version: null }) as const
  const { panels, mount } = testPanels({}, { agents: { viewFolder: () => folder, cliOf } })
  mount('editor')
  folder = null
  panels.connEnded(connId('a'), true)
  // `assert.throws` matches the error with its name in front, hence `PanelError:`. These errors
  // don't pass through `ask`, so `\s` also accepts a no-break space before the colon.
  const unknown = /^PanelError: Session inconnue\s: démarrez une session de Kivo CLI d’abord\.$/
  assert.throws(() => mount('editor'), unknown)
  assert.throws(() => panels.openFile(OWNER, connId('a'), 'a.ts', {}), unknown)
})

test('what is opened before the editor is ready waits for it, in its order', async () => {
  const panels = testPanels({ 'a.ts': '', 'b.ts': '' })
  const open = (line: number) => panels.panels.openFile(OWNER, connId('a'), line % 2 ? 'a.ts' : 'b.ts', { line })
  for (let line = 1; line <= 21; line++) open(line)
  const { page } = panels.mount('editor')
  open(30)
  assert.equal(panels.told.filter(({ type }) => type === 'opened').length, 22)
  assert.deepEqual(page.events, [], 'the page is not ready')
  await ask(panels, page, 'ready')
  assert.deepEqual(typesOf(page).slice(0, 2), ['arm', 'open-file'])
  const lines = page.events.filter(({ type }) => type === 'open-file').map(({ line }) => line)
  assert.deepEqual(lines, [...Array.from({ length: 20 }, (_, n) => n + 1), 30])
  assert.throws(() => panels.panels.openFile(OWNER, connId('a'), '', {}), /pas un fichier/)

  // The person goes back to the first editor while a second one starts.
  const second = panels.mount('editor', { ...AREA, x: 400 }).page
  open(22)
  await ask(panels, page, 'focusEditor')
  open(23)
  await ask(panels, second, 'ready')
  const lastLine = ({ events }: TestPage) => events.at(-1)?.line
  assert.deepEqual([lastLine(page), lastLine(second)], [23, 22])

  const reveal = (path: string) => panels.panels.reveal(OWNER, connId('a'), path)
  reveal('a.ts')
  const explorer = panels.mount('explorer', { ...AREA, x: 800 }).page
  reveal('b.ts')
  await ask(panels, explorer, 'ready')
  assert.deepEqual(explorer.events.at(-1), { type: 'reveal', path: 'b.ts' })
})

test('every window that works on a folder follows a new name, and so does what waits for an editor', async (t) => {
  const tick = atTime(t)
  const host = testPanels({ 'a.ts': '' })
  const explorer = host.mount('explorer').page
  const closed = host.mount('editor')
  const state = { tabs: [{ path: 'a.ts' }], active: 'file:a.ts', dirty: { 'a.ts': 'A' }, bases: {} }
  await ask(host, closed.page, 'setState', { state })
  // From here on, the unsaved text belongs to no open editor, and the file opened next waits for
  // one. Both still use the name `a.ts` when the rename comes.
  host.panels.unmount(OWNER, closed.panelId)
  host.panels.openFile(OWNER, connId('a'), 'a.ts', {})
  const other = host.mount('editor', { ...AREA, x: 400 }, connId('b')).page
  await ask(host, other, 'ready')
  tick(2000)
  explorer.click()
  assert.equal(await ask(host, explorer, 'rename', { path: 'a.ts', name: 'b.ts' }), 'b.ts')
  assert.deepEqual(other.events.at(-1), { type: 'renamed', from: 'a.ts', to: 'b.ts' })
  const late = host.mount('editor', { ...AREA, x: 800 }).page
  await ask(host, late, 'ready')
  assert.deepEqual(late.events.at(-1), { type: 'open-file', path: 'b.ts' })
  const init = (await ask(host, late, 'init')) as { state: unknown }
  // The new name has to reach the tab, the `file:` key of the active tab and the key of the
  // unsaved text. If one of them kept `a.ts`, the text would come apart from its file.
  assert.deepEqual(init.state, { tabs: [{ path: 'b.ts' }], active: 'file:b.ts', dirty: { 'b.ts': 'A' }, bases: {} })
})

test('a page moves the keyboard into a panel only while the person is in its window', async () => {
  const host = testPanels()
  const { panels, window } = host
  const { panelId, page } = host.mount('editor')
  await ask(host, page, 'ready')
  const moves = () => page.events.filter(({ type }) => type === 'page-focus').length
  window.focused = false
  panels.focus(OWNER, panelId)
  assert.equal(moves(), 0)
  window.focused = true
  panels.focus(OWNER, panelId)
  assert.equal(moves(), 1)
})

test('nothing changes without a click in that very panel, and what can’t be undone is asked', async (t) => {
  const tick = atTime(t)
  const panels = testPanels({ 'a.ts': 'a' })
  const { page, panelId } = panels.mount('explorer')
  const trash = (more = {}) => ask(panels, page, 'trash', { path: 'a.ts', ...more })
  assert.match(String(await trash()), /doit venir d’un clic/)
  page.click()
  assert.match(String(await trash()), /venait d’apparaître/)
  tick(2000)
  page.click()
  assert.equal(await trash(), 'always')
  // The click is older than the question, so `confirmed` alone is not enough. The manager asks
  // again and remembers the time of the new question.
  assert.equal(await trash({ confirmed: true }), 'always', 'the click that asked does not answer')
  tick(800)
  page.click()
  // Moving the panel arms it again, which makes the click before the move worthless and also
  // forgets the open question. That is why the next confirmed `trash` gets `always` once more,
  // even after a fresh click.
  panels.panels.setBounds(OWNER, panelId, { ...AREA, x: 10 }, 0)
  assert.match(String(await trash({ confirmed: true })), /venait d’apparaître/, 'the panel moved')
  tick(800)
  page.click()
  assert.equal(await trash({ confirmed: true }), 'always')
  tick(800)
  page.click()
  // Both requests are sent on one click, before either is answered. The first uses it up, so the
  // second is refused and `b.ts` must not appear.
  const both = await Promise.all([trash({ confirmed: true }), ask(panels, page, 'createFile', { path: 'b.ts' })])
  assert.equal(both[0], null)
  assert.match(String(both[1]), /un clic ne vaut que pour une action/)
  assert.equal(existsSync(join(panels.folder, 'b.ts')), false)
})

test('a panel does what its kind is for, inside its folder', async (t) => {
  const tick = atTime(t)
  const panels = testPanels({ 'a.ts': 'a' }, { trust: { isTrusted: () => false } })
  const explorer = panels.mount('explorer').page
  const editor = panels.mount('editor', { ...AREA, x: 400 }).page
  tick(1500)
  // `constructor` is a name that plain objects inherit, so a lookup among the operations must not
  // find it. A valid click comes before each case, so that the refusal comes from the rule under
  // test and not from a missing gesture.
  const cases: [TestPage, string, object, RegExp][] = [
    [explorer, 'read', { path: 'a.ts' }, /^Demande refusée\.$/],
    [editor, 'read', { path: '../b.ts' }, /n’est pas dans le dossier/],
    [editor, 'read', { path: '//kivo/consignes/AGENTS.md' }, /Ouvrez vos consignes depuis la page Code\./],
    [explorer, 'gitDiff', { path: 'a.ts' }, /n’est pas de confiance/],
    [explorer, 'constructor', {}, /^Demande inconnue\.$/],
    [editor, 'openExternal', { url: 'file:///etc/passwd' }, /Adresse refusée/],
    [editor, 'write', { path: 'a.ts', text: 'b', encoding: 'latin1' }, /Encodage non pris en charge/],
  ]
  for (const [page, op, args, refusal] of cases) {
    tick(1)
    page.click()
    assert.match(String(await ask(panels, page, op, args)), refusal, op)
  }
  assert.match(JSON.stringify(await panels.panels.call(99, { op: 'init' })), /Demande refusée/)

  const stamp = await ask(panels, editor, 'stamp', { path: 'a.ts' })
  tick(1)
  editor.click()
  // The folder is still not trusted. That blocks Git, as the case with `gitDiff` shows, but not
  // the saving of a file inside the folder.
  await ask(panels, editor, 'write', { path: 'a.ts', text: 'b', encoding: 'utf8', expected: stamp })
  assert.equal(readFileSync(join(panels.folder, 'a.ts'), 'utf8'), 'b')
})

test('trust that is taken back counts at once in panels that are open', async () => {
  // `isTrusted` reads this variable at each call, so changing it below takes the trust away from
  // panels that are already open.
  let trusted = true
  const host = testPanels({ 'a.txt': '' }, { trust: { isTrusted: () => trusted } })
  execFileSync('git', ['-C', host.folder, 'init', '-q'])
  const explorer = host.mount('explorer').page
  const git = host.mount('git').page
  for (const page of [explorer, git]) await ask(host, page, 'ready')
  const marks = async () => ((await ask(host, explorer, 'decorations')) as { git: object }).git
  assert.deepEqual(await marks(), { 'a.txt': 'U' })

  trusted = false
  host.panels.trustChanged()
  for (const { events } of [explorer, git]) assert.deepEqual(events.at(-1), { type: 'trust', trusted: false })
  assert.deepEqual(await marks(), {})
  assert.equal(
    await ask(host, git, 'gitLog'),
    'Ce dossier n’est pas de confiance : Git et le terminal attendent votre accord.',
  )
  host.panels.shutdown()
})

test('a panel’s state outlives it; what was never saved stays out of the file', async () => {
  const panels = testPanels()
  const { page, panelId } = panels.mount('editor')
  const tabs = Array.from({ length: 60 }, (_, n) => ({ path: `${n}.ts` }))
  await ask(panels, page, 'setState', { state: { tabs, active: '1.ts', dirty: { '1.ts': 'secret' } } })
  // The state with five million characters is refused as a whole, and the one before it stays. The
  // next editor therefore still finds 60 tabs and the unsaved text.
  assert.equal(
    await ask(panels, page, 'setState', { state: { active: 'a'.repeat(5_000_000), dirty: { '1.ts': 'secret' } } }),
    'État trop gros.',
  )
  panels.panels.unmount(OWNER, panelId)
  const { page: next } = panels.mount('editor')
  const init = (await ask(panels, next, 'init')) as { state: { tabs: unknown[]; dirty: object } }
  assert.deepEqual([init.state.tabs.length, init.state.dirty], [60, { '1.ts': 'secret' }])
  panels.panels.shutdown()
  const file = readFileSync(join(panels.dataFolder, 'code-panels.json'), 'utf8')
  assert.ok(!file.includes('secret'))
  assert.equal(JSON.parse(file).folders[panels.folder].editor.tabs.length, 50)
})

test('unsaved text goes from an editor that is gone to the next one, and never between two that live', async () => {
  const panels = testPanels()
  const textOf = async (page: TestPage) => {
    const { state } = (await ask(panels, page, 'init')) as { state: { dirty: Record<string, string> } }
    return state.dirty
  }
  const write = (page: TestPage, dirty: object) => ask(panels, page, 'setState', { state: { tabs: [], dirty } })
  const first = panels.mount('editor')
  await write(first.page, { 'a.ts': 'A' })
  const second = panels.mount('editor')
  // The first editor is still open, so it keeps its text. If both had it, two editors could save
  // different versions of one file.
  assert.deepEqual(await textOf(second.page), {})
  await write(second.page, { 'b.ts': 'B' })
  assert.deepEqual(panels.panels.unsavedFiles(OWNER).sort(), ['a.ts', 'b.ts'])

  panels.panels.unmount(OWNER, first.panelId)
  await write(second.page, {})
  // The empty report of the second editor clears `b.ts`, its own text. It says nothing about
  // `a.ts`, which the closed editor left behind.
  assert.deepEqual(panels.panels.unsavedFiles(), ['a.ts'])
  const third = panels.mount('editor')
  assert.deepEqual(await textOf(third.page), { 'a.ts': 'A' })
  // The third editor closes before it reports its own texts.
  panels.panels.unmount(OWNER, third.panelId)
  const fourth = panels.mount('editor')
  assert.deepEqual(await textOf(fourth.page), { 'a.ts': 'A' })
  await write(fourth.page, {})
  assert.deepEqual(panels.panels.unsavedFiles(), [])
})

test('what was typed last is kept when the agent ends in the middle of a word', async (t) => {
  const tick = atTime(t)
  const { panels, mount } = testPanels()
  const { page } = mount('editor')
  await panels.call(page.id, { op: 'ready' })
  await panels.call(page.id, { op: 'setState', args: { state: { dirty: { 'a.ts': 'A' } } } })
  panels.connEnded(connId('a'))
  // The panel is hidden at once, but its page lives on, because the last words may still be on
  // their way. Until it closes, it may send its state, while a request such as `list` is refused.
  assert.deepEqual([page.gone, page.at, page.events.at(-1)?.type], [false, null, 'ending'])
  assert.equal((await panels.call(page.id, { op: 'list', args: { dir: '' } })).ok, false)
  // A busy page answers late.
  tick(4000)
  await panels.call(page.id, { op: 'setState', args: { state: { dirty: { 'a.ts': 'A word' } } } })
  const next = mount('editor', AREA, connId('b'))
  const init = await panels.call(next.page.id, { op: 'init' })
  assert.ok(init.ok)
  assert.deepEqual((init.value as { state: { dirty: object } }).state.dirty, { 'a.ts': 'A word' })
  // That makes 5000 ms since the connection ended. The state sent at 4000 ms still counted, and
  // now the page is closed.
  tick(1000)
  assert.ok(page.gone)
})

test('a window answers for the text of its own editors, whatever others write in the same folder', () => {
  const texts = new UnsavedTexts()
  const editorOf = (owner: number) => ({ owner, closed: false }) as PanelView
  texts.keep('/work', editorOf(1), { dirty: { 'a.ts': 'A' } })
  texts.keep('/work', editorOf(2), { dirty: { 'b.ts': 'B' } })
  assert.deepEqual(
    [texts.files(['/work'], 1), texts.files(['/work'], 2), texts.files(['/work'], 3)],
    [['a.ts'], ['b.ts'], []],
  )
  assert.deepEqual(texts.files(), ['a.ts', 'b.ts'])
})

test('two windows that left unsaved text of one file each get their own again', () => {
  const texts = new UnsavedTexts()
  const editorOf = (owner: number, closed = false) => ({ owner, closed }) as PanelView
  texts.keep('/work', editorOf(1, true), { dirty: { 'a.ts': 'A1', 'b.ts': 'B1' } })
  texts.keep('/work', editorOf(2, true), { dirty: { 'a.ts': 'A2' } })
  texts.keep('/work', editorOf(3, true), { dirty: { 'c.ts': 'C3' } })
  const second = editorOf(2)
  // Window 2 gets its own `a.ts` back, and `c.ts` too, because that one doesn't clash. What window
  // 1 left also contains an `a.ts`, so it waits as a whole, including `b.ts`, for an editor
  // without such a text.
  assert.deepEqual(texts.handOver('/work', second).dirty, { 'a.ts': 'A2', 'c.ts': 'C3' })
  texts.keep('/work', second, { dirty: { 'a.ts': 'A2', 'c.ts': 'C3' } })
  const next = editorOf(4)
  assert.deepEqual(texts.handOver('/work', next).dirty, { 'a.ts': 'A1', 'b.ts': 'B1' })
  assert.deepEqual(texts.handOver('/work', editorOf(1)).dirty, {})

  // While no editor is open, a file gets the name of a deleted one.
  texts.renamed('/work', 'b.ts', 'a.ts')
  // `B1` belongs to the file that is now called `a.ts`, so it takes this key. `A1` was written for
  // the deleted file and gets a free name, so that neither text is lost.
  assert.deepEqual(texts.handOver('/work', next).dirty, { 'a (1).ts': 'A1', 'a.ts': 'B1' })
})

test('a late last word of a closed editor doesn’t replace what the person wrote since in the next one', () => {
  const texts = new UnsavedTexts()
  const editors = Array.from({ length: 3 }, () => ({ owner: 1, closed: false }) as PanelView)
  const [first, second, third] = editors as [PanelView, PanelView, PanelView]
  const write = (view: PanelView, text: string) => texts.keep('/work', view, { dirty: { 'a.ts': text } })
  write(first, 'A')
  first.closed = true
  assert.deepEqual(texts.handOver('/work', second).dirty, { 'a.ts': 'A' })
  write(second, 'A')
  // This arrives after the second editor has taken the text over and reported it itself. `A word`
  // therefore must not come back when the third editor asks.
  write(first, 'A word')
  write(second, 'A whole page')
  second.closed = true
  assert.deepEqual(texts.handOver('/work', third).dirty, { 'a.ts': 'A whole page' })
})

test('the editor gets a file as the last commit and the index have it', async () => {
  const panels = testPanels({ 'a.ts': 'first\n', 'b.bin': 'a\0b' })
  const outside = testPanels({ 'a.ts': '' })
  const nowhere = await ask(outside, outside.mount('editor').page, 'baseline', { path: 'a.ts', source: 'head' })
  assert.deepEqual(nowhere, { available: false })
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', panels.folder, '-c', 'user.name=a', '-c', 'user.email=a@b', ...args])
  const { page } = panels.mount('editor')
  const baseline = (path: string, source: string) => ask(panels, page, 'baseline', { path, source })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'a')
  writeFileSync(join(panels.folder, 'a.ts'), 'second\n')
  git('add', '.')
  const there = { available: true, exists: true, binary: false }
  assert.deepEqual(await baseline('a.ts', 'head'), { ...there, text: 'first\n' })
  assert.deepEqual(await baseline('a.ts', 'index'), { ...there, text: 'second\n' })
  assert.deepEqual(await baseline('b.bin', 'head'), { ...there, binary: true, text: '' })
  // A missing file is not an error: `available` stays true because there is a repository to ask,
  // and `exists` tells that it doesn't have the file.
  assert.deepEqual(await baseline('c.ts', 'index'), { available: true, exists: false, binary: false, text: '' })
})

test('an editor whose window was closed can still send what was typed last', async () => {
  const { panels, mount, window } = testPanels()
  const { page } = mount('editor')
  await panels.call(page.id, { op: 'ready' })
  // The window counts as closed before `closeOwner` runs, so the page has to outlive it long
  // enough to report. Otherwise the words typed just before closing would be lost.
  window.closed = true
  panels.closeOwner(OWNER)
  assert.deepEqual([page.gone, page.events.at(-1)?.type], [false, 'ending'])
  await panels.call(page.id, { op: 'setState', args: { state: { dirty: { 'a.ts': 'A word' } } } })
  assert.deepEqual(panels.unsavedFiles(), ['a.ts'])
})
