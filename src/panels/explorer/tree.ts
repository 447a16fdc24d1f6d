import type { DirEntry } from '../../shared/panels/contract.ts'
import type { Decorations } from '../../shared/panels/operations.ts'
import { dirName } from '../common/tools.ts'

/** The entry of a row and everything that the row shows. */
export interface RowLook {
  readonly entry: DirEntry
  readonly depth: number
  readonly expanded: boolean
  readonly selected: boolean
  readonly renaming: boolean
  /** Git's letter for a file, or "•" for a folder that contains changes. */
  readonly git: string
  /** True when Kivo changed the file, or a file in the folder. */
  readonly byAgent: boolean
  /** The position within its folder, counted from 1. `of` is the number of entries there. */
  readonly at: number
  readonly of: number
}

export class TreeRow {
  /** The path, which is unique in the tree. */
  readonly key: string
  readonly look: RowLook

  constructor(look: RowLook) {
    this.key = look.entry.path
    this.look = look
  }

  /** Computed only for visible rows, because the whole tree would take too long for a key press. */
  get shows(): string {
    return JSON.stringify(this.look)
  }
}

/** Returns all folders above these paths. */
function foldersAbove(paths: Iterable<string>): ReadonlySet<string> {
  const folders = new Set<string>()
  for (const path of paths) {
    for (let folder = dirName(path); folder !== '' && !folders.has(folder); folder = dirName(folder))
      folders.add(folder)
  }
  return folders
}

/** Returns a path in its form for comparisons: a Mac's disk may store an accent apart from its letter, git doesn't. */
const composed = (path: string) => path.normalize()

/** The known part of the project folder, and the state of the tree that shows it. */
export class Tree {
  readonly children = new Map<string, readonly DirEntry[]>()
  readonly expanded = new Set<string>()
  selected = ''
  renaming = ''
  #git = new Map<string, string>()
  #gitFolders: ReadonlySet<string> = new Set()
  #agent: ReadonlySet<string> = new Set()
  #agentFolders: ReadonlySet<string> = new Set()

  set agentPaths(paths: readonly string[]) {
    this.#agent = new Set(paths.map(composed))
    this.#agentFolders = foldersAbove(this.#agent)
  }

  decorate({ git, agent }: Decorations): void {
    this.#git = new Map(Object.entries(git).map(([path, letter]) => [composed(path), letter]))
    this.#gitFolders = foldersAbove(this.#git.keys())
    this.agentPaths = agent
  }

  gitLetter(path: string): string {
    return this.#git.get(composed(path)) ?? ''
  }

  isByAgent(path: string): boolean {
    return this.#agent.has(composed(path))
  }

  entryAt(path: string): DirEntry | undefined {
    return this.children.get(dirName(path))?.find((entry) => entry.path === path)
  }

  /** Returns true when the tree shows the folder's entries. That is always so for the project folder. */
  isOpen(folder: string): boolean {
    for (let path = folder; path !== ''; path = dirName(path)) {
      if (!this.expanded.has(path) || this.entryAt(path)?.type !== 'dir') return false
    }
    return true
  }

  /** Returns the open folders that are links or lie below one. Events report their changes under the real path. */
  openThroughLinks(): string[] {
    const found: string[] = []
    const look = (folder: string, isLinked: boolean) => {
      for (const { path, type, link } of this.children.get(folder) ?? []) {
        if (type !== 'dir' || !this.expanded.has(path)) continue
        if (isLinked || link) found.push(path)
        look(path, isLinked || link)
      }
    }
    look('', false)
    return found
  }

  /** Returns what is selected after the entry is deleted: the next entry, the previous one, or the folder. */
  neighbourOf(path: string): string {
    const entries = this.children.get(dirName(path)) ?? []
    const at = entries.findIndex((entry) => entry.path === path)
    return (entries[at + 1] ?? entries[at - 1])?.path ?? dirName(path)
  }

  rows(): TreeRow[] {
    const rows: TreeRow[] = []
    const add = (folder: string, depth: number) => {
      const entries = this.children.get(folder) ?? []
      let at = 0
      for (const entry of entries) {
        const look = this.#look(entry, depth, ++at, entries.length)
        rows.push(new TreeRow(look))
        if (look.expanded) add(entry.path, depth + 1)
      }
    }
    add('', 0)
    return rows
  }

  #look(entry: DirEntry, depth: number, at: number, of: number): RowLook {
    const { path, type } = entry
    const isFolder = type === 'dir'
    return {
      entry,
      depth,
      expanded: isFolder && this.expanded.has(path),
      selected: path === this.selected,
      renaming: path === this.renaming,
      git: isFolder ? (this.#gitFolders.has(composed(path)) ? '•' : '') : this.gitLetter(path),
      byAgent: (isFolder ? this.#agentFolders : this.#agent).has(composed(path)),
      at,
      of,
    }
  }
}
