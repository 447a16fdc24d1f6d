import { execFile } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'

import { steadyNow } from '../core/steadyClock.ts'

/** What a shell's terminal has to do with its end. */
interface EndingShell {
  readonly pid: number
  kill(): void
}

const KILL_AFTER_MS = 2000
const LOOK_AGAIN_MS = 40
const PS_TIMEOUT_MS = 2000
/** What all programs in one terminal have in common. On Linux, containers have terminals of the same names. */
const SHARED_COLUMN = process.platform === 'linux' ? 'sid=' : 'tty='

/** Hangs up on shells and on all that runs in their terminals. What ignores that is killed a moment later. */
export class ShellEnds {
  /** The process groups that were told to end, and may not have. */
  readonly #groups = new Set<number>()
  readonly #ends = new Set<Promise<void>>()

  end(shell: EndingShell): void {
    const ending = this.#hangUp(shell).finally(() => this.#ends.delete(ending))
    this.#ends.add(ending)
  }

  /** Settles when nothing is left of what was told to end. */
  async settled(): Promise<void> {
    await Promise.all(this.#ends)
  }

  /** For the last moment of the application, after which nobody could follow up. */
  killNow(): void {
    for (const group of this.#groups) signal(group, 'SIGKILL')
  }

  async #hangUp(shell: EndingShell): Promise<void> {
    if (process.platform === 'win32') {
      quietly(() => shell.kill())
      return
    }
    this.#groups.add(shell.pid)
    // Once the shell has gone, nothing tells any more what ran in its terminal.
    const groups = await groupsBeside(shell.pid)
    for (const group of groups) this.#groups.add(group)
    quietly(() => shell.kill())
    for (const group of groups) {
      signal(group, 'SIGHUP')
      // A stopped program hears of it only when it goes on.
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

/** False when nobody of that group is there, or none who would listen to us. */
function signal(group: number, name: NodeJS.Signals | 0): boolean {
  // These two would reach the application itself, or everybody.
  if (!(group > 1)) return false
  try {
    return process.kill(-group, name)
  } catch {
    return false
  }
}

/** The process groups in the terminal of that shell, its own among them. */
async function groupsBeside(shell: number): Promise<readonly number[]> {
  const { promise, resolve } = Promise.withResolvers<string>()
  const options = { timeout: PS_TIMEOUT_MS, encoding: 'utf8' } as const
  execFile('ps', ['-A', '-o', `pid=,pgid=,${SHARED_COLUMN}`], options, (error, output) => resolve(error ? '' : output))
  const rows = (await promise).split('\n').map((line) => line.trim().split(/\s+/))
  const shared = rows.find(([pid]) => Number(pid) === shell)?.[2]
  if (!shared || shared.startsWith('?')) return [shell]
  return [...new Set([shell, ...rows.filter((row) => row[2] === shared).map(([, group]) => Number(group))])]
}
