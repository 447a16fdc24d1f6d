import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { regExportArgs, regExportText } from '../../shared/core/regExport.ts'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { Environment } from '../core/findPrograms.ts'
import { exportedKey, REG_TIMEOUT_MS, runReg } from '../core/regExe.ts'
import { runProgram } from '../core/runProgram.ts'
import {
  EXPLORER_MENU_KEYS,
  type ExplorerMenuStatus,
  explorerMenuRemoveArgs,
  explorerMenuWriteArgs,
  statusFrom,
} from './explorerMenuEntries.ts'

/** The exit codes of the installer's switch for the entries. */
const EXPLORER_MENU_EXIT = { done: 0, skipped: 11, failed: 30 } as const

const REG_MAX_BYTES = 65_536
const FOLDER_PREFIX = 'kivo-desktop-reg-'
const EXPORT_FILE = 'cle.reg'

/** Access to the person's registry through `reg.exe`. */
interface RegPort {
  /** Returns an export of that key and everything below it, or null when that fails. */
  read(key: string): Promise<string | null>
  /** Runs `reg.exe` and returns true when it succeeded. */
  run(args: readonly string[]): Promise<boolean>
}

/** Blocking access to the person's registry, for a process that does nothing else. */
interface RegPortSync {
  read(key: string): string | null
  run(args: readonly string[]): boolean
}

export const regPort: RegPort = {
  async read(key) {
    let folder: string | undefined
    try {
      folder = await mkdtemp(join(tmpdir(), FOLDER_PREFIX))
      const file = join(folder, EXPORT_FILE)
      return (await regPort.run(regExportArgs(key, file))) ? regExportText(await readFile(file)) : null
    } catch {
      return null
    } finally {
      if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {})
    }
  },
  async run(args) {
    const limits = { timeoutMs: REG_TIMEOUT_MS, maxBytes: REG_MAX_BYTES }
    return (await runProgram(windowsSystemExe('reg.exe'), args, limits)).code === 0
  },
}

export const regPortSync: RegPortSync = {
  read: (key) => exportedKey(key, FOLDER_PREFIX, EXPORT_FILE),
  run: runReg,
}

/** Returns true if this application can have entries. The portable build has no fixed place that they could name. */
export function explorerMenuAvailable(platform: string, packaged: boolean, environment: Environment): boolean {
  return platform === 'win32' && packaged && !environment.PORTABLE_EXECUTABLE_FILE
}

/** Writes or removes the entries. Returns true if the registry is then as wanted. */
function applyExplorerMenuSync(port: RegPortSync, on: boolean, exe: string, lang: Lang): boolean {
  if (on && !explorerMenuWriteArgs(exe, lang).every((args) => port.run(args))) return false
  if (!on) for (const args of explorerMenuRemoveArgs) port.run(args)
  const status = statusFrom(
    EXPLORER_MENU_KEYS.map((key) => port.read(key)),
    exe,
    lang,
  )
  return status === (on ? 'current' : 'absent')
}

interface ExplorerMenuSetup {
  readonly available: boolean
  readonly exe: string
  readonly lang: Lang
  readonly port?: RegPortSync
}

/** Does what the installer's switch asks for and returns the exit code. */
export function runExplorerMenuSetup(on: boolean, { available, exe, lang, port = regPortSync }: ExplorerMenuSetup) {
  if (!available) return EXPLORER_MENU_EXIT.skipped
  return applyExplorerMenuSync(port, on, exe, lang) ? EXPLORER_MENU_EXIT.done : EXPLORER_MENU_EXIT.failed
}

interface ExplorerMenuDeps {
  readonly port: RegPort
  /** The application's executable, which the entries start. */
  readonly exe: string
  readonly lang: Lang
}

/** Keeps the entries as the person wants them, and up to date with the application's place and language. */
export class ExplorerMenu {
  readonly #deps: ExplorerMenuDeps
  #status: ExplorerMenuStatus | undefined
  /** Resolves when the last request has ended. The next one waits for it. */
  #tail: Promise<unknown> = Promise.resolve()

  constructor(deps: ExplorerMenuDeps) {
    this.#deps = deps
  }

  /** Whether the person has the entries, according to the last read. */
  get value(): 'unknown' | 'off' | 'on' {
    if (!this.#status) return 'unknown'
    return this.#status === 'absent' ? 'off' : 'on'
  }

  /** Writes or removes the entries. Resolves true if the registry is then as wanted. */
  set(on: boolean): Promise<boolean> {
    return this.#serial(async () => {
      if (on) await this.#write()
      else for (const args of explorerMenuRemoveArgs) await this.#deps.port.run(args)
      return (await this.#read()) === (on ? 'current' : 'absent')
    })
  }

  /** Updates outdated entries at the start. Adds none if the person has none. */
  sync(): Promise<'absent' | 'current' | 'rewritten' | 'failed'> {
    return this.#serial(async () => {
      const status = await this.#read()
      if (status !== 'outdated') return status
      await this.#write()
      return (await this.#read()) === 'current' ? 'rewritten' : 'failed'
    })
  }

  async #write(): Promise<void> {
    const { port, exe, lang } = this.#deps
    for (const args of explorerMenuWriteArgs(exe, lang)) if (!(await port.run(args))) return
  }

  async #read(): Promise<ExplorerMenuStatus> {
    const { port, exe, lang } = this.#deps
    this.#status = statusFrom(await Promise.all(EXPLORER_MENU_KEYS.map((key) => port.read(key))), exe, lang)
    return this.#status
  }

  #serial<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.#tail.then(work)
    this.#tail = done.catch(() => {})
    return done
  }
}
