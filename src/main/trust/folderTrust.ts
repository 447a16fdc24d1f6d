import { join } from 'node:path'
import {
  type BroadPlaces,
  covers,
  coversOnlyItself,
  findRepo,
  type GitLocation,
  isBroadFolder,
  MAX_TRUSTED,
  missingTrust,
  readTrustData,
  requiredPaths,
  samePath,
  TRUST_FILE,
  type TrustBlock,
  type TrustData,
  type TrustEntry,
  type TrustOrigin,
  type TrustProbe,
  tooBroadForGit,
} from '../../shared/trust/folderTrust.ts'
import { log } from '../core/log.ts'
import { StateFile } from '../core/wholeFile.ts'
import { diskProbe } from './trustProbe.ts'

export interface FolderTrustOptions {
  /** The application's data folder. */
  readonly dir: string
  readonly broad?: BroadPlaces
  readonly platform?: string
  readonly probe?: TrustProbe
  now?(): number
}

/**
 * What the disk holds for a folder at one moment. It has only plain values, so that the state that a question showed
 * can be compared with a later one.
 */
export interface TrustInspection {
  /** The real path, or the given path when there is no such folder. */
  readonly folder: string
  readonly exists: boolean
  readonly trusted: boolean
  /** The folder itself, then the folders outside of it where its repository keeps data. */
  readonly required: readonly string[]
  /** The required paths that no entry of the list covers. */
  readonly missing: readonly string[]
  readonly outside: readonly string[]
  readonly blocked: TrustBlock | undefined
}

function codeOf(error: unknown): string {
  return error instanceof Error && 'code' in error ? String(error.code) : String(error)
}

/**
 * The list of folders in which the agent, git and terminals may run. Each check reads the disk again, because the list
 * holds only the paths that the person trusts.
 */
export class FolderTrust {
  readonly #file: StateFile
  readonly #broad: BroadPlaces
  readonly #platform: string
  readonly #probe: TrustProbe
  readonly #now: () => number
  readonly #listeners = new Set<() => void>()
  readonly #data: TrustData
  #reduced: string[] = []
  #unsaved = false

  constructor({ dir, broad, platform, probe, now }: FolderTrustOptions) {
    this.#file = new StateFile(join(dir, TRUST_FILE))
    this.#broad = broad ?? { others: [] }
    this.#platform = platform ?? process.platform
    this.#probe = probe ?? diskProbe
    this.#now = now ?? Date.now
    this.#data = this.#load()
    this.#reduceBroadEntries()
  }

