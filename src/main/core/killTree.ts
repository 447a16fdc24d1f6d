import { type ChildProcess, execFile, execFileSync } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'

/** How a child must be started for `killTree`: as the head of a process group. On Windows it gets no console window. */
export const CHILD_OPTIONS = { windowsHide: true, detached: process.platform !== 'win32' } as const

const KILL_AFTER_MS = 2_000
const TASKKILL_TIMEOUT_MS = 5_000
/**
 * After its exit: for its last output, which a process that it left behind may hold back for ever, and for that process to
 * obey before it is killed.
 */
const DRAIN_MS = 250

/** The children that were already asked to end. */
const asked = new WeakSet<ChildProcess>()

/**
 * Ends a child with all that it started: it is asked first, and killed when it does not obey.
 * `sync` is for the last moments of the application, after which nobody could follow up.
 */
export function killTree(child: ChildProcess, sync = false): void {
  if (hasEnded(child)) return
  if (process.platform === 'win32') {
    taskkill(child, sync)
    return
  }
  if (sync) {
    // Whoever ignored the first request would outlive the application.
    signalGroup(child, asked.has(child) ? 'SIGKILL' : 'SIGTERM')
    return
  }
  asked.add(child)
  signalGroup(child, 'SIGTERM')
  // Also when the child itself has obeyed by then: what it started may not have.
  setTimeout(() => signalGroup(child, 'SIGKILL'), KILL_AFTER_MS).unref()
}

/** Ends a child with all that it started, without asking first. */
export function killTreeNow(child: ChildProcess): void {
  if (hasEnded(child)) return
  if (process.platform === 'win32') taskkill(child, false)
  else signalGroup(child, 'SIGKILL')
}

/** Signals what a child that has ended left behind in its group. False when nothing is left, or nobody can tell. */
export function signalRest({ pid }: ChildProcess, signal: NodeJS.Signals): boolean {
  if (pid === undefined || process.platform === 'win32') return false
  try {
    return process.kill(-pid, signal)
  } catch {
    return false
  }
}

/** Tells the end of a child once its last output was read and nothing that it started is left. */
export function onGone(child: ChildProcess, gone: (code: number | null) => void): void {
  const closed = Promise.withResolvers<void>()
  child.on('close', () => closed.resolve())
  child.on('exit', async (code) => {
    const leavesRest = signalRest(child, 'SIGTERM')
    await (leavesRest ? wait(DRAIN_MS) : Promise.race([closed.promise, wait(DRAIN_MS)]))
    signalRest(child, 'SIGKILL')
    gone(code)
  })
}

export function hasEnded(child: ChildProcess): boolean {
  return child.pid === undefined || child.exitCode !== null || child.signalCode !== null
}

function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    process.kill(-Number(child.pid), signal)
  } catch {
    child.kill(signal)
  }
}

function taskkill(child: ChildProcess, sync: boolean): void {
  const file = windowsSystemExe('taskkill.exe')
  const args = ['/PID', String(child.pid), '/T', '/F']
  const options = { windowsHide: true, timeout: TASKKILL_TIMEOUT_MS } as const
  if (!sync) {
    execFile(file, args, options, () => {})
    return
  }
  try {
    execFileSync(file, args, { ...options, stdio: 'ignore' })
  } catch {}
}
