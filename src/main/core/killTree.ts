import { type ChildProcess, execFile, execFileSync } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'

/** The options with which a child must be started for `killTree`: it leads its own process group. */
export const CHILD_OPTIONS = { windowsHide: true, detached: process.platform !== 'win32' } as const

const KILL_AFTER_MS = 2_000
const TASKKILL_TIMEOUT_MS = 5_000
/**
 * How long to wait for the last output after a child's exit, because a process that it left behind may hold the streams
 * open for ever. That process gets the same time to end before it is killed.
 */
const DRAIN_MS = 250

/** The children that were already asked to end. */
const asked = new WeakSet<ChildProcess>()

/**
 * Ends a child and everything that it started: first with a request, and after 2 seconds by force. Windows kills them
 * at once. `sync` is for the exit of the application, when no timer can follow.
 */
export function killTree(child: ChildProcess, sync = false): void {
  if (hasEnded(child)) return
  if (process.platform === 'win32') {
    taskkill(child, sync)
    return
  }
  if (sync) {
    // A child that ignored the first request would outlive the application.
    signalGroup(child, asked.has(child) ? 'SIGKILL' : 'SIGTERM')
    return
  }
  asked.add(child)
  signalGroup(child, 'SIGTERM')
  // The child itself may have ended by then, but processes that it started may still run.
  setTimeout(() => signalGroup(child, 'SIGKILL'), KILL_AFTER_MS).unref()
}

/** Kills a child and everything that it started, without a request to end first. */
export function killTreeNow(child: ChildProcess): void {
  if (hasEnded(child)) return
  if (process.platform === 'win32') taskkill(child, false)
  else signalGroup(child, 'SIGKILL')
}

/** Signals what an ended child left behind in its process group. Returns false when nothing is left, and on Windows. */
export function signalRest({ pid }: ChildProcess, signal: NodeJS.Signals): boolean {
  if (pid === undefined || process.platform === 'win32') return false
  try {
    return process.kill(-pid, signal)
  } catch {
    return false
  }
}

/** Calls `gone` when a child has ended, its last output was read and the processes that it left behind were killed. */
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
