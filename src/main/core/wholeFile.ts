import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { steadyNow } from './steadyClock.ts'

interface WholeFileOptions {
  /** The permissions of the file, whatever the process's `umask` is. */
  readonly mode?: number
  /** The temporary file that is written first. It needs a unique name if several processes may write the file. */
  readonly beside?: string
  /** Moves the temporary file into place. It is called again while another program holds the old file. */
  place?(from: string, to: string): void
  /** The delays before each further attempt to move the file into place. */
  readonly pausesMs?: readonly number[]
}

const REFUSALS = ['EPERM', 'EACCES', 'EBUSY']

/** Returns true when the system refused to change a file, on Windows perhaps only while another program has it open. */
export function isRefusal(error: unknown): boolean {
  return error instanceof Error && 'code' in error && REFUSALS.includes(String(error.code))
}

/** Blocks this thread, with a busy loop where Electron forbids its main thread to sleep. */
function pause(ms: number): void {
  const end = steadyNow() + ms
  try {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
  } catch {
    while (steadyNow() < end);
  }
}

const PAUSES_MS = [10, 30, 60, 100, 200]

/** Retries after each delay while the system refuses: a virus scanner or a backup may hold a file for a moment. */
export function patiently(work: () => void, pausesMs: readonly number[] = PAUSES_MS): void {
  for (const ms of pausesMs) {
    try {
      work()
      return
    } catch (error) {
      if (!isRefusal(error)) throw error
    }
    pause(ms)
  }
  work()
}

/**
 * Writes a file atomically: whatever ends the process or the power, either the old or the new content is complete.
 * Without the flush, a file system may keep the rename and lose the content.
 */
export function writeWhole(file: string, data: string | Uint8Array, options: WholeFileOptions = {}): void {
  const { mode, beside = `${file}.tmp`, place = renameSync, pausesMs } = options
  mkdirSync(dirname(file), { recursive: true })
  try {
    writeFileSync(beside, data, { flush: true, ...(mode === undefined ? {} : { mode }) })
    if (mode !== undefined && process.platform !== 'win32') chmodSync(beside, mode)
    patiently(() => place(beside, file), pausesMs)
  } catch (error) {
    rmSync(beside, { force: true })
    throw error
  }
}

/**
 * Returns the path of the temporary file for one write. `id` has 8 or 12 hexadecimal digits and is unique for each
 * write. The code that stops a writing process can tell from it which file to remove.
 */
export function besideOf(file: string, id: string): string {
  return `${file}.kivo-${id}.tmp`
}

const BESIDE = /\.kivo-(?:[0-9a-f]{8}|[0-9a-f]{12})\.tmp$/
/** The age at which a temporary file counts as left behind by a killed process. A write takes only moments. */
const LEFT_AFTER_MS = 600_000

/** Removes the temporary files that interrupted writes of these files left behind. */
export async function sweepBeside(files: readonly string[]): Promise<void> {
  const written = new Set(files)
  for (const folder of new Set(files.map((file) => dirname(file)))) {
    for (const name of await readdir(folder).catch(() => [])) {
      if (!BESIDE.test(name) || !written.has(join(folder, name.replace(BESIDE, '')))) continue
      const left = join(folder, name)
      const info = await lstat(left).catch(() => undefined)
      if (info?.isFile() && Date.now() - info.mtimeMs > LEFT_AFTER_MS) await rm(left, { force: true }).catch(() => {})
    }
  }
}

function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT'
}

/** What a state file held: its content, nothing because the file is missing, or the error that prevented reading it. */
type LoadedState = { readonly content: unknown } | { readonly missing: true } | { readonly error: unknown }

/** How long the start waits for a file that a virus scanner or a backup may hold for a moment. */
const HELD_MS = 300
const LOOK_AGAIN_MS = 20

/** A JSON file with a part of the application's state, which only the application writes. */
export class StateFile {
  readonly #file: string
  readonly #indent: number
  #unread = false

  constructor(file: string, indent = 2) {
    this.#file = file
    this.#indent = indent
  }

  /** True while the file may hold a state that could not be read yet. */
  get unread(): boolean {
    return this.#unread
  }

  load(patienceMs = HELD_MS): LoadedState {
    const end = steadyNow() + patienceMs
    for (;;) {
      this.#unread = false
      try {
        return { content: JSON.parse(readFileSync(this.#file, 'utf8')) }
      } catch (error) {
        if (isMissing(error)) return { missing: true }
        this.#unread = true
        if (error instanceof SyntaxError || steadyNow() >= end) return { error }
      }
      pause(LOOK_AGAIN_MS)
    }
  }

  /**
   * Writes the state, or throws. If the file could not be read before, it is read once more, because another program
   * may have held it only for a moment. `late` then gets its content and merges the changes made since. If the file is
   * still unreadable, it is renamed and kept.
   */
  save(state: () => unknown, late: (content: unknown) => void): void {
    if (this.#unread) {
      const again = this.load(0)
      if ('content' in again) late(again.content)
      if ('error' in again) renameSync(this.#file, `${this.#file}.unreadable`)
      this.#unread = false
    }
    writeWhole(this.#file, `${JSON.stringify(state(), null, this.#indent)}\n`)
  }
}
