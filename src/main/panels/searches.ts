/*
 * Searches and replaces text in a project folder on behalf of a panel view, with the work done in
 * a worker process. The operation table at the end checks the arguments of a request and calls
 * `Searches`, where both kinds of job pass through `#start`, which registers the job, sets its
 * time limit and posts it to the worker. A search answers at once with an id and sends its results
 * as events, while a replacement is awaited and gives one outcome. The set of running jobs is the
 * shared state: whoever removes a job from it first decides how that job ended.
 */
import { randomBytes } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { knownNetworkMounts } from '../../shared/core/networkPath.ts'
import { toNumber } from '../../shared/core/payload.ts'
import { PanelError } from '../../shared/panels/contract.ts'
import { readList, readRecords } from '../../shared/panels/readers.ts'
import {
  type FileMatches,
  type ReplaceFile,
  type ReplaceOutcome,
  readSearchQuery,
  SEARCH_LIMITS,
  type SearchQuery,
} from '../../shared/panels/search.ts'
import { besideOf } from '../core/wholeFile.ts'
import type { PanelConn, PanelHost, PanelView, WorkerProcess } from './host.ts'
import type { OperationTable } from './operations.ts'
import { placeOf } from './replaceCore.ts'
import type { Workspace } from './workspace.ts'

/**
 * Limits both the files taken from a request and the written paths read from the worker's outcome.
 */
const MAX_REPLACED_FILES = 5000
/**
 * How long a replacement may take for each file. A slow disk needs time to flush a file, and a file that another
 * program has open is retried.
 */
const REPLACE_MS_PER_FILE = 500
/**
 * How often the files of a running replacement are marked as written by the application, because a mark soon expires.
 */
const MARK_MS = 1000

const STOPPED = 'La recherche s’est arrêtée.'

/**
 * One job in progress. `stop` is the `end` function that `#start` creates for it.
 */
interface Running {
  readonly panelId: string
  readonly connId: string
  stop(): unknown
}

/** Runs the searches and replacements: at most one for each view, each in its own worker process. */
export class Searches {
  readonly #host: PanelHost
  readonly #running = new Set<Running>()

  constructor(host: PanelHost) {
    this.#host = host
  }

  stopOf(view: PanelView): void {
    this.#stop(({ panelId }) => panelId === view.id)
  }

  stopConn(connId: string): void {
    this.#stop((one) => one.connId === connId)
  }

  stopAll(): void {
    this.#stop(() => true)
  }

  #stop(isMeant: (one: Running) => boolean): void {
    // Each `stop` deletes its job from the set, so the loop runs over a copy.
    for (const one of [...this.#running]) if (isMeant(one)) one.stop()
  }

  #start(view: PanelView, job: object, timeLimit: () => void, timeoutMs = SEARCH_LIMITS.timeoutMs) {
    // This keeps the limit of one job for each view. The earlier job is stopped even if the new
    // process then fails to start.
    this.stopOf(view)
    let worker: WorkerProcess
    try {
      worker = this.#host.deps.startSearch()
    } catch {
      throw new PanelError('La recherche n’a pas pu démarrer.')
    }
    /** Stops the worker process. Returns true if the job was still running. */
    const end = () => {
      // `timer` and `running` are declared further down, so `end` must not be called before both
      // are set.
      clearTimeout(timer)
      // `delete` returns true only for the first call, so later calls of `end` report that the job
      // was already over.
      const wasRunning = this.#running.delete(running)
      worker.kill()
      return wasRunning
    }
    const running: Running = { panelId: view.id, connId: view.connId, stop: end }
    const timer = setTimeout(() => {
      // The job must leave the set before the limit is reported. The exit that follows the kill
      // then finds it gone, and a search isn't reported as stopped.
      end()
      timeLimit()
    }, timeoutMs)
    this.#running.add(running)
    worker.post({ ...job, netMounts: knownNetworkMounts() })
    return { worker, end }
  }

  /** Starts a search and returns its id. The results are sent to the view in events with this id. */
  search(view: PanelView, { folder }: PanelConn, query: SearchQuery): { searchId: string } {
    const searchId = randomBytes(4).toString('hex')
    let isOver = false
    const finish = (how: JsonRecord) => {
      // The time limit, a message and the exit can each end a search, but the view gets at most
      // one `search-done`.
      if (isOver) return
      isOver = true
      this.#host.toView(view, { type: 'search-done', searchId, ...how })
    }
    const job = { op: 'search', root: folder, query, files: null }
    const { worker, end } = this.#start(view, job, () => finish({ timedOut: true }))
    worker.onMessage((message) => {
      const { type, batch, stats, message: error } = recordOf(message)
      if (type === 'results')
        this.#host.toView(view, { type: 'search-results', searchId, batch: batch as FileMatches[] })
      if (type !== 'done' && type !== 'error') return
      end()
      finish(type === 'done' ? { stats } : { error: typeof error === 'string' ? error : 'La recherche a échoué.' })
    })
    worker.onExit(() => {
      // True only if the process exited by itself. After a cancellation or a newer search, `end`
      // has already run, so the view gets no `search-done` for the old id.
      if (end()) finish({ error: STOPPED })
    })
    return { searchId }
  }

