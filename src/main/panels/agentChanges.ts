import { lstatSync, readdirSync, realpathSync, renameSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { promptRequestId, responseId, toolTouch } from '../../shared/agent/codeActivity.ts'
import type { RpcId } from '../../shared/agent/codeBridge.ts'
import type { JsonRecord } from '../../shared/core/json.ts'
import { hasGitSegment, toRelative } from '../../shared/panels/paths.ts'
import { isUnder, snapshotExcluded } from '../../shared/panels/snapshot.ts'
import { renamedPath } from '../../shared/panels/tabs.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { isThere } from './diskProbe.ts'
import { folderKey } from './host.ts'
import { FULL_MARK, type ShadowDeps, ShadowRepo, type Snapshot, shadowEnv } from './shadowRepo.ts'

export interface AgentChangesDeps extends ShadowDeps {
  /** The files that the agent of a connection changed are others now, or what they held before. */
  onChanged(connId: string): void
  now?(): number
}

/** What a file held before the agent changed it: null when there was none, nothing when nobody knows. */
export type Baseline = Uint8Array | null | undefined

/** Where a file's earlier version is found. Another version is another record. */
export type Earlier =
  | { readonly snapshot: Snapshot | null; readonly path: string }
  /** Since the person kept a part of the changes. */
  | { readonly bytes: Uint8Array | null }

interface ConnChanges {
  readonly connId: string
  readonly folder: string
  readonly repo: ShadowRepo
  /** The folder when the agent last had nothing to do. */
  last: Snapshot | null
  /** The folder when the present turn began. */
  turn: Snapshot | null
  /** The requests that the agent works on. */
  readonly turns: Set<RpcId>
  endedAt: number
  /** Tool calls that run. */
  readonly active: Set<string>
  lastToolAt: number
  readonly tools: Map<string, readonly string[]>
  /** In the order in which the agent came to them. */
  readonly touched: Map<string, Earlier>
  /** What the person settled since the last snapshot: the agent's next change counts from there. */
  readonly settled: Map<string, { readonly bytes: Uint8Array | null; readonly at: number }>
}

const MAX_TOUCHED = 2000
const MAX_ACTIVE = 500
const MAX_TOOLS = 2000
/** For so long after a tool's last report a change on the disk is its work. */
export const TOOL_GRACE_MS = 3000
/** A change on the disk is heard of so late at most. A snapshot counts only after that: it may hold the change already. */
const HEARD_WITHIN_MS = 500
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
        last: null,
        turn: null,
        turns: new Set(),
        endedAt: Number.NEGATIVE_INFINITY,
        active: new Set(),
        lastToolAt: Number.NEGATIVE_INFINITY,
        tools: new Map(),
        touched: new Map(),
        settled: new Map(),
      }
      this.#conns.set(connId, conn)
    }
    if (!conn.last) void this.#record(conn, (one) => one.last === null, 'last')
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

  /** Records the folder. The snapshot counts only if it still fits when it is there. */
  async #record(conn: ConnChanges, fits: (conn: ConnChanges) => boolean, as: 'last' | 'turn'): Promise<void> {
    const begun = this.#now()
    const snapshot = await conn.repo.take()
    if (!snapshot) return
    await setTimeout(HEARD_WITHIN_MS, undefined, { ref: false })
    if (!fits(conn)) return
    conn[as] = snapshot
    for (const [path, { at }] of conn.settled) if (at < begun) conn.settled.delete(path)
  }

  // What the agent does

  pageMessage(connId: string, message: JsonRecord): void {
    const conn = this.#conns.get(connId)
    const id = promptRequestId(message)
    if (!conn || id === null) return
    conn.turns.add(id)
    conn.turn = null
    void this.#record(conn, ({ turns }) => turns.has(id), 'turn')
  }

  agentMessage(connId: string, message: JsonRecord): void {
    const conn = this.#conns.get(connId)
    if (!conn) return
    const answered = responseId(message)
    if (answered !== null && conn.turns.delete(answered)) {
      if (conn.turns.size === 0) this.#endTurn(conn)
      return
    }
    const report = toolTouch(message)
    if (!report) return
    const { toolCallId, paths, writes, status } = report
    conn.lastToolAt = this.#now()
    if (status === 'completed' || status === 'failed') conn.active.delete(toolCallId)
    else if (conn.active.size < MAX_ACTIVE) conn.active.add(toolCallId)

    const known = conn.tools.get(toolCallId) ?? []
    const all = [...new Set([...known, ...paths])]
    if (conn.tools.size > MAX_TOOLS) conn.tools.clear()
    conn.tools.set(toolCallId, all)
    if (writes === false || status === 'failed' || (writes === null && known.length === 0)) return
    this.#touch(
      conn,
      all.map((path) => placeInFolder(conn.folder, path)),
    )
  }

  #endTurn(conn: ConnChanges): void {
    conn.active.clear()
    conn.endedAt = this.#now()
    conn.last = conn.turn ?? conn.last
    conn.turn = null
    void this.#record(conn, ({ turns }) => turns.size === 0, 'last')
  }

  /** What changed on the disk while the agent's tools work is their doing, unless the application wrote it. */
  fsChanged(
    folder: string,
    paths: Iterable<string>,
    isOwn: (path: string) => boolean,
    isIgnored: (path: string) => boolean,
  ): void {
    const now = this.#now()
    for (const conn of this.#conns.values()) {
      if (conn.folder !== folder) continue
      if (conn.turns.size === 0 && now - conn.endedAt > HEARD_WITHIN_MS) continue
      if (conn.active.size === 0 && now - conn.lastToolAt > TOOL_GRACE_MS) continue
      const isMeant = (path: string) =>
        path !== '' && !conn.touched.has(path) && !isOwn(path) && !isIgnored(path) && !isFolder(folder, path)
      this.#touch(conn, [...paths].filter(isMeant))
    }
  }

  #touch(conn: ConnChanges, paths: readonly string[]): void {
    const { touched, settled } = conn
    const before = touched.size
    for (const path of paths) {
      if (path === '' || hasGitSegment(path) || touched.has(path) || touched.size >= MAX_TOUCHED) continue
      const since = settled.get(path)
      touched.set(path, since ? { bytes: since.bytes } : { snapshot: conn.turn ?? conn.last, path })
    }
    if (touched.size > before) this.#deps.onChanged(conn.connId)
  }

  // What is known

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
  async baselines(
    connId: string,
    paths: readonly string[],
    mayRead: (size: number) => boolean,
  ): Promise<ReadonlyMap<string, Baseline>> {
    const found = new Map<string, Baseline>()
    const conn = this.#conns.get(connId)
    if (!conn) return found
    /** By tree, the files to look for, each with the name that it had then. */
    const trees = new Map<string, { path: string; old: string }[]>()
    for (const path of paths) {
      const earlier = conn.touched.get(path)
      if (!earlier) continue
      if ('bytes' in earlier) {
        if (mayRead(earlier.bytes?.length ?? 0)) found.set(path, earlier.bytes)
        continue
      }
      const { snapshot, path: old } = earlier
      if (!snapshot || snapshotExcluded(old) || isUnder(old, snapshot.leftOut)) continue
      trees.set(snapshot.tree, [...(trees.get(snapshot.tree) ?? []), { path, old }])
    }
    for (const [tree, files] of trees) await this.#readFrom(conn, tree, files, mayRead, found)
    return found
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
    const absent = files.filter(({ old }) => !entries.has(old) && !isInOtherRepository(folder, old))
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

  // What the person decides

  /** The agent's changes to the file count no more. `kept` is what it holds now, where that is known. */
  keep(connId: string, path: string, kept?: Uint8Array | null): void {
    const conn = this.#conns.get(connId)
    if (!conn) return
    this.settle(connId, path, kept)
    if (conn.touched.delete(path)) this.#deps.onChanged(connId)
  }

  /** The same after the person abandoned them. */
  forget(connId: string, path: string, left?: Uint8Array | null): void {
    this.keep(connId, path, left)
  }

  /** What the person has made of a file is what the agent's next change starts from. */
  settle(connId: string, path: string, bytes: Uint8Array | null | undefined): void {
    const settled = this.#conns.get(connId)?.settled
    if (bytes === undefined || snapshotExcluded(path)) settled?.delete(path)
    else if (settled && (settled.size < MAX_TOUCHED || settled.has(path))) settled.set(path, { bytes, at: this.#now() })
  }

  /** Another earlier version takes the place of the known one. */
  setBase(connId: string, path: string, bytes: Uint8Array): void {
    const touched = this.#conns.get(connId)?.touched
    if (!touched?.has(path)) return
    touched.set(path, { bytes })
    this.#deps.onChanged(connId)
  }

  /** The person gave a file or folder another name: what is known of it goes along. */
  renamed(folder: string, from: string, to: string): void {
    for (const { connId, folder: own, touched } of this.#conns.values()) {
      const moved = [...touched].map(([path, earlier]) => [renamedPath(path, from, to), earlier] as const)
      if (own !== folder || moved.every(([path]) => touched.has(path))) continue
      touched.clear()
      for (const [path, earlier] of moved) touched.set(path, earlier)
      this.#deps.onChanged(connId)
    }
  }
}

function lastUse(dir: string): number {
  const index = statSync(join(dir, 'index'), { throwIfNoEntry: false })
  return (index ?? statSync(dir)).mtimeMs
}

/** Whether a folder is at the path. One that is gone, or lies beyond a link to the network, counts as a file. */
function isFolder(folder: string, path: string): boolean {
  const file = join(folder, path)
  if (diskNetworkLink(file, folder, folder) !== undefined) return false
  try {
    return lstatSync(file).isDirectory()
  } catch {
    return false
  }
}

/** The file that an agent names, by its own place: what it writes through a link changes another file. */
function placeInFolder(folder: string, path: string): string {
  const windows = process.platform === 'win32'
  const rel = toRelative(folder, path, windows) ?? ''
  const file = join(folder, rel)
  if (rel === '' || diskNetworkLink(file, folder, folder) !== undefined) return rel
  try {
    return toRelative(realpathSync.native(folder), realpathSync.native(file), windows) ?? rel
  } catch {
    return rel
  }
}

/** Whether a repository inside the folder holds the file: no snapshot takes in what lies there. */
function isInOtherRepository(folder: string, path: string): boolean {
  for (let dir = dirname(path); dir !== '.'; dir = dirname(dir)) if (isThere(join(folder, dir, '.git'))) return true
  return false
}
