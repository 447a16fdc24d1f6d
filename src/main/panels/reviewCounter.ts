import { recordOf } from '../../shared/core/json.ts'
import type { WorkerProcess } from './host.ts'
import type { ReviewCount, ReviewItem } from './reviewCount.ts'

const ANSWER_MS = 10_000
const IDLE_MS = 60_000

interface Worker {
  readonly process: WorkerProcess
  /** The callbacks of the requests that this process has not answered yet, by request id. */
  readonly waits: Map<number, (counts: readonly ReviewCount[] | null) => void>
}

/** Counts changed lines in a worker process. The process is stopped when it has been idle for a while. */
export class ReviewCounter {
  readonly #start: () => WorkerProcess
  #worker: Worker | undefined
  #requests = 0
  #idle: NodeJS.Timeout | undefined

  constructor(start: () => WorkerProcess) {
    this.#start = start
  }

  /** Returns the counts in the order of `items`, or null if the worker fails or doesn't answer in time. */
  count(items: readonly ReviewItem[]): Promise<readonly ReviewCount[] | null> {
    const { promise, resolve } = Promise.withResolvers<readonly ReviewCount[] | null>()
    const worker = this.#running()
    if (!worker) return Promise.resolve(null)
    const id = ++this.#requests
    const timer = setTimeout(() => {
      worker.waits.delete(id)
      this.#end(worker)
      resolve(null)
    }, ANSWER_MS)
    worker.waits.set(id, (counts) => {
      clearTimeout(timer)
      resolve(counts)
    })
    clearTimeout(this.#idle)
    this.#idle = setTimeout(() => {
      if (worker.waits.size === 0) this.#end(worker)
    }, IDLE_MS).unref()
    worker.process.post({ id, items })
    return promise
  }

  #running(): Worker | undefined {
    if (this.#worker) return this.#worker
    let process: WorkerProcess
    try {
      process = this.#start()
    } catch {
      return undefined
    }
    const worker: Worker = { process, waits: new Map() }
    process.onMessage((message) => {
      const { id, results } = recordOf(message)
      const answer = typeof id === 'number' ? worker.waits.get(id) : undefined
      worker.waits.delete(id as number)
      answer?.(Array.isArray(results) ? results : null)
    })
    process.onExit(() => {
      this.#forget(worker)
      const left = [...worker.waits.values()]
      worker.waits.clear()
      for (const answer of left) answer(null)
    })
    this.#worker = worker
    return worker
  }

  #forget(worker: Worker): void {
    if (this.#worker === worker) this.#worker = undefined
  }

  #end(worker: Worker): void {
    this.#forget(worker)
    worker.process.kill()
  }

  stop(): void {
    clearTimeout(this.#idle)
    if (this.#worker) this.#end(this.#worker)
  }
}
