/*
 * Runs a script in a child process through `utility-child.ts`, which gets the script's path as its
 * first argument. Messages pass over an IPC channel in both directions, and the child's events are
 * emitted again on this object, with `exit` as the last one.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import type { ForkOptions } from 'electron'
import { app } from './app.ts'
import { later } from './events.ts'

/** A script of the application in a process of its own, which talks to its parent through `process.parentPort`. */
class UtilityProcess extends EventEmitter {
  readonly #child: ChildProcess

  constructor(script: string, args: readonly string[], { env, cwd, execArgv = [], stdio = 'inherit' }: ForkOptions) {
    super()
    // A single word covers output and errors: `inherit` becomes `['ignore', 'inherit',
    // 'inherit']`, and `ipc` follows as the fourth stream.
    const streams = typeof stdio === 'string' ? ['ignore', stdio, stdio] : stdio
    this.#child = fork(join(import.meta.dirname, 'utility-child.ts'), [script, ...args], {
      env: { ...(env ?? process.env) },
      cwd,
      execArgv,
      stdio: [...(streams as 'pipe'[]), 'ipc'],
      serialization: 'advanced',
    })
    this.#child.on('spawn', () => this.emit('spawn'))
    this.#child.on('message', (message) => this.emit('message', message))
    // A child that can't be started counts as one that ended with code 1.
    this.#child.on('error', () => this.#ended(1))
    this.#child.on('exit', (code) => {
      // The last messages must be read before the end is reported.
      if (this.#child.connected) this.#child.once('disconnect', () => this.#ended(code ?? 1))
      else this.#ended(code ?? 1)
    })
  }

  get pid(): number | undefined {
    // A normal end sets `exitCode` and an end by a signal sets `signalCode`, so both must be null
    // while the child runs.
    return this.#child.exitCode === null && this.#child.signalCode === null ? this.#child.pid : undefined
  }

  get stdout(): ChildProcess['stdout'] {
    return this.#child.stdout
  }

  get stderr(): ChildProcess['stderr'] {
    return this.#child.stderr
  }

  #ended(code: number): void {
    later(() => {
      this.emit('exit', code)
      this.removeAllListeners()
    })
  }

  postMessage(message: unknown): void {
    // A message after the end is dropped. The empty callback receives a failure to send, which
    // would otherwise come as an `error` event and be reported as an exit.
    if (this.#child.connected) this.#child.send(message as object, () => {})
  }

  kill(): boolean {
    return this.#child.kill()
  }
}

export const utilityProcess = {
  fork(script: string, args: readonly string[] = [], options: ForkOptions = {}): UtilityProcess {
    if (!app.isReady()) throw new Error('utilityProcess cannot be created before app is ready.')
    return new UtilityProcess(script, args, options)
  },
}
