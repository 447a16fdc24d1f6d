import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { isGitName } from '../../shared/panels/paths.ts'
import { log } from '../core/log.ts'
import { statSync } from '../core/personFiles.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { codeOf } from './diskProbe.ts'
import { type FolderWatcher, watchFolder } from './folderWatch.ts'
import type { IgnoreRules } from './ignoreRules.ts'

export interface GitPlaces {
  /** Returns the folders outside `folder` in which git keeps its repository. */
  gitOutside(folder: string): readonly string[]
}

/** The changes on the disk since the last batch. */
export interface FolderChange {
  /** The changed paths, relative to the folder and outside `.git`. */
  readonly paths: Set<string>
  /** True if any path may have changed, because the watcher missed some or there were too many. */
  all: boolean
  /** True if git's status of the folder may have changed. */
  git: boolean
  /** True if the folder may have become another repository, which the person must trust again. */
  trust: boolean
}

const MAX_BATCH_PATHS = 2000
const BATCH_MS = 150
const OWN_WRITE_MS = 3000
const MAX_OWN_WRITES = 500
const FORGET_OWN_WRITE_MS = 5000

/** Returns a text that changes with every write to the file. Empty when there is no file. */
function stateOf(abs: string): string {
  try {
    const { ino, size, mtimeMs } = statSync(abs)
    return `${ino} ${size} ${mtimeMs}`
  } catch {
    return ''
  }
}

/** Returns how many milliseconds ago the file changed. Infinite when there is no file. */
function ageOf(abs: string): number {
  try {
    return Date.now() - statSync(abs).ctimeMs
  } catch {
    return Number.POSITIVE_INFINITY
  }
}

/** The files in `.git` that change git's status, branches or commits. */
const GIT_STATE =
  /^\.git(?:$|\/(?:config|commondir)$|(?:\/modules\/.+)?\/(?:HEAD|index|packed-refs|MERGE_HEAD|FETCH_HEAD|refs(?:\/|$)))/i
/** The files in `.git` that make a folder a repository, or turn it into another one. */
const GIT_TRUST = /^\.git(?:\/(?:HEAD|objects|refs|commondir))?$/i

function classifyRaw(change: FolderChange, name: string | null, ignoreRules: IgnoreRules): void {
  if (name === null) {
    change.all = change.git = change.trust = true
    return
  }
  const path = name.replaceAll('\\', '/')
  const segments = path.split('/')
  if (isGitName(segments[0] ?? '')) {
    change.git ||= GIT_STATE.test(path)
    change.trust ||= GIT_TRUST.test(path)
    return
  }
  change.git = true
  if (segments.at(-1) === '.gitignore') ignoreRules.invalidate()
  if (change.paths.size < MAX_BATCH_PATHS || change.paths.has(path)) change.paths.add(path)
  else change.all = true
}

/** Reports the changes on the disk in one project folder, and knows which of them the application made. */
export class DiskChanges {
  readonly #root: string
  readonly #rules: IgnoreRules
  readonly #git: GitPlaces
  #watcher: FolderWatcher | undefined
  /**
   * The watchers of git's folders outside this one. A worktree, submodule or subfolder has its commits and branches
   * there.
   */
  readonly #gitWatchers = new Map<string, FolderWatcher>()
  readonly #listeners = new Set<(change: FolderChange) => void>()
  #pending: FolderChange | undefined
  #flushTimer: NodeJS.Timeout | undefined
  readonly #ownWrites = new Map<string, { readonly at: number; readonly left: string | undefined }>()

  /** Invalidates `rules` when a `.gitignore` changes. Watches nothing until `onChange` is called. */
  constructor(root: string, rules: IgnoreRules, git: GitPlaces) {
    this.#root = root
    this.#rules = rules
    this.#git = git
  }

