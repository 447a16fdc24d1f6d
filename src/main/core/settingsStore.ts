import { join } from 'node:path'
import { rememberFolder, sameFolder } from '../../shared/agent/codeFolders.ts'
import {
  defaultSettings,
  type SettingKey,
  type Settings,
  sanitizeSettings,
  updateSetting,
} from '../../shared/core/settings.ts'
import { log } from './log.ts'
import { StateFile } from './wholeFile.ts'

interface SetOptions {
  /** How long the write may be delayed. There is one timer, so the last change decides for all unwritten changes. */
  readonly delayMs?: number
  /** Doesn't notify the listeners. */
  readonly quiet?: boolean
}

type Listener = (settings: Settings, key: SettingKey) => void

/** The first delay before a file that another program holds is read again. Each further delay is twice as long. */
const HELD_PAUSE_MS = 1000

/** Freezes a value deeply. All readers share one record, and a change in place would not be validated or saved. */
function frozen<T>(value: T): T {
  if (typeof value === 'object' && value !== null) Object.values(Object.freeze(value)).forEach(frozen)
  return value
}

const isSameFolder = (a: string, b: string) => sameFolder(a, b, process.platform)

/** The current settings and their file. */
export class SettingsStore {
  readonly #file: StateFile
  readonly #listeners = new Set<Listener>()
  #onRestored: (keys: readonly SettingKey[]) => void = () => {}
  /** The keys that were set since the start. A settings file that is read late doesn't override them. */
  readonly #changed = new Set<SettingKey>()
  #settings: Settings
  #timer: NodeJS.Timeout | undefined
  /** The shortest delay before a save. An earlier save would replace a file that another program still holds. */
  #pauseMs = 0

  constructor(dir: string) {
    this.#file = new StateFile(join(dir, 'settings.json'))
    const loaded = this.#file.load()
    this.#settings = frozen('content' in loaded ? sanitizeSettings(loaded.content) : defaultSettings())
    if (!('error' in loaded)) return
    log.warn('réglages illisibles, valeurs par défaut', loaded.error)
    if (loaded.error instanceof SyntaxError) return
    this.#pauseMs = HELD_PAUSE_MS
    this.#saveIn(0)
  }

  get(): Settings {
    return this.#settings
  }

  /** Stores a value. An invalid one is replaced by the key's default. */
  set<Key extends SettingKey>(key: Key, value: Settings[Key], { delayMs = 0, quiet = false }: SetOptions = {}): void {
    this.#settings = frozen(updateSetting(this.#settings, key, value))
    this.#changed.add(key)
    this.#saveIn(delayMs)
    if (!quiet) this.#tell(key)
  }

  #saveIn(ms: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.flush(), Math.max(ms, this.#pauseMs))
  }

  #tell(key: SettingKey): void {
    // A listener may call `set` itself, so each one gets the record as it is at that moment.
    for (const listener of this.#listeners) listener(this.#settings, key)
  }

  onChange(listener: Listener): void {
    this.#listeners.add(listener)
  }

  /** Sets the callback for settings that could only be read after the start. It gets the keys whose values changed. */
  onRestored(listener: (keys: readonly SettingKey[]) => void): void {
    this.#onRestored = listener
  }

  /** Writes the settings without waiting for the delay. */
  flush(): void {
    clearTimeout(this.#timer)
    const restored: SettingKey[] = []
    try {
      this.#file.save(
        () => this.#settings,
        (content) => restored.push(...this.#restore(content)),
      )
      this.#pauseMs = 0
    } catch (error) {
      log.warn('réglages non enregistrés', error)
      this.#pauseMs *= 2
      if (this.#pauseMs > 0) this.#saveIn(0)
    }
    if (restored.length === 0) return
    for (const key of restored) this.#tell(key)
    this.#onRestored(restored)
  }

  /** Merges settings that could only be read after the start with the later changes. Returns the keys that changed. */
  #restore(content: unknown): SettingKey[] {
    const before = this.#settings
    // Without the settings, the window opened at a default place that the person did not choose.
    this.#changed.delete('window')
    const stored = sanitizeSettings(content)
    // With another salt, the ids under which the site stored the folders would be unknown.
    if (stored.codeSalt) this.#changed.delete('codeSalt')
    const changes = Object.fromEntries([...this.#changed].map((key) => [key, before[key]]))
    // A folder that was opened meanwhile is added to the stored list. It must not replace that list.
    const codeFolders = before.codeFolders.reduceRight<Settings['codeFolders']>(
      (list, { path, lastOpened }) => rememberFolder(list, path, lastOpened, isSameFolder),
      stored.codeFolders,
    )
    this.#settings = frozen({ ...stored, ...changes, codeFolders })
    log.info('réglages relus')
    const keys = Object.keys(before) as SettingKey[]
    return keys.filter((key) => JSON.stringify(before[key]) !== JSON.stringify(this.#settings[key]))
  }
}
