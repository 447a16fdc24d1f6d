import type { FSWatcher, Stats } from 'node:fs'
import { basename } from 'node:path'
import { isGitName } from '../../shared/panels/paths.ts'
import { lstatSync, readdir, watch } from '../core/personFiles.ts'
import { steadyNow } from '../core/steadyClock.ts'

export interface FolderWatcher {
  close(): void
}

/** Takes the path of what changed, relative to the folder, or null when anything may have changed. */
type Report = (path: string | null) => void
type Fail = (error: unknown) => void

/**
 * Watches a folder with all it holds, without keeping the process alive. Throws when it cannot start; what ends it
 * later goes to `fail`, and the caller closes it. Of a repository (`ofGit`) only what git's picture depends on is sure
 * to be told.
 */
export function watchFolder(root: string, report: Report, fail: Fail, ofGit = false): FolderWatcher {
  if (process.platform === 'linux') {
    const tree = new FolderTree(root, report, fail, ofGit)
    tree.start()
    return tree
  }
  const isWindows = process.platform === 'win32'
  const watcher = watch(root, { recursive: true, persistent: false }, (type, path) => {
    if (!isWindows || !isFolderEcho(root, type, path)) report(path)
  })
  watcher.on('error', fail)
  return watcher
}

/** Windows reports a change in a folder twice: as that of the file, and as one of the folder itself. */
export function isFolderEcho(root: string, type: string, path: string | null): boolean {
  return type === 'change' && path !== null && isFolder(`${root}/${path}`)
}

function isFolder(abs: string): boolean {
  try {
    return lstatSync(abs, { throwIfNoEntry: false })?.isDirectory() === true
  } catch {
    return false
  }
}

interface Folder {
  readonly path: string
  readonly info: Stats
  readonly watcher: FSWatcher
  readonly folders: Map<string, Folder>
  gone: boolean
}

/** Linux forgets changes once 16,384 wait. So many at once, and some may be missing. */
const FLOOD = 8192
/** A first look at the tree that takes longer counts as slow. */
const QUICK_LOOK_MS = 150
/** A folder this young may stand in for another one: the disk gives numbers out again, and its clock is coarse. */
const YOUNG_MS = 1000

const SLICE_MS = 8

const NOT_A_FOLDER = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP', 'ENAMETOOLONG']

/** What git keeps for each submodule, under names that may be several folders deep. */
const OF_MODULES = /(?:^|\/)\.git\/modules(?:\/|$)/i
const TELLS_NOTHING = /^(?:objects|logs|hooks|info|lfs)$/

/**
 * Of git's own folder, only the references deep inside it tell something, and those of submodules; its objects are thousands
 * of folders.
 */
function isPassedOver(folder: string, name: string): boolean {
  if (OF_MODULES.test(folder)) return TELLS_NOTHING.test(name)
  return isGitName(basename(folder)) && name !== 'refs' && name !== 'modules'
}

/** The same for a repository that is watched by itself, which also holds the state of its linked worktrees. */
function isPassedOverInGit(folder: string, name: string): boolean {
  return folder === '' ? name !== 'refs' && name !== 'worktrees' : folder.startsWith('worktrees/')
}

function isSameFolder(known: Stats, now: Stats): boolean {
  const { ino, birthtimeMs } = now
  return (
    ino === known.ino && birthtimeMs === known.birthtimeMs && birthtimeMs > 0 && Date.now() - birthtimeMs > YOUNG_MS
  )
}

/**
 * Linux watches single folders. The platform's own way to watch a whole tree holds up the process while it starts and
 * goes silent after the first file that is replaced; so here each folder has its watcher.
 */
class FolderTree implements FolderWatcher {
  readonly #root: string
  readonly #report: Report
  readonly #fail: Fail
  readonly #isPassedOver: typeof isPassedOver
  #top: Folder | undefined
  #events = 0
  readonly #unsettled = new Map<string, { folder: Folder; name: string }>()

  constructor(root: string, report: Report, fail: Fail, ofGit: boolean) {
    this.#root = root
    this.#report = report
    this.#fail = fail
    this.#isPassedOver = ofGit ? isPassedOverInGit : isPassedOver
  }

