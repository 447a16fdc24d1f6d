import { type ChildProcess, spawn } from 'node:child_process'
import { tmpdir } from 'node:os'
import { launcherMessage } from '../../shared/agent/kivoFacts.ts'
import { CHILD_OPTIONS, killTree } from '../core/killTree.ts'
import { log, safeUrl } from '../core/log.ts'
import { kivoEnv, type LauncherCommand } from './kivoLauncher.ts'

const LOGIN_TIMEOUT_MS = 10 * 60_000
const MAX_OUTPUT = 16_000
const MAX_ERRORS = 4_000

/** Matches a complete line with its line feed, because an address that is only partly written must not be opened. */
const LOGIN_URL_LINE = /^KIVO_LOGIN_URL[ \t]+(\S+)[ \t]*\r?\n/m

interface KivoLoginHandlers {
  /** Receives the address of the sign-in page. Called at most once. */
  onAuthorizeUrl(address: string): void
}

export interface KivoLoginOutcome {
  ok: boolean
  cancelled: boolean
}

/** Runs the agent's own sign-in, one at a time. The application shows the sign-in page. */
export class KivoLogin {
  #child: ChildProcess | undefined
  #cancelled = false

  get running(): boolean {
    return this.#child !== undefined
  }

  start(cmd: LauncherCommand, handlers: KivoLoginHandlers, done: (outcome: KivoLoginOutcome) => void): void {
    if (this.#child) return
    this.#cancelled = false
    const child = spawn(cmd.file, [...cmd.args, 'login', '--browser', '--no-launch', '--no-open'], {
      ...CHILD_OPTIONS,
      cwd: tmpdir(),
      env: kivoEnv(),
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    this.#child = child

    let output = ''
    let shown = false
    // When too many files are open, `spawn` returns a child without streams that only emits an error.
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      if (shown) return
      output = (output + text).slice(-MAX_OUTPUT)
      const address = LOGIN_URL_LINE.exec(output)?.[1]
      if (address === undefined) return
      shown = true
      output = ''
      handlers.onAuthorizeUrl(address)
    })
    let errors = ''
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      errors = (errors + text).slice(-MAX_ERRORS)
    })

    const limit = setTimeout(() => this.cancel(), LOGIN_TIMEOUT_MS)
    const end = (code: number | null) => {
      // A program that can't start may emit both `error` and `exit`.
      if (this.#child !== child) return
      this.#child = undefined
      clearTimeout(limit)
      const ok = code === 0 && !this.#cancelled
      const result = this.#cancelled ? 'annulée' : ok ? 'réussie' : 'en échec'
      log.info('Kivo CLI : connexion', result, shown ? 'dans l’appli' : 'par le navigateur')
      if (!ok && !this.#cancelled) log.warn('Kivo CLI : connexion', withoutQueries(launcherMessage(errors)))
      done({ ok, cancelled: this.#cancelled })
    }
    child.on('error', () => end(null))
    child.on('exit', end)
  }

  /** Cancels the running sign-in. `done` is called when the agent has ended. `sync` means the same as in `killTree`. */
  cancel(sync = false): void {
    if (!this.#child) return
    this.#cancelled = true
    killTree(this.#child, sync)
  }
}

/** Removes the queries from all URLs in a text, because those of a sign-in contain secrets. */
function withoutQueries(text: string): string {
  return text.replace(/https?:\/\/\S+/g, safeUrl)
}
