import { CONN_ID, isRpcId, type RpcId } from '../../shared/agent/codeBridge.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { isRecord, type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { log } from '../core/log.ts'
import type { CodeBridge } from './codeBridge.ts'
import { type AgentConnection, write } from './connections.ts'

const RECORD_TIMEOUT_MS = 15_000
const CONNECTOR_PREFIX = 'kivoai_'

type Outcome = { outcome: 'selected'; optionId: string } | { outcome: 'cancelled' }
const CANCELLED: Outcome = { outcome: 'cancelled' }

interface ConnectorCall {
  tool: string
  arguments: JsonRecord
}

/**
 * Returns the call of one of the service's connectors that this option would allow, because the service must record the
 * consent before the agent gets it. Returns undefined for other tools and for refusals.
 */
function connectorCall(params: unknown, optionId: string): ConnectorCall | 'invalid' | undefined {
  if (!isRecord(params) || !isRecord(params.toolCall)) return undefined
  const { title, rawInput } = params.toolCall
  const tool = typeof title === 'string' ? title.trim() : ''
  if (!tool.startsWith(CONNECTOR_PREFIX) || tool === CONNECTOR_PREFIX) return undefined
  const options = Array.isArray(params.options) ? params.options : []
  const chosen = options.find((option) => isRecord(option) && option.optionId === optionId)
  if (typeof chosen?.kind !== 'string' || !chosen.kind.startsWith('allow')) return undefined
  return isRecord(rawInput) ? { tool, arguments: rawInput } : 'invalid'
}

export function answerAgent(conn: AgentConnection, requestId: RpcId, outcome: Outcome = CANCELLED): void {
  write(conn, { jsonrpc: '2.0', id: requestId, result: { outcome } })
}

/**
 * The agent's permission requests, which only the person can answer, in the approval view. Several ways lead to an
 * answer. The code that removes the request from `permissions` also writes the answer, so the agent gets exactly one.
 */
export class Permissions {
  readonly #bridge: CodeBridge

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  #settle(conn: AgentConnection, requestId: RpcId, outcome: Outcome): void {
    conn.permissions.delete(requestId)
    conn.recording.get(requestId)?.(false)
    answerAgent(conn, requestId, outcome)
    this.#bridge.deps.onPageMessage(conn.id, { id: requestId, result: { outcome } })
    this.#tellPage(conn, { type: 'answered', requestId, outcome })
  }

  #tellPage({ owner, id: connId }: AgentConnection, event: JsonRecord): void {
    const { deps } = this.#bridge
    deps.send(owner, CODE_IPC.approval, { connId, event })
  }

  /** Sends the person's answer to the agent: one of the offered options, or a refusal when `optionId` is empty. */
  async answerPermission(
    connId: string,
    requestId: RpcId,
    optionId: string,
    offered: readonly string[],
  ): Promise<'gone' | 'answered' | 'record_failed'> {
    // The queue refuses some requests at once, but the page must get the request before its answer.
    await Promise.resolve()
    const conn = this.#bridge.connections.get(connId)
    const request = conn?.permissions.get(requestId)
    if (!conn || !request || conn.recording.has(requestId)) return 'gone'
    // When the queue refuses a request by itself, it offers no options.
    if (offered.length > 0) this.#bridge.deps.notices.permissionAnswered(conn.owner)

    let outcome: Outcome = optionId !== '' && offered.includes(optionId) ? { outcome: 'selected', optionId } : CANCELLED
    let failed = false
    const call = outcome.outcome === 'selected' ? connectorCall(request.params, optionId) : undefined
    if (call === 'invalid') outcome = CANCELLED
    else if (call) {
      failed = !(await this.#recordConnector(conn, requestId, call))
      if (conn.permissions.get(requestId) !== request) return 'gone'
      if (failed) {
        outcome = CANCELLED
        log.warn('onglet Code : accord du connecteur non enregistré par la page, demande refusée')
      }
    }
    this.#settle(conn, requestId, outcome)
    log.info('onglet Code : autorisation répondue dans l’appli', outcome === CANCELLED ? 'annulée' : 'choisie')
    return failed ? 'record_failed' : 'answered'
  }

  /** Asks the page to record the consent with the service. Resolves to true when the page did so in time. */
  #recordConnector(conn: AgentConnection, requestId: RpcId, call: ConnectorCall): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const finish = (recorded: boolean) => {
      clearTimeout(limit)
      conn.recording.delete(requestId)
      resolve(recorded)
    }
    const limit = setTimeout(() => finish(false), this.#bridge.deps.recordTimeoutMs ?? RECORD_TIMEOUT_MS).unref()
    conn.recording.set(requestId, finish)
    this.#tellPage(conn, { type: 'record-connector', requestId, ...call })
    return promise
  }

  /** Receives from the page whether it recorded a consent. The type of the id counts: 7 is not "7". */
  connectorRecorded(owner: number, connId: unknown, requestId: unknown, ok: unknown): boolean {
    if (typeof connId !== 'string' || !CONN_ID.test(connId) || !isRpcId(requestId)) return false
    const conn = this.#bridge.connections.get(connId)
    const finish = conn?.owner === owner ? conn.recording.get(requestId) : undefined
    finish?.(ok === true)
    return finish !== undefined
  }

  /** Cancels permission requests without the person: notifies the agent and removes the questions. */
  cancelPermissions(conn: AgentConnection, ends: (requestId: RpcId, sessionId: string) => boolean): void {
    const ids = [...conn.permissions].filter(([id, { sessionId }]) => ends(id, sessionId)).map(([id]) => id)
    for (const id of ids) this.#settle(conn, id, CANCELLED)
    if (ids.length > 0) this.#bridge.deps.approvals.dropConn(conn.id, ids)
  }

  /** Cancels all permission requests and questions of one session, and marks its open turns as stopped. */
  cancelSession(conn: AgentConnection, params: unknown): void {
    const sessionId = recordOf(params).sessionId
    if (typeof sessionId !== 'string') return
    for (const [turn, session] of conn.prompts) if (session === sessionId) conn.stoppedPrompts.add(turn)
    this.cancelPermissions(conn, (_, session) => session === sessionId)
    this.settleQuestions(conn, (_, session) => session === sessionId)
  }

  /** Removes questions of an agent, and the notice about them when the page has no question left. */
  settleQuestions(conn: AgentConnection, ends: (key: string, sessionId: string) => boolean): void {
    const keys = [...conn.questions].filter(([key, sessionId]) => ends(key, sessionId)).map(([key]) => key)
    if (keys.length === 0) return
    for (const key of keys) conn.questions.delete(key)
    const { connections, deps } = this.#bridge
    const left = connections.all.some(({ owner, questions }) => owner === conn.owner && questions.size > 0)
    if (!left) deps.notices.questionsSettled(conn.owner)
  }
}
