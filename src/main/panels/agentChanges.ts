import { readdirSync, renameSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate, setTimeout } from 'node:timers/promises'
import type { JsonRecord } from '../../shared/core/json.ts'
import { carryEdits } from '../../shared/panels/hunks.ts'
import { hasGitSegment, normalizeRel, toRelative } from '../../shared/panels/paths.ts'
import { renamedPath } from '../../shared/panels/tabs.ts'
import { encodeText } from '../../shared/panels/text.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'
import { lstatSync, realpathSync } from '../core/personFiles.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { AgentCalls, type AgentNews, type CallNews } from './agentCalls.ts'
import { isThere } from './diskProbe.ts'
import { folderKey } from './host.ts'
import { isSame, MAX_REVIEW_TOTAL, reviewText, shouldRead } from './reviewCount.ts'
import { FULL_MARK, type ShadowDeps, ShadowRepo, type Snapshot, shadowEnv } from './shadowRepo.ts'
import { isHeavy, isUnder, snapshotExcluded } from './snapshot.ts'

export interface AgentChangesDeps extends ShadowDeps {
  /** The files that the agent of a connection changed are others now, or what they held before. */
  onChanged(connId: string): void
  now?(): number
}

/** What a file held before the agent changed it: null when there was none, nothing when nobody knows. */
export type Baseline = Uint8Array | null | undefined

/** What files held at a moment, by their paths. */
export type Versions = ReadonlyMap<string, Baseline>

/** Where to find an earlier version of a file. A record never changes, so the same record means the same version. */
export type Earlier =
  /** The version is unknown. `seenAt` is when the watcher last reported a file that was then deleted. */
  | { readonly kind: 'unknown'; readonly seenAt?: number }
  /** The content is in memory; `bytes` is null when there was no file. */
  | { readonly kind: 'known'; readonly bytes: Uint8Array | null; readonly runs?: boolean }
  /**
   * The content is in a snapshot, under the `path` that the file had then. `moved` marks a file that is older than the agent's
   * change. If the snapshot has no file at `path`, the agent moved this one there from a place whose content is unknown.
   */
  | { readonly kind: 'recorded'; readonly snapshot: Snapshot; readonly path: string; readonly moved?: true }

type Recorded = Extract<Earlier, { kind: 'recorded' }>

const UNKNOWN: Earlier = { kind: 'unknown' }
const NO_FILE: Earlier = { kind: 'known', bytes: null }

interface Since {
  readonly version: Earlier
  /** Counts what was learnt. Of a file and the folders around it, the latest holds. */
  readonly order: number
  /** By the clock of the disk. */
  readonly at: number
}

interface Guess {
  readonly version: Earlier
  /** The announced call that names the file, and when it did; nothing where the disk told a change. */
  readonly named: { readonly toolCallId: string; readonly order: number } | undefined
}

interface Gone {
  readonly version: Recorded
  readonly order: number
  /** What was known by then: a snapshot that counts from now on knows nothing of what is gone. */
  readonly since: ReadonlyMap<string, Since>
}

interface ConnChanges {
  connId: string
  readonly folder: string
  readonly repo: ShadowRepo
  /** The folder as it was last recorded. */
  snapshot: Snapshot | null
  /**
   * What stands where something changed since that snapshot was begun. What is told of a folder holds for all that it
   * contains and that is not told by itself; the empty path is the whole project.
   */
  readonly since: Map<string, Since>
  /** A snapshot that nobody's turn asked for is on its way. */
  renewing: boolean
  heardNews: boolean
  /** How often more changed at once than the disk told, maybe by the agent, and how many of these times a snapshot covers. */
  floods: number
  floodsCovered: number
  readonly calls: AgentCalls
  /** In the order in which the agent came to them. */
  readonly touched: Map<string, Earlier>
  /** Those of them that are gone and may have been folders. */
  readonly gone: Map<string, Gone>
  /** Those that count as the agent's although no call is sure to have begun. */
  readonly guessed: Map<string, Guess>
  /** The agent's changes that others took away as a whole, as git does when the person puts their work aside. */
  readonly aside: Map<string, Aside>
}

interface Aside {
  readonly base: Uint8Array | null
  /** With the agent's changes. */
  readonly left: Uint8Array | null
}

const windows = process.platform === 'win32'
/** Of a folder that is new, each file is heard of. Elsewhere its name can be all. */
const tellsFiles = process.platform === 'linux'

