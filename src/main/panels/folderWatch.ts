import type { FSWatcher, Stats } from 'node:fs'
import { basename } from 'node:path'
import { isGitName } from '../../shared/panels/paths.ts'
import { lstatSync, readdir, watch } from '../core/personFiles.ts'
import { steadyNow } from '../core/steadyClock.ts'

export interface FolderWatcher {
  close(): void
}

/** Receives a changed path, relative to the folder, or null when any path may have changed. */
type Report = (path: string | null) => void
type Fail = (error: unknown) => void

/**
 * Watches a folder and everything in it, without keeping the process alive. Throws if it can't start. A later error
 * goes to `fail`, and the caller must then close the watcher. `ofGit` is for a git folder: some of its subfolders, such
 * as the objects, may go unreported.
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

/** Returns true if an event repeats another one: Windows reports a changed file and then also its folder as changed. */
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

/** One watched folder of a `FolderTree`. */
interface Folder {
  readonly path: string
  readonly info: Stats
  readonly watcher: FSWatcher
  /** The watched folders in this one, by name. */
  readonly folders: Map<string, Folder>
  /** True after the watcher was closed. */
  gone: boolean
}

/** How many events at once count as a flood. Linux drops events when 16,384 are pending, so some may be missing. */
const FLOOD = 8192
/** How long the first exploration of the tree may take, in milliseconds. A slower one may have missed changes. */
const QUICK_LOOK_MS = 150
/**
 * A folder younger than this may have replaced another one, because disks reuse inode numbers and have coarse clocks.
 */
const YOUNG_MS = 1000

/** How long one slice of work may block the process. */
const SLICE_MS = 8

/** The error codes for a folder that was deleted or can't be read. */
const NOT_A_FOLDER = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP', 'ENAMETOOLONG']

/** The folders in which git keeps its submodules. A submodule's name can be several folders deep. */
const OF_MODULES = /(?:^|\/)\.git\/modules(?:\/|$)/i
/** The folders of a submodule's repository that don't affect its status. */
const TELLS_NOTHING = /^(?:objects|logs|hooks|info|lfs)$/

/**
 * Returns true for a folder in `.git` that needs no watcher. Only the folders of references and submodules affect git's
 * status, and the objects alone are thousands of folders.
 */
function isPassedOver(folder: string, name: string): boolean {
  if (OF_MODULES.test(folder)) return TELLS_NOTHING.test(name)
  return isGitName(basename(folder)) && name !== 'refs' && name !== 'modules'
}

/** Returns true for a folder that needs no watcher if the watched folder is itself a git folder. */
function isPassedOverInGit(folder: string, name: string): boolean {
  return folder === '' ? name !== 'refs' && name !== 'worktrees' : folder.startsWith('worktrees/')
}

/** Returns true if a path surely has the same folder as before. */
function isSameFolder(known: Stats, now: Stats): boolean {
  const { ino, birthtimeMs } = now
  return (
    ino === known.ino && birthtimeMs === known.birthtimeMs && birthtimeMs > 0 && Date.now() - birthtimeMs > YOUNG_MS
  )
}

/**
 * Watches a folder tree on Linux, with one watcher for each folder. Node's recursive watcher isn't used there, because
 * it blocks the process while it starts and reports nothing more after the first file is replaced.
 */
class FolderTree implements FolderWatcher {
  readonly #root: string
  readonly #report: Report
  readonly #fail: Fail
  readonly #isPassedOver: typeof isPassedOver
  #top: Folder | undefined
  /** The number of events in this turn of the event loop. */
  #events = 0
  /** New or removed names that may be folders and have not been checked. */
  readonly #unsettled = new Map<string, { folder: Folder; name: string }>()

  constructor(root: string, report: Report, fail: Fail, ofGit: boolean) {
    this.#root = root
    this.#report = report
    this.#fail = fail
    this.#isPassedOver = ofGit ? isPassedOverInGit : isPassedOver
  }

  /**
   * Starts all watchers. A restart or a slow start may miss changes, so it ends with a report that any path may have
   * changed.
   */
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
      // The path of the project folder may be a link. With `/.`, its target is examined. Links inside are not followed.
      const info = lstatSync(`${this.#root}/${path || '.'}`, { throwIfNoEntry: false })
      return info?.isDirectory() ? info : undefined
    } catch {
      return undefined
    }
  }

  #enter(path: string): Folder {
    const info = lstatSync(`${this.#root}/${path || '.'}`)
    // With this ending, events of the folder itself have the name ".", which no file in it can have.
    const watcher = watch(`${this.#root}/${path}/.`, { persistent: false }, (type, name) =>
      this.#changed(folder, type, name),
    )
    watcher.on('error', this.#fail)
    const folder: Folder = { path, info, watcher, folders: new Map(), gone: false }
    return folder
  }

  /**
   * Watches the folders in a folder. `tell` also reports every entry, because a new folder may be filled before it is
   * watched.
   */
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
      // A deleted or unreadable folder is skipped. Any other error, such as the system's limit of watchers, is a
      // failure.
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

  /** Checks new names for folders, in slices, because thousands can appear at once. */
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

/** Closes the watchers of a folder and of all folders in it. */
function leave(folder: Folder): void {
  folder.gone = true
  folder.watcher.close()
  for (const inner of folder.folders.values()) leave(inner)
}
