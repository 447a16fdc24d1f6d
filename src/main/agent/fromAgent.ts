import { cancelledRequest, responseId, trackBackground } from '../../shared/agent/codeActivity.ts'
import { isRpcId, isSessionId, RPC, type RpcId, rpcError, safeSessionId } from '../../shared/agent/codeBridge.ts'
import { readRemoteAnswer, withdrawnRequest } from '../../shared/agent/codeRemote.ts'
import { announcesCodeSettings, readAutonomy } from '../../shared/agent/codeSettings.ts'
import { parseStart } from '../../shared/agent/lines.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { isRecord, type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { localizeMessage } from '../../shared/texts/refusals.ts'
import { log } from '../core/log.ts'
import type { CodeBridge } from './codeBridge.ts'
import { type AgentConnection, rpcIdKey, write } from './connections.ts'
import { answerAgent } from './permissions.ts'
import { noteSessions } from './sessions.ts'

const MAX_PERMISSIONS = 100
const MAX_QUESTIONS = 100
const MAX_PAGE_REQUESTS = 1000

interface AgentRequest {
  id: RpcId
  method: string
  params: unknown
}

function readRequest({ id, method, params }: JsonRecord): AgentRequest | undefined {
  return typeof method === 'string' && method !== '' && isRpcId(id) ? { id, method, params } : undefined
}

function settlesOwn({ own }: AgentConnection, message: JsonRecord): boolean {
  const { id, method } = message
  const settle = method === undefined && typeof id === 'string' ? own.get(id) : undefined
  settle?.(message)
  return settle !== undefined
}

/** Returns true when the person stopped every open turn of the session. */
function isStopped({ prompts, stoppedPrompts }: AgentConnection, sessionId: unknown): boolean {
  const turns = [...prompts].filter(([, session]) => session === sessionId).map(([turn]) => turn)
  return turns.length > 0 && turns.every((turn) => stoppedPrompts.has(turn))
}

