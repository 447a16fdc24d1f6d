import type { CodeApi } from '../../src/shared/site/kivoAI.ts'
import type { AgentMessage } from './bridge.ts'

/** The page's connection to one agent. Matches responses to their requests, and passes on the agent's own messages. */
export class AgentLink {
  readonly #agents: CodeApi
  readonly #connId: string
  readonly #asked = new Map<AgentMessage['id'], PromiseWithResolvers<AgentMessage['result']>>()
  /** Removes the listener for the agent's messages. */
  readonly close: () => void
  #last = 0

  constructor(agents: CodeApi, connId: string, hear: (message: AgentMessage) => void) {
    this.#agents = agents
    this.#connId = connId
    this.close = agents.onMessage((from, message: AgentMessage) => {
      if (from !== connId) return
      const asked = message.method ? undefined : this.#asked.get(message.id)
      if (!asked) hear(message)
      else if (message.error) asked.reject(new Error(message.error.message))
      else asked.resolve(message.result)
    })
  }

  ask(method: string, params: object): Promise<AgentMessage['result']> {
    this.#last += 1
    const asked = Promise.withResolvers<AgentMessage['result']>()
    this.#asked.set(this.#last, asked)
    this.#agents.send(this.#connId, { jsonrpc: '2.0', id: this.#last, method, params })
    return asked.promise
  }

  tell(method: string, params: object): void {
    this.#agents.send(this.#connId, { jsonrpc: '2.0', method, params })
  }

  answer(id: AgentMessage['id'], result: object): void {
    this.#agents.send(this.#connId, { jsonrpc: '2.0', id, result })
  }
}
