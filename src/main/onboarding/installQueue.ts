import { readBundle } from './kivoInstall.ts'
import { failed, type SetupRequest, type SetupResult } from './setupActions.ts'
import type { SetupAction } from './setupHelper.ts'

/** A process that runs one installation. */
interface InstallWorker {
  postMessage(request: SetupRequest): void
  once(event: 'message', listener: (result: SetupResult) => void): unknown
  once(event: 'exit', listener: () => void): unknown
  kill(): unknown
}

export interface InstallQueueDeps {
  readonly packaged: boolean
  /** The folder with the release of the agent that the application ships with. */
  readonly bundleDir: string
  readonly keys: readonly string[]
  startWorker(): InstallWorker
}

const WORKER_LIMIT_MS = 180_000

/** Installs the agent. Only one installation runs at a time, whichever component asked for it. */
export class InstallQueue {
  readonly #deps: InstallQueueDeps
  /** Resolves when the last installation in the queue has ended. */
  #tail: Promise<unknown> = Promise.resolve()

  constructor(deps: InstallQueueDeps) {
    this.#deps = deps
  }

  /** Adds an installation to the queue. Never rejects, because a failure is a result too. */
  setup(action: SetupAction, bundleDir = this.#deps.bundleDir): Promise<SetupResult> {
    const done = this.#tail.then(() => this.#setupNow(action, bundleDir))
    this.#tail = done
    return done
  }

  /**
   * Returns the agent's version that the application ships with, or null if that release is missing or not authentic.
   */
  bundledKivoVersion(): string | null {
    const folder = readBundle(this.#deps.bundleDir, this.#deps.keys)
    return 'error' in folder ? null : folder.manifest.version
  }

  #setupNow(action: SetupAction, bundleDir: string): Promise<SetupResult> {
    const { packaged, startWorker } = this.#deps
    const { promise, resolve } = Promise.withResolvers<SetupResult>()
    let limit: NodeJS.Timeout | undefined
    const stopped = () => resolve(failed('le processus d’installation s’est arrêté'))
    try {
      const worker = startWorker()
      worker.once('message', resolve)
      worker.once('exit', stopped)
      worker.postMessage({ action, bundleDir, packaged })
      limit = setTimeout(() => {
        resolve(failed('délai dépassé'))
        worker.kill()
      }, WORKER_LIMIT_MS)
    } catch {
      stopped()
    }
    return promise.finally(() => clearTimeout(limit))
  }
}
