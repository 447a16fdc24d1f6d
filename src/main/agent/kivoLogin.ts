import { type ChildProcess, spawn } from 'node:child_process'
import { tmpdir } from 'node:os'
import { launcherMessage } from '../../shared/agent/kivoFacts.ts'
import { CHILD_OPTIONS, killTree } from '../core/killTree.ts'
import { log, safeUrl } from '../core/log.ts'
import { kivoEnv, type LauncherCommand } from './kivoLauncher.ts'

const LOGIN_TIMEOUT_MS = 10 * 60_000
const MAX_OUTPUT = 16_000
const MAX_ERRORS = 4_000

/** A whole line, its line feed included: an address that is still being written must not be opened. */
const LOGIN_URL_LINE = /^KIVO_LOGIN_URL[ \t]+(\S+)[ \t]*\r?\n/m

interface KivoLoginHandlers {
  /** The address of the sign-in page; called once at most. */
  onAuthorizeUrl(address: string): void
}

export interface KivoLoginOutcome {
  ok: boolean
  cancelled: boolean
}

/** The agent's own sign-in, with its page shown by the application. One at a time. */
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
    // Where too many files are open there are no streams, only the error.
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
      // A program that cannot start may report both an error and its end.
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

  /** Ends the running sign-in; its outcome follows when the agent has ended. `sync` as in `killTree`. */
  cancel(sync = false): void {
    if (!this.#child) return
    this.#cancelled = true
    killTree(this.#child, sync)
  }
}

/** The address of a sign-in carries what proves it. */
function withoutQueries(text: string): string {
  return text.replace(/https?:\/\/\S+/g, safeUrl)
}
