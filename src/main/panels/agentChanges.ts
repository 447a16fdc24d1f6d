import { setImmediate } from 'node:timers/promises'
import type { JsonRecord } from '../../shared/core/json.ts'
import { hasGitSegment, normalizeRel } from '../../shared/panels/paths.ts'
import { renamedPath } from '../../shared/panels/tabs.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { AgentCalls, type AgentNews, type CallNews } from './agentCalls.ts'
import {
  type Baseline,
  Baselines,
  type Deleted,
  type Earlier,
  type Moment,
  REPORT_DELAY_MS,
  type Versions,
} from './baselines.ts'
import { changedAgo, isInYounger, isOlder, kindAt, placeInFolder } from './diskFacts.ts'
import { folderKey } from './host.ts'
import { AsideChanges, carriedBaseline } from './othersEdits.ts'
import { isSame, MAX_REVIEW_TOTAL, shouldRead } from './reviewCount.ts'
import { pruneShadowRepos, type ShadowDeps, ShadowRepo, shadowEnv } from './shadowRepo.ts'
import { isHeavy } from './snapshot.ts'

export interface AgentChangesDeps extends ShadowDeps {
  /** Runs when the list of files that the agent changed, or one of their baselines, has changed. */
  onChanged(connId: string): void
  now?(): number
}

/** A file in `touched` whose change is uncertain: the agent has only announced it and may ask for permission first. */
interface Guess {
  /** The last version before the uncertain change. */
  readonly earlier: Earlier
  /** False if the agent had changed the file before, so that it stays in `touched`. */
  readonly isNew: boolean
  /** The call that announced the change, and the revision that the change got. Undefined if the watcher reported it. */
  readonly announced: { readonly toolCallId: string; readonly revision: number } | undefined
}

/** What is known about the agent of one connection. */
interface ConnChanges {
  connId: string
  readonly folder: string
  readonly calls: AgentCalls
  readonly baselines: Baselines
  /** The files that the agent changed, in the order of their first change, each with its baseline. */
  readonly touched: Map<string, Earlier>
  readonly guessed: Map<string, Guess>
  /** Deleted paths in `touched` that may have been folders and are still to be searched for files. */
  readonly deleted: Map<string, Deleted>
  readonly aside: AsideChanges
}

const windows = process.platform === 'win32'
/** Linux reports every file of a new folder. Other systems may report only the folder. */
const reportsFiles = process.platform === 'linux'

/** How many files can count as the agent's. */
const MAX_TOUCHED = 2000
/**
 * How late the watcher may report a change on a busy machine. Until then, the file's own time decides who changed it.
 */
const LATE_REPORT_MS = 5000
/** How many files are read at once while the agent waits for the person. With more, the next snapshot covers them. */
const MAX_READ_AT_ONCE = 20
/** The resolution of the clock, which counts whole milliseconds. Files have more precise times. */
const CLOCK_STEP_MS = 1
const MAX_BASELINE_BYTES = 64 * 1024 * 1024

/**
 * Decides whose change it is: which files the agent of each connection changed, and which the person or another program
 * changed. Keeps the agent's files with their baselines until the person has reviewed them. It follows the agent's
 * messages, the watcher's reports and the person's actions, and never writes to the project folder.
 *
 * `AgentCalls` knows when the agent works, and `Baselines` knows what a file held before. `othersEdits.ts` has the
 * rules for edits by the person in a file that the agent changed.
 */
export class AgentChanges {
  readonly #deps: AgentChangesDeps
  readonly #conns = new Map<string, ConnChanges>()
  /** The repositories of snapshots, by folder. Connections in the same folder share one. */
  readonly #repos = new Map<string, ShadowRepo>()

  constructor(deps: AgentChangesDeps) {
    this.#deps = deps
  }

  /** The environment of every git command that works on snapshots. */
  static get env(): NodeJS.ProcessEnv {
    return shadowEnv()
  }

  /** Removes repositories of snapshots that are full, old or unused. Runs at the start, before the first snapshot. */
  static prune(shadowRoot: string): void {
    pruneShadowRepos(shadowRoot)
  }

