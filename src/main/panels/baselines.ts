import { setImmediate, setTimeout } from 'node:timers/promises'
import { renamedPath } from '../../shared/panels/tabs.ts'
import { canRun, changedAgo, kindAt, otherRepository, placesAround } from './diskFacts.ts'
import { MAX_REVIEW_TOTAL, shouldRead } from './reviewCount.ts'
import type { ShadowRepo, Snapshot } from './shadowRepo.ts'
import { isUnder, snapshotExcluded } from './snapshot.ts'

/**
 * The content of one version of a file, usually of the version before the agent changed it. Null means that there was
 * no file, and undefined that the content is unknown.
 */
export type Baseline = Uint8Array | null | undefined

/** The contents of files at one moment, by path. */
export type Versions = ReadonlyMap<string, Baseline>

/** Where to find an earlier version of a file. A record never changes, so the same record means the same version. */
export type Earlier =
  /**
   * The version is unknown. `seenAt` is set if the agent deleted or moved the file: the time of the last known change
   * before that, or 0. With it, `AgentChanges` recognises files that the agent may have moved.
   */
  | { readonly kind: 'unknown'; readonly seenAt?: number }
  /** The content is in memory; `bytes` is null when there was no file. `runs` is true if the file was executable. */
  | { readonly kind: 'known'; readonly bytes: Uint8Array | null; readonly runs?: boolean }
  /**
   * The content is in a snapshot, under the `path` that the file had then. `moved` is set if the file that is now on
   * the disk was created before the agent's change. If the snapshot has no file at `path`, the agent has then moved the
   * file from an unknown place, so its earlier content is unknown.
   */
  | { readonly kind: 'recorded'; readonly snapshot: Snapshot; readonly path: string; readonly moved?: true }

export type Recorded = Extract<Earlier, { kind: 'recorded' }>

const UNKNOWN: Earlier = { kind: 'unknown' }
const NO_FILE: Earlier = { kind: 'known', bytes: null }

/** What is known about a path that changed after the last snapshot began. */
interface Newer {
  readonly version: Earlier
  /**
   * The value of `Baselines.revision` when this became known. If a file and folders around it have entries, the entry
   * with the highest revision counts for the file.
   */
  readonly revision: number
  /** When this became known, by the system's clock, because it is compared with the times of files. */
  readonly at: number
}

/** What was known at one revision. */
export interface Moment {
  readonly revision: number
  /** What was known, by path. Entries with a higher revision than this moment's don't count. */
  readonly newer: ReadonlyMap<string, Newer>
}

/** A deleted path that may have been a folder. */
export interface Deleted {
  /** The version in the last snapshot before the deletion. Later snapshots don't contain the path. */
  readonly version: Recorded
  /** What was known before the deletion. */
  readonly moment: Moment
}

/** The agent's files. `Baselines` uses them to find the agent's changes that the watcher didn't report. */
export interface AgentFiles {
  /** Returns the files that the agent changed. */
  paths(): Iterable<string>
  /** Returns true if the file is not in `paths` but changed while the agent's tools worked. */
  hasChanged(path: string): boolean
  /** Adds files for which `hasChanged` was true, with their baselines. */
  add(files: ReadonlyMap<string, Earlier>): void
}

/**
 * How late the watcher usually reports a change. A new snapshot is used only after this delay, when the watcher has
 * reported the changes that the snapshot contains.
 */
export const REPORT_DELAY_MS = 500
/** How many changed paths are remembered. With more, every file counts as unknown until the next snapshot. */
const MAX_NEWER = 5000
/** How many files one comparison of two snapshots can add to the agent's. */
const MAX_MISSED = 2000

/**
 * Has the last known content of every file in one project folder, which is the baseline of the agent's next change. It
 * takes snapshots of the folder and remembers which paths changed after the last one. It doesn't decide who changed a
 * file (see `AgentChanges`), and it writes only to the snapshots' private repository (`ShadowRepo`). The rules for what
 * a snapshot leaves out are in `snapshot.ts`.
 */
export class Baselines {
  readonly #folder: string
  readonly #repo: ShadowRepo
  readonly #agent: AgentFiles
  #snapshot: Snapshot | null = null
  /**
   * Resolves when the last snapshot that was taken is in `#snapshot`. Each waits for the one before it. Otherwise an
   * older snapshot could replace a newer one, whose changes are no longer in `#newer`.
   */
  #lastUsed: Promise<void> = Promise.resolve()
  /** The paths that changed after the last snapshot began. An entry for a folder also counts for its files. */
  readonly #newer = new Map<string, Newer>()
  #revision = 0
  #isRenewing = false
  #hasNews = false
  /** How often the watcher missed changes that may be the agent's. */
  #misses = 0
  /** The value of `#misses` when the last snapshot began. If it has grown, the next one is searched for changes. */
  #missesCovered = 0
  #isStopped = false

