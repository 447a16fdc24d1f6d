import { lstat, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../shared/core/messageOf.ts'
import { HUNK_CHANGED, PanelError, type WriteResult } from '../../shared/panels/contract.ts'
import type { ReviewedFile } from '../../shared/panels/events.ts'
import { carryEdits, type ReviewHunk, reviewHunks } from '../../shared/panels/hunks.ts'
import {
  MAX_REVIEW_BYTES,
  MAX_REVIEW_FILES,
  MAX_REVIEW_TOTAL,
  type ReviewItem,
  reviewText,
  shouldRead,
} from '../../shared/panels/reviewCount.ts'
import { encodeText, fingerprint, type TextEncoding } from '../../shared/panels/text.ts'
import { findGit } from '../core/git.ts'
import { log } from '../core/log.ts'
import { AgentChanges, type Baseline, type Earlier } from './agentChanges.ts'
import type { PanelConn, PanelHost } from './host.ts'
import { ReviewCounter } from './reviewCounter.ts'
import type { FolderChange } from './workspace.ts'

const LIST_DELAY_MS = 1000
const MAX_REVIEWED = 64 * 1024 * 1024
const NOT_BY_HUNK = 'Ce fichier ne se relit pas morceau par morceau : gardez-le ou abandonnez-le en entier.'

/** One file before and after the agent's changes. */
export interface FileReview {
  readonly base: string
  readonly current: string
  readonly baseExists: boolean
  readonly baseEncoding: TextEncoding
  readonly writeEncoding: TextEncoding
  readonly hunks: readonly ReviewHunk[]
  /** What the disk holds; null when there is no such file. */
  readonly stamp: string | null
}

/** What the list says of a file, true as long as neither version is another one. */
interface Counted {
  readonly earlier: Earlier
  readonly onDisk: string
  /** Null when nothing is left of the change. */
  readonly file: ReviewedFile | null
}

interface ReviewList {
  timer?: NodeJS.Timeout | undefined
  sent?: string | undefined
  running?: boolean
  again?: boolean
  counted: Map<string, Counted>
}

/** The agent's changes as the person goes through them: file by file, hunk by hunk, and as a list beside the conversation. */
export class Reviews {
  readonly changes: AgentChanges
  readonly #host: PanelHost
  readonly #counter: ReviewCounter
  readonly #lists = new Map<string, ReviewList>()

  constructor(host: PanelHost) {
    const shadowRoot = join(host.deps.dataFolder, 'code-snapshots')
    AgentChanges.prune(shadowRoot)
    this.#host = host
    this.#counter = new ReviewCounter(() => host.deps.startReview())
    this.changes = new AgentChanges({
      git: () => findGit(),
      isTrusted: (folder) => host.deps.isTrusted(folder),
      shadowRoot,
      onChanged: (connId) => {
        const paths = this.changes.touched(connId)
        host.toKinds(connId, ['explorer', 'editor'], { type: 'agent-changed', paths })
        this.schedule(connId)
      },
    })
  }

  /** Follows the connection's agent, once the person trusts the folder. */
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

  onFolderChange({ connId, folder, ws }: PanelConn, { paths, all }: FolderChange): void {
    if (!all) {
      const isOwn = (path: string) => ws.wroteRecently(path)
      this.changes.fsChanged(folder, paths, isOwn, (path) => ws.rules.ignored(path, false))
    }
    if (all || [...paths].some((path) => this.changes.isTouched(connId, path))) this.schedule(connId)
  }

  // One file

  async review({ connId, ws }: PanelConn, path: string): Promise<FileReview | null> {
    if (path === '' || !this.changes.isTouched(connId, path)) return null
    const before = await this.changes.baseline(connId, path)
    if (before === undefined || (await isLink(ws.resolve(path, { follow: false }).abs))) return null
    const now = await ws.bytesUpTo(path, MAX_REVIEWED)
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

  /** The hunk that a view named, in the file as it is now. */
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

  /**
   * Saves what the person wrote over the version that `expected` names. That is no change of the agent's: it belongs to what
   * the file was before as well.
   */
  async save(
    { ws }: PanelConn,
    { path, text, expected }: { path: string; text: string; expected: string | undefined },
    write: () => Promise<WriteResult>,
  ): Promise<WriteResult> {
    const conns = [...this.#host.conns.values()].filter((conn) => conn.ws === ws)
    const touched = conns.filter(({ connId }) => this.changes.isTouched(connId, path))
    const reviews = await Promise.all(touched.map((conn) => this.review(conn, path).catch(() => null)))
    const result = await write()
    if (!result.ok) return result
    for (const [at, { connId }] of touched.entries()) {
      const review = reviews[at]
      const isKnown = review?.baseExists && review.stamp === expected
      const base = isKnown ? carryEdits(review.base, review.current, text) : undefined
      if (review && base !== undefined && base !== review.base) {
        this.changes.setBase(connId, path, encodeText(base, review.baseEncoding))
      }
    }
    const bytes = await ws.bytesUpTo(path, MAX_REVIEW_BYTES)
    for (const conn of conns) {
      if (!touched.includes(conn)) this.changes.settle(conn.connId, path, bytes === 'too_big' ? undefined : bytes)
    }
    return result
  }

  // The list

  /** Has the page told of the changed files, a while after the last one who asks for it. */
  schedule(connId: string, force = false): void {
    const conn = this.#host.conns.get(connId)
    if (!conn || !this.#host.accepts.get(conn.owner)?.has('review')) return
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

  async list(connId: string): Promise<{ files: readonly ReviewedFile[]; more: number }> {
    const conn = this.#host.conns.get(connId)
    if (!conn || !this.#host.deps.isTrusted(conn.folder)) return { files: [], more: 0 }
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
    // What could not be counted now may be the next time.
    if (list) list.counted = new Map([...counted].filter(([, { file }]) => !file?.unknown))
    return { files: paths.flatMap((path) => counted.get(path)?.file ?? []), more: touched.length - paths.length }
  }

  /** What the list says of these files, in their order; null for one that holds its earlier content again. */
  async #count(
    { connId, ws }: PanelConn,
    files: readonly { readonly path: string; readonly size: number | undefined }[],
  ): Promise<(ReviewedFile | null)[]> {
    const budget = { left: MAX_REVIEW_TOTAL }
    const fits = files.filter(({ size }) => shouldRead(size, budget)).map(({ path }) => path)
    const none = new Map<string, Baseline>()
    const bases = await this.changes.baselines(connId, fits, (size) => shouldRead(size, budget)).catch(() => none)

    const items: ReviewItem[] = []
    const listed = await Promise.all(
      files.map(async ({ path, size }) => {
        const base = bases.get(path)
        const isGone = size === undefined
        const file = { path, added: 0, removed: 0 }
        const unknown = { ...file, ...(isGone && { deleted: true as const }), unknown: true as const }
        if (base === undefined) return { file: unknown }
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

  /** A file's size, and what tells one state of it from another; nothing when there is no such file. */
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
