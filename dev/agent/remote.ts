import type { AgentContext } from '@agentclientprotocol/sdk'

const CLIENT = 'Firefox sur Android'

/** Piloting from another device, as the application sees it; there is no other device. */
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

  /** A page on the other device wants to pilot the session. */
  attach(client: AgentContext): Promise<void> {
    this.#attach++
    return this.#tell(client, 'confirming', { attach: this.#attach, client: CLIENT })
  }

  /** Says what cannot be, and the same again and again. */
  async lie(client: AgentContext): Promise<void> {
    await this.#tell(client, 'owned')
    await this.#tell(client, 'confirming', { attach: '9', client: CLIENT })
    for (let times = 0; times < 20; times++) {
      await this.#tell(client, 'confirming', { attach: this.#attach, client: CLIENT })
    }
  }

  /** The other end of the line gives up. */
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
