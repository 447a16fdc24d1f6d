/*
 * Assembles the editor page around one `Workbench` and routes input to it. On start, the DOM and
 * its components are built first, then the listeners for keys and application events are attached,
 * then the saved tabs are restored, and saving begins last. Keys, editor actions and application
 * events act on the bench, while the bench receives `surfaces`, the callbacks that redraw the tab
 * bar, the message bar, the status line and the hosts. File changes are gathered before they reach
 * the disk check and the agent review.
 */
import { KeyCode, KeyMod } from 'monaco-editor/editor'
import { visibleName } from '../../shared/approvals/visible.ts'
import { tabKey } from '../../shared/panels/tabs.ts'
import { panelBridge } from '../common/bridge.ts'
import { makeElement, makeIcon } from '../common/elements.ts'
import { primaryModifier, shortcutPrefix } from '../common/keys.ts'
import { emptyState, onPanelEvents, startPanelPage } from '../common/start.ts'
import { t } from '../common/texts.ts'
import { showToast, withErrorToast } from '../common/toast.ts'
import { baseName, gatherChanges, oneAtATime } from '../common/tools.ts'
import { addAskButton } from './askButton.ts'
import { drawStatus, MessageBar } from './bars.ts'
import { createEditors, type Editors, toggleWordWrap } from './component.ts'
import { openDiffTab, refreshGitSides } from './diffs.ts'
import { checkDisk } from './disk.ts'
import type { EditorDocument } from './documents.ts'
import { restoreState, StateKeeper } from './pageState.ts'
import { AgentReview } from './review.ts'
import { TabBar } from './tabBar.ts'
import { type Surfaces, Workbench } from './workbench.ts'

/** How long changes are collected, because a save or a working agent changes many files in a row. */
const CHANGES_MS = 150

/** Builds the areas of the page from top to bottom, and connects them with the components that draw them. */
async function buildPage(agentPaths: readonly string[]): Promise<{ bench: Workbench; keeper: StateKeeper }> {
  const codeHost = makeElement('div', { class: 'host', hidden: true })
  const diffHost = makeElement('div', { class: 'host', hidden: true })
  const instead = makeElement('div', { class: 'host instead' })
  const area = makeElement('main', { class: 'editor-area' }, codeHost, diffHost, instead)
  const status = makeElement('footer', { class: 'status', hidden: true })
  document.body.append(area, status)
  const editors = await createEditors(codeHost, diffHost)

  // These callbacks name `bench`, `keeper`, `tabBar` and `messageBar`, which are declared further
  // down. Calling one before its constant is initialized throws, so the constructors below must
  // not draw through them.
  const surfaces: Surfaces = {
    drawTabs: () => tabBar.draw(),
    drawBar: () => messageBar.draw(bench.bar),
    drawStatus: () => drawStatus(status, bench),
    keepSoon: () => keeper.soon(),
    // Exactly one of the three hosts is visible after each call. `instead` gets new content
    // whenever it is shown: the hint for no tab, or the reason why a document has no text to show.
    show: (what) => {
      codeHost.hidden = what !== 'code'
      diffHost.hidden = what !== 'diff'
      instead.hidden = what === 'code' || what === 'diff'
      if (!instead.hidden) instead.replaceChildren(what === 'empty' ? noTab() : noText(what as EditorDocument))
    },
  }
  const bench: Workbench = new Workbench(editors, agentPaths, surfaces)
  const keeper = new StateKeeper(bench)
  const tabBar = new TabBar(bench)
  const messageBar = new MessageBar()
  // `prepend` keeps the order of its arguments, so the tab bar comes first and the message bar
  // second, both above the area that was appended earlier.
  document.body.prepend(tabBar.element, messageBar.element)
  for (const editor of textEditors(editors)) {
    editor.onDidChangeCursorSelection(() => surfaces.drawStatus())
    addActions(editor, bench)
    addAskButton(editor, () => void askKivo(bench))
  }
  // The instance needs no variable, because its constructor stores handlers on `bench.review` that
  // refer to it. It must exist before the tabs are restored, since agent comparisons can be among
  // them.
  new AgentReview(bench)
  return { bench, keeper }
}

const textEditors = ({ code, diff }: Editors) => [code, diff.getModifiedEditor()]

function noTab(): HTMLElement {
  const text = t('editor.empty', { kbd: `${shortcutPrefix()}P` })
  return emptyState(makeIcon('file'), makeElement('b', { text: t('editor.emptyTitle') }), text)
}

function noText({ path, problem, size }: EditorDocument): HTMLElement {
  // Rounds to the nearest whole number: 5,767,168 bytes are 5.5 units of 1024 × 1024 and become 6,
  // and less than half a unit becomes 0.
  const mb = Math.round(size / 1024 / 1024)
  const texts = { binary: t('editor.binary'), too_big: t('editor.tooBig', { mb }), missing: t('editor.missing') }
  return emptyState(
    makeIcon('warning'),
    makeElement('b', { text: visibleName(baseName(path)) }),
    texts[problem ?? 'missing'],
  )
}

