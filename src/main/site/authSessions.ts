import type { AuthOutcome } from '../../shared/channels.ts'
import { AUTH_SESSION_TIMEOUT_MS } from '../../shared/config.ts'
import { authSessionUrlAllowed, isRelayReturnUrl } from '../../shared/site/urls.ts'
import type { Platform } from '../system/platform.ts'

export interface AuthSessionsDeps {
  readonly allowedOrigins: readonly string[]
  /** Not `openExternal`, which doesn't report that no browser could be opened. */
  readonly platform: Pick<Platform, 'openBrowser'>
}

interface Session {
  readonly answer: (outcome: AuthOutcome) => void
  readonly timer: NodeJS.Timeout
}

/** The sign-in that runs in the system's browser and waits for its return link. Only one is pending at a time. */
export class AuthSessions {
  readonly #deps: AuthSessionsDeps
  #waiting: Session | undefined

  constructor(deps: AuthSessionsDeps) {
    this.#deps = deps
  }

  get waiting(): boolean {
    return this.#waiting !== undefined
  }

  /** Starts a sign-in and cancels a pending one. A refused address leaves the pending one alone. */
  open(url: unknown): Promise<AuthOutcome> {
    const { allowedOrigins, platform } = this.#deps
    if (typeof url !== 'string' || !authSessionUrlAllowed(url, allowedOrigins)) {
      return Promise.resolve({ outcome: 'error' })
    }
    this.cancel()
    return new Promise((answer) => {
      const timer = setTimeout(() => this.#settle(session, { outcome: 'closed' }), AUTH_SESSION_TIMEOUT_MS)
      const session: Session = { answer, timer }
      this.#waiting = session
      // Called inside `then`, so that `catch` handles a synchronous exception too.
      Promise.resolve()
        .then(() => platform.openBrowser(url))
        .catch(() => this.#settle(session, { outcome: 'error' }))
    })
  }

  /** Passes a return link to the pending sign-in. Returns whether the link was accepted. */
  deliver(link: unknown): boolean {
    const session = this.#waiting
    if (!session || typeof link !== 'string' || !isRelayReturnUrl(link)) return false
    this.#settle(session, { outcome: 'return', url: link.trim() })
    return true
  }

  cancel(): void {
    if (this.#waiting) this.#settle(this.#waiting, { outcome: 'closed' })
  }

  /** Ends the given sign-in if it is still pending. A late timer or error must not end its successor. */
  #settle(session: Session, outcome: AuthOutcome): void {
    if (this.#waiting !== session) return
    this.#waiting = undefined
    clearTimeout(session.timer)
    session.answer(outcome)
  }
}
