import { type ChildProcess, spawn } from 'node:child_process'
import { messageOf } from '../../shared/core/messageOf.ts'
import { withoutAppImage } from './childEnv.ts'
import { CHILD_OPTIONS, killTree } from './killTree.ts'

interface ProgramOptions {
  cwd?: string | undefined
  env?: NodeJS.ProcessEnv | undefined
  timeoutMs: number
  /** Restarts the timeout at every output, for a program that reports its progress. */
  untilSilent?: boolean | undefined
  /** How many bytes the program may write to each of its two streams before it is stopped. */
  maxBytes: number
  /** The text for the program's standard input, which is closed in any case. */
  input?: string | undefined
  /** Stops the program at a limit. By default it is first asked to end, so that it can clean up. */
  kill?(child: ChildProcess): void
}

interface ProgramResult {
  /** Null when the program could not start, was stopped at a limit, or was ended by a signal. */
  code: number | null
  stdout: Buffer
  stderr: Buffer
  /** Why there is no exit code, as far as this process knows. */
  error?: string
}

/** The error of a program that was stopped because it took too long. */
export const TIMED_OUT = 'délai dépassé'

/**
 * How long to wait for an ended program's last output, because a process that it left behind may hold the streams open.
 */
const DRAIN_MS = 500

/** Runs a program to its end, without a shell. Never rejects. */
export async function runProgram(
  file: string,
  args: readonly string[],
  {
    cwd,
    env = withoutAppImage(process.env),
    timeoutMs,
    untilSilent = false,
    maxBytes,
    input,
    kill = killTree,
  }: ProgramOptions,
): Promise<ProgramResult> {
  const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
  const { promise: ended, resolve: end } = Promise.withResolvers<number | null>()
  let limit: NodeJS.Timeout | undefined
  let error: string | undefined
  const fail = (reason: unknown) => {
    error ??= messageOf(reason)
    end(null)
  }
  try {
    const child = spawn(file, args, { ...CHILD_OPTIONS, cwd, env, stdio: 'pipe' })
    child.on('error', fail)
    let stopped = false
    const stop = () => {
      if (!stopped) kill(child)
      stopped = true
    }
    const startLimit = () => {
      clearTimeout(limit)
      limit = setTimeout(() => {
        error ??= TIMED_OUT
        stop()
      }, timeoutMs)
    }
    startLimit()
    for (const name of ['stdout', 'stderr'] as const) {
      let room = maxBytes
      child[name].on('data', (chunk: Buffer) => {
        output[name].push(chunk.subarray(0, Math.max(0, room)))
        room -= chunk.length
        if (untilSilent) startLimit()
        if (room < 0) stop()
      })
    }
    child.on('exit', () => {
      clearTimeout(limit)
      const leave = () => {
        child.stdout.destroy()
        child.stderr.destroy()
      }
      // `setImmediate` first lets the event loop read what arrived while this process was busy.
      setTimeout(() => setImmediate(leave), DRAIN_MS).unref()
    })
    child.on('close', (code) => end(stopped ? null : code))
    // The program may end before it has read its input.
    child.stdin.on('error', () => {})
    child.stdin.end(input)
  } catch (refusal) {
    // `spawn` throws some errors at once, for example when the arguments are too long.
    fail(refusal)
  }
  const code = await ended
  clearTimeout(limit)
  return {
    code,
    stdout: Buffer.concat(output.stdout),
    stderr: Buffer.concat(output.stderr),
    ...(error !== undefined && { error }),
  }
}