  /**
   * Marks a path that the application is about to change. `left` is the file's state after the change, if it is known:
   * later changes are then not the application's.
   */
  markOwnWrite(rel: string, left?: string): void {
    const now = steadyNow()
    // The newest entry is the last one, so this loop stops early even when thousands of files are replaced.
    this.#ownWrites.delete(rel)
    this.#ownWrites.set(rel, { at: now, left })
    for (const [path, { at }] of this.#ownWrites) {
      if (this.#ownWrites.size <= MAX_OWN_WRITES || now - at <= FORGET_OWN_WRITE_MS) return
      this.#ownWrites.delete(path)
    }
  }

  /** Marks a path that the application has changed. Any later change comes from another program. */
  markWritten(rel: string): void {
    this.markOwnWrite(rel, stateOf(join(this.#root, rel)))
  }

  /**
   * Returns true if the application made the last change of this path, or moved or deleted a folder around it. A mark of
   * the project folder itself doesn't count for its files.
   */
  wroteRecently(rel: string): boolean {
    const now = steadyNow()
    for (let end = rel.length; end > 0; end = rel.lastIndexOf('/', end - 1)) {
      const mark = this.#ownWrites.get(rel.slice(0, end))
      if (!mark || now - mark.at >= OWN_WRITE_MS) continue
      if (mark.left === undefined) return true
      const abs = join(this.#root, rel)
      const age = ageOf(abs)
      // The files of a moved folder keep their old times. A missing file counts only if the whole folder is missing.
      const wentAlong = age === Number.POSITIVE_INFINITY ? mark.left === '' : age >= now - mark.at
      if (end < rel.length ? wentAlong : mark.left === stateOf(abs)) return true
    }
    return false
  }

  /** Calls the listener with each batch of changes. Returns a function that removes the listener. */
  onChange(listener: (change: FolderChange) => void): () => void {
    // Two callers may pass the same function, so each one gets its own entry in the set.
    const own = (change: FolderChange) => listener(change)
    this.#listeners.add(own)
    this.resume()
    return () => this.#listeners.delete(own)
  }

  /** Sends the pending batch to the listeners without its delay. */
  async tellNow(): Promise<void> {
    // After a full turn of the event loop, Node has read all events that the system had queued.
    for (let turn = 0; turn < 2; turn++) await setImmediate()
    this.#flush()
  }

  /** Watches the folder again if the watcher failed, for example because its disk was removed. */
  resume(): void {
    if (!this.#watcher && this.#listeners.size > 0) this.#startWatching()
  }

  dispose(): void {
    this.#watcher?.close()
    this.#watcher = undefined
    this.#watchGit([])
    clearTimeout(this.#flushTimer)
    this.#flushTimer = undefined
    this.#pending = undefined
    this.#listeners.clear()
  }

  #startWatching(): void {
    try {
      const watcher = watchFolder(
        this.#root,
        (name) => this.#onRaw(name),
        (error) => {
          watcher.close()
          if (this.#watcher !== watcher) return
          this.#watcher = undefined
          log.warn('panneaux : surveillance du dossier arrêtée', codeOf(error))
        },
      )
      this.#watcher = watcher
      this.#watchGit(this.#git.gitOutside(this.#root))
    } catch (error) {
      log.warn('panneaux : dossier non surveillé', codeOf(error))
    }
  }

  /** Watches exactly these folders of git, and closes the watchers of all others. */
  #watchGit(folders: readonly string[]): void {
    for (const [folder, watcher] of this.#gitWatchers) {
      if (folders.includes(folder)) continue
      watcher.close()
      this.#gitWatchers.delete(folder)
    }
    for (const folder of folders) {
      if (this.#gitWatchers.has(folder)) continue
      try {
        const watcher = watchFolder(
          folder,
          // The repository keeps the state of a linked worktree in `worktrees/NAME`.
          (name) => this.#onRaw(name === null ? '.git' : `.git/${name.replace(/^worktrees[\\/][^\\/]+[\\/]/, '')}`),
          (error) => {
            watcher.close()
            if (this.#gitWatchers.get(folder) === watcher) this.#gitWatchers.delete(folder)
            log.warn('panneaux : surveillance du dépôt arrêtée', codeOf(error))
          },
          true,
        )
        this.#gitWatchers.set(folder, watcher)
      } catch (error) {
        log.warn('panneaux : dépôt non surveillé', codeOf(error))
      }
    }
  }

  #onRaw(name: string | null): void {
    this.#pending ??= { paths: new Set(), all: false, git: false, trust: false }
    classifyRaw(this.#pending, name, this.#rules)
    this.#flushTimer ??= setTimeout(() => this.#flush(), BATCH_MS)
  }

  #flush(): void {
    const change = this.#pending
    this.#pending = undefined
    clearTimeout(this.#flushTimer)
    this.#flushTimer = undefined
    if (!change || (change.paths.size === 0 && !change.all && !change.git && !change.trust)) return
    // A new repository can have its folders in other places.
    if (change.trust && this.#watcher) this.#watchGit(this.#git.gitOutside(this.#root))
    for (const listener of [...this.#listeners]) {
      try {
        listener(change)
      } catch (error) {
        log.warn('panneaux : erreur d’un abonné aux changements', error)
      }
    }
  }
}
