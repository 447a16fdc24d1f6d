import type { DirEntry } from '../../shared/panels/contract.ts'
import type { Decorations } from '../../shared/panels/operations.ts'
import { dirName } from '../common/tools.ts'

/** A row of the tree: what it stands for, and all that it shows. */
export interface TreeRow {
  /** The path, which no other row has. */
  readonly key: string
  readonly shows: string
  readonly entry: DirEntry
  readonly depth: number
  readonly expanded: boolean
  readonly selected: boolean
  readonly renaming: boolean
  /** Git's letter for a file; "•" for a folder in which something changed. */
  readonly git: string
  /** Kivo changed it, or something in it. */
  readonly byAgent: boolean
  readonly place: readonly [at: number, of: number]
}

/** The folders above these paths. */
function foldersAbove(paths: Iterable<string>): ReadonlySet<string> {
  const folders = new Set<string>()
  for (const path of paths) {
    for (let folder = dirName(path); folder !== '' && !folders.has(folder); folder = dirName(folder))
      folders.add(folder)
  }
  return folders
}

/** What is known of the project folder, and what of it is shown. */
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
    this.#agent = new Set(paths)
    this.#agentFolders = foldersAbove(paths)
  }

  decorate({ git, agent }: Decorations): void {
    this.#git = new Map(Object.entries(git))
    this.#gitFolders = foldersAbove(this.#git.keys())
    this.agentPaths = agent
  }

  gitLetter(path: string): string {
    return this.#git.get(path) ?? ''
  }

  isByAgent(path: string): boolean {
    return this.#agent.has(path)
  }

  entryAt(path: string): DirEntry | undefined {
    return this.children.get(dirName(path))?.find((entry) => entry.path === path)
  }

  /** Whether the folder's rows are in the tree; the project folder's always are. */
  isOpen(folder: string): boolean {
    for (let path = folder; path !== ''; path = dirName(path)) if (!this.expanded.has(path)) return false
    return true
  }

  rows(): TreeRow[] {
    const rows: TreeRow[] = []
    const add = (folder: string, depth: number) => {
      const entries = this.children.get(folder) ?? []
      for (const [at, entry] of entries.entries()) {
        const row = this.#row(entry, depth, [at + 1, entries.length])
        rows.push(row)
        if (row.expanded) add(entry.path, depth + 1)
      }
    }
    add('', 0)
    return rows
  }

  #row(entry: DirEntry, depth: number, place: readonly [number, number]): TreeRow {
    const { path, type } = entry
    const isFolder = type === 'dir'
    const row = {
      key: path,
      entry,
      depth,
      place,
      expanded: isFolder && this.expanded.has(path),
      selected: path === this.selected,
      renaming: path === this.renaming,
      git: isFolder ? (this.#gitFolders.has(path) ? '•' : '') : this.gitLetter(path),
      byAgent: (isFolder ? this.#agentFolders : this.#agent).has(path),
    }
    return { ...row, shows: JSON.stringify(row) }
  }
}