  constructor(folder: string, repo: ShadowRepo, agent: AgentFiles) {
    this.#folder = folder
    this.#repo = repo
    this.#agent = agent
  }

  // Snapshots

  /** Takes the first snapshot, unless there is one. */
  start(): void {
    if (!this.#snapshot) void this.takeSnapshot()
  }

  /** Takes no more delayed snapshots. */
  stop(): void {
    this.#isStopped = true
  }

  /**
   * Takes a snapshot, and adds changes that the watcher missed to the agent's. Files that change while the snapshot is
   * taken may be in it with the old or the new content, so they stay in `#newer`.
   */
  async takeSnapshot(): Promise<void> {
    const begun = this.#revision
    const misses = this.#misses
    const snapshot = await this.#repo.take()
    if (!snapshot) return
    const takenAt = Date.now()
    const reported = setTimeout(REPORT_DELAY_MS, undefined, { ref: false })
    const used = Promise.all([this.#lastUsed, reported]).then(() => this.#use(snapshot, takenAt, begun, misses))
    this.#lastUsed = used.catch(() => {})
    await used
  }

  /** Replaces the last snapshot. `begun` and `misses` are the values of `#revision` and `#misses` when it began. */
  async #use(snapshot: Snapshot, takenAt: number, begun: number, misses: number): Promise<void> {
    const missed = this.#misses > this.#missesCovered ? await this.#missedChanges(snapshot) : new Map<string, Earlier>()
    const unreported = await this.#unreportedFiles(takenAt)
    this.#missesCovered = Math.max(this.#missesCovered, misses)
    this.#snapshot = snapshot
    for (const [path, { revision }] of this.#newer) if (revision <= begun) this.#newer.delete(path)
    // The snapshot may contain these changes, and the person may have made them, so the last content is unknown.
    for (const path of unreported) this.#learn(path, UNKNOWN)
    if (missed.size > 0) this.#agent.add(missed)
  }

  /** Schedules a snapshot. Further calls postpone it, because a program may change files for minutes. */
  renewSoon(): void {
    this.#hasNews = true
    if (!this.#isRenewing) void this.#renew()
  }

  async #renew(): Promise<void> {
    this.#isRenewing = true
    while (this.#hasNews) {
      this.#hasNews = false
      await setTimeout(REPORT_DELAY_MS, undefined, { ref: false })
    }
    this.#isRenewing = false
    if (!this.#isStopped) await this.takeSnapshot()
  }

  /** Schedules a snapshot that finds changes of the agent that the watcher missed. */
  watcherMissed(): void {
    this.#misses += 1
    this.renewSoon()
  }

  /** Returns the agent's changes that the watcher missed: files that differ between two snapshots without a report. */
  async #missedChanges(next: Snapshot): Promise<ReadonlyMap<string, Earlier>> {
    const snapshot = this.#snapshot
    const missed = new Map<string, Earlier>()
    if (!snapshot) return missed
    for (const [at, path] of (await this.#repo.changedBetween(snapshot.tree, next.tree)).entries()) {
      if (missed.size >= MAX_MISSED) break
      if (at % 100 === 0) await setImmediate()
      const isReported = placesAround(path).some((place) => place !== '' && this.#newer.has(place))
      if (!isReported && this.#agent.hasChanged(path)) missed.set(path, { kind: 'recorded', snapshot, path })
    }
    return missed
  }

  /** Returns the agent's files that changed before `until` and after the watcher's last report about them. */
  async #unreportedFiles(until: number): Promise<string[]> {
    const snapshotAt = this.#snapshot?.at ?? 0
    const unreported: string[] = []
    for (const path of [...this.#agent.paths()]) {
      await setImmediate()
      if (kindAt(this.#folder, path) !== 'file') continue
      // The times of reports are whole milliseconds, those of files aren't.
      const changedAt = Math.floor(Date.now() - changedAgo(this.#folder, path))
      if (changedAt <= until && changedAt > (this.#newer.get(path)?.at ?? snapshotAt)) unreported.push(path)
    }
    return unreported
  }

  // What changes

  /**
   * A number that grows with everything that becomes known. A caller notes it before it reads a file, so that `learn`
   * can tell whether the file changed again.
   */
  get revision(): number {
    return this.#revision
  }

  /** True if files changed after the last snapshot began. */
  get isStale(): boolean {
    return this.#newer.size > 0
  }

  /** Notes that a path changed and that its new content is unknown. Returns the revision of this change. */
  changed(path: string): number {
    return this.#learn(path, UNKNOWN)
  }

  /**
   * Notes the content of a file. Ignores it if the file changed again after `readAt`, the revision when it was read.
   */
  learn(path: string, bytes: Baseline, readAt = this.#revision): void {
    const last = this.#newer.get(path)
    const isOutdated = last?.version.kind === 'unknown' && last.revision > readAt
    if (!isOutdated) this.#learn(path, this.inMemory(path, bytes))
  }

  /**
   * Undoes `changed` for a change that the agent announced but didn't make, so the file still has its `earlier`
   * version. `revision` is what `changed` returned. If the path has changed again since then, or if `revision` is
   * undefined, the content stays unknown.
   */
  takeBack(path: string, earlier: Earlier, revision: number | undefined): void {
    const isLast = revision !== undefined && this.#newer.get(path)?.revision === revision
    this.#learn(path, isLast ? earlier : UNKNOWN)
  }

  /** Moves what is known about a file or folder to its new name. */
  renamed(from: string, to: string): void {
    const inside = [...this.#newer.keys()].filter((path) => path !== from && renamedPath(path, from, to) !== path)
    const versions = [from, ...inside].map((path) => [path, this.latest(path)] as const)
    for (const [path] of versions) this.#newer.delete(path)
    this.#learn(from, NO_FILE)
    for (const [path, version] of versions) this.#learn(renamedPath(path, from, to), version)
  }

  #learn(path: string, version: Earlier): number {
    if (this.#newer.size >= MAX_NEWER && !this.#newer.has(path)) {
      this.renewSoon()
      this.#newer.clear()
      this.#newer.set('', { version: UNKNOWN, revision: ++this.#revision, at: Date.now() })
    }
    this.#newer.set(path, { version, revision: ++this.#revision, at: Date.now() })
    return this.#revision
  }

  // Where a version is

  /** Returns the last known version of a path. It becomes the baseline of the agent's next change. */
  latest(path: string): Earlier {
    return latestOf(path, this.#snapshot, this.#newer)
  }

  /** Returns the record of a file that the agent deleted or moved and whose earlier content is unknown. */
  lost(path: string): Earlier {
    return { kind: 'unknown', seenAt: this.#newer.get(path)?.at ?? 0 }
  }

  /** Returns a record that keeps this content in memory. Content that may hold a secret is never kept. */
  inMemory(path: string, bytes: Baseline): Earlier {
    if (bytes === null) return NO_FILE
    if (bytes === undefined || snapshotExcluded(path)) return UNKNOWN
    return { kind: 'known', bytes, runs: canRun(this.#folder, path) }
  }

  /** Returns what was known at an earlier revision, for `filesIn`. */
  moment(revision: number): Moment {
    return { revision, newer: new Map(this.#newer) }
  }

  /**
   * Returns the files that were in deleted folders, each with the deleted folder and the file's last version. The
   * watcher may report only the deletion of the folder, and doesn't say whether a deleted path was a file or a folder.
   * So this method searches the snapshots for files below each path.
   */
  async filesIn(
    deleted: ReadonlyMap<string, Deleted>,
  ): Promise<ReadonlyMap<string, { folder: string; earlier: Earlier }>> {
    const found = new Map<string, { folder: string; earlier: Earlier }>()
    const add = (path: string, snapshot: Snapshot) => {
      const folder = placesAround(path).find((place) => place !== path && deleted.has(place))
      const moment = folder === undefined ? undefined : deleted.get(folder)?.moment
      if (folder === undefined || !moment) return
      const earlier = latestOf(path, snapshot, moment.newer, moment.revision)
      const seenAt = moment.newer.get(path)?.at ?? 0
      found.set(path, { folder, earlier: earlier.kind === 'unknown' ? { kind: 'unknown', seenAt } : earlier })
    }
    for (const [snapshot, folders] of Map.groupBy(deleted, ([, { version }]) => version.snapshot)) {
      const places = new Map(folders.map(([path, { version }]) => [version.path, path]))
      // The person may have renamed a folder after the snapshot, so its files are listed there under the old name.
      for (const file of await this.#repo.filesAt(snapshot.tree, [...places.keys()])) {
        const place = placesAround(file).find((one) => places.has(one)) ?? ''
        add(`${places.get(place)}${file.slice(place.length)}`, snapshot)
      }
      // Files that were created after the snapshot are only in `newer`.
      for (const newer of new Set(folders.map(([, { moment }]) => moment.newer))) {
        for (const path of newer.keys()) if (!found.has(path)) add(path, snapshot)
      }
    }
    return found
  }

  // What a version holds

  /** Reads the last known contents of files. */
  readLatest(paths: readonly string[]): Promise<Versions> {
    const budget = { left: MAX_REVIEW_TOTAL }
    const versions = paths.map((path) => [path, this.latest(path)] as const)
    return this.read(versions, (size) => shouldRead(size, budget))
  }

  /**
   * Reads several versions together. Calls `mayRead` with the size of each, in bytes, and skips those that it refuses.
   */
  async read(
    versions: readonly (readonly [path: string, Earlier])[],
    mayRead: (size: number) => boolean,
  ): Promise<Versions> {
    const found = new Map<string, Baseline>()
    /** The files to read from each tree. `old` is the path in the tree. */
    const trees = new Map<string, { path: string; old: string }[]>()
    for (const [path, version] of versions) {
      if (version.kind === 'unknown') continue
      if (version.kind === 'known') {
        if (mayRead(version.bytes?.length ?? 0)) found.set(path, version.bytes)
        continue
      }
      const { snapshot, path: old } = version
      if (snapshotExcluded(old) || isUnder(old, snapshot.leftOut)) continue
      trees.set(snapshot.tree, [...(trees.get(snapshot.tree) ?? []), { path, old }])
    }
    for (const [tree, files] of trees) await this.#readFrom(tree, files, mayRead, found)
    // A `moved` file that its snapshot doesn't have came from an unknown place, so its earlier content is unknown.
    for (const [path, version] of versions) {
      if (found.get(path) === null && version.kind === 'recorded' && version.moved) found.delete(path)
    }
    return found
  }

  async #readFrom(
    tree: string,
    files: readonly { path: string; old: string }[],
    mayRead: (size: number) => boolean,
    found: Map<string, Baseline>,
  ): Promise<void> {
    const entries = await this.#repo.entries(
      tree,
      files.map(({ old }) => old),
    )
    if (!entries) return
    // Snapshots leave out ignored files and other repositories, so these may have existed without an entry.
    const absent = files.filter(({ old }) => !entries.has(old) && !otherRepository(this.#folder, old))
    const ignored = await this.#repo.ignored(absent.map(({ old }) => old))
    for (const { path, old } of absent) if (!ignored.has(old)) found.set(path, null)

    const wanted = files.flatMap(({ path, old }) => {
      const entry = entries.get(old)
      // For a link, git has the path of the target, which is not the file's content.
      return entry && !entry.isLink && mayRead(entry.size) ? [{ ...entry, path }] : []
    })
    const contents = await this.#repo.contents(wanted)
    for (const { path, blob } of wanted) found.set(path, contents.get(blob))
  }

  /** Returns true if the file was executable in this version. */
  async couldRun(version: Earlier): Promise<boolean> {
    if (version.kind !== 'recorded') return version.kind === 'known' && version.runs === true
    return (await this.#repo.entries(version.snapshot.tree, [version.path]))?.get(version.path)?.runs === true
  }

  /**
   * Returns those of the deleted files that were only a tool's temporary files. Only files in another git repository
   * inside the project folder can count as temporary, if they are neither in its index nor in its last commit.
   */
  async temporary(paths: readonly string[]): Promise<ReadonlySet<string>> {
    const inside = new Map<string, string[]>()
    for (const path of paths) {
      const repository = otherRepository(this.#folder, path)
      if (repository) inside.set(repository, [...(inside.get(repository) ?? []), path.slice(repository.length + 1)])
    }
    const temporary = new Set<string>()
    for (const [repository, files] of inside) {
      const held = new Set(await this.#repo.heldInside(repository, files))
      for (const file of files) if (!held.has(file)) temporary.add(`${repository}/${file}`)
    }
    return temporary
  }
}

/**
 * Returns the last version of a path that was known at a revision. What is known about a folder counts for its files.
 */
function latestOf(
  path: string,
  snapshot: Snapshot | null,
  newer: ReadonlyMap<string, Newer>,
  until = Number.POSITIVE_INFINITY,
): Earlier {
  let last: (Newer & { place: string }) | undefined
  for (const place of placesAround(path)) {
    const known = newer.get(place)
    if (known && known.revision <= until && known.revision > (last?.revision ?? 0)) last = { ...known, place }
  }
  if (!last) return snapshot ? { kind: 'recorded', snapshot, path } : UNKNOWN
  const { version, place } = last
  if (place === path || version.kind === 'unknown') return version
  // Folders are never `known`. So a file or nothing was in the place of the folder, and there was no file inside it.
  return version.kind === 'known' ? NO_FILE : { ...version, path: version.path + path.slice(place.length) }
}
