import { join } from 'node:path'
import { messageOf } from '../../shared/core/messageOf.ts'
import { HUNK_CHANGED, PanelError } from '../../shared/panels/contract.ts'
import type { ReviewedFile } from '../../shared/panels/events.ts'
import { type ReviewHunk, reviewHunks } from '../../shared/panels/hunks.ts'
import { fingerprint, type TextEncoding } from '../../shared/panels/text.ts'
import { findGit } from '../core/git.ts'
import { log } from '../core/log.ts'
import { lstat, stat } from '../core/personFiles.ts'
import { AgentChanges } from './agentChanges.ts'
import type { Baseline, Earlier, Versions } from './baselines.ts'
import type { FolderChange } from './diskChanges.ts'
import { isThere } from './diskProbe.ts'
import type { PanelConn, PanelHost } from './host.ts'
import { carriedBaseline } from './othersEdits.ts'
import {
  MAX_REVIEW_BYTES,
  MAX_REVIEW_FILES,
  MAX_REVIEW_TOTAL,
  type ReviewItem,
  reviewText,
  shouldRead,
} from './reviewCount.ts'
import { ReviewCounter } from './reviewCounter.ts'
import { isUnder } from './snapshot.ts'

const LIST_DELAY_MS = 1000
/** The largest file that the person can review by hunk, in bytes. */
const MAX_REVIEWED = 64 * 1024 * 1024
const NOT_BY_HUNK = 'Ce fichier ne se relit pas morceau par morceau : gardez-le ou abandonnez-le en entier.'

/** The text of one file before and after the agent's changes. */
interface FileReview {
  readonly base: string
  readonly current: string
  readonly baseExists: boolean
  readonly baseEncoding: TextEncoding
  /** The encoding in which the file is saved when the person abandons one of the agent's hunks, but not the last. */
  readonly writeEncoding: TextEncoding
  readonly hunks: readonly ReviewHunk[]
  /** The fingerprint of the file on the disk; null when there is no file. */
  readonly stamp: string | null
}

/** The cached entry of a file in the list. It is valid while the baseline and the file on the disk stay the same. */
interface Counted {
  readonly earlier: Earlier
  /** The `stamp` that `#onDisk` returned; empty when there was no file. */
  readonly onDisk: string
  /** Null when the file isn't listed, because it equals its baseline or was only a tool's temporary file. */
  readonly file: ReviewedFile | null
}

/** A running action of the person, with the contents of its files before and after it, as far as they have been read. */
interface Action {
  readonly ws: PanelConn['ws']
  readonly before: Map<string, Baseline>
  readonly after: Map<string, Baseline>
}

/** The state of one connection's list of changed files. */
interface ReviewList {
  /** Counts and sends the list after `LIST_DELAY_MS`. */
  timer?: NodeJS.Timeout | undefined
  /** The last list that the page received, so that it gets only changes. */
  sent?: string | undefined
  running?: boolean
  /** True if the list must be counted again after the current run. */
  again?: boolean
  counted: Map<string, Counted>
}

/**
 * Lets the person review the agent's changes: as a list in the site's page, file by file and hunk by hunk. This class
 * reads the project's files and git's state but changes neither. `AgentChanges` decides which files the agent changed,
 * and `reviewOperations.ts` keeps or abandons changes.
 *
 * Every action of the panels that changes files must run inside `byPerson` or `gitByPerson`, or call `changes.renamed`
 * after a rename. Otherwise the person's work counts as the agent's.
 */
export class Reviews {
  readonly changes: AgentChanges
  readonly #host: PanelHost
  readonly #counter: ReviewCounter
  /** By `connId`. */
  readonly #lists = new Map<string, ReviewList>()
  /**
   * For each connection, a promise that resolves when all reported changes by other programs are handled. They are
   * handled one after the other.
   */
  readonly #outside = new WeakMap<PanelConn, Promise<void>>()
  readonly #running = new Set<Action>()

