import type { AuthOutcome } from '../../shared/channels.ts'
import { AUTH_SESSION_TIMEOUT_MS } from '../../shared/config.ts'
import { authSessionUrlAllowed, isRelayReturnUrl } from '../../shared/site/urls.ts'
import type { Platform } from '../system/platform.ts'

export interface AuthSessionsDeps {
  readonly allowedOrigins: readonly string[]
  /** Not `openExternal`, which would hide from the page that no browser could be opened. */
  readonly platform: Pick<Platform, 'openBrowser'>
}

interface Session {
  readonly answer: (outcome: AuthOutcome) => void
  readonly timer: NodeJS.Timeout
}

/** The one sign-in that goes on in the system's browser and waits for its return link; each is answered once. */
export class AuthSessions {
  readonly #deps: AuthSessionsDeps
  #waiting: Session | undefined

  constructor(deps: AuthSessionsDeps) {
    this.#deps = deps
  }

  get waiting(): boolean {
    return this.#waiting !== undefined
  }

  /** A refused address leaves the waiting session alone; an accepted one takes its place. */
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
      // A microtask later, so that a return link always finds the session.
      Promise.resolve()
        .then(() => platform.openBrowser(url))
        .catch(() => this.#settle(session, { outcome: 'error' }))
    })
  }

  /** Whether a session took the link. */
  deliver(link: unknown): boolean {
    const session = this.#waiting
    if (!session || typeof link !== 'string' || !isRelayReturnUrl(link)) return false
    this.#settle(session, { outcome: 'return', url: link.trim() })
    return true
  }

  cancel(): void {
    if (this.#waiting) this.#settle(this.#waiting, { outcome: 'closed' })
  }

  /** A timer or a failure of a session that is over must not end the next one. */
  #settle(session: Session, outcome: AuthOutcome): void {
    if (this.#waiting !== session) return
    this.#waiting = undefined
    clearTimeout(session.timer)
    session.answer(outcome)
  }
}
