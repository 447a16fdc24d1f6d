import type { AgentContext } from '@agentclientprotocol/sdk'

const CLIENT = 'Firefox sur Android'

/** Remote control of a session, as the application sees it. There is no real other device. */
export class Remote {
  #sessionId: string | undefined
  #attach = 0

  get active(): { sessionId: string } | null {
    return this.#sessionId === undefined ? null : { sessionId: this.#sessionId }
  }

  #tell(client: AgentContext, state: string, details = {}): Promise<void> {
    return client.notify<unknown>('_kivo/remote/state', { state, sessionId: this.#sessionId, ...details })
  }

  async start(client: AgentContext, sessionId: string): Promise<void> {
    this.#sessionId = sessionId
    await this.#tell(client, 'connecting')
    await this.#tell(client, 'waiting')
  }

  /** Acts as a page on the other device that asks to control the session. */
  attach(client: AgentContext): Promise<void> {
    this.#attach++
    return this.#tell(client, 'confirming', { attach: this.#attach, client: CLIENT })
  }

  /** Reports impossible states, and the same request many times. */
  async lie(client: AgentContext): Promise<void> {
    await this.#tell(client, 'owned')
    await this.#tell(client, 'confirming', { attach: '9', client: CLIENT })
    for (let times = 0; times < 20; times++) {
      await this.#tell(client, 'confirming', { attach: this.#attach, client: CLIENT })
    }
  }

  /** Acts as if the account had been signed out on the other device. */
  async lose(client: AgentContext): Promise<void> {
    const message = 'Votre compte n’est plus connecté sur l’autre appareil.'
    await this.#tell(client, 'stopped', { reason: 'auth', message })
    this.#sessionId = undefined
  }

  async accept(client: AgentContext, attach: unknown, ok: boolean): Promise<void> {
    if (attach !== this.#attach) return
    await this.#tell(client, ok ? 'attached' : 'waiting', ok ? { client: CLIENT } : {})
  }

  async stop(client: AgentContext): Promise<void> {
    await this.#tell(client, 'stopped', { reason: 'stopped' })
    this.#sessionId = undefined
  }
}