function addActions(editor: ReturnType<typeof textEditors>[number], bench: Workbench): void {
  editor.addAction({
    id: 'kivo.ask',
    label: t('editor.ask'),
    contextMenuGroupId: '0_kivo',
    contextMenuOrder: 0,
    keybindings: [KeyMod.CtrlCmd | KeyCode.KeyL],
    run: () => askKivo(bench),
  })
  editor.addAction({
    id: 'kivo.save',
    label: t('editor.save'),
    keybindings: [KeyMod.CtrlCmd | KeyCode.KeyS],
    run: () => bench.saveActive(),
  })
  editor.addAction({
    id: 'kivo.wrap',
    label: t('editor.wrap'),
    keybindings: [KeyMod.Alt | KeyCode.KeyZ],
    run: () => toggleWordWrap(bench.editors),
  })
}

/** Adds the file and the selected lines to the person's next message. */
async function askKivo({ active, shownEditor }: Workbench): Promise<void> {
  if (!active) return
  const selection = shownEditor.getSelection()
  const request = { type: 'ask', path: active.path } as const
  // A mere cursor position adds no line numbers, so the request then names the whole file.
  const lines = selection && !selection.isEmpty() ? linesOf(selection) : {}
  const sent = await withErrorToast(() => panelBridge.call('emit', { ...request, ...lines }))
  if (sent !== undefined) showToast(t('editor.asked'))
}

/** Returns the selected lines. A selection of whole lines ends at the start of the next line, which doesn't count. */
function linesOf({
  startLineNumber,
  endLineNumber,
  endColumn,
}: {
  readonly startLineNumber: number
  readonly endLineNumber: number
  readonly endColumn: number
}) {
  const isWhole = endColumn === 1 && endLineNumber > startLineNumber
  return { startLine: startLineNumber, endLine: isWhole ? endLineNumber - 1 : endLineNumber }
}

/** Handles keys that work everywhere in the page. The editor component gets them first when it has the focus. */
function listenToKeys(bench: Workbench): void {
  window.addEventListener('focus', () => {
    // Focus moves to the bench only if no element holds it, so a focused button or field keeps it
    // when the window comes back.
    if (document.activeElement === document.body) bench.focus()
  })
  window.addEventListener('keydown', (event) => {
    // The page is inert while it restores its tabs, but the window still gets the keys.
    if (document.body.inert || document.querySelector('[role="dialog"]')) return
    // Caps Lock turns the key into "S", hence the lower case. Combinations with Alt or Shift are
    // left alone.
    const saves = event.key.toLowerCase() === 's' && primaryModifier(event) && !event.altKey && !event.shiftKey
    // Shift isn't excluded here, because it selects the direction of the step below.
    const steps = event.key === 'Tab' && event.ctrlKey
    if (!saves && !steps) return
    // Comes after the return above, so that other keys keep their default action, while the
    // browser neither opens its own save dialog nor moves the focus.
    event.preventDefault()
    if (steps) bench.step(event.shiftKey ? -1 : 1)
    else void bench.saveActive()
  })
}

function listenToApplication(bench: Workbench, keeper: StateKeeper): void {
  const onChanges = gatherChanges((changes) => {
    void checkDisk(bench, changes)
    // `AgentReview` gathers these changes a second time, for its own 250 ms, so it requests new
    // hunks later than the disk check starts.
    bench.review.changed?.(changes)
  }, CHANGES_MS)
  const onGit = oneAtATime(async () => {
    await refreshGitSides(bench)
    // The host sends the Code page the number of changed files only when a panel requests the decorations.
    await panelBridge.call('decorations').catch(() => undefined)
  })
  // Runs once without an event, so that the decorations are requested at the start and not only
  // after the next change in git.
  void onGit()
  onPanelEvents({
    'open-file': ({ path, line, create, diff, staged }) => {
      if (path === '') return
      if (diff === 'agent') void openDiffTab(bench, path, 'agent')
      else if (diff === 'git') void openDiffTab(bench, path, staged ? 'gitStaged' : 'git')
      else void bench.openFile(path, { line, create })
    },
    'fs-change': onChanges,
    'git-changed': () => void onGit(),
    deleted: ({ path }) => onChanges({ paths: [path] }),
    'agent-changed': ({ paths }) => bench.setAgentPaths(paths),
    renamed: ({ from, to }) => bench.rename(from, to),
    // Doesn't wait for the timer, which may have up to 700 ms left. Without a pending save,
    // `flush` does nothing.
    ending: () => keeper.flush(),
    'close-tab': () => {
      if (bench.active) void bench.closeTab(bench.active)
    },
  })
}

void startPanelPage('editor', async ({ agentPaths, state }) => {
  const { bench, keeper } = await buildPage(agentPaths)
  listenToKeys(bench)
  listenToApplication(bench, keeper)
  await restoreState(bench, state)
  // If no tab was restored, `instead` is visible but still has no content, so the bench is told
  // explicitly that there is no tab.
  if (!bench.active) bench.activateTab(undefined)
  keeper.begin()
  if (new URLSearchParams(location.search).get('test') === '1') exposeToTests(bench)
})

function exposeToTests(bench: Workbench): void {
  const { code, diff } = bench.editors
  Object.assign(globalThis, {
    __kivoEditor: {
      code,
      diff,
      documents: bench.documents.map,
      // `tabs` and `active` are functions, so that a test reads the state at the time of its call
      // and not that of the start.
      tabs: () => bench.tabs.map(tabKey),
      active: () => (bench.active ? tabKey(bench.active) : null),
    },
  })
}