const MAX_TOUCHED = 2000
/** Where more changed since the last snapshot, it tells nothing any more. */
const MAX_SINCE = 5000
/** A change on the disk is heard of so late at most. A snapshot counts only after that: it may hold the change already. */
const HEARD_WITHIN_MS = 500
/** On a busy machine it can be later. Then the disk's own word on a file decides who changed it. */
const HEARD_LATE_MS = 5000
/** More files than a person saves at once are left to the next snapshot. */
const MAX_READ_AT_ONCE = 20
/** The clock counts whole milliseconds, the disk parts of them. */
const CLOCK_STEP_MS = 1
const MAX_BASELINE = 64 * 1024 * 1024

const SHADOW_NAME = /^s2-[0-9a-f]{20}\.git$/
const OLD_SHADOW_NAME = /^[0-9a-f]{20}\.git$/
/** A repository on its way out. */
const GONE = '.gone'
const GONE_NAME = /^(?:s2-)?[0-9a-f]{20}\.git\.gone$/
const UNUSED_MS = 14 * 24 * 60 * 60_000

/**
 * Which files the agent of each connection changed, and what they held before. The whole folder is recorded when its panels
 * open, when the agent begins to work and when it ends.
 */
export class AgentChanges {
  readonly #deps: AgentChangesDeps
  readonly #conns = new Map<string, ConnChanges>()
  /** By folder: the connections of one share its repository. */
  readonly #repos = new Map<string, ShadowRepo>()
  #order = 0

  constructor(deps: AgentChangesDeps) {
    this.#deps = deps
  }

  /** The environment of every git that works on snapshots. */
  static get env(): NodeJS.ProcessEnv {
    return shadowEnv()
  }

  /** Removes the repositories that are full, unused or of an old form. Only their names go at once; the rest takes its time. */
  static prune(shadowRoot: string, now = Date.now()): void {
    try {
      for (const name of readdirSync(shadowRoot)) {
        const dir = join(shadowRoot, name)
        const isOurs = SHADOW_NAME.test(name)
        const isGone = GONE_NAME.test(name)
        if (!isOurs && !isGone && !OLD_SHADOW_NAME.test(name)) continue
        if (isOurs && !isThere(join(dir, FULL_MARK)) && now - lastUse(dir) <= UNUSED_MS) continue
        const leaving = isGone ? dir : `${dir}${GONE}`
        if (!isGone) renameSync(dir, leaving)
        rm(leaving, { recursive: true, force: true }).catch(() => {})
      }
    } catch {}
  }

