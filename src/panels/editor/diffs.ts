import type { editor } from 'monaco-editor/editor'
import type { TabKind } from '../../shared/panels/tabs.ts'
import { panelBridge } from '../common/bridge.ts'
import { t } from '../common/texts.ts'
import { showToast, withErrorToast } from '../common/toast.ts'
import { createSideModel, type EditorDocument } from './documents.ts'
import type { EditorBar, EditorTab, Workbench } from './workbench.ts'

type Comparison = Exclude<TabKind, 'file' | 'disk'>

/** The version on the left side of each comparison. */
const SOURCES = { agent: 'agent', git: 'index', gitStaged: 'head' } as const

/** Opens a comparison of a file with an earlier version. Replaces the tab if it is already open. */
export async function openDiffTab(bench: Workbench, path: string, kind: Comparison, focus = true): Promise<void> {
  const choice = bench.newChoice()
  const older = bench.findTab({ kind, path })
  const place = older && bench.removeTab(older)
  const tab = await makeTab(bench, path, kind)
  if (!tab) {
    bench.settle(place, path)
    // The person can still keep or revert a change that can't be compared, so the file itself opens.
    if (kind !== 'agent' || !bench.agentPaths.has(path)) return
    await bench.openFile(path, { focus, choice })
    const file = bench.findTab({ kind: 'file', path })
    if (file) bench.review.whole?.(file)
    return
  }
  const { opened, ...shown } = tab
  // Concurrent calls must leave only one tab.
  const twin = bench.findTab(shown)
  if (twin) bench.removeTab(twin)
  bench.insertTab(shown)
  if (kind === 'agent') await bench.review.opened?.(shown, opened)
  else bench.setTabBar(shown, info(bench, shown, t(kind === 'git' ? 'editor.gitBar' : 'editor.gitStagedBar')))
  bench.showChosen(shown, choice, focus)
}

async function makeTab(bench: Workbench, path: string, kind: Comparison) {
  const version = (source: 'agent' | 'index' | 'head') =>
    withErrorToast(() => panelBridge.call('baseline', { path, source }))
  const opened = await version(SOURCES[kind])
  if (!opened?.available) {
    if (opened) showToast(t(kind === 'agent' ? 'editor.noBaseline' : 'editor.noGitBase'), 'error')
    return undefined
  }
  const index = kind === 'gitStaged' ? await version('index') : undefined
  const document = await withErrorToast(() => bench.documents.ensure(path))
  if (!document) return undefined
  if (opened.binary || document.problem === 'binary') {
    showToast(t('editor.binaryDiff'))
    return undefined
  }
  const before = createSideModel(path, 'base', opened.text)
  const after =
    kind === 'gitStaged'
      ? createSideModel(path, 'index', index?.available ? index.text : '')
      : (document.model ?? createSideModel(path, 'gone', ''))
  return { kind, path: document.path, before, after, opened }
}

/** Compares the document with the file on the disk. */
export async function compareWithDisk(bench: Workbench, document: EditorDocument, text?: string): Promise<void> {
  const { path, model } = document
  if (!model) return
  const choice = bench.newChoice()
  const reply = text === undefined ? await withErrorToast(() => panelBridge.call('read', { path })) : undefined
  const onDisk = text ?? (reply?.kind === 'text' ? reply.text : '')
  if (model.isDisposed()) return
  const older = bench.findTab({ kind: 'disk', path })
  if (older) bench.removeTab(older)
  const tab = bench.insertTab({ kind: 'disk', path, before: createSideModel(path, 'disk', onDisk), after: model })
  nameSides(bench, tab)
  bench.showChosen(tab, choice)
}

/** Tells the person where a comparison with the disk shows which version. It must be called again for a new layout. */
export function nameSides(bench: Workbench, tab: EditorTab): void {
  bench.setTabBar(tab, info(bench, tab, t(bench.inline ? 'editor.compareBarInline' : 'editor.compareBar')))
}

function info(bench: Workbench, tab: EditorTab, text: string): EditorBar {
  return { kind: 'info', text, actions: [{ label: t('editor.openFile'), run: () => void bench.openFile(tab.path) }] }
}

/** Updates the texts that come from git, which change when the person stages, commits or switches the branch. */
export async function refreshGitSides(bench: Workbench): Promise<void> {
  for (const { kind, path, before, after } of [...bench.tabs]) {
    if (kind === 'git' || kind === 'gitStaged') await refreshSide(before, path, SOURCES[kind])
    if (kind === 'gitStaged') await refreshSide(after, path, 'index')
  }
}

export async function refreshSide(
  side: editor.ITextModel | undefined,
  path: string,
  source: 'agent' | 'index' | 'head',
): Promise<void> {
  const version = await panelBridge.call('baseline', { path, source }).catch(() => undefined)
  if (!version?.available || version.binary || !side || side.isDisposed()) return
  if (side.getValue() !== version.text) side.setValue(version.text)
}
