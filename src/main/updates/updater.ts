import type { EventEmitter } from 'node:events'
import type { AppUpdater } from 'electron-updater'
import type { UpdateKeys } from '../../shared/updates/updateSignature.ts'
import type { Lifecycle } from '../app/lifecycle.ts'
import { log } from '../core/log.ts'
import { installInPlace } from './appImage.ts'
import { type FeedParts, makeSignedProvider } from './signedProvider.ts'
import { limitSilence } from './silence.ts'
import { UpdateReadiness } from './updateReadiness.ts'
import { spareNextStart } from './windowsInstaller.ts'

const FIRST_CHECK_MS = 30_000

export interface UpdaterDeps {
  /** True when this installation can replace itself. */
  readonly supported: boolean
  readonly isMac: boolean
  readonly isWindows: boolean
  readonly keys: UpdateKeys
  readonly feedUrl: string
  readonly intervalMs: number
  /** How long a server may send nothing before the request fails. */
  readonly silentMs: number
  /** The AppImage that this process runs from. */
  readonly image: string | undefined
  /** Loads the libraries, only when they are needed. */
  load(): { readonly library: AppUpdater; readonly parts: FeedParts; readonly system: EventEmitter }
  onReady(version: string): void
  /** Called when a version that the person expects can't be downloaded or installed. */
  onFailed(): void
  readonly lifecycle: Pick<Lifecycle, 'nextStart' | 'startAgain'>
}

type UpdateCheck =
  | { readonly result: 'disabled' | 'none' | 'error' }
  /** `comes` is true when the version is being downloaded or is ready. */
  | { readonly result: 'available'; readonly version: string; readonly comes: boolean }

type UpdateStatus =
  | { readonly status: 'unavailable'; readonly failed?: true }
  | { readonly status: 'up_to_date' }
  | { readonly status: 'available' | 'downloading' | 'ready'; readonly version: string }

/** Keeps the application up to date: looks for a newer version, downloads it and installs it. */
export class Updater {
  readonly supported: boolean
  readonly #deps: UpdaterDeps
  #library: AppUpdater | undefined
  #enabled = true
  #downloads = 0
  /** True when the person was told that a version is being downloaded. */
  #promised = false
  #ready: string | undefined

  constructor(deps: UpdaterDeps) {
    this.#deps = deps
    this.supported = deps.supported
  }

  get readyVersion(): string | undefined {
    return this.#ready
  }

  get installsOnQuit(): boolean {
    return this.#ready !== undefined && this.#enabled
  }