  #now(): number {
    return this.#deps.now?.() ?? steadyNow()
  }

  enable(connId: string, folder: string): void {
    let conn = this.#conns.get(connId)
    if (!conn) {
      conn = {
        connId,
        folder,
        repo: this.#repoOf(folder),
        snapshot: null,
        since: new Map(),
        renewing: false,
        heardNews: false,
        floods: 0,
        floodsCovered: 0,
        calls: new AgentCalls(),
        touched: new Map(),
        gone: new Map(),
        guessed: new Map(),
        aside: new Map(),
      }
      this.#conns.set(connId, conn)
    }
    if (!conn.snapshot) void this.#record(conn)
  }

  #repoOf(folder: string): ShadowRepo {
    const key = folderKey(folder)
    const repo = this.#repos.get(key) ?? new ShadowRepo(folder, this.#deps)
    this.#repos.set(key, repo)
    return repo
  }

  end(connId: string): void {
    this.#conns.delete(connId)
  }

  /** The agent is gone, perhaps in the middle of a turn. What it changed stays to be reviewed. */
  agentEnded(connId: string): void {
    const conn = this.#conns.get(connId)
    if (conn) this.#follow(conn, conn.calls.stop(this.#now()))
  }

  /** Another connection in the same folder goes on with what this one left to review. */
  move(from: string, to: string): void {
    this.agentEnded(from)
    const left = this.#conns.get(from)
    const conn = this.#conns.get(to)
    this.#conns.delete(from)
    if (!left) return
    left.connId = to
    if (!conn) this.#conns.set(to, left)
    else for (const [path, earlier] of left.touched) if (!conn.touched.has(path)) conn.touched.set(path, earlier)
    this.#deps.onChanged(to)
  }

  /** Records the folder. What changed since this was begun may be in the snapshot or not. */
  async #record(conn: ConnChanges): Promise<void> {
    const begun = this.#order
    const { floods } = conn
    const snapshot = await conn.repo.take()
    if (!snapshot) return
    const takenAt = Date.now()
    await setTimeout(HEARD_WITHIN_MS, undefined, { ref: false })
    const untold =
      conn.floods > conn.floodsCovered ? await this.#untoldChanges(conn, snapshot) : new Map<string, Earlier>()
    const unheard = await unheardChanges(conn, takenAt)
    conn.floodsCovered = Math.max(conn.floodsCovered, floods)
    conn.snapshot = snapshot
    for (const [path, { order }] of conn.since) if (order <= begun) conn.since.delete(path)
    // The snapshot may hold these changes, and nobody knows whose they are.
    for (const path of unheard) this.#learn(conn, path, UNKNOWN)
    for (const [path, version] of untold) {
      if (!conn.touched.has(path) && conn.touched.size < MAX_TOUCHED) conn.touched.set(path, version)
    }
    if (untold.size > 0) this.#deps.onChanged(conn.connId)
  }

  /** What the agent changed without the disk telling it: the difference between two snapshots, less what was told. */
  async #untoldChanges({ calls, folder, repo, since, snapshot, touched }: ConnChanges, newer: Snapshot) {
    const untold = new Map<string, Earlier>()
    const paths = snapshot ? await repo.changedBetween(snapshot.tree, newer.tree) : []
    for (const [at, path] of paths.entries()) {
      if (touched.size + untold.size >= MAX_TOUCHED) break
      if (at % 100 === 0) await setImmediate()
      const isTold = touched.has(path) || placesAround(path).some((place) => place !== '' && since.has(place))
      if (isTold || normalizeRel(path, windows) !== path) continue
      const changedAt = this.#now() - changedAgo(folder, path) - CLOCK_STEP_MS
      if (snapshot && calls.workedAt(changedAt)) untold.set(path, { kind: 'recorded', snapshot, path })
    }
    return untold
  }

  /** The same soon, where much of what the last snapshot tells is no longer true. */
  async #renew(conn: ConnChanges): Promise<void> {
    conn.heardNews = true
    if (conn.renewing) return
    conn.renewing = true
    // Not in the middle of many changes: they may go on for minutes.
    while (conn.heardNews) {
      conn.heardNews = false
      await setTimeout(HEARD_WITHIN_MS, undefined, { ref: false })
    }
    conn.renewing = false
    if (this.#conns.get(conn.connId) === conn) await this.#record(conn)
  }

  // What the agent does

  pageMessage(connId: string, message: JsonRecord): void {
    const conn = this.#conns.get(connId)
    if (conn) this.#follow(conn, conn.calls.fromPage(message, this.#now()))
  }

  agentMessage(connId: string, message: JsonRecord): void {
    const conn = this.#conns.get(connId)
    if (conn) this.#follow(conn, conn.calls.fromAgent(message, this.#now()))
  }

  #follow(conn: ConnChanges, news: AgentNews): void {
    if (news === 'turn begins') void this.#record(conn)
    if (news === 'turn ends') {
      conn.guessed.clear()
      // Once the agent's last change is heard of: the snapshot then tells what it left.
      void this.#renew(conn)
    }
    if (typeof news !== 'object') return
    if (news.state !== 'announced') this.#settleGuesses(conn, news)
    // What the person writes meanwhile is told from what the agent wrote before.
    if (news.state === 'asks' && conn.since.size > 0) void this.#renew(conn)
    const paths = news.writes.map((path) => placeInFolder(conn.folder, path))
    this.#touch(conn, paths, news)
  }

  /** A call begins, or asks for permission first: then what changed since it was announced is the person's doing. */
  #settleGuesses(conn: ConnChanges, { toolCallId, state }: CallNews): void {
    const { guessed, since, touched } = conn
    const before = touched.size
    for (const [path, { version, named }] of guessed) {
      if (named && named.toolCallId !== toolCallId) continue
      guessed.delete(path)
      if (state === 'begun' || !touched.delete(path)) continue
      const isUnchanged = named !== undefined && since.get(path)?.order === named.order
      this.#learn(conn, path, isUnchanged ? version : UNKNOWN)
    }
    if (touched.size < before) this.#deps.onChanged(conn.connId)
  }

  /**
   * What changed on the disk while the agent's tools work is their doing, unless the application wrote it. Returns the files
   * that somebody else changed and that must be read at once: the agent's, and others while the agent waits for the person.
   */
  fsChanged(
    connId: string,
    { paths, all }: { readonly paths: Iterable<string>; readonly all: boolean },
    isOwn: (path: string) => boolean,
    isIgnored: (path: string) => boolean,
  ): string[] {
    const conn = this.#conns.get(connId)
    if (!conn) return []
    const now = this.#now()
    const { calls } = conn
    const isWorking = calls.workedAt(now) || (!calls.isInTurn && calls.workedAt(now - HEARD_WITHIN_MS))
    const isLate = !isWorking && now - calls.endedAt < HEARD_LATE_MS
    const hasWaited = now - calls.waitedUntil < HEARD_LATE_MS
    const isAgents = (path: string) => {
      if (!isLate && !hasWaited) return isWorking
      const ago = changedAgo(conn.folder, path)
      if (!hasWaited || ago <= HEARD_LATE_MS) {
        if (calls.workedAt(now - ago - CLOCK_STEP_MS)) return true
      }
      // What lies in a folder that moved as a whole is as old as it was.
      return isWorking && (ago > HEARD_LATE_MS || isInYounger(conn.folder, path, now - calls.waitedUntil))
    }
    const isUnclear = all && !isWorking
    if (all && (isWorking || isLate)) {
      conn.floods += 1
      void this.#renew(conn)
    }
    const agents: string[] = []
    const others: string[] = []
    for (const path of paths) {
      // Where nothing is certain any more, only the agent's own files are worth the look.
      if (isUnclear && !conn.touched.has(path)) continue
      if (path === '' || hasGitSegment(path) || isHeavy(path) || isOwn(path) || isIgnored(path)) continue
      ;(isAgents(path) ? agents : others).push(path)
    }
    this.#touch(conn, agents)
    const followed: string[] = []
    for (const path of others) {
      const isFollowed = conn.touched.has(path) || conn.aside.has(path)
      if (isFollowed) followed.push(path)
      if (isFollowed || (tellsFiles && kindAt(conn.folder, path) === 'folder')) continue
      this.#learn(conn, path, UNKNOWN)
      if (!calls.isWaiting) continue
      // The agent may come to the file as soon as it goes on.
      if (others.length <= MAX_READ_AT_ONCE) followed.push(path)
      void this.#renew(conn)
    }
    if (isUnclear) {
      this.#learn(conn, '', UNKNOWN)
      void this.#renew(conn)
    }
    return followed
  }

  /** The agent changed these files, or is about to when a call names them. */
  #touch(conn: ConnChanges, paths: readonly string[], call?: CallNews): void {
    const { guessed, touched } = conn
    const isGuess = call ? call.state === 'announced' : !conn.calls.hasBegun(this.#now())
    const before = touched.size
    const isLooking = conn.gone.size > 0
    const order = this.#order
    let since: ReadonlyMap<string, Since> | undefined
    for (const path of paths) {
      // The panels could do nothing with a file whose name they cannot say.
      if (path === '' || hasGitSegment(path) || normalizeRel(path, windows) !== path) continue
      const kind = kindAt(conn.folder, path)
      const saysAgain = isGuess && call !== undefined && guessed.get(path)?.named?.toolCallId === call.toolCallId
      if (kind === 'folder' || saysAgain) continue
      if (!touched.has(path) && touched.size < MAX_TOUCHED) {
        const version = lastVersion(conn, path)
        touched.set(path, version)
        if (kind === undefined && version.kind === 'recorded') {
          since ??= new Map(conn.since)
          conn.gone.set(path, { version, order, since })
        }
        if (isGuess) {
          const named = call && { toolCallId: call.toolCallId, order: this.#order + 1 }
          guessed.set(path, { version, named })
        }
      } else if (!isGuess) guessed.delete(path)
      const known = touched.get(path)
      if (kind === undefined && known?.kind === 'unknown' && known.seenAt === undefined) {
        touched.set(path, { kind: 'unknown', seenAt: conn.since.get(path)?.at ?? 0 })
      }
      this.#learn(conn, path, UNKNOWN)
    }
    if (!isLooking && conn.gone.size > 0) void this.#touchBelow(conn)
    const isLost = (path: string) => touched.get(path)?.kind === 'unknown' && !kindAt(conn.folder, path)
    if (touched.size > before ? [...touched.keys()].some(isLost) : paths.some(isLost)) markMoved(conn)
    if (touched.size > before) this.#deps.onChanged(conn.connId)
  }

  /** Of a folder that went as a whole, one hears its name alone: the files that it held are found in the snapshot. */
  async #touchBelow(conn: ConnChanges): Promise<void> {
    const { repo, touched } = conn
    const gone = new Map(conn.gone)
    const around = (path: string) => placesAround(path).find((place) => place !== path && gone.has(place))
    const found = new Map<string, Earlier>()
    const find = (path: string, snapshot: Snapshot) => {
      const folder = gone.get(around(path) ?? '')
      if (folder) found.set(path, lastVersion({ snapshot, since: folder.since }, path, folder.order))
    }
    for (const [snapshot, folders] of Map.groupBy(gone, ([, { version }]) => version.snapshot)) {
      const places = new Map(folders.map(([path, { version }]) => [version.path, path]))
      for (const file of await repo.filesAt(snapshot.tree, [...places.keys()])) {
        const place = placesAround(file).find((one) => places.has(one)) ?? ''
        find(`${places.get(place)}${file.slice(place.length)}`, snapshot)
      }
      for (const since of new Set(folders.map(([, folder]) => folder.since))) {
        for (const path of since.keys()) if (!found.has(path)) find(path, snapshot)
      }
    }
    for (const [path, version] of found) {
      const folder = around(path) ?? ''
      if (touched.get(folder) === gone.get(folder)?.version) touched.delete(folder)
      if (version === NO_FILE || touched.has(path) || touched.size >= MAX_TOUCHED) continue
      const seenAt = gone.get(folder)?.since.get(path)?.at ?? 0
      touched.set(path, version.kind === 'unknown' ? { kind: 'unknown', seenAt } : version)
    }
    if ([...found.values()].some(({ kind }) => kind === 'unknown')) markMoved(conn)
    if (found.size > 0) this.#deps.onChanged(conn.connId)
    for (const path of gone.keys()) conn.gone.delete(path)
    if (conn.gone.size > 0) await this.#touchBelow(conn)
  }

  #learn(conn: ConnChanges, path: string, version: Earlier): void {
    const { since } = conn
    if (since.size >= MAX_SINCE && !since.has(path)) {
      void this.#renew(conn)
      since.clear()
      since.set('', { version: UNKNOWN, order: ++this.#order, at: Date.now() })
    }
    since.set(path, { version, order: ++this.#order, at: Date.now() })
  }

  // What is known

  /** Grows with everything that is learnt. */
  get news(): number {
    return this.#order
  }

  touched(connId: string): string[] {
    return [...(this.#conns.get(connId)?.touched.keys() ?? [])]
  }

  isTouched(connId: string, path: string): boolean {
    return this.earlier(connId, path) !== undefined
  }

  /** Stays the same record as long as the file's earlier version does. */
  earlier(connId: string, path: string): Earlier | undefined {
    return this.#conns.get(connId)?.touched.get(path)
  }

  async baseline(connId: string, path: string, maxBytes = MAX_BASELINE): Promise<Baseline> {
    return (await this.baselines(connId, [path], (size) => size <= maxBytes)).get(path)
  }

  /** The earlier versions of several files, read together. `mayRead` is asked with the size of each. */
  async baselines(connId: string, paths: readonly string[], mayRead: (size: number) => boolean): Promise<Versions> {
    const conn = this.#conns.get(connId)
    if (!conn) return new Map()
    const versions = paths.flatMap((path) => {
      const earlier = conn.touched.get(path)
      return earlier ? [[path, earlier] as const] : []
    })
    return this.#contents(conn, versions, mayRead)
  }

  /** What the files held when they were last known, whoever wrote them. */
  async lastKnown(connId: string, paths: readonly string[]): Promise<Versions> {
    const conn = this.#conns.get(connId)
    if (!conn) return new Map()
    const budget = { left: MAX_REVIEW_TOTAL }
    const versions = paths.map((path) => [path, lastVersion(conn, path)] as const)
    return this.#contents(conn, versions, (size) => shouldRead(size, budget))
  }

  async #contents(
    conn: ConnChanges,
    versions: readonly (readonly [path: string, Earlier])[],
    mayRead: (size: number) => boolean,
  ): Promise<Versions> {
    const found = new Map<string, Baseline>()
    /** By tree, the files to look for, each with the name that it had then. */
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
    for (const [tree, files] of trees) await this.#readFrom(conn, tree, files, mayRead, found)
    for (const [path, version] of versions) {
      if (found.get(path) === null && version.kind === 'recorded' && version.moved) found.delete(path)
    }
    return found
  }

  /** Those of the files, gone by now, that a tool made for a moment in a repository inside the folder. */
  async passing(connId: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
    const conn = this.#conns.get(connId)
    if (!conn) return new Set()
    const inside = new Map<string, string[]>()
    for (const path of paths) {
      const repository = otherRepository(conn.folder, path)
      if (repository) inside.set(repository, [...(inside.get(repository) ?? []), path.slice(repository.length + 1)])
    }
    const passing = new Set<string>()
    for (const [repository, files] of inside) {
      const held = new Set(await conn.repo.heldInside(repository, files))
      for (const file of files) if (!held.has(file)) passing.add(`${repository}/${file}`)
    }
    return passing
  }

  /** Whether the file could be run before the agent changed it. */
  async couldRun(connId: string, path: string): Promise<boolean> {
    const conn = this.#conns.get(connId)
    const earlier = conn?.touched.get(path)
    if (!conn || !earlier) return false
    if (earlier.kind !== 'recorded') return earlier.kind === 'known' && earlier.runs === true
    return (await conn.repo.entries(earlier.snapshot.tree, [earlier.path]))?.get(earlier.path)?.runs === true
  }

  async #readFrom(
    { folder, repo }: ConnChanges,
    tree: string,
    files: readonly { path: string; old: string }[],
    mayRead: (size: number) => boolean,
    found: Map<string, Baseline>,
  ): Promise<void> {
    const entries = await repo.entries(
      tree,
      files.map(({ old }) => old),
    )
    if (!entries) return
    const absent = files.filter(({ old }) => !entries.has(old) && !otherRepository(folder, old))
    const ignored = await repo.ignored(absent.map(({ old }) => old))
    for (const { path, old } of absent) if (!ignored.has(old)) found.set(path, null)

    const wanted = files.flatMap(({ path, old }) => {
      const entry = entries.get(old)
      // What a link leads to is not what it held.
      return entry && !entry.isLink && mayRead(entry.size) ? [{ ...entry, path }] : []
    })
    const contents = await repo.contents(wanted)
    for (const { path, blob } of wanted) found.set(path, contents.get(blob))
  }

  // What the person does

  /** The agent's changes to the file count no more. `now` is what it holds, where that is known. */
  keep(connId: string, path: string, now?: Uint8Array | null): void {
    const conn = this.#conns.get(connId)
    if (!conn) return
    this.#learn(conn, path, versionOf(conn, path, now))
    conn.aside.delete(path)
    if (conn.touched.delete(path)) this.#deps.onChanged(connId)
  }

  /** The same after the person abandoned them. */
  forget(connId: string, path: string, now?: Uint8Array | null): void {
    this.keep(connId, path, now)
  }

  /** Another earlier version takes the place of the known one. */
  setBase(connId: string, path: string, bytes: Uint8Array): void {
    const conn = this.#conns.get(connId)
    if (!conn?.touched.has(path)) return
    conn.touched.set(path, versionOf(conn, path, bytes))
    this.#deps.onChanged(connId)
  }

  /**
   * Somebody else than the agent made `after` of what these files held. The agent's next change starts from there, and what it
   * changed before is still told from what others wrote. Where the disk told it, `heard` is what `news` was then.
   */
  async changedByOthers(
    connId: string,
    paths: readonly string[],
    before: Versions,
    after: Versions,
    heard?: number,
  ): Promise<void> {
    const conn = this.#conns.get(connId)
    if (!conn) return
    const { aside, since, touched } = conn
    const latest = heard ?? this.news
    for (const path of paths) {
      const last = since.get(path)
      // The agent may have come to the file since.
      const isOld = last?.version.kind === 'unknown' && last.order > latest
      if (!isOld) this.#learn(conn, path, versionOf(conn, path, after.get(path)))
    }
    const isNews = (path: string) => {
      const [old, now] = [before.get(path), after.get(path)]
      const isFollowed = touched.has(path) || aside.has(path)
      return isFollowed && (old === undefined || now === undefined || !isSame(old, now))
    }
    for (let left = paths.filter(isNews); left.length > 0; ) {
      const known = new Map(left.map((path) => [path, touched.get(path)]))
      const budget = { left: MAX_REVIEW_TOTAL }
      const bases = await this.baselines(conn.connId, left, (size) => shouldRead(size, budget))
      const again: string[] = []
      for (const path of left) {
        await setImmediate()
        const earlier = touched.get(path)
        const [base, old, now] = [bases.get(path), before.get(path), after.get(path)]
        // Meanwhile the earlier version can have become another one.
        if (earlier !== known.get(path)) {
          again.push(path)
          continue
        }
        // A file that the person deletes in the panels is their doing, even if the agent had once deleted it.
        const isDeletion = now === null && heard === undefined
        if (!isDeletion && isBack(aside.get(path), old, now)) {
          aside.delete(path)
          if (!earlier) touched.set(path, versionOf(conn, path, old))
          continue
        }
        if (!earlier) continue
        // Nothing of the agent's is left in a file that the person deleted.
        const next = now === null ? null : carried(base, old, now)
        const isGone = next !== undefined && now !== undefined && isSame(next, now)
        if (isGone && base !== undefined && old !== undefined && !isSame(base, old))
          aside.set(path, { base, left: old })
        if (now === null) touched.delete(path)
        else touched.set(path, versionOf(conn, path, next))
      }
      this.#deps.onChanged(conn.connId)
      left = again
    }
  }

  /** The same for many files at once that the agent had not changed, and of which nobody knows what they hold now. */
  replacedByOthers(connId: string, paths: readonly string[]): void {
    const conn = this.#conns.get(connId)
    if (!conn || paths.length === 0) return
    let wasTouched = false
    for (const path of paths) {
      this.#learn(conn, path, UNKNOWN)
      wasTouched = conn.touched.delete(path) || wasTouched
    }
    if (wasTouched) this.#deps.onChanged(connId)
    void this.#renew(conn)
  }

  /** The person gave a file or folder another name: what is known of it goes along. */
  renamed(folder: string, from: string, to: string): void {
    for (const conn of this.#conns.values()) {
      if (conn.folder !== folder) continue
      const { connId, since, touched } = conn
      const isInside = (path: string) => renamedPath(path, from, to) !== path
      const versions = [from, ...[...since.keys()].filter((path) => path !== from && isInside(path))].map(
        (path) => [path, lastVersion(conn, path)] as const,
      )
      for (const [path] of versions) since.delete(path)
      this.#learn(conn, from, NO_FILE)
      for (const [path, version] of versions) this.#learn(conn, renamedPath(path, from, to), version)

      if (![...touched.keys()].some((path) => isInside(path) || isInside(renamedPath(path, to, from)))) continue
      const known = [...touched]
      touched.clear()
      for (const [path, earlier] of known) {
        const now = renamedPath(path, from, to)
        // Where the agent had deleted another file of that name, the earlier version is that one's.
        const isTaken =
          touched.has(now) || (now === path && isInside(renamedPath(path, to, from)) && kindAt(folder, path))
        touched.set(now, isTaken ? UNKNOWN : earlier)
      }
      this.#deps.onChanged(connId)
    }
  }
}

/** A path and the folders around it, the project's own at the end. */
function placesAround(path: string): string[] {
  const places = [path]
  for (let at = path.lastIndexOf('/'); at > 0; at = path.lastIndexOf('/', at - 1)) places.push(path.slice(0, at))
  return path === '' ? places : [...places, '']
}

/** What stood at a path when somebody last knew: the one answer to what the agent's next change starts from. */
function lastVersion(
  { snapshot, since }: { readonly snapshot: Snapshot | null; readonly since: ReadonlyMap<string, Since> },
  path: string,
  until = Number.POSITIVE_INFINITY,
): Earlier {
  let last: (Since & { place: string }) | undefined
  for (const place of placesAround(path)) {
    const known = since.get(place)
    if (known && known.order <= until && known.order > (last?.order ?? 0)) last = { ...known, place }
  }
  if (!last) return snapshot ? { kind: 'recorded', snapshot, path } : UNKNOWN
  const { version, place } = last
  if (place === path || version.kind === 'unknown') return version
  return version.kind === 'known' ? NO_FILE : { ...version, path: version.path + path.slice(place.length) }
}

/** A file is gone of which nobody knows what it held: any that the agent moved may be that one, whatever comes back later. */
function markMoved({ folder, touched }: ConnChanges): void {
  let seenAt = 0
  for (const version of touched.values()) if (version.kind === 'unknown') seenAt = Math.max(seenAt, version.seenAt ?? 0)
  for (const [path, version] of touched) {
    if (version.kind !== 'recorded' || version.moved) continue
    // The person may have saved that file anew since the snapshot.
    if (!isOlder(folder, path, Math.max(version.snapshot.at, seenAt))) continue
    touched.set(path, { ...version, moved: true })
  }
}

function versionOf({ folder }: ConnChanges, path: string, bytes: Baseline): Earlier {
  if (bytes === null) return NO_FILE
  // What may hold a secret is kept nowhere.
  if (bytes === undefined || snapshotExcluded(path)) return UNKNOWN
  return { kind: 'known', bytes, runs: canRun(folder, path) }
}

/** The earlier version with what others made of the agent's; nothing where the two can't be told apart. */
function carried(base: Baseline, before: Baseline, after: Baseline): Baseline {
  if (base === undefined || after === undefined) return undefined
  if (isSame(base, after)) return base
  if (before === undefined) return undefined
  if (isSame(base, before)) return after
  const [old, current, edited] = [reviewText(base), reviewText(before), reviewText(after)]
  const text = old && current && edited && carryEdits(old.text, current.text, edited.text)
  if (text === undefined) return undefined
  if (text === old?.text) return base
  return base === null && text.trim() === '' ? null : encodeText(text, old?.encoding ?? edited?.encoding ?? 'utf8')
}

/** Whether others brought back the agent's changes that they had taken away. */
function isBack(aside: Aside | undefined, before: Baseline, after: Baseline): boolean {
  if (!aside || before === undefined || after === undefined) return false
  const { base, left } = aside
  if (isSame(before, base)) return isSame(after, left)
  const [now, was, then, next] = [before, base, left, after].map((bytes) => bytes && reviewText(bytes)?.text)
  return now != null && was != null && then != null && next != null && carryEdits(now, was, then) === next
}

/** Those of the agent's files that changed on the disk until then, and after somebody last heard of them. */
async function unheardChanges({ folder, snapshot, since, touched }: ConnChanges, until: number): Promise<string[]> {
  const unheard: string[] = []
  for (const path of [...touched.keys()]) {
    await setImmediate()
    if (kindAt(folder, path) !== 'file') continue
    // The notes beside it are whole milliseconds.
    const changedAt = Math.floor(Date.now() - changedAgo(folder, path))
    if (changedAt <= until && changedAt > (since.get(path)?.at ?? snapshot?.at ?? 0)) unheard.push(path)
  }
  return unheard
}

function lastUse(dir: string): number {
  const index = statSync(join(dir, 'index'), { throwIfNoEntry: false })
  return (index ?? statSync(dir)).mtimeMs
}

/** What is at the path. Whatever lies beyond a link to the network counts as a file. */
function kindAt(folder: string, path: string): 'file' | 'folder' | undefined {
  const file = join(folder, path)
  if (diskNetworkLink(file, folder, folder) !== undefined) return 'file'
  try {
    return lstatSync(file).isDirectory() ? 'folder' : 'file'
  } catch {
    return undefined
  }
}

function isOlder(folder: string, path: string, time: number): boolean {
  try {
    return lstatSync(join(folder, path)).birthtimeMs < time
  } catch {
    return false
  }
}

function canRun(folder: string, path: string): boolean {
  try {
    return !windows && (lstatSync(join(folder, path)).mode & 0o100) !== 0
  } catch {
    return false
  }
}

/** How long ago the disk took the last change at a path. When nothing is there any more, the folder around it tells. */
function changedAgo(folder: string, path: string): number {
  for (const place of placesAround(path)) {
    const file = join(folder, place)
    if (diskNetworkLink(file, folder, folder) !== undefined) return 0
    try {
      return Math.max(Date.now() - lstatSync(file).ctimeMs, 0)
    } catch {}
  }
  return 0
}

/** Whether a folder around the path, but not the project's own, changed more recently than that. */
function isInYounger(folder: string, path: string, ago: number): boolean {
  return placesAround(path).some((place) => place !== path && place !== '' && changedAgo(folder, place) < ago)
}

/** The file that an agent names, by its own place: what it writes through a link changes another file. */
function placeInFolder(folder: string, path: string): string {
  const rel = toRelative(folder, path, windows) ?? ''
  const file = join(folder, rel)
  if (rel === '' || diskNetworkLink(file, folder, folder) !== undefined) return rel
  try {
    return toRelative(realpathSync.native(folder), realpathSync.native(file), windows) ?? rel
  } catch {
    return rel
  }
}

/** The repository inside the folder that the file lies in: no snapshot takes in what is there. */
function otherRepository(folder: string, path: string): string | undefined {
  return placesAround(path).find((place) => place !== path && place !== '' && isThere(join(folder, place, '.git')))
}
