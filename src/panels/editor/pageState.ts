import { isRecord, recordOf } from '../../shared/core/json.ts'
import { tabKey } from '../../shared/panels/tabs.ts'
import { panelBridge } from '../common/bridge.ts'
import { openDiffTab } from './diffs.ts'
import { baseOf, isDirty } from './documents.ts'
import { type EditorPageState, readUnsaved, type UnsavedBase, withoutCommon } from './unsaved.ts'
import type { Workbench } from './workbench.ts'

const SAVE_MS = 700
/** The longest time without a save while the person types, which limits what a crash of the page can lose. */
const LONGEST_MS = 3000
const MAX_RESTORED_TABS = 30

/** Returns the state that the next editor of this folder restores. */
function stateOf({ tabs, active, documents }: Workbench): EditorPageState {
  const dirty: Record<string, string> = {}
  const bases: Record<string, UnsavedBase> = {}
  for (const [path, { text, base }] of documents.left) {
    dirty[path] = text
    bases[path] = base
  }
  for (const document of documents.all) {
    if (!document.model || !isDirty(document)) continue
    const { path, encoding, missing } = document
    const { fingerprint, text: older } = baseOf(document)
    const text = document.model.getValue()
    dirty[path] = text
    bases[path] = { fingerprint, encoding, missing, ...withoutCommon(older, text) }
  }
  return {
    tabs: tabs.flatMap(({ kind, path }) =>
      kind === 'file' ? [{ path }] : kind === 'agent' ? [{ path, diff: 'agent' as const }] : [],
    ),
    ...(active && { active: tabKey(active) }),
    dirty,
    bases,
  }
}

/** Saves the state that must survive the page in the main process. */
export class StateKeeper {
  readonly #bench: Workbench
  #timer: number | undefined
  #since = 0
  /** The unsaved files that were last reported to the application. */
  #told = ''
  #isOn = false

  constructor(bench: Workbench) {
    this.#bench = bench
    // The page may be closed right after the person leaves it or begins a shortcut, so the state is saved first.
    window.addEventListener('blur', () => this.flush())
    window.addEventListener(
      'keydown',
      ({ key }) => {
        if (key === 'Control' || key === 'Meta' || key === 'Alt') this.flush()
      },
      { capture: true },
    )
  }

  /** Starts saving. Called only after the restore, because an incomplete state would replace the saved one. */
  begin(): void {
    this.#isOn = true
    this.soon()
  }

  soon(): void {
    if (!this.#isOn) return
    const now = performance.now()
    if (this.#timer === undefined) this.#since = now
    clearTimeout(this.#timer)
    this.#timer = window.setTimeout(() => this.flush(), Math.min(SAVE_MS, this.#since + LONGEST_MS - now))
    // The application must know at once which files are unsaved, so that it can warn the person before it quits.
    if (this.#unsaved() !== this.#told) this.flush()
  }

  #unsaved(): string {
    const { all, left } = this.#bench.documents
    return JSON.stringify([...left.keys(), ...all.filter(isDirty).map(({ path }) => path)])
  }

  flush(): void {
    if (this.#timer === undefined) return
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#told = this.#unsaved()
    panelBridge.call('setState', { state: stateOf(this.#bench) }).catch(() => {})
  }
}

/**
 * Restores the tabs and the unsaved texts of the last editor of this folder. The page ignores all input until then,
 * because each tab takes the place of the one before.
 */
export async function restoreState(bench: Workbench, state: unknown): Promise<void> {
  document.body.inert = true
  try {
    await restoreTabs(bench, state)
  } finally {
    document.body.inert = false
  }
  bench.focus()
}

async function restoreTabs(bench: Workbench, state: unknown): Promise<void> {
  const { tabs, active } = recordOf(state)
  for (const [path, unsaved] of readUnsaved(state)) bench.documents.left.set(path, unsaved)
  for (const tab of Array.isArray(tabs) ? tabs.slice(0, MAX_RESTORED_TABS) : []) {
    if (!isRecord(tab) || typeof tab.path !== 'string') continue
    const { path, diff } = tab
    if (diff !== 'agent') await bench.openFile(path, { focus: false, create: bench.documents.left.has(path) })
    else if (bench.agentPaths.has(path)) await openDiffTab(bench, path, 'agent', false)
  }
  for (const path of [...bench.documents.left.keys()]) await bench.openFile(path, { focus: false, create: true })
  const last = bench.tabs.find((tab) => tabKey(tab) === active) ?? bench.tabs.at(-1)
  if (last !== bench.active) bench.activateTab(last, false)
}
