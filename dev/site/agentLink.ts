import type { CodeApi } from '../../src/shared/site/kivoAI.ts'
import { isCodePath } from '../../src/shared/site/urls.ts'
import type { AgentMessage } from './bridge.ts'

/** The messages of a page that the person has left for another one. Only the Code page may send to an agent. */
const held: (() => void)[] = []

/** Sends what waited until the Code page is shown again. */
export function sendHeld(): void {
  for (const send of held.splice(0)) send()
}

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
    this.#send({ id: this.#last, method, params }, asked.reject)
    return asked.promise
  }

  tell(method: string, params: object): void {
    this.#send({ method, params })
  }

  answer(id: AgentMessage['id'], result: object): void {
    this.#send({ id, result })
  }

  /** Throws if the application refuses the message. For a message that waits, `refused` is called instead. */
  #send(message: object, refused: (error: unknown) => void = () => {}): void {
    const send = () => this.#agents.send(this.#connId, { jsonrpc: '2.0', ...message })
    if (isCodePath(location.href, [location.origin])) send()
    else held.push(() => void Promise.try(send).catch(refused))
  }
}
