import { randomBytes } from 'node:crypto'
import type { IPty } from '@lydell/node-pty'
import { clamp, toNumber } from '../../shared/core/payload.ts'
import { PanelError } from '../../shared/panels/contract.ts'
import { type ListedTerminal, MAX_TERMINALS_PER_CONN, type TerminalInfo } from '../../shared/panels/terminal.ts'
import { log } from '../core/log.ts'
import { ShellEnds } from './terminalEnd.ts'
import { isPtyRefused, loadPty, type PtyModule, verifyPtyFiles } from './terminalModule.ts'
import { TerminalReplay } from './terminalReplay.ts'
import { defaultShell, freshTerminalEnv, type Shell } from './terminalShell.ts'

interface TerminalsDeps {
  /** The resources folder of an installed application; undefined during development. */
  readonly resourcesPath: string | undefined
  readonly appPath?: string
  /** The version of the application, which shells get in their environment. */
  readonly appVersion: string
  onData(connId: string, id: string, text: string): void
  onExit(connId: string, id: string, code: number | null): void
}

const BATCH_MS = 8
/** How long a terminal keeps its temporary size, so that its program notices the change even on a busy machine. */
const RESIZED_MS = 300
const MAX_INPUT = 1024 * 1024

const COLS = { least: 2, most: 1000, usual: 80 }
const ROWS = { least: 1, most: 500, usual: 24 }

const PTY_INTEGRITY_MESSAGE =
  'Le terminal est coupé : des fichiers du terminal de Kivo Desktop ont été modifiés depuis son installation. Réinstallez Kivo Desktop.'
const UNAVAILABLE = 'Le terminal n’est pas disponible sur ce système.'

interface TerminalEntry {
  readonly id: string
  connId: string
  readonly pty: IPty
  readonly title: string
  readonly replay: TerminalReplay
  exited: boolean
  exitCode: number | null
  /** The output that was not sent to the views yet. */
  pending: string
  batch: NodeJS.Timeout | undefined
  cols: number
  rows: number
}

function clampInt(value: unknown, { least, most, usual }: typeof COLS): number {
  const number = Math.trunc(toNumber(value))
  return Number.isFinite(number) ? clamp(number, least, most) : usual
}

const infoOf = ({ id, title, exited, exitCode }: TerminalEntry): TerminalInfo => ({ id, title, exited, exitCode })

/** The shells of all agent connections. They keep running when the views that show them are closed. */
export class Terminals {
  readonly #deps: TerminalsDeps
  readonly #entries = new Map<string, TerminalEntry>()
  /** How many shells were started in each connection. The next shell's title contains the next number. */
  readonly #started = new Map<string, number>()
  readonly #ends = new ShellEnds()

  constructor(deps: TerminalsDeps) {
    this.#deps = deps
  }

  available(): { readonly ok: true } | { readonly ok: false; readonly message: string } {
    if (loadPty(this.#deps.resourcesPath, this.#deps.appPath)) return { ok: true }
    return { ok: false, message: isPtyRefused() ? PTY_INTEGRITY_MESSAGE : UNAVAILABLE }
  }

  #of(connId: string): TerminalEntry[] {
    return [...this.#entries.values()].filter((entry) => entry.connId === connId)
  }

  #entry(connId: string, id: unknown): TerminalEntry | undefined {
    const entry = typeof id === 'string' ? this.#entries.get(id) : undefined
    return entry?.connId === connId ? entry : undefined
  }

  #live(connId: string, id: unknown): TerminalEntry | undefined {
    const entry = this.#entry(connId, id)
    return entry?.exited === false ? entry : undefined
  }

  list(connId: string): TerminalInfo[] {
    return this.#of(connId).map(infoOf)
  }