  #now(): number {
    return this.#deps.now?.() ?? steadyNow()
  }

  // Connections

  /** Begins to follow the agent of a connection, and takes the first snapshot of its folder. */
  enable(connId: string, folder: string): void {
    const conn = this.#conns.get(connId) ?? this.#newConn(connId, folder)
    this.#conns.set(connId, conn)
    conn.baselines.start()
  }

  #newConn(connId: string, folder: string): ConnChanges {
    const calls = new AgentCalls()
    const touched = new Map<string, Earlier>()
    const baselines = new Baselines(folder, this.#repoOf(folder), {
      paths: () => touched.keys(),
      hasChanged: (path) => {
        if (touched.has(path) || normalizeRel(path, windows) !== path) return false
        return calls.workedAt(this.#now() - changedAgo(folder, path) - CLOCK_STEP_MS)
      },
      add: (files) => {
        for (const [path, earlier] of files) {
          if (!touched.has(path) && touched.size < MAX_TOUCHED) touched.set(path, earlier)
        }
        this.#deps.onChanged(conn.connId)
      },
    })
    const conn: ConnChanges = {
      connId,
      folder,
      calls,
      baselines,
      touched,
      guessed: new Map(),
      deleted: new Map(),
      aside: new AsideChanges(),
    }
    return conn
  }

  #repoOf(folder: string): ShadowRepo {
    const key = folderKey(folder)
    const repo = this.#repos.get(key) ?? new ShadowRepo(folder, this.#deps)
    this.#repos.set(key, repo)
    return repo
  }

  end(connId: string): void {
    this.#conns.get(connId)?.baselines.stop()
    this.#conns.delete(connId)
  }

  /** Ends the agent's turn after its process has ended. The person can still review its changes. */
  agentEnded(connId: string): void {
    const conn = this.#conns.get(connId)
    if (conn) this.#follow(conn, conn.calls.stop(this.#now()))
  }

  /** Hands the changes of one connection to another one in the same folder. */
  move(from: string, to: string): void {
    this.agentEnded(from)
    const left = this.#conns.get(from)
    const conn = this.#conns.get(to)
    this.#conns.delete(from)
    if (!left) return
    if (conn) {
      left.baselines.stop()
      for (const [path, earlier] of left.touched) if (!conn.touched.has(path)) conn.touched.set(path, earlier)
      conn.aside.takeOver(left.aside)
    } else {
      left.connId = to
      this.#conns.set(to, left)
    }
    this.#deps.onChanged(to)
  }

  // What the agent does

  /** Follows a message from the site's page to the agent. */
  pageMessage(connId: string, message: JsonRecord): void {
    const conn = this.#conns.get(connId)
    if (conn) this.#follow(conn, conn.calls.fromPage(message, this.#now()))
  }

  /** Follows a message from the agent to the site's page. */
  agentMessage(connId: string, message: JsonRecord): void {
    const conn = this.#conns.get(connId)
    if (conn) this.#follow(conn, conn.calls.fromAgent(message, this.#now()))
  }

  #follow(conn: ConnChanges, news: AgentNews): void {
    const { baselines, folder, guessed } = conn
    if (news === 'turn begins') void baselines.takeSnapshot()
    if (news === 'turn ends') {
      guessed.clear()
      // The delay lets the watcher report the agent's last changes before the snapshot.
      baselines.renewSoon()
    }
    if (typeof news !== 'object') return
    if (news.state !== 'announced') this.#settleGuesses(conn, news)
    // This snapshot separates the agent's changes so far from the person's changes during the question.
    if (news.state === 'asks' && baselines.isStale) baselines.renewSoon()
    const paths = news.writes.map((path) => placeInFolder(folder, path))
    this.#touch(conn, paths, news)
  }

  /**
   * Confirms the guesses of a tool call that has begun. If the call asks for permission first, the agent has not
   * changed these files: any change since the announcement is the person's.
   */
  #settleGuesses(conn: ConnChanges, { toolCallId, state }: CallNews): void {
    const { baselines, guessed, touched } = conn
    const before = touched.size
    for (const [path, { earlier, isNew, announced }] of guessed) {
      if (announced && announced.toolCallId !== toolCallId) continue
      guessed.delete(path)
      if (state === 'begun' || !touched.has(path)) continue
      if (isNew) touched.delete(path)
      baselines.takeBack(path, earlier, announced?.revision)
    }
    if (touched.size < before) this.#deps.onChanged(conn.connId)
  }

  /**
   * Handles a report of the watcher. A change while the agent's tools work is the agent's, unless the application made
   * it (`isOwn`). Returns the files that the caller must read at once and pass to `changedByOthers`: files of the agent
   * that another program changed, and any changed file while the agent waits for the person.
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
    const { aside, baselines, calls, folder, touched } = conn
    const isWorking = calls.workedAt(now) || (!calls.isInTurn && calls.workedAt(now - REPORT_DELAY_MS))
    const isLate = !isWorking && now - calls.endedAt < LATE_REPORT_MS
    const hasWaited = now - calls.waitedUntil < LATE_REPORT_MS
    const isAgents = (path: string) => {
      if (!isLate && !hasWaited) return isWorking
      // `changedAgo` counts from this moment. On a busy machine, `now` may be too long ago.
      const checkedAt = this.#now()
      const ago = changedAgo(folder, path)
      if (!hasWaited || ago <= LATE_REPORT_MS) {
        if (calls.workedAt(checkedAt - ago - CLOCK_STEP_MS)) return true
      }
      // The files of a moved folder keep their old times, so the folder's time decides.
      return isWorking && (ago > LATE_REPORT_MS || isInYounger(folder, path, checkedAt - calls.waitedUntil))
    }
    const isUnclear = all && !isWorking
    if (all && (isWorking || isLate)) baselines.watcherMissed()
    const agents: string[] = []
    const others: string[] = []
    for (const path of paths) {
      // The whole project counts as changed below, so only the agent's files need a closer look.
      if (isUnclear && !touched.has(path)) continue
      if (path === '' || hasGitSegment(path) || isHeavy(path) || isOwn(path) || isIgnored(path)) continue
      ;(isAgents(path) ? agents : others).push(path)
    }
    this.#touch(conn, agents)
    const toRead: string[] = []
    for (const path of others) {
      const isFollowed = touched.has(path) || aside.has(path)
      if (isFollowed) toRead.push(path)
      if (isFollowed || (reportsFiles && kindAt(folder, path) === 'folder')) continue
      baselines.changed(path)
      if (!calls.isWaiting) continue
      // The agent may change the file as soon as the person has answered.
      if (others.length <= MAX_READ_AT_ONCE) toRead.push(path)
      baselines.renewSoon()
    }
    if (isUnclear) {
      baselines.changed('')
      baselines.renewSoon()
    }
    return toRead
  }

  /** Adds files to `touched`, because the agent changed them or `call` announces that it will. */
  #touch(conn: ConnChanges, paths: readonly string[], call?: CallNews): void {
    const { baselines, deleted, folder, guessed, touched } = conn
    const isGuess = call ? call.state === 'announced' : !conn.calls.hasBegun(this.#now())
    const before = touched.size
    const isSearching = deleted.size > 0
    const { revision } = baselines
    let moment: Moment | undefined
    for (const path of paths) {
      // The panels refuse names that `normalizeRel` changes, so the person couldn't review such a file.
      if (path === '' || hasGitSegment(path) || normalizeRel(path, windows) !== path) continue
      const kind = kindAt(folder, path)
      const isRepeated = isGuess && call !== undefined && guessed.get(path)?.announced?.toolCallId === call.toolCallId
      if (kind === 'folder' || isRepeated) continue
      const earlier = baselines.latest(path)
      const isNew = !touched.has(path) && touched.size < MAX_TOUCHED
      if (isNew) touched.set(path, earlier)
      if (isNew && kind === undefined && earlier.kind === 'recorded') {
        moment ??= baselines.moment(revision)
        deleted.set(path, { version: earlier, moment })
      }
      const known = touched.get(path)
      if (kind === undefined && known?.kind === 'unknown' && known.seenAt === undefined) {
        touched.set(path, baselines.lost(path))
      }
      const changedAt = baselines.changed(path)
      if (!isGuess) guessed.delete(path)
      else if (isNew || (call && !guessed.has(path)))
        guessed.set(path, { earlier, isNew, announced: call && { toolCallId: call.toolCallId, revision: changedAt } })
    }
    if (!isSearching && deleted.size > 0) void this.#touchInside(conn)
    // When a whole folder is moved, the watcher may report only the folder, so all files are checked.
    this.#noteLost(conn, touched.size > before ? [...touched.keys()] : paths)
    if (touched.size > before) this.#deps.onChanged(conn.connId)
  }

  /**
   * Finds the files among `paths` that the agent deleted or moved and whose earlier content is unknown. `lost` has their
   * records if the caller made them before the agent's change.
   */
  #noteLost(conn: ConnChanges, paths: readonly string[], lost?: ReadonlyMap<string, Earlier>): void {
    const { baselines, folder, touched } = conn
    const gone = paths.filter((path) => touched.get(path)?.kind === 'unknown' && !kindAt(folder, path))
    for (const path of gone) {
      const earlier = touched.get(path)
      const isNoted = earlier?.kind === 'unknown' && earlier.seenAt !== undefined
      if (!isNoted) touched.set(path, lost?.get(path) ?? baselines.lost(path))
    }
    if (gone.length > 0) markMoved(conn)
  }

  /** Adds the files of folders that the agent deleted, because the watcher may report only the folder. */
  async #touchInside(conn: ConnChanges): Promise<void> {
    const { baselines, deleted, touched } = conn
    const searched = new Map(deleted)
    const found = await baselines.filesIn(searched)
    for (const [path, { folder, earlier }] of found) {
      // The path that counted as a deleted file was a folder.
      if (touched.get(folder) === searched.get(folder)?.version) touched.delete(folder)
      const isFile = earlier.kind !== 'known' || earlier.bytes !== null
      if (isFile && !touched.has(path) && touched.size < MAX_TOUCHED) touched.set(path, earlier)
    }
    if ([...found.values()].some(({ earlier }) => earlier.kind === 'unknown')) markMoved(conn)
    if (found.size > 0) this.#deps.onChanged(conn.connId)
    for (const path of searched.keys()) deleted.delete(path)
    if (deleted.size > 0) await this.#touchInside(conn)
  }

  // What is known

  /** Returns a number that grows with everything that becomes known about the folder, for `changedByOthers`. */
  revision(connId: string): number {
    return this.#conns.get(connId)?.baselines.revision ?? 0
  }

  /** Returns the files that the agent changed. */
  touched(connId: string): string[] {
    return [...(this.#conns.get(connId)?.touched.keys() ?? [])]
  }

  isTouched(connId: string, path: string): boolean {
    return this.earlier(connId, path) !== undefined
  }

  /** Returns the same object as long as the file's baseline doesn't change, so callers can compare by identity. */
  earlier(connId: string, path: string): Earlier | undefined {
    return this.#conns.get(connId)?.touched.get(path)
  }

  /** Reads the baseline of a file that the agent changed. */
  async baseline(connId: string, path: string): Promise<Baseline> {
    return (await this.baselines(connId, [path], (size) => size <= MAX_BASELINE_BYTES)).get(path)
  }

  /**
   * Reads several baselines together. Calls `mayRead` with the size of each, in bytes, and skips those that it refuses.
   */
  async baselines(connId: string, paths: readonly string[], mayRead: (size: number) => boolean): Promise<Versions> {
    const conn = this.#conns.get(connId)
    if (!conn) return new Map()
    const versions = paths.flatMap((path) => {
      const earlier = conn.touched.get(path)
      return earlier ? [[path, earlier] as const] : []
    })
    return conn.baselines.read(versions, mayRead)
  }

  /** Reads the last known contents of any files, after changes by the agent, the person or another program. */
  async lastKnown(connId: string, paths: readonly string[]): Promise<Versions> {
    return this.#conns.get(connId)?.baselines.readLatest(paths) ?? new Map()
  }

  /** Returns those of the deleted files that were only a tool's temporary files. */
  async temporary(connId: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
    return this.#conns.get(connId)?.baselines.temporary(paths) ?? new Set()
  }

  /** Returns true if the file was executable before the agent changed it. */
  async couldRun(connId: string, path: string): Promise<boolean> {
    const conn = this.#conns.get(connId)
    const earlier = conn?.touched.get(path)
    return conn && earlier ? conn.baselines.couldRun(earlier) : false
  }

  // What the person and other programs do

  /** Removes a file from the agent's changes, after the person kept them. `now` is its content, if known. */
  keep(connId: string, path: string, now?: Uint8Array | null): void {
    const conn = this.#conns.get(connId)
    if (!conn) return
    conn.baselines.learn(path, now)
    conn.aside.delete(path)
    if (conn.touched.delete(path)) this.#deps.onChanged(connId)
  }

  /** Removes a file from the agent's changes, after the person abandoned them. `now` is its content, if known. */
  forget(connId: string, path: string, now?: Uint8Array | null): void {
    this.keep(connId, path, now)
  }

  /** Replaces the baseline of a file, after the person kept some of the agent's changes to it. */
  setBase(connId: string, path: string, bytes: Uint8Array): void {
    const conn = this.#conns.get(connId)
    if (!conn?.touched.has(path)) return
    conn.touched.set(path, conn.baselines.inMemory(path, bytes))
    this.#deps.onChanged(connId)
  }

  /**
   * Handles changes by the person or another program, which turned `before` into `after`. `after` becomes the baseline
   * of the agent's next change. In files that the agent changed before, the same edit is made in the baseline, so the
   * agent's changes stay listed and the others don't appear. For a change that the watcher reported, `readAt` is the
   * `revision` at that time.
   */
  async changedByOthers(
    connId: string,
    paths: readonly string[],
    before: Versions,
    after: Versions,
    readAt?: number,
  ): Promise<void> {
    const conn = this.#conns.get(connId)
    if (!conn) return
    const { aside, baselines, touched } = conn
    for (const path of paths) baselines.learn(path, after.get(path), readAt)
    const lost = new Map(paths.map((path) => [path, baselines.lost(path)]))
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
        // The baseline changed while it was read, so the edit must be made in the new one.
        if (earlier !== known.get(path)) {
          again.push(path)
          continue
        }
        // A deletion in the panels is the person's, even if the agent had deleted the same file before.
        const isDeletion = now === null && readAt === undefined
        if (!isDeletion && aside.isBack(path, old, now)) {
          aside.delete(path)
          if (!earlier) touched.set(path, baselines.inMemory(path, old))
          continue
        }
        if (!earlier) continue
        // A file that the person deleted contains no changes of the agent.
        const next = now === null ? null : carriedBaseline(base, old, now)
        const isGone = next !== undefined && now !== undefined && isSame(next, now)
        if (isGone && base !== undefined && old !== undefined && !isSame(base, old))
          aside.add(path, { base, left: old })
        if (now === null) touched.delete(path)
        else touched.set(path, baselines.inMemory(path, next))
      }
      // The agent may have moved a file while its baseline was read.
      this.#noteLost(conn, left, lost)
      this.#deps.onChanged(conn.connId)
      left = again
    }
  }

  /** Handles changes by git to many files whose new content is unknown. They don't count as the agent's. */
  replacedByOthers(connId: string, paths: readonly string[]): void {
    const conn = this.#conns.get(connId)
    if (!conn || paths.length === 0) return
    const { baselines, touched } = conn
    const before = touched.size
    for (const path of paths) {
      baselines.changed(path)
      touched.delete(path)
    }
    if (touched.size < before) this.#deps.onChanged(connId)
    baselines.renewSoon()
  }

  /** Moves what is known about a file or folder to its new name, after the person renamed it in the panels. */
  renamed(folder: string, from: string, to: string): void {
    for (const conn of this.#conns.values()) {
      if (conn.folder !== folder) continue
      const { aside, baselines, connId, touched } = conn
      baselines.renamed(from, to)
      aside.renamed(from, to)
      const isInside = (path: string) => renamedPath(path, from, to) !== path
      const isInTarget = (path: string) => renamedPath(path, to, from) !== path
      if (![...touched.keys()].some((path) => isInside(path) || isInTarget(path))) continue
      const known = [...touched]
      touched.clear()
      for (const [path, earlier] of known) {
        const now = renamedPath(path, from, to)
        // The agent had deleted another file of that name. One path can't have two baselines.
        const isTaken = touched.has(now) || (now === path && isInTarget(path) && kindAt(folder, path))
        touched.set(now, isTaken ? { kind: 'unknown' } : earlier)
      }
      this.#deps.onChanged(connId)
    }
  }
}

/**
 * Marks the files that the agent may have moved from a path whose content is unknown. Without the mark, such a file
 * would count as made by the agent, and abandoning its changes would delete the person's work.
 */
function markMoved({ folder, touched }: ConnChanges): void {
  let seenAt = 0
  for (const earlier of touched.values()) if (earlier.kind === 'unknown') seenAt = Math.max(seenAt, earlier.seenAt ?? 0)
  for (const [path, earlier] of touched) {
    if (earlier.kind !== 'recorded' || earlier.moved) continue
    // The person may have saved the lost file after the snapshot, so its last report counts too.
    if (!isOlder(folder, path, Math.max(earlier.snapshot.at, seenAt))) continue
    touched.set(path, { ...earlier, moved: true })
  }
}
