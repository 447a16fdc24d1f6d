import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { log } from '../core/log.ts'
import { StateFile } from '../core/wholeFile.ts'
import { type InstallerChoices, type OnboardingRecord, readInstallerChoices, sanitizeRecord } from './record.ts'

/** What the welcome assistant remembers from one start to the next. */
export class OnboardingStore {
  readonly #file: StateFile
  #record: OnboardingRecord

  constructor(folder: string) {
    this.#file = new StateFile(join(folder, 'onboarding.json'))
    const loaded = this.#file.load()
    if ('error' in loaded) log.warn('assistant : état illisible, valeurs par défaut', loaded.error)
    this.#record = sanitizeRecord('content' in loaded ? loaded.content : undefined)
  }

  get(): OnboardingRecord {
    return this.#record
  }

  update(change: (record: OnboardingRecord) => OnboardingRecord): void {
    this.#record = sanitizeRecord(change(this.#record))
    try {
      this.#file.save(
        () => this.#record,
        // The file could not be read at the start. What was done since takes precedence over its content.
        (content) => {
          const before = sanitizeRecord(content)
          this.#record = {
            ...this.#record,
            seen: this.#record.seen || before.seen,
            finishedAt: this.#record.finishedAt ?? before.finishedAt,
            installerApplied: this.#record.installerApplied ?? before.installerApplied,
            steps: { ...before.steps, ...this.#record.steps },
          }
        },
      )
    } catch (error) {
      log.warn('assistant : état non enregistré', error)
    }
  }
}

/** Returns what the person chose in the installer, or nothing if there is no valid record of it. */
export function readInstallerFile(folder: string): InstallerChoices | undefined {
  try {
    return readInstallerChoices(JSON.parse(readFileSync(join(folder, 'installer.json'), 'utf8')))
  } catch {
    return undefined
  }
}