  async replace(
    view: PanelView,
    { connId, folder, ws }: PanelConn,
    query: SearchQuery,
    files: readonly ReplaceFile[],
  ): Promise<ReplaceOutcome> {
    // The worker gets this id too. Together with a file's path it gives the name of the temporary
    // file, which the marking and the cleanup need.
    const id = randomBytes(4).toString('hex')
    const { promise, resolve, reject } = Promise.withResolvers<ReplaceOutcome>()
    const timedOut = () => reject(new PanelError('Le remplacement a pris trop de temps : il a été arrêté.'))
    // With 5000 files this allows 2,500,000 ms, about 42 minutes. A short list gets at least the
    // time of a search.
    const timeoutMs = Math.max(SEARCH_LIMITS.timeoutMs, files.length * REPLACE_MS_PER_FILE)
    const { worker, end } = this.#start(view, { op: 'replace', root: folder, query, files, id }, timedOut, timeoutMs)
    worker.onMessage((message) => {
      const { type, outcome, message: error } = recordOf(message)
      if (type === 'replaced') resolve(recordOf(outcome) as unknown as ReplaceOutcome)
      if (type === 'error') reject(new PanelError(typeof error === 'string' ? error : 'La recherche a échoué.'))
      if (type === 'replaced' || type === 'error') end()
    })
    const exited = new Promise<void>((done) => worker.onExit(done))
    // If the outcome has already arrived, this rejection has no effect. Otherwise it settles the
    // promise after a cancellation or a crash, so that the caller doesn't wait forever.
    void exited.then(() => reject(new PanelError(STOPPED))).then(end)
    const stopMarking = markOwn(ws, files, id)
    try {
      const outcome = await promise
      const paths = readList(outcome.written, MAX_REPLACED_FILES).filter((path) => typeof path === 'string')
      this.#host.toKinds(connId, ['editor'], { type: 'fs-change', paths, all: false })
      return outcome
    } catch (error) {
      // A process that was stopped while it wrote a file has left a temporary file there.
      void exited.then(() => removeLeft(folder, files, id))
      // The caller gets the error at once, without waiting for the process to exit or for the
      // cleanup.
      throw error
    } finally {
      stopMarking()
    }
  }
}

/**
 * Marks the files as written by the application, so that the replacement doesn't count as a change of the agent.
 * Returns a function that ends the marking.
 */
function markOwn(ws: Workspace, files: readonly ReplaceFile[], id: string): () => void {
  const mark = () => {
    for (const { path } of files) {
      // Both names are marked, because the temporary file beside the target also appears in the
      // folder.
      ws.changes.markOwnWrite(path)
      ws.changes.markOwnWrite(besideOf(path, id))
    }
  }
  // The interval fires for the first time only after `MARK_MS`, so the first marking is done here.
  mark()
  const timer = setInterval(mark, MARK_MS)
  return () => {
    clearInterval(timer)
    for (const { path } of files) ws.changes.markWritten(path)
  }
}

async function removeLeft(root: string, files: readonly ReplaceFile[], id: string): Promise<void> {
  for (const { path } of files) {
    const place = placeOf(root, path)
    // A missing temporary file is normal, and a failed removal must not keep the others from being
    // removed.
    if (place !== undefined) await rm(besideOf(place, id), { force: true }).catch(() => {})
  }
}

function readTargets(value: unknown): ReplaceFile['targets'] {
  return readRecords(value, SEARCH_LIMITS.maxMatchesPerFile)
    .map(({ line, col, text }) => ({
      line: Math.trunc(toNumber(line)),
      col: Math.trunc(toNumber(col)),
      text: typeof text === 'string' ? text : '',
    }))
    .filter(({ line, col, text }) => line >= 1 && col >= 0 && text !== '')
}

export const searchOperations = {
  search: {
    kinds: ['search'],
    run: ({ searches, view, conn, args }) => {
      const query = readSearchQuery(args.query)
      if (!query) throw new PanelError('Recherche invalide.')
      return searches.search(view, conn, query)
    },
  },
  cancelSearch: {
    kinds: ['search'],
    run: ({ searches, view }) => {
      searches.stopOf(view)
      return null
    },
  },
  replace: {
    kinds: ['search'],
    gesture: true,
    run: ({ searches, reviews, view, conn, args }) => {
      const query = readSearchQuery(args.query)
      // Only null means that no replacement was given. An empty text passes and deletes the
      // matches.
      if (!query || query.replace === null) throw new PanelError('Remplacement invalide.')
      const files = readRecords(args.files, MAX_REPLACED_FILES)
        .map(({ path, targets }) => ({ path: conn.ws.rel(path), targets: readTargets(targets) }))
        .filter(({ path, targets }) => path !== '' && targets.length > 0)
      const paths = files.map(({ path }) => path)
      // The replacement is passed as a function, so `byPerson` receives the paths before any file
      // is written.
      return reviews.byPerson(conn, paths, () => searches.replace(view, conn, query, files))
    },
  },
} satisfies OperationTable
