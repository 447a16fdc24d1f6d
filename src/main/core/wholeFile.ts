import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { steadyNow } from './steadyClock.ts'

interface WholeFileOptions {
  /** The rights that the file gets, whatever the process takes from new files. */
  readonly mode?: number
  /** Where it is written first: a name of its own where several processes may write the file. */
  readonly beside?: string
  /** Puts it in its place. Called again while another program holds the old file. */
  place?(from: string, to: string): void
  /** How long to wait before each further try to put it in its place. */
  readonly pausesMs?: readonly number[]
}

const REFUSALS = ['EPERM', 'EACCES', 'EBUSY']

/** Whether the system refused to change a file: for good, or as long as another program has it open, as on Windows. */
export function isRefusal(error: unknown): boolean {
  return error instanceof Error && 'code' in error && REFUSALS.includes(String(error.code))
}

/** Blocks this thread, busily where the platform lets no main thread sleep. */
function pause(ms: number): void {
  const end = steadyNow() + ms
  try {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
  } catch {
    while (steadyNow() < end);
  }
}

const PAUSES_MS = [10, 30, 60, 100, 200]

/** Tries again after each pause while the system refuses: a virus scanner or a backup holds a file for a moment. */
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
 * Writes a file so that the former one or the new one is there whole, whatever ends the process or the power on the way.
 * Without the flush a file system may keep the rename and lose the content.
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
 * Where a file's new content is written first, by a name that no other write has: `id` is 8 or 12 hexadecimal digits. Whoever
 * ends the writing process early knows by it what to remove.
 */
export function besideOf(file: string, id: string): string {
  return `${file}.kivo-${id}.tmp`
}

const BESIDE = /\.kivo-(?:[0-9a-f]{8}|[0-9a-f]{12})\.tmp$/
/** A write takes moments; whatever is older belongs to a process that was killed on the way. */
const LEFT_AFTER_MS = 600_000

/** Removes what earlier writes of these files left beside them. */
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

/** What a state file held: its content, nothing because there was none, or why it could not be read. */
type LoadedState = { readonly content: unknown } | { readonly missing: true } | { readonly error: unknown }

/** A virus scanner or a backup may hold a file for a moment. The start waits that long for its content. */
const HELD_MS = 300
const LOOK_AGAIN_MS = 20

/** One JSON file with a part of the application's state. Nobody else writes it. */
export class StateFile {
  readonly #file: string
  #unread = false

  constructor(file: string) {
    this.#file = file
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
   * Writes the state, or throws. A file that could not be read is read once more before it is replaced, for another program
   * may have held it for a moment: `late` is then given its content, to put the changes made since on top. One that still
   * does not read is set aside.
   */
  save(state: () => unknown, late: (content: unknown) => void): void {
    if (this.#unread) {
      const again = this.load(0)
      if ('content' in again) late(again.content)
      if ('error' in again) renameSync(this.#file, `${this.#file}.unreadable`)
      this.#unread = false
    }
    writeWhole(this.#file, `${JSON.stringify(state(), null, 2)}\n`)
  }
}
