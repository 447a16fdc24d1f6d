import type { AuthOutcome } from '../../shared/channels.ts'
import { isRelayReturnUrl } from '../../shared/site/urls.ts'

type Timer = ReturnType<typeof setTimeout>

export interface AuthSessionsDeps {
  /** Opens the address in the system's browser; may throw or reject. */
  openExternal(url: string): unknown
  isAllowedUrl(url: string): boolean
  readonly timeoutMs: number
  setTimer?(callback: () => void, ms: number): Timer
  clearTimer?(timer: Timer): void
}

interface Session {
  readonly answer: (outcome: AuthOutcome) => void
  readonly timer: Timer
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
    if (typeof url !== 'string' || !this.#deps.isAllowedUrl(url)) return Promise.resolve({ outcome: 'error' })
    const { timeoutMs, setTimer = setTimeout } = this.#deps
    this.cancel()
    return new Promise((answer) => {
      const timer = setTimer(() => this.#settle(session, { outcome: 'closed' }), timeoutMs)
      const session: Session = { answer, timer }
      this.#waiting = session
      // A microtask later, so that a return link always finds the session.
      Promise.resolve()
        .then(() => this.#deps.openExternal(url))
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
    const { clearTimer = clearTimeout } = this.#deps
    clearTimer(session.timer)
    session.answer(outcome)
  }
}