  /** Returns the connection's terminals with their latest output, which must not be sent to the same view again. */
  listWithReplay(connId: string): ListedTerminal[] {
    return this.#of(connId).map((entry) => {
      const { cols, rows } = entry
      return { ...infoOf(entry), replay: this.replay(connId, entry.id), cols, rows }
    })
  }

  replay(connId: string, id: string): string {
    const entry = this.#entry(connId, id)
    if (!entry) return ''
    this.#send(entry)
    if (entry.replay.lacksScreen) this.#haveRedrawn(entry)
    return entry.replay.text
  }

  /** Makes a full-screen program draw its whole screen again, which it only does when the terminal's size changes. */
  #haveRedrawn(entry: TerminalEntry): void {
    const { id, cols, rows } = entry
    if (entry.exited) return
    attempt(() => entry.pty.resize(cols, rows > 1 ? rows - 1 : rows + 1))
    setTimeout(() => this.resize(entry.connId, id, entry.cols, entry.rows), RESIZED_MS).unref()
  }

  create(connId: string, folder: string, cols: unknown, rows: unknown): TerminalInfo {
    const { appPath, appVersion, resourcesPath } = this.#deps
    const availability = this.available()
    const pty = loadPty(resourcesPath, appPath)
    if (!availability.ok || !pty) throw new PanelError(availability.ok ? UNAVAILABLE : availability.message)
    if (this.#of(connId).filter(({ exited }) => !exited).length >= MAX_TERMINALS_PER_CONN) {
      throw new PanelError('Trop de terminaux ouverts : fermez-en un.')
    }
    const check = resourcesPath === undefined ? undefined : verifyPtyFiles(resourcesPath, appPath)
    if (check?.ok === false) {
      log.warn('terminal : shell refusé, les fichiers du module ont changé', check.reason)
      throw new PanelError(PTY_INTEGRITY_MESSAGE)
    }
    const shell = defaultShell()
    const number = (this.#started.get(connId) ?? 0) + 1
    this.#started.set(connId, number)
    const size = { cols: clampInt(cols, COLS), rows: clampInt(rows, ROWS) }
    const entry: TerminalEntry = {
      id: `t_${randomBytes(8).toString('hex')}`,
      connId,
      pty: start(pty, shell, { ...size, cwd: folder, env: freshTerminalEnv(appVersion) }),
      title: `${shell.name} ${number}`,
      replay: new TerminalReplay(),
      exited: false,
      exitCode: null,
      pending: '',
      batch: undefined,
      ...size,
    }
    this.#entries.set(entry.id, entry)
    log.info('terminal démarré', entry.id.slice(0, 6), entry.pty.pid)
    entry.pty.onData((text) => this.#onOutput(entry, text))
    entry.pty.onExit(({ exitCode }) => this.#onExit(entry, exitCode))
    return infoOf(entry)
  }

  #onOutput(entry: TerminalEntry, text: string): void {
    if (!this.#entries.has(entry.id)) return
    entry.replay.add(text)
    entry.pending += text
    entry.batch ??= setTimeout(() => this.#send(entry), BATCH_MS)
  }

  #send(entry: TerminalEntry): void {
    clearTimeout(entry.batch)
    entry.batch = undefined
    const text = entry.pending
    entry.pending = ''
    if (text !== '') this.#deps.onData(entry.connId, entry.id, text)
  }

  #onExit(entry: TerminalEntry, code: unknown): void {
    entry.exited = true
    entry.exitCode = typeof code === 'number' ? code : null
    this.#send(entry)
    log.info('terminal arrêté', entry.id.slice(0, 6), entry.exitCode)
    this.#deps.onExit(entry.connId, entry.id, entry.exitCode)
  }

  write(connId: string, id: unknown, data: unknown): void {
    if (typeof data !== 'string' || data === '' || data.length > MAX_INPUT) return
    attempt(() => this.#live(connId, id)?.pty.write(data))
  }

  resize(connId: string, id: unknown, cols: unknown, rows: unknown): void {
    const entry = this.#live(connId, id)
    if (!entry) return
    entry.cols = clampInt(cols, COLS)
    entry.rows = clampInt(rows, ROWS)
    attempt(() => entry.pty.resize(entry.cols, entry.rows))
  }

  /** Pauses or continues the output of a shell. */
  hold(connId: string, id: string, on: boolean): void {
    const entry = this.#live(connId, id)
    if (entry) attempt(() => (on ? entry.pty.pause() : entry.pty.resume()))
  }

  /**
   * Returns true while the shell's process exists. Its output must not be paused after that, or the last part is lost.
   */
  isRunning(connId: string, id: string): boolean {
    const entry = this.#live(connId, id)
    if (!entry) return false
    try {
      return process.kill(entry.pty.pid, 0)
    } catch {
      return false
    }
  }

  close(connId: string, id: unknown): void {
    const entry = this.#entry(connId, id)
    if (entry) this.#remove(entry)
  }

  #remove(entry: TerminalEntry): void {
    this.#entries.delete(entry.id)
    clearTimeout(entry.batch)
    entry.batch = undefined
    entry.pending = ''
    if (entry.exited) return
    // A paused shell can't end while it still has output to write.
    attempt(() => entry.pty.resume())
    this.#ends.end(entry.pty)
  }

  move(from: string, to: string): void {
    for (const entry of this.#of(from)) entry.connId = to
    this.#started.set(to, Math.max(this.#started.get(from) ?? 0, this.#started.get(to) ?? 0))
    this.#started.delete(from)
  }

  closeConn(connId: string): void {
    for (const entry of this.#of(connId)) this.#remove(entry)
    this.#started.delete(connId)
  }

  closeAll(): void {
    for (const entry of [...this.#entries.values()]) this.#remove(entry)
    this.#started.clear()
  }

  /** True while a shell runs, or while processes of a closed terminal still end. */
  get running(): boolean {
    return this.#ends.running || [...this.#entries.values()].some(({ exited }) => !exited)
  }

  /** Closes all terminals. Resolves when their processes have ended or were killed. */
  endAll(): Promise<void> {
    this.closeAll()
    return this.#ends.settled()
  }

  /**
   * Closes all terminals and kills their shells immediately, because the application exits right after this call.
   * Programs in the background of a shell may keep running. `closeAll` and `endAll` also end those.
   */
  killNow(): void {
    this.closeAll()
    this.#ends.killNow()
  }
}

/** Runs an operation on a shell. Ignores errors, because they mean that the shell has just ended. */
function attempt(run: () => void): void {
  try {
    run()
  } catch {}
}

function start(
  pty: PtyModule,
  { file, args }: Shell,
  options: { cols: number; rows: number; cwd: string; env: Record<string, string> },
): IPty {
  try {
    return pty.spawn(file, [...args], { name: 'xterm-256color', ...options })
  } catch (error) {
    log.warn('terminal : shell non démarré', String(error).slice(0, 200))
    throw new PanelError('Le terminal n’a pas pu démarrer.')
  }
}