  /** Turns automatic updates on or off. Without them, the person can still ask for an update. */
  setEnabled(on: boolean): void {
    this.#enabled = on
    if (!this.#library) return
    this.#library.autoDownload = on
    this.#setInstallsOnQuit()
  }

  /**
   * Sets whether the library installs an update at quit. While a download runs this stays on, even if updates are off:
   * the library prepares the installation only if it is on when the download ends, so turning updates on later would
   * install nothing.
   */
  #setInstallsOnQuit(): void {
    if (this.#library) this.#library.autoInstallOnAppQuit = this.#enabled || this.#downloads > 0
  }

  start(): void {
    const { supported, keys, intervalMs } = this.#deps
    if (!supported) {
      log.info('mises à jour automatiques désactivées pour cette installation')
      return
    }
    if (Object.keys(keys).length === 0) {
      log.warn('aucune clé de publication dans l’appli : pas de mise à jour automatique')
      return
    }
    this.#configure()
    const look = () => {
      if (this.#enabled) void this.check()
    }
    setTimeout(look, FIRST_CHECK_MS).unref()
    setInterval(look, intervalMs).unref()
  }

  #configure(): void {
    const { feedUrl, image, isMac, isWindows, keys, lifecycle, load, onFailed, onReady, silentMs } = this.#deps
    const { library, parts, system } = load()
    this.#library = library
    const provider = makeSignedProvider(parts, keys, (ok, detail) => {
      if (ok) log.info('[maj] canal signé, clé', detail)
      else log.warn('[maj] canal refusé : signature', detail)
    })
    limitSilence(library, silentMs)
    if (image !== undefined) installInPlace(library, image, lifecycle)
    if (isWindows) spareNextStart(library, lifecycle)
    library.logger = logger
    library.disableDifferentialDownload = true
    library.allowPrerelease = false
    library.allowDowngrade = false
    library.setFeedURL({ provider: 'custom', updateProvider: provider as never, url: feedUrl, channel: 'latest' })
    this.setEnabled(this.#enabled)

    const readiness = new UpdateReadiness(
      isMac,
      (version) => {
        if (version === this.#ready) return
        this.#ready = version
        log.info('mise à jour prête', version)
        onReady(version)
      },
      (detail) => {
        log.warn('mise à jour : installateur du système en échec', detail)
        onFailed()
      },
    )
    library.on('update-downloaded', ({ version }) => {
      log.info('mise à jour téléchargée', version)
      readiness.updaterDownloaded(version)
    })
    library.on('error', (error) => log.warn('mise à jour en échec', error))
    if (!isMac) return
    system.on('update-downloaded', () => {
      log.info('mise à jour reprise par l’installateur du système')
      readiness.nativeDownloaded()
    })
    system.on('error', (error: unknown) => readiness.nativeError(error))
  }

  /** Looks for a newer version now. If automatic updates are off, it is downloaded only when the person asked. */
  async check(byPerson = false): Promise<UpdateCheck> {
    const library = this.#library
    if (!library) return { result: 'disabled' }
    if (this.#ready !== undefined) return { result: 'available', version: this.#ready, comes: true }
    try {
      const found = await library.checkForUpdates()
      if (!found?.isUpdateAvailable) return { result: 'none' }
      // On macOS the system installs every downloaded update at quit, so nothing is downloaded while updates are off.
      const download = found.downloadPromise ?? (byPerson && !this.#deps.isMac ? library.downloadUpdate() : undefined)
      if (download) this.#follow(download, byPerson)
      return {
        result: 'available',
        version: found.updateInfo.version,
        comes: download !== undefined && download !== null,
      }
    } catch (error) {
      log.warn('contrôle de mise à jour en échec', error)
      return { result: 'error' }
    }
  }

  #follow(download: Promise<unknown>, byPerson: boolean): void {
    this.#downloads += 1
    this.#promised ||= byPerson
    this.#setInstallsOnQuit()
    const end = (failed: boolean) => {
      this.#downloads -= 1
      this.#setInstallsOnQuit()
      const wasPromised = this.#promised
      this.#promised = false
      if (failed && wasPromised) this.#deps.onFailed()
    }
    download.then(
      () => end(false),
      () => end(true),
    )
  }

  async status(): Promise<UpdateStatus> {
    if (!this.#library) return { status: 'unavailable' }
    if (this.#ready !== undefined) return { status: 'ready', version: this.#ready }
    const found = await this.check()
    if (found.result === 'error') return { status: 'unavailable', failed: true }
    if (found.result === 'none') return { status: 'up_to_date' }
    if (found.result !== 'available') return { status: 'unavailable' }
    const { version, comes } = found
    return { status: this.#ready === version ? 'ready' : comes ? 'downloading' : 'available', version }
  }

  /** Quits the application, installs the new version and starts it. */
  install(): void {
    const library = this.#library
    if (!library || this.#ready === undefined) return
    // The library reports a failed installation only by this event, and then returns as if it had succeeded.
    const { onFailed } = this.#deps
    library.once('error', onFailed)
    library.quitAndInstall(true, true)
    library.off('error', onFailed)
  }
}

const logger = {
  info: (message?: unknown) => log.info('[maj]', String(message)),
  warn: (message?: unknown) => log.warn('[maj]', String(message)),
  error: (message?: unknown) => log.error('[maj]', String(message)),
  debug: (message: string) => log.debug('[maj]', message),
}
