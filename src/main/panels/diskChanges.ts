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
  /** The folders in which git keeps the repository of a folder, where they lie outside it. */
  gitOutside(folder: string): readonly string[]
}

/** What changed on the disk since the last batch. */
export interface FolderChange {
  /** Relative paths outside `.git`. */
  readonly paths: Set<string>
  /** Too many changed, or nobody knows which. */
  all: boolean
  /** Git may see the folder differently. */
  git: boolean
  /** The folder may have to be trusted anew. */
  trust: boolean
}

const MAX_BATCH_PATHS = 2000
const BATCH_MS = 150
const OWN_WRITE_MS = 3000
const MAX_OWN_WRITES = 500
const FORGET_OWN_WRITE_MS = 5000

/** Tells one state of a file from another. */
function stateOf(abs: string): string {
  try {
    const { ino, size, mtimeMs } = statSync(abs)
    return `${ino} ${size} ${mtimeMs}`
  } catch {
    return ''
  }
}

/** How long ago the disk took the file's last change; for ever when it is gone. */
function ageOf(abs: string): number {
  try {
    return Date.now() - statSync(abs).ctimeMs
  } catch {
    return Number.POSITIVE_INFINITY
  }
}

/** What of git's own folder changes the picture that git gives. */
const GIT_STATE =
  /^\.git(?:$|\/(?:config|commondir)$|(?:\/modules\/.+)?\/(?:HEAD|index|packed-refs|MERGE_HEAD|FETCH_HEAD|refs(?:\/|$)))/i
/** What makes a folder a repository, or another one than before. */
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

/** What changes on the disk in one project folder, and which of it the application did itself. */
export class DiskChanges {
  readonly #root: string
  readonly #rules: IgnoreRules
  readonly #git: GitPlaces
  #watcher: FolderWatcher | undefined
  /** Of git's folders outside this one: in a worktree, a submodule or a subfolder, commits and branches show only there. */
  readonly #gitWatchers = new Map<string, FolderWatcher>()
  readonly #listeners = new Set<(change: FolderChange) => void>()
  #pending: FolderChange | undefined
  #flushTimer: NodeJS.Timeout | undefined
  readonly #ownWrites = new Map<string, { readonly at: number; readonly left: string | undefined }>()

  /** A change of a `.gitignore` makes the rules be read again. */
  constructor(root: string, rules: IgnoreRules, git: GitPlaces) {
    this.#root = root
    this.#rules = rules
    this.#git = git
  }

  /** What changes at this path now is the application's doing. `left` is the state in which it leaves the file. */
  markOwnWrite(rel: string, left?: string): void {
    const now = steadyNow()
    // The latest stands last: a replacement in thousands of files must not look through all of them for each.
    this.#ownWrites.delete(rel)
    this.#ownWrites.set(rel, { at: now, left })
    for (const [path, { at }] of this.#ownWrites) {
      if (this.#ownWrites.size <= MAX_OWN_WRITES || now - at <= FORGET_OWN_WRITE_MS) return
      this.#ownWrites.delete(path)
    }
  }

  /** The same when it is done: whatever the file is from now on, another program made of it. */
  markWritten(rel: string): void {
    this.markOwnWrite(rel, stateOf(join(this.#root, rel)))
  }

  /** Whether the application itself just changed this path, or a folder around it as a whole. */
  wroteRecently(rel: string): boolean {
    const now = steadyNow()
    for (let end = rel.length; end > 0; end = rel.lastIndexOf('/', end - 1)) {
      const mark = this.#ownWrites.get(rel.slice(0, end))
      if (!mark || now - mark.at >= OWN_WRITE_MS) continue
      if (mark.left === undefined) return true
      const abs = join(this.#root, rel)
      const age = ageOf(abs)
      // What lies in a folder that moved as a whole is as old as it was. What is gone went with the folder, or by other hands.
      const wentAlong = age === Number.POSITIVE_INFINITY ? mark.left === '' : age >= now - mark.at
      if (end < rel.length ? wentAlong : mark.left === stateOf(abs)) return true
    }
    return false
  }

  /** Tells every change on the disk from now on, in batches. The answer ends it. */
  onChange(listener: (change: FolderChange) => void): () => void {
    // One of its own for each caller, even when two bring the same function.
    const own = (change: FolderChange) => listener(change)
    this.#listeners.add(own)
    this.resume()
    return () => this.#listeners.delete(own)
  }

  /** Tells now what it would tell a moment later. */
  async tellNow(): Promise<void> {
    // Only after a whole turn of the event loop everything is read that the system has told.
    for (let turn = 0; turn < 2; turn++) await setImmediate()
    this.#flush()
  }

  /** Follows a folder again that was moved away, or whose disk was taken out, once it is back. */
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

  /** Watches these folders of git, and no others from now on. */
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
          // What a linked worktree has of its own lies in a folder of its name.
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
    // The repository may be another one now.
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