  #load(): TrustData {
    const loaded = this.#file.load()
    if ('missing' in loaded) return { version: 1, migrated: false, folders: [] }
    if ('content' in loaded) return readTrustData(loaded.content)
    log.warn('confiance des dossiers : fichier illisible', codeOf(loaded.error))
    return { version: 1, migrated: true, folders: [] }
  }

  #save(): void {
    try {
      this.#file.save(
        () => this.#data,
        (content) => this.#restore(content),
      )
      this.#unsaved = false
    } catch (error) {
      this.#unsaved = true
      log.warn('confiance des dossiers : non enregistrée', codeOf(error))
    }
  }

  /** Merges the list that could not be read at the start with the entries that were added since. */
  #restore(content: unknown): void {
    const { folders } = readTrustData(content)
    const isNew = ({ path }: TrustEntry) =>
      !this.#data.folders.some((entry) => samePath(entry.path, path, this.#platform))
    this.#data.folders.unshift(...folders.filter(isNew))
    this.#reduceBroadEntries()
    log.info('confiance des dossiers : liste relue')
  }

  /**
   * Saves a change that could not be saved before. Must be called at quit: otherwise a folder that the person removed
   * would be trusted again at the next start.
   */
  flush(): void {
    if (this.#unsaved) this.#save()
  }

  /** Adds a listener for every change of the list. Returns the function that removes it. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  #emit(): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener()
      } catch (error) {
        log.warn('confiance des dossiers : erreur d’un abonné', error)
      }
    }
  }

  /** Returns the current real paths, because a documents folder can be moved while the application runs. */
  #broadPlaces(): BroadPlaces {
    const real = (path: string) => this.#probe.realpath(path) ?? path
    const { home, others } = this.#broad
    return { home: home === undefined ? undefined : real(home), others: others.map(real) }
  }

  /** Limits entries for broad folders to the folder itself. Earlier versions trusted a whole home folder. */
  #reduceBroadEntries(): void {
    const places = this.#broadPlaces()
    for (const entry of this.#data.folders) {
      if (entry.exact || !coversOnlyItself(entry.path, places, this.#platform)) continue
      entry.exact = true
      this.#reduced.push(entry.path)
    }
    if (this.#reduced.length === 0) return
    this.#save()
    log.info('confiance des dossiers : entrées larges relues « ce dossier seulement »', this.#reduced.length)
  }

  /** Returns the broad folders whose entries were limited at this start. Later calls return none. */
  takeReduced(): string[] {
    const reduced = this.#reduced
    this.#reduced = []
    return reduced
  }

  /** Returns true when trust in that real path would not include its subfolders. */
  onlyItself(dir: string): boolean {
    return coversOnlyItself(dir, this.#broadPlaces(), this.#platform)
  }

  inspect(dir: string): TrustInspection {
    const platform = this.#platform
    const folder = this.#probe.realpath(dir)
    if (folder === undefined) {
      const unknown = { required: [dir], missing: [dir], outside: [], blocked: undefined }
      return { folder: dir, exists: false, trusted: false, ...unknown }
    }
    const found = findRepo(folder, this.#probe, platform)
    const repo = found && 'gitDir' in found ? found : undefined
    const blocked = found && 'reason' in found ? found : repo && this.#tooBroad(repo, folder)
    const { required, outside } = requiredPaths(folder, blocked ? undefined : repo, platform)
    const missing = missingTrust(required, this.#data.folders, platform)
    return { folder, exists: true, trusted: !blocked && missing.length === 0, required, missing, outside, blocked }
  }

  #tooBroad({ commonDir, gitDir }: GitLocation, folder: string): TrustBlock | undefined {
    const places = this.#broadPlaces()
    const path = [commonDir, gitDir].find(
      (dir) =>
        dir !== undefined &&
        !covers(folder, dir, this.#platform) &&
        tooBroadForGit(dir, folder, places, this.#platform),
    )
    return path === undefined ? undefined : { reason: 'broad', path }
  }

  isTrusted(dir: string): boolean {
    return this.inspect(dir).trusted
  }

  /**
   * Adds the paths that no entry covers, and returns how many. A path is trusted with its subfolders unless `exact`
   * returns true for it or it is a broad folder.
   */
  #add(paths: readonly string[], how: TrustOrigin, exact: (path: string) => boolean): number {
    const at = this.#now()
    const places = this.#broadPlaces()
    const entries = this.#data.folders
    let count = 0
    for (const path of paths) {
      if (missingTrust([path], entries, this.#platform).length === 0) continue
      const onlyItself = exact(path) || coversOnlyItself(path, places, this.#platform)
      entries.push({ path, at, how, ...(onlyItself && { exact: true }) })
      count++
    }
    entries.splice(0, Math.max(0, entries.length - MAX_TRUSTED))
    return count
  }

  /** Adds the missing paths of an inspection. A repository outside of the folder is trusted without its subfolders. */
  #addMissing({ folder, missing }: TrustInspection, how: TrustOrigin): void {
    const count = this.#add(missing, how, (path) => !samePath(path, folder, this.#platform))
    if (count === 0) return
    this.#save()
    log.info('confiance des dossiers : dossier ajouté', how, count)
    this.#emit()
  }

  /** Trusts a folder that the application made itself, without a question. */
  trust(dir: string, how: TrustOrigin): boolean {
    const found = this.inspect(dir)
    if (!found.exists || found.blocked) return false
    this.#addMissing(found, how)
    return true
  }

  /**
   * Records that the person trusts the folder, unless it or its repository has changed since the question was shown.
   */
  trustShown(shown: TrustInspection, how: TrustOrigin = 'question'): 'trusted' | 'changed' | 'missing' | 'blocked' {
    if (!shown.exists) return 'missing'
    if (shown.blocked) return 'blocked'
    const found = this.inspect(shown.folder)
    if (!found.exists) return 'missing'
    if (found.blocked) return 'blocked'
    const same = (a: readonly string[], b: readonly string[]) =>
      a.length === b.length && a.every((path, i) => samePath(path, b[i] ?? '', this.#platform))
    if (!same([found.folder], [shown.folder]) || !same(found.required, shown.required)) return 'changed'
    this.#addMissing(shown, how)
    return this.isTrusted(shown.folder) ? 'trusted' : 'changed'
  }

  get migrated(): boolean {
    return this.#data.migrated
  }

  markMigrated(): void {
    if (this.#data.migrated) return
    this.#data.migrated = true
    this.#save()
  }

  /**
   * Trusts the recent folders of an earlier version once, each without its subfolders. Returns those that were added.
   */
  migrate(recent: readonly string[]): string[] {
    if (this.#data.migrated) return []
    const places = this.#broadPlaces()
    const taken: string[] = []
    for (const dir of recent) {
      const { folder, exists, blocked, missing } = this.inspect(dir)
      if (!exists || blocked) continue
      if (isBroadFolder(folder, places, this.#platform)) {
        log.info('confiance des dossiers : dossier récent trop large, pas repris')
        continue
      }
      if (this.#add(missing, 'migration', () => true) > 0) taken.push(folder)
    }
    this.markMigrated()
    if (taken.length > 0) this.#emit()
    return taken
  }

  /** Returns the entries, oldest first. */
  list(): TrustEntry[] {
    return this.#data.folders.map((entry) => ({ ...entry }))
  }

  remove(entryPath: string): boolean {
    const kept = this.#data.folders.filter(({ path }) => path !== entryPath)
    if (kept.length === this.#data.folders.length) return false
    this.#data.folders = kept
    this.#save()
    log.info('confiance des dossiers : dossier retiré')
    this.#emit()
    return true
  }

  clear(): void {
    if (this.#data.folders.length === 0) return
    this.#data.folders = []
    this.#data.migrated = true
    this.#save()
    log.info('confiance des dossiers : liste vidée')
    this.#emit()
  }
}

const MAX_ATTEMPTS = 3

/**
 * Asks the person again if the repository changes during the question, up to three times. Returns true when the folder
 * is trusted. `ask` resolves true only when the person chose to trust.
 */
export async function askTrustShown(
  store: Pick<FolderTrust, 'inspect' | 'trustShown'>,
  folder: string,
  ask: (shown: TrustInspection) => Promise<boolean>,
  how: TrustOrigin = 'question',
): Promise<boolean> {
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const shown = store.inspect(folder)
    if (shown.trusted || !shown.exists) return shown.trusted
    const accepted = await ask(shown)
    if (!accepted || shown.blocked) return false
    const result = store.trustShown(shown, how)
    if (result !== 'changed') return result === 'trusted'
    log.warn('confiance des dossiers : le dépôt git a changé pendant la question, elle est reposée')
  }
  return false
}

/**
 * Migrates the recent folders at most once, even if the trust file was deleted since. Returns those that were added.
 */
export function migrateRecentFolders(
  store: Pick<FolderTrust, 'markMigrated' | 'migrate'>,
  settings: { migrated(): boolean; markMigrated(): void },
  recent: readonly string[],
): string[] {
  if (settings.migrated()) {
    store.markMigrated()
    return []
  }
  const taken = store.migrate(recent)
  settings.markMigrated()
  return taken
}
