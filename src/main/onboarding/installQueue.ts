import { readBundle } from './kivoInstall.ts'
import { failed, type SetupRequest, type SetupResult } from './setupActions.ts'
import type { SetupAction } from './setupHelper.ts'

/** A process that runs one install. */
interface InstallWorker {
  postMessage(request: SetupRequest): void
  once(event: 'message', listener: (result: SetupResult) => void): unknown
  once(event: 'exit', listener: () => void): unknown
  kill(): unknown
}

export interface InstallQueueDeps {
  readonly packaged: boolean
  /** The release that the application carries. */
  readonly bundleDir: string
  readonly keys: readonly string[]
  startWorker(): InstallWorker
}

const WORKER_LIMIT_MS = 180_000

/** Installs the agent, whoever asks, one install after the other. */
export class InstallQueue {
  readonly #deps: InstallQueueDeps
  /** The end of the last install that was asked for. */
  #tail: Promise<unknown> = Promise.resolve()

  constructor(deps: InstallQueueDeps) {
    this.#deps = deps
  }

  /** Never rejects: every end of an install is a result. */
  setup(action: SetupAction, bundleDir = this.#deps.bundleDir): Promise<SetupResult> {
    const done = this.#tail.then(() => this.#setupNow(action, bundleDir))
    this.#tail = done
    return done
  }

  /** The version that the application carries, if it is there and authentic. */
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
