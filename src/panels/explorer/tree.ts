import type { DirEntry } from '../../shared/panels/contract.ts'
import type { Decorations } from '../../shared/panels/operations.ts'
import { dirName } from '../common/tools.ts'

/** What a row stands for, and all that it shows. */
export interface RowLook {
  readonly entry: DirEntry
  readonly depth: number
  readonly expanded: boolean
  readonly selected: boolean
  readonly renaming: boolean
  /** Git's letter for a file; "•" for a folder in which something changed. */
  readonly git: string
  /** Kivo changed it, or something in it. */
  readonly byAgent: boolean
  /** Its place in its folder, counted from 1, and how many there are. */
  readonly at: number
  readonly of: number
}

export class TreeRow {
  /** The path, which no other row has. */
  readonly key: string
  readonly look: RowLook

  constructor(look: RowLook) {
    this.key = look.entry.path
    this.look = look
  }

  /** Asked of the rows in sight alone: all of them would take longer than a key press may. */
  get shows(): string {
    return JSON.stringify(this.look)
  }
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

/** A name's one form for comparing. A Mac's disk may hold an accent apart from its letter, while git tells both as one. */
const composed = (path: string) => path.normalize()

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

  /** Whether the folder's rows are in the tree; the project folder's always are. One that left the disk has none. */
  isOpen(folder: string): boolean {
    for (let path = folder; path !== ''; path = dirName(path)) {
      if (!this.expanded.has(path) || this.entryAt(path)?.type !== 'dir') return false
    }
    return true
  }

  /** The open folders at and below links. What they show lies elsewhere, and changes under its own name. */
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

  /** What the keyboard is on when that entry is gone: the next one, the one before it, or the folder. */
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
