import { join } from 'node:path'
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
  /** How long the file may wait. There is one timer: the last change decides for all that are not yet written. */
  readonly delayMs?: number
  /** The listeners are not told. */
  readonly quiet?: boolean
}

type Listener = (settings: Settings, key: SettingKey) => void

/** The first pause before a file that another program holds is read again. Each further one is twice as long. */
const HELD_PAUSE_MS = 1000

/** Every reader holds the same record, so a change in place would reach them all without being checked or saved. */
function frozen<T>(value: T): T {
  if (typeof value === 'object' && value !== null) Object.values(Object.freeze(value)).forEach(frozen)
  return value
}

/** The one live record of the settings, and its file. */
export class SettingsStore {
  readonly #file: StateFile
  readonly #listeners = new Set<Listener>()
  #onRestored: (keys: readonly SettingKey[]) => void = () => {}
  /** The keys that were set since the start. */
  readonly #changed = new Set<SettingKey>()
  #settings: Settings
  #timer: NodeJS.Timeout | undefined
  /** The shortest time before a save. An early one would replace a file that another program still holds. */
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

  /** A value that the record refuses becomes the key's default. */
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
    // A listener may set again: those after it must not be left with the record from before.
    for (const listener of this.#listeners) listener(this.#settings, key)
  }

  onChange(listener: Listener): void {
    this.#listeners.add(listener)
  }

  /** Calls it when settings that could not be read at the start are back, with the keys that have another value now. */
  onRestored(listener: (keys: readonly SettingKey[]) => void): void {
    this.#onRestored = listener
  }

  /** Writes now. */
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

  /** Takes back the settings that could not be read at the start, but for what was changed since. Gives the keys that differ. */
  #restore(content: unknown): SettingKey[] {
    const before = this.#settings
    // Without the settings the window opened at a place that nobody chose.
    this.#changed.delete('window')
    const changes = Object.fromEntries([...this.#changed].map((key) => [key, before[key]]))
    this.#settings = frozen({ ...sanitizeSettings(content), ...changes })
    log.info('réglages relus')
    const keys = Object.keys(before) as SettingKey[]
    return keys.filter((key) => JSON.stringify(before[key]) !== JSON.stringify(this.#settings[key]))
  }
}
