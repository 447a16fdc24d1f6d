import { join } from 'node:path'
import { isRecord, type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { PanelError, type PanelKind } from '../../shared/panels/contract.ts'
import { renamedPath } from '../../shared/panels/tabs.ts'
import { log } from '../core/log.ts'
import { StateFile } from '../core/wholeFile.ts'
import { folderKey } from './host.ts'

const MAX_FOLDERS = 100
const MAX_TABS = 50
const MAX_STATE = 4 * 1024 * 1024
const SAVE_AFTER_MS = 1500

/**
 * The state of the panels in each folder. The memory holds all of it while the application runs, but unsaved text is
 * never written to the disk.
 */
export class ViewStates {
  readonly #file: StateFile
  /** The states by folder. The folder that changed last is at the end. */
  readonly #folders = new Map<string, JsonRecord>()
  #timer: NodeJS.Timeout | undefined

  constructor(dataFolder: string) {
    this.#file = new StateFile(join(dataFolder, 'code-panels.json'), 0)
    this.#load()
  }

  get(folder: string, kind: PanelKind): unknown {
    // Another program may have held the file at the start. A panel that opened empty would replace its stored state.
    if (this.#file.unread) this.#load(0)
    return this.#folders.get(folderKey(folder))?.[kind] ?? null
  }

  set(folder: string, kind: PanelKind, state: unknown): void {
    if ((JSON.stringify(state) ?? '').length > MAX_STATE) throw new PanelError('État trop gros.')
    const key = folderKey(folder)
    this.#keep(key, { ...this.#folders.get(key), [kind]: state })
    this.#saveLater()
  }

  /** Stores the states of the folder that changed last. The oldest folder makes room for it. */
  #keep(key: string, kinds: JsonRecord): void {
    this.#folders.delete(key)
    this.#folders.set(key, kinds)
    for (const oldest of this.#folders.keys()) {
      if (this.#folders.size <= MAX_FOLDERS) break
      this.#folders.delete(oldest)
    }
  }

  /** Renames the files in the editor's state, so that the next editor opens them under their new names. */
  renamed(folder: string, from: string, to: string): void {
    const state = recordOf(this.get(folder, 'editor'))
    const { tabs, active } = state
    if (!Array.isArray(tabs)) return
    const move = (path: unknown) => (typeof path === 'string' ? renamedPath(path, from, to) : path)
    const [, kind = '', path] = /^(\w+:)(.*)$/s.exec(String(active)) ?? []
    this.set(folder, 'editor', {
      ...state,
      tabs: tabs.filter(isRecord).map((tab) => ({ ...tab, path: move(tab.path) })),
      ...(path !== undefined && { active: `${kind}${move(path)}` }),
    })
  }

  /** Moves the states of a whole folder to its new place, unless it has some there. */
  folderMoved(from: string, to: string): void {
    const states = this.#folders.get(folderKey(from))
    if (!states || this.#folders.has(folderKey(to))) return
    this.#folders.delete(folderKey(from))
    this.#folders.set(folderKey(to), states)
    this.#saveLater()
  }

  #saveLater(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.save(), SAVE_AFTER_MS)
  }

  save(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const folders = () => Object.fromEntries([...this.#folders].map(([key, kinds]) => [key, forDisk(kinds)]))
    try {
      this.#file.save(
        () => ({ version: 1, folders: folders() }),
        (content) => this.#restore(content),
      )
    } catch (error) {
      log.warn('panneaux : état non enregistré', (error as NodeJS.ErrnoException).code ?? '')
    }
  }

  #load(patienceMs?: number): void {
    const loaded = this.#file.load(patienceMs)
    if ('content' in loaded) this.#restore(loaded.content)
  }

  /** Adds the stored states. Those that were set since the start are newer and stay. */
  #restore(content: unknown): void {
    const newer = [...this.#folders]
    this.#folders.clear()
    for (const [key, kinds] of Object.entries(recordOf(recordOf(content).folders)).slice(0, MAX_FOLDERS)) {
      if (isRecord(kinds)) this.#folders.set(key, kinds)
    }
    for (const [key, kinds] of newer) this.#keep(key, { ...this.#folders.get(key), ...kinds })
  }
}

function forDisk({ editor, explorer, search, git }: JsonRecord): JsonRecord {
  return {
    ...(isRecord(editor) && { editor: { tabs: tabsForDisk(editor.tabs), active: editor.active } }),
    ...(isRecord(explorer) && { explorer }),
    ...(isRecord(search) && { search }),
    ...(isRecord(git) && { git }),
  }
}

function tabsForDisk(tabs: unknown): JsonRecord[] {
  if (!Array.isArray(tabs)) return []
  return tabs
    .slice(0, MAX_TABS)
    .filter(isRecord)
    .map(({ path, diff }) => ({ path, diff }))
}
