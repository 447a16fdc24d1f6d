import { MAX_ATTACH_PATHS } from '../../shared/core/attach.ts'

const ATTACH_BATCH_MS = 700

/** Collects the files of one selection into a batch. Some systems start the application once for each selected file. */
export class AttachBatcher {
  readonly #onBatch: (paths: readonly string[]) => void
  readonly #delayMs: number
  #paths: string[] = []
  #timer: NodeJS.Timeout | undefined

  constructor(onBatch: (paths: readonly string[]) => void, delayMs = ATTACH_BATCH_MS) {
    this.#onBatch = onBatch
    this.#delayMs = delayMs
  }

  add(paths: readonly string[]): void {
    this.#paths = [...new Set([...this.#paths, ...paths])].slice(0, MAX_ATTACH_PATHS)
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      const batch = this.#paths
      this.#paths = []
      if (batch.length > 0) this.#onBatch(batch)
    }, this.#delayMs)
  }
}
