import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  defaultSettings,
  type SettingKey,
  type Settings,
  sanitizeSettings,
  updateSetting,
} from '../../shared/core/settings.ts'
import { log } from './log.ts'

export interface SetOptions {
  /** How long the file may wait. There is one timer: the last change decides for all that are not yet written. */
  readonly delayMs?: number
  /** The listeners are not told. */
  readonly quiet?: boolean
}

type Listener = (settings: Settings, key: SettingKey) => void

function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT'
}

/** Every reader holds the same record, so a change in place would reach them all without being checked or saved. */
function frozen<T>(value: T): T {
  if (typeof value === 'object' && value !== null) Object.values(Object.freeze(value)).forEach(frozen)
  return value
}

/** The one live record of the settings and its file, which is always replaced whole. */
export class SettingsStore {
  readonly #dir: string
  readonly #file: string
  readonly #listeners = new Set<Listener>()
  #settings: Settings
  #unreadable = false
  #timer: NodeJS.Timeout | undefined

  constructor(dir: string) {
    this.#dir = dir
    this.#file = join(dir, 'settings.json')
    this.#settings = frozen(this.#load())
  }

  #load(): Settings {
    try {
      return sanitizeSettings(JSON.parse(readFileSync(this.#file, 'utf8')))
    } catch (error) {
      if (!isMissing(error)) {
        this.#unreadable = true
        log.warn('réglages illisibles, valeurs par défaut', error)
      }
      return defaultSettings()
    }
  }

  get(): Settings {
    return this.#settings
  }

  /** A value that the record refuses becomes the key's default. */
  set<Key extends SettingKey>(key: Key, value: Settings[Key], { delayMs = 0, quiet = false }: SetOptions = {}): void {
    this.#settings = frozen(updateSetting(this.#settings, key, value))
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.flush(), delayMs)
    if (quiet) return
    // A listener may set again: those after it must not be left with the record from before.
    for (const listener of this.#listeners) listener(this.#settings, key)
  }

  onChange(listener: Listener): void {
    this.#listeners.add(listener)
  }

  /** Writes now. A process that ends on the way leaves the former file or the new one, never half of one. */
  flush(): void {
    clearTimeout(this.#timer)
    const next = `${this.#file}.tmp`
    try {
      mkdirSync(this.#dir, { recursive: true })
      writeFileSync(next, `${JSON.stringify(this.#settings, null, 2)}\n`)
      this.#setUnreadableAside()
      renameSync(next, this.#file)
    } catch (error) {
      log.warn('réglages non enregistrés', error)
    }
  }

  /** A file that another program held at start may be sound: the defaults must not take its place for good. */
  #setUnreadableAside(): void {
    if (!this.#unreadable) return
    try {
      renameSync(this.#file, `${this.#file}.unreadable`)
    } catch (error) {
      if (!isMissing(error)) throw error
    }
    this.#unreadable = false
  }
}
