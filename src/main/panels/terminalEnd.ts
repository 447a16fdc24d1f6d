import { execFile } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'

import { steadyNow } from '../core/steadyClock.ts'

/** The part of a shell's terminal that is needed to end the shell. */
interface EndingShell {
  readonly pid: number
  kill(): void
}

const KILL_AFTER_MS = 2000
const LOOK_AGAIN_MS = 40
const PS_TIMEOUT_MS = 2000
/**
 * The column of `ps` that all processes of one terminal share. On Linux this is the session, because terminals in
 * containers can have the same names.
 */
const SHARED_COLUMN = process.platform === 'linux' ? 'sid=' : 'tty='

/** Ends shells and everything that runs in their terminals. Kills the processes that ignore the hang-up signal. */
export class ShellEnds {
  /** The process groups that are being ended and may still run. */
  readonly #groups = new Set<number>()
  readonly #ends = new Set<Promise<void>>()

  end(shell: EndingShell): void {
    const ending = this.#hangUp(shell).finally(() => this.#ends.delete(ending))
    this.#ends.add(ending)
  }

  get running(): boolean {
    return this.#ends.size > 0
  }

  /** Resolves when all these processes have exited or were killed. */
  async settled(): Promise<void> {
    await Promise.all(this.#ends)
  }

  /** Kills the remaining processes immediately, because the application exits right after this call. */
  killNow(): void {
    for (const group of this.#groups) signal(group, 'SIGKILL')
  }

  async #hangUp(shell: EndingShell): Promise<void> {
    if (process.platform === 'win32') {
      quietly(() => shell.kill())
      return
    }
    this.#groups.add(shell.pid)
    // The other processes must be listed before the shell ends. Afterwards nothing shows which terminal they were in.
    const groups = await groupsBeside(shell.pid)
    for (const group of groups) this.#groups.add(group)
    quietly(() => shell.kill())
    for (const group of groups) {
      signal(group, 'SIGHUP')
      // A suspended program handles the hang-up signal only after it continues.
      signal(group, 'SIGCONT')
    }
    for (const end = steadyNow() + KILL_AFTER_MS; groups.some((group) => signal(group, 0)); await wait(LOOK_AGAIN_MS)) {
      if (steadyNow() < end) continue
      for (const group of groups) signal(group, 'SIGKILL')
      break
    }
    for (const group of groups) this.#groups.delete(group)
  }
}

function quietly(run: () => void): void {
  try {
    run()
  } catch {}
}

/** Sends a signal to a process group. Returns false if the group has ended or the system doesn't allow the signal. */
function signal(group: number, name: NodeJS.Signals | 0): boolean {
  // Group 0 would be the application's own group, and group 1 would mean all processes.
  if (!(group > 1)) return false
  try {
    return process.kill(-group, name)
  } catch {
    return false
  }
}

/** Returns the process groups in the shell's terminal, including the shell's own group. */
async function groupsBeside(shell: number): Promise<readonly number[]> {
  const { promise, resolve } = Promise.withResolvers<string>()
  const options = { timeout: PS_TIMEOUT_MS, encoding: 'utf8' } as const
  execFile('ps', ['-A', '-o', `pid=,pgid=,${SHARED_COLUMN}`], options, (error, output) => resolve(error ? '' : output))
  const rows = (await promise).split('\n').map((line) => line.trim().split(/\s+/))
  const shared = rows.find(([pid]) => Number(pid) === shell)?.[2]
  if (!shared || shared.startsWith('?')) return [shell]
  return [...new Set([shell, ...rows.filter((row) => row[2] === shared).map(([, group]) => Number(group))])]
}