  /** Starting anew, or slowly, may have missed something on the way: then the end of it tells so. */
  start(again = false): void {
    const top = this.#enter('')
    this.#top = top
    const began = steadyNow()
    void this.#explore(top, false).then(() => {
      if (!top.gone && (again || steadyNow() - began > QUICK_LOOK_MS)) this.#report(null)
    })
  }

  close(): void {
    if (this.#top) leave(this.#top)
    this.#top = undefined
  }

  #restart(): void {
    this.close()
    try {
      this.start(true)
    } catch (error) {
      this.#fail(error)
    }
  }

  #look(path: string): Stats | undefined {
    try {
      // The folder itself may be opened through a link; none is followed below it.
      const info = lstatSync(`${this.#root}/${path || '.'}`, { throwIfNoEntry: false })
      return info?.isDirectory() ? info : undefined
    } catch {
      return undefined
    }
  }

  #enter(path: string): Folder {
    const info = lstatSync(`${this.#root}/${path || '.'}`)
    // With this ending, what happens to the folder itself is told under the name ".", which no file in it can have.
    const watcher = watch(`${this.#root}/${path}/.`, { persistent: false }, (type, name) =>
      this.#changed(folder, type, name),
    )
    watcher.on('error', this.#fail)
    const folder: Folder = { path, info, watcher, folders: new Map(), gone: false }
    return folder
  }

  /** Watches what a folder holds; tells it, too, when the folder is new: it may have been filled before anyone watched. */
  async #explore(folder: Folder, tell: boolean): Promise<void> {
    const entries = await readdir(`${this.#root}/${folder.path}`, { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      if (folder.gone) return
      if (tell) this.#report(below(folder, entry.name))
      if (entry.isDirectory() && !folder.folders.has(entry.name)) await this.#add(folder, entry.name, tell)
    }
  }

  async #add(parent: Folder, name: string, tell: boolean): Promise<void> {
    if (this.#isPassedOver(parent.path, name)) return
    try {
      const folder = this.#enter(below(parent, name))
      parent.folders.set(name, folder)
      await this.#explore(folder, tell)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      // Gone again, or closed to us. Anything else, such as no watcher left in the system, ends the watching.
      if (!NOT_A_FOLDER.includes(code ?? '')) this.#fail(error)
    }
  }

  #changed(folder: Folder, type: string, name: string | null): void {
    if (folder.gone) return
    if (this.#events++ === 0) setImmediate(() => this.#afterEvents())
    if (name === '.' || name === null) {
      if (folder !== this.#top) return
      const now = this.#look('')
      if (!now || !isSameFolder(folder.info, now)) this.#restart()
      return
    }
    const path = below(folder, name)
    this.#report(path)
    if (type === 'rename') this.#unsettled.set(path, { folder, name })
  }

  /** A new name may be a new folder. Thousands can come at once, so they are looked at a few at a time. */
  #settle(): void {
    const began = performance.now()
    for (const [path, { folder, name }] of this.#unsettled) {
      if (performance.now() - began > SLICE_MS) {
        setImmediate(() => this.#settle())
        return
      }
      this.#unsettled.delete(path)
      if (!folder.gone) this.#settleName(folder, name)
    }
  }

  #settleName(folder: Folder, name: string): void {
    const known = folder.folders.get(name)
    const now = this.#look(below(folder, name))
    if (known) {
      if (now && isSameFolder(known.info, now)) return
      leave(known)
      folder.folders.delete(name)
    }
    if (now) void this.#add(folder, name, true)
  }

  #afterEvents(): void {
    const flooded = this.#events >= FLOOD
    this.#events = 0
    if (flooded && this.#top) this.#restart()
    this.#settle()
  }
}

function below(folder: Folder, name: string): string {
  return folder.path === '' ? name : `${folder.path}/${name}`
}

function leave(folder: Folder): void {
  folder.gone = true
  folder.watcher.close()
  for (const inner of folder.folders.values()) leave(inner)
}