  constructor(host: PanelHost) {
    const shadowRoot = join(host.deps.dataFolder, 'code-snapshots')
    AgentChanges.prune(shadowRoot)
    this.#host = host
    this.#counter = new ReviewCounter(() => host.deps.startReview())
    this.changes = new AgentChanges({
      git: () => findGit(),
      isTrusted: (folder) => host.deps.trust.isTrusted(folder),
      shadowRoot,
      onChanged: (connId) => {
        const paths = this.changes.touched(connId)
        host.toKinds(connId, ['explorer', 'editor'], { type: 'agent-changed', paths })
        this.schedule(connId)
      },
    })
  }

  /** Begins to follow the connection's agent if the person trusts the folder. */
  begin({ connId, folder, trusted }: PanelConn): void {
    if (trusted) this.changes.enable(connId, folder)
  }

  end(connId: string): void {
    this.changes.end(connId)
    clearTimeout(this.#lists.get(connId)?.timer)
    this.#lists.delete(connId)
  }

  stop(): void {
    for (const { timer } of this.#lists.values()) clearTimeout(timer)
    this.#counter.stop()
  }

  /**
   * Handles a batch of the watcher's reports. `AgentChanges` recognises the agent's changes and returns the files that
   * must be read because another program changed them. Changes by the application itself are skipped.
   */
  onFolderChange(conn: PanelConn, change: FolderChange): void {
    const { connId, ws } = conn
    const isOwn = (path: string) => ws.changes.wroteRecently(path)
    const others = this.changes.fsChanged(connId, change, isOwn, (path) => ws.rules.ignored(path, false))
    if (others.length > 0) {
      const last = this.#outside.get(conn) ?? Promise.resolve()
      const readAt = this.changes.revision(connId)
      // The files are read at once, before the agent can change them too.
      const next = Promise.all([this.#contents(ws, others), last]).then(([after]) =>
        this.#changedOutside(conn, others, after, readAt),
      )
      this.#outside.set(
        conn,
        next.catch((error) => log.warn('panneaux : changement hors de Kivo non suivi', messageOf(error))),
      )
    }
    if (change.all || [...change.paths].some((path) => this.changes.isTouched(connId, path))) this.schedule(connId)
  }

  // What the person and other programs do

  /**
   * Runs an action of the person that changes these files and folders. The result doesn't count as the agent's work,
   * and the agent's earlier changes to the same files stay listed. If the action may leave some of the files alone,
   * `hasChanged` tells afterwards which of them it changed.
   */
  async byPerson<Result>(
    { ws }: PanelConn,
    paths: readonly string[],
    run: () => Promise<Result>,
    hasChanged = (_path: string) => true,
  ): Promise<Result> {
    // Connections in the same folder share `ws`, and the action changes the files of all of them.
    const conns = [...this.#host.conns.values()].filter((conn) => conn.ws === ws)
    for (const conn of conns) await this.caughtUp(conn)
    const places = new Set(paths)
    const touched = conns.flatMap(({ connId }) => this.changes.touched(connId).filter((path) => isUnder(path, places)))
    const changed = [...new Set([...paths, ...touched])]
    const action: Action = { ws, before: new Map(), after: new Map() }
    const { before, after } = action
    this.#running.add(action)
    try {
      // This includes files that the agent has not changed, because it may change them during the action.
      await this.#contents(ws, changed, before)
      try {
        return await run()
      } finally {
        const its = changed.filter(hasChanged)
        await this.#contents(ws, its, after)
        this.#running.delete(action)
        this.#addToRunning(ws, its, before, after)
        for (const { connId } of conns) await this.changes.changedByOthers(connId, its, before, after)
      }
    } finally {
      this.#running.delete(action)
    }
  }

  /**
   * Adds a change of the person to the contents that the other running actions have read. Each action compares these to
   * find what it changed. Without this, a line that the person saves during a long replacement would be found twice, and
   * the baseline would contain it twice.
   */
  #addToRunning(ws: PanelConn['ws'], paths: readonly string[], from: Versions, to: Versions): void {
    for (const action of this.#running) {
      if (action.ws !== ws) continue
      for (const versions of [action.before, action.after]) {
        for (const path of paths) {
          if (versions.has(path)) versions.set(path, carriedBaseline(versions.get(path), from.get(path), to.get(path)))
        }
      }
    }
  }

  /** Runs a git command of the person, which may change any file. The result doesn't count as the agent's work. */
  async gitByPerson<Result>(conn: PanelConn, run: () => Promise<Result>): Promise<Result> {
    const { ws, git } = conn
    const conns = [...this.#host.conns.values()].filter((one) => one.ws === ws)
    const touched = new Map(conns.map(({ connId }) => [connId, new Set(this.changes.touched(connId))]))
    const before = await this.#commitOrNothing(git)
    // If git can't list what it changed, any file may have changed. The empty path is the whole project folder.
    let paths = new Set([''])
    const runAndList = async () => {
      try {
        return await run()
      } finally {
        const args = ['diff', '--name-only', '--no-renames', '-z', '--relative', before, 'HEAD', '--']
        const { code, stdout } = await git.run(args)
        if (code === 0) paths = new Set(stdout.toString().split('\0').filter(Boolean))
      }
    }
    // The agent may change its other files again while git waits for a server.
    const hasChanged = (path: string) => paths.has('') || isUnder(path, paths)
    try {
      const known = new Set([...touched.values()].flatMap((files) => [...files]))
      return await this.byPerson(conn, [...known], runAndList, hasChanged)
    } finally {
      for (const path of paths) ws.changes.markWritten(path)
      for (const [connId, known] of touched) {
        this.changes.replacedByOthers(
          connId,
          [...paths].filter((path) => !known.has(path)),
        )
      }
    }
  }

  /** Returns the current commit, or git's empty tree while the branch has no commit. */
  async #commitOrNothing(git: PanelConn['git']): Promise<string> {
    const head = await git.run(['rev-parse', '--quiet', '--verify', 'HEAD'])
    const found = head.code === 0 ? head : await git.run(['hash-object', '-t', 'tree', '--stdin'], { input: '' })
    return found.stdout.toString().trim()
  }

  /** Waits until all changes that the person and other programs have made so far are handled. */
  async caughtUp(conn: PanelConn): Promise<void> {
    await conn.ws.changes.tellNow()
    await this.#outside.get(conn)
  }

  /**
   * Handles changes by another program to files that `fsChanged` returned. `after` has their new contents, and `readAt`
   * is the revision at which they were read.
   */
  async #changedOutside(conn: PanelConn, paths: readonly string[], after: Versions, readAt: number): Promise<void> {
    const before = await this.changes.lastKnown(conn.connId, paths)
    // A missing file without a known last content may be the agent's own deletion, which the watcher reported late.
    const known = paths.filter((path) => before.get(path) !== undefined || after.get(path) !== null)
    await this.changes.changedByOthers(conn.connId, known, before, after, readAt)
  }

  /**
   * Reads files from the disk. The result has null for a missing file, and no entry for a folder or a file that is too
   * big.
   */
  async #contents(
    ws: PanelConn['ws'],
    paths: readonly string[],
    found = new Map<string, Baseline>(),
  ): Promise<Versions> {
    const budget = { left: MAX_REVIEW_TOTAL }
    for (const path of paths) {
      const size = (await this.#onDisk(ws, path))?.size
      if (size !== undefined && shouldRead(size, budget)) {
        // The limit is not `size`, because the agent may have added text since.
        const bytes = await ws.bytesUpTo(path, MAX_REVIEW_BYTES)
        if (bytes !== 'too_big') found.set(path, bytes)
      } else if (size === undefined && !isThere(join(ws.root, path))) {
        found.set(path, null)
      }
    }
    return found
  }

  // One file

  /**
   * Returns the baseline of a file. Later edits by the person are also made in the baseline, so that only the agent's
   * changes differ from it.
   */
  async baseline(conn: PanelConn, path: string): Promise<Baseline> {
    await this.caughtUp(conn)
    return this.changes.baseline(conn.connId, path)
  }

  /** Returns the hunks of a file that the agent changed, or null if it can't be reviewed by hunk. */
  async review(conn: PanelConn, path: string): Promise<FileReview | null> {
    const { connId, ws } = conn
    if (path === '' || !this.changes.isTouched(connId, path)) return null
    const before = await this.baseline(conn, path)
    if (before === undefined || (await isLink(ws.resolve(path, { follow: false }).abs))) return null
    const now = await ws.bytesUpTo(path, MAX_REVIEWED)
    // `now` is undefined for a missing file, which can be reviewed, and for an unreadable one, which can't.
    if (now === 'too_big' || (!now && (await this.#onDisk(ws, path)))) return null
    const [old, young] = [reviewText(before), reviewText(now)]
    const hunks = old && young && reviewHunks(old.text, young.text)
    if (!hunks) return null
    const baseEncoding = old.encoding ?? young.encoding ?? 'utf8'
    return {
      base: old.text,
      current: young.text,
      baseExists: before !== null,
      baseEncoding,
      writeEncoding: young.encoding ?? baseEncoding,
      hunks,
      stamp: now ? fingerprint(now) : null,
    }
  }

  /** Returns the hunk that a panel named. Throws if the file has changed since the panel showed it. */
  async hunkFor(
    conn: PanelConn,
    path: string,
    args: Readonly<Record<string, unknown>>,
  ): Promise<{ review: FileReview; hunk: ReviewHunk }> {
    const review = await this.review(conn, path)
    if (!review) throw new PanelError(NOT_BY_HUNK)
    const hunk = review.hunks.find(({ id }) => id === args.id)
    const isAsShown = args.stamp === undefined || args.stamp === review.stamp
    if (!hunk || !isAsShown) throw new PanelError(HUNK_CHANGED)
    return { review, hunk }
  }

  // The list

  /**
   * Sends the list of changed files to the page, `LIST_DELAY_MS` after the last call. `force` sends it even if the page
   * already has the same one.
   */
  schedule(connId: string, force = false): void {
    const conn = this.#host.conns.get(connId)
    if (!conn || conn.isLeft || !this.#host.accepts.get(conn.owner)?.has('review')) return
    const list: ReviewList = this.#lists.get(connId) ?? { counted: new Map() }
    this.#lists.set(connId, list)
    if (force) list.sent = undefined
    clearTimeout(list.timer)
    list.timer = setTimeout(() => void this.#send(connId, list), LIST_DELAY_MS).unref()
  }

  async #send(connId: string, list: ReviewList): Promise<void> {
    list.timer = undefined
    if (list.running) {
      list.again = true
      return
    }
    list.running = true
    try {
      const { files, more } = await this.list(connId)
      const conn = this.#host.conns.get(connId)
      const text = JSON.stringify([files, more])
      if (conn && text !== list.sent) {
        list.sent = text
        this.#host.toPage(conn, { type: 'review', files, more })
      }
    } catch (error) {
      log.warn('panneaux : liste à relire illisible', messageOf(error))
    }
    list.running = false
    if (!list.again) return
    list.again = false
    this.schedule(connId)
  }

  /**
   * Returns the files that the agent changed, with the numbers of added and removed lines. `more` is how many files are
   * left out because the list is full.
   */
  async list(connId: string): Promise<{ files: readonly ReviewedFile[]; more: number }> {
    const conn = this.#host.conns.get(connId)
    if (!conn || !this.#host.deps.trust.isTrusted(conn.folder)) return { files: [], more: 0 }
    const touched = this.changes.touched(connId)
    const paths = touched.slice(0, MAX_REVIEW_FILES)
    const before = this.#lists.get(connId)?.counted
    const counted = new Map<string, Counted>()
    const news: { path: string; earlier: Earlier; onDisk: string; size: number | undefined }[] = []
    for (const path of paths) {
      const earlier = this.changes.earlier(connId, path)
      const found = await this.#onDisk(conn.ws, path)
      const onDisk = found?.stamp ?? ''
      const known = before?.get(path)
      if (!earlier) continue
      if (known?.earlier === earlier && known.onDisk === onDisk) counted.set(path, known)
      else news.push({ path, earlier, onDisk, size: found?.size })
    }
    const files = await this.#count(conn, news)
    for (const [at, { path, earlier, onDisk }] of news.entries()) {
      counted.set(path, { earlier, onDisk, file: files[at] ?? null })
    }
    const list = this.#lists.get(connId)
    // Files that could not be counted are not cached, so the next list tries them again.
    if (list) list.counted = new Map([...counted].filter(([, { file }]) => !file?.unknown))
    return { files: paths.flatMap((path) => counted.get(path)?.file ?? []), more: touched.length - paths.length }
  }

  /**
   * Returns the list's entries for these files, in the same order. An entry is null if the file equals its baseline or
   * was only a tool's temporary file.
   */
  async #count(
    { connId, ws }: PanelConn,
    files: readonly { readonly path: string; readonly size: number | undefined }[],
  ): Promise<(ReviewedFile | null)[]> {
    const budget = { left: MAX_REVIEW_TOTAL }
    const fits = files.filter(({ size }) => shouldRead(size, budget)).map(({ path }) => path)
    const none = new Map<string, Baseline>()
    const bases = await this.changes.baselines(connId, fits, (size) => shouldRead(size, budget)).catch(() => none)

    const lost = files.filter(({ path, size }) => size === undefined && bases.get(path) === undefined)
    const temporary = await this.changes.temporary(
      connId,
      lost.map(({ path }) => path),
    )

    const items: ReviewItem[] = []
    const listed = await Promise.all(
      files.map(async ({ path, size }) => {
        const base = bases.get(path)
        const isGone = size === undefined
        const file = { path, added: 0, removed: 0 }
        const unknown = { ...file, ...(isGone && { deleted: true as const }), unknown: true as const }
        if (base === undefined) return { file: temporary.has(path) ? null : unknown }
        const current = isGone ? null : ((await ws.bytesUpTo(path, Math.min(MAX_REVIEW_BYTES, size))) ?? null)
        if (current === 'too_big') return { file: unknown }
        const created = base === null && current !== null && { created: true as const }
        const deleted = base !== null && current === null && { deleted: true as const }
        return { file: { ...file, ...created, ...deleted }, item: { base, current } }
      }),
    )
    for (const { item } of listed) if (item) items.push(item)
    const counts = items.length > 0 ? await this.#counter.count(items) : []
    let next = 0
    return listed.map(({ file, item }) => {
      const count = item && counts?.[next++]
      if (!item) return file
      if (!count || count.unknown) return { ...file, unknown: true }
      return count.same ? null : { ...file, added: Number(count.added) || 0, removed: Number(count.removed) || 0 }
    })
  }

  /**
   * Returns a file's size, and a stamp that changes with every write. This stamp is only for the cache of the list; the
   * `stamp` of a `FileReview` is another one. Returns undefined when there is no file.
   */
  async #onDisk(ws: PanelConn['ws'], path: string): Promise<{ size: number; stamp: string } | undefined> {
    try {
      const info = await stat(ws.resolve(path).abs)
      return info.isFile() ? { size: info.size, stamp: `${info.ino} ${info.size} ${info.mtimeMs}` } : undefined
    } catch {
      return undefined
    }
  }
}

export async function isLink(abs: string): Promise<boolean> {
  return lstat(abs).then(
    (info) => info.isSymbolicLink(),
    () => false,
  )
}
