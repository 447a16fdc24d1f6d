/**
 * Reports when a downloaded update can really be installed. On macOS the system's own updater installs it, so the
 * update is ready only when that updater has it.
 */
export class UpdateReadiness {
  readonly #viaSystem: boolean
  readonly #ready: (version: string) => void
  readonly #failed: (message: string) => void
  #held: string | undefined
  #taken = false

  constructor(macOS: boolean, ready: (version: string) => void, failed: (message: string) => void) {
    this.#viaSystem = macOS
    this.#ready = ready
    this.#failed = failed
  }

  /** Handles a version that `electron-updater` has downloaded and verified. */
  updaterDownloaded(version: string): void {
    if (this.#viaSystem && !this.#taken) this.#held = version
    else this.#ready(version)
  }

  /** Handles the system updater's event that it has taken a download. */
  nativeDownloaded(): void {
    this.#taken = true
    const version = this.#held
    this.#held = undefined
    if (version !== undefined) this.#ready(version)
  }

  nativeError(error: unknown): void {
    if (!this.#viaSystem) return
    this.#held = undefined
    this.#taken = false
    this.#failed(error instanceof Error ? error.message : String(error ?? ''))
  }
}