/** Receives the agents' messages. Some are for the application, all others go to the page. */
export class FromAgent {
  readonly #bridge: CodeBridge

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /**
   * Handles one message of the agent, and forwards it when it is meant for the page. Must be called in the order in
   * which the agent wrote the messages.
   */
  fromAgent(conn: AgentConnection, message: JsonRecord): void {
    if (conn.done || settlesOwn(conn, message) || this.#bridge.remote.takeRemoteNews(conn, message)) return
    this.#noteRemoteAnswer(conn, message)
    this.#noteResponse(conn, message)
    conn.autonomy = readAutonomy(message) ?? conn.autonomy

    const request = readRequest(message)
    if (request) {
      if (!this.#takeRequest(conn, request)) return
    } else this.#noteNews(conn, message)

    const { deps } = this.#bridge
    deps.onAgentMessage(conn.id, message)
    deps.send(conn.owner, CODE_IPC.message, { connId: conn.id, message })
  }

  /**
   * Handles the start of a message that was dropped because of its length. The agent gets an error for a lost request,
   * and the page gets an error for a lost response.
   */
  lostFromAgent(conn: AgentConnection, start: string): void {
    const message = parseStart(start) ?? {}
    const request = readRequest(message)
    const answered = responseId(message)
    log.warn('onglet Code : message trop long de Kivo CLI jeté', conn.id.slice(0, 8), message.method ?? '')
    const why = 'Message trop gros (16 Mo au plus).'
    if (request) write(conn, rpcError(request.id, RPC.invalidRequest, why))
    if (answered !== null)
      this.fromAgent(conn, rpcError(answered, RPC.invalidRequest, localizeMessage(this.#bridge.deps.lang, why)))
  }

  /** Closes a permission request that the person answered on another device. The agent already has the answer. */
  #noteRemoteAnswer(conn: AgentConnection, message: JsonRecord): void {
    const { deps } = this.#bridge
    const answer = readRemoteAnswer(message)
    const requestId = answer && [...conn.permissions.keys()].find((id) => rpcIdKey(id) === rpcIdKey(answer.requestId))
    if (!answer || requestId === undefined) return
    const { outcome } = answer
    conn.permissions.delete(requestId)
    conn.recording.get(requestId)?.(false)
    if (conn.remote) conn.remote.remoteAnswers += 1
    deps.approvals.remoteAnswered({ connId: conn.id, requestId, outcome })
    log.info('onglet Code : autorisation donnée à distance', outcome)
  }

  /** Reads an agent's response to the page: it may end a turn or a mode change, or announce what the agent supports. */
  #noteResponse(conn: AgentConnection, message: JsonRecord): void {
    const id = responseId(message)
    if (id === null) return
    const key = rpcIdKey(id)
    if (conn.modeInFlight.delete(key) && conn.modeInFlight.size === 0) {
      for (const wake of conn.modeWaiters.splice(0)) wake()
    }
    const result = recordOf(message.result)
    if (isRecord(result.agentCapabilities)) conn.codeSettings = announcesCodeSettings(message)

    const sessionId = conn.prompts.get(key)
    if (!conn.prompts.delete(key)) return
    conn.stoppedPrompts.delete(key)
    const cancelled = result.stopReason === 'cancelled'
    this.#bridge.deps.notices.turnEnded(conn.owner, { connId: conn.id, ...this.#waitEvent(conn, sessionId), cancelled })
  }

  /** Returns false when the application handles the request itself and the page must not get it. */
  #takeRequest(conn: AgentConnection, request: AgentRequest): boolean {
    const { id, method } = request
    // The agent reads files and runs commands itself, under its own rules, so no page may do it for the agent.
    if (method.startsWith('fs/') || method.startsWith('terminal/')) {
      write(conn, rpcError(id, RPC.methodNotFound, 'Méthode inconnue.'))
      return false
    }
    if (method === 'session/request_permission') return this.#askPermission(conn, request)

    const key = rpcIdKey(id)
    if (!conn.pageRequests.has(key) && conn.pageRequests.size < MAX_PAGE_REQUESTS) conn.pageRequests.set(key, id)
    if (conn.pageRequests.has(key)) this.#noteQuestion(conn, request)
    return true
  }

  #askPermission(conn: AgentConnection, { id: requestId, params }: AgentRequest): boolean {
    // With two requests under one id, the person could approve one while the service records the other.
    if (conn.permissions.has(requestId)) {
      log.warn('onglet Code : autorisation demandée deux fois sous le même numéro, jetée', conn.id.slice(0, 8))
      return false
    }
    const given = recordOf(params).sessionId
    // The agent may have asked before it read that the person stopped the turn. It would wait for the answer.
    if (conn.permissions.size >= MAX_PERMISSIONS || isStopped(conn, given)) {
      answerAgent(conn, requestId)
      return false
    }
    const { deps } = this.#bridge
    const { owner, id: connId, folder } = conn
    conn.permissions.set(requestId, { sessionId: typeof given === 'string' ? given : '', params })
    deps.notices.permission(owner, { ...this.#waitEvent(conn, given), params })
    const unrestricted = this.#unrestrictedMark(conn)
    deps.approvals.permission({ owner, connId, requestId, folder, params, unrestricted }, (optionId, offered) =>
      this.#bridge.permissions.answerPermission(connId, requestId, optionId, offered),
    )
    return true
  }

  #waitEvent({ folder }: AgentConnection, sessionId: unknown) {
    return { folder, folderId: this.#bridge.folders.folderId(folder), sessionId: safeSessionId(sessionId) }
  }

  /**
   * Returns how the approval view marks the unrestricted mode. There is no mark when the agent forbids the mode, or
   * when it was started before the person unlocked it.
   */
  #unrestrictedMark(conn: AgentConnection): 'locked' | 'unlocked' | undefined {
    const { deps } = this.#bridge
    if (conn.autonomy === 'denied') return undefined
    if (!deps.unrestrictedUnlocked()) return 'locked'
    return conn.unrestricted ? 'unlocked' : undefined
  }

  /** Registers a form that the agent asks the person to fill in on the page. */
  #noteQuestion(conn: AgentConnection, { id, method, params }: AgentRequest): void {
    const key = rpcIdKey(id)
    if (method !== 'elicitation/create' || !isRecord(params) || params.mode !== 'form') return
    const { sessionId } = params
    if (conn.questions.has(key) || conn.questions.size >= MAX_QUESTIONS || isStopped(conn, sessionId)) return
    conn.questions.set(key, isSessionId(sessionId) ? sessionId : '')
    this.#bridge.deps.notices.question(conn.owner, this.#waitEvent(conn, sessionId))
  }

  /** Closes a request that the agent withdrew, so that the person isn't asked and the limited maps have room. */
  #noteTakenBack(conn: AgentConnection, message: JsonRecord): void {
    if (Object.hasOwn(message, 'id')) return
    const cancelled = cancelledRequest(message)
    const id = cancelled ?? withdrawnRequest(message)
    if (id === undefined) return
    const key = rpcIdKey(id)
    this.#bridge.permissions.cancelPermissions(conn, (each) => rpcIdKey(each) === key)
    const asked = conn.pageRequests.get(key)
    // The protocol requires a response even to a cancelled request, and the page may not send one.
    if (cancelled !== undefined && asked !== undefined) {
      write(conn, rpcError(asked, RPC.requestCancelled, 'Demande annulée.'))
    }
    conn.pageRequests.delete(key)
    this.#bridge.permissions.settleQuestions(conn, (each) => each === key)
  }

  #noteNews(conn: AgentConnection, message: JsonRecord): void {
    if (trackBackground(conn.background, message)) this.#bridge.deps.onWorkChange()
    this.#noteTakenBack(conn, message)
    noteSessions(conn, message)
  }
}
