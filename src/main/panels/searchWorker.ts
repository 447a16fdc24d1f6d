import { availableParallelism } from 'node:os'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { messageOf } from '../../shared/core/messageOf.ts'
import { setNetworkMounts } from '../../shared/core/networkPath.ts'
import { readMembers } from '../../shared/core/payload.ts'
import {
  buildMatcher,
  type FileMatches,
  type ReplaceFile,
  readSearchQuery,
  type SearchQuery,
  type TextMatches,
} from '../../shared/panels/search.ts'
import { sweepBeside } from '../core/wholeFile.ts'
import { placeOf, runReplace } from './replaceCore.ts'
import { FileSearcher, type Reader, runSearch, type WalkedFile } from './searchCore.ts'

/**
 * The script of the search worker process, which runs one search or one replacement. For a search, it starts the same
 * script again in each reading thread.
 */

// Without this, Electron treats a project file such as `x.asar` as a folder.
process.noAsar = true

/**
 * The maximum number of reading threads. More are not faster, because the walk through the folders then takes longest.
 */
const MAX_READERS = 4

class ReadingThread implements Reader {
  readonly #thread: Worker
  readonly #waiting: PromiseWithResolvers<TextMatches[]>[] = []

  constructor(root: string, query: SearchQuery) {
    this.#thread = new Worker(new URL(import.meta.url), { workerData: { root, query } })
    this.#thread.on('message', (found) => this.#waiting.shift()?.resolve(found))
    this.#thread.on('error', (error) => {
      for (const waiting of this.#waiting.splice(0)) waiting.reject(error)
    })
  }

  search(files: readonly WalkedFile[]): Promise<TextMatches[]> {
    const waiting = Promise.withResolvers<TextMatches[]>()
    // If the thread fails, `runSearch` only handles the error of the first part. This catches those of the others.
    waiting.promise.catch(() => {})
    this.#waiting.push(waiting)
    this.#thread.postMessage(files)
    return waiting.promise
  }
}

async function search(root: string, query: SearchQuery): Promise<object> {
  const matcher = buildMatcher(query)
  if ('error' in matcher) return { type: 'error', message: matcher.error }
  const count = Math.max(1, Math.min(availableParallelism() - 1, MAX_READERS))
  const readers = Array.from({ length: count }, () => new ReadingThread(root, query))
  const send = (batch: FileMatches[]) => process.parentPort.postMessage({ type: 'results', batch })
  return { type: 'done', stats: await runSearch(root, query, readers, send) }
}

async function replace(
  root: string,
  query: SearchQuery,
  { files, id }: Readonly<Record<string, unknown>>,
): Promise<object> {
  const matcher = buildMatcher(query)
  if ('error' in matcher) return { type: 'error', message: matcher.error }
  const outcome = runReplace(root, query, matcher, files as ReplaceFile[], String(id))
  await sweepBeside(outcome.written.flatMap((path) => placeOf(root, path) ?? []))
  return { type: 'replaced', outcome }
}

async function answer(job: Readonly<Record<string, unknown>>): Promise<void> {
  const { root, op } = job
  if (typeof root !== 'string') return
  const mounts = readMembers(job.netMounts)
  if (mounts) setNetworkMounts(mounts)
  const query = readSearchQuery(job.query)
  if (!query) {
    process.parentPort.postMessage({ type: 'error', message: 'Recherche invalide.' })
    return
  }
  try {
    if (op === 'search') process.parentPort.postMessage(await search(root, query))
    if (op === 'replace' && Array.isArray(job.files)) process.parentPort.postMessage(await replace(root, query, job))
  } catch (error) {
    process.parentPort.postMessage({ type: 'error', message: `La recherche a échoué : ${messageOf(error)}` })
  }
}

if (isMainThread) {
  process.parentPort.on('message', ({ data }) => {
    const job = readMembers(data)
    if (job) answer(job)
  })
} else {
  const searcher = new FileSearcher(workerData.root, workerData.query)
  parentPort?.on('message', (files: WalkedFile[]) => parentPort?.postMessage(searcher.search(files)))
}
