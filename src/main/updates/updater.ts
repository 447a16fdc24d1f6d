import type { EventEmitter } from 'node:events'
import type { AppUpdater } from 'electron-updater'
import type { UpdateKeys } from '../../shared/updates/updateSignature.ts'
import type { Lifecycle } from '../app/lifecycle.ts'
import { log } from '../core/log.ts'
import { installInPlace } from './appImage.ts'
import { type FeedParts, makeSignedProvider } from './signedProvider.ts'
import { limitSilence } from './silence.ts'
import { UpdateReadiness } from './updateReadiness.ts'

const FIRST_CHECK_MS = 30_000

export interface UpdaterDeps {
  /** This installation can replace itself. */
  readonly supported: boolean
  readonly isMac: boolean
  readonly keys: UpdateKeys
  readonly feedUrl: string
  readonly intervalMs: number
  /** A server that says nothing for so long has failed. */
  readonly silentMs: number
  /** The AppImage that this process runs from. */
  readonly image: string | undefined
  /** Loaded only where it is used. */
  load(): { readonly library: AppUpdater; readonly parts: FeedParts; readonly system: EventEmitter }
  onReady(version: string): void
  /** A version that the person was promised cannot be had or installed. */
  onFailed(): void
  readonly lifecycle: Pick<Lifecycle, 'startAgain'>
}

type UpdateCheck =
  | { readonly result: 'disabled' | 'none' | 'error' }
  /** `comes` when it is being downloaded. */
  | { readonly result: 'available'; readonly version: string; readonly comes: boolean }

type UpdateStatus =
  | { readonly status: 'unavailable'; readonly failed?: true }
  | { readonly status: 'up_to_date' }
  | { readonly status: 'available' | 'downloading' | 'ready'; readonly version: string }

/** Keeps the application up to date: looks for a newer version, downloads it and has it installed. */
export class Updater {
  readonly supported: boolean
  readonly #deps: UpdaterDeps
  #library: AppUpdater | undefined
  #enabled = true
  #downloads = 0
  /** The person was told that a version comes. */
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

  /** The person wants updates by themselves, or only when they ask. */
  setEnabled(on: boolean): void {
    this.#enabled = on
    if (!this.#library) return
    this.#library.autoDownload = on
    this.#setInstallsOnQuit()
  }

  /**
   * The library prepares an installation at the end only of a download that ends while this is on. So it stays on until then,
   * or turning updates on again would install nothing.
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
    const { feedUrl, image, isMac, keys, lifecycle, load, onFailed, onReady, silentMs } = this.#deps
    const { library, parts, system } = load()
    this.#library = library
    const provider = makeSignedProvider(parts, keys, (ok, detail) => {
      if (ok) log.info('[maj] canal signé, clé', detail)
      else log.warn('[maj] canal refusé : signature', detail)
    })
    limitSilence(library, silentMs)
    if (image !== undefined) installInPlace(library, image, lifecycle)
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

  /** Looks for a newer version now. With updates off it is downloaded only when the person asked for it. */
  async check(byPerson = false): Promise<UpdateCheck> {
    const library = this.#library
    if (!library) return { result: 'disabled' }
    if (this.#ready !== undefined) return { result: 'available', version: this.#ready, comes: true }
    try {
      const found = await library.checkForUpdates()
      if (!found?.isUpdateAvailable) return { result: 'none' }
      // On macOS the system installs at the end whatever it was given: nothing is fetched there that nobody may want yet.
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

  /** Ends the application, puts the new version in its place and starts it. */
  install(): void {
    const library = this.#library
    if (!library || this.#ready === undefined) return
    // The library tells of a failed installation only by this event, and then returns as if it had installed.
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
