import { promptRequestId } from '../../shared/agent/codeActivity.ts'
import {
  CONN_ID,
  type OutgoingRead,
  RPC,
  type RpcId,
  readOutgoing,
  safeSessionId,
} from '../../shared/agent/codeBridge.ts'
import { UNTRUSTED_MESSAGE } from '../../shared/agent/codeErrors.ts'
import { isRemoteMethod } from '../../shared/agent/codeRemote.ts'
import {
  changesMode,
  readBlurFolderRequest,
  readKeepRequest,
  withoutAppConfirm,
} from '../../shared/agent/codeSettings.ts'
import { confineToFolder, opensSession } from '../../shared/agent/confine.ts'
import { isSessionDelete } from '../../shared/approvals/details.ts'
import { modeNeedingConfirmation } from '../../shared/approvals/kinds.ts'
import { type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { log } from '../core/log.ts'
import type { CodeBridge } from './codeBridge.ts'
import { type AgentConnection, rpcIdKey, write } from './connections.ts'
import { sendMode } from './modes.ts'
import { watchSessions } from './sessions.ts'

const MAX_PROMPTS = 100
/** How many bytes may be buffered for an agent that doesn't read its input. */
const MAX_UNREAD = 64 * 1024 * 1024

/** The methods that would delete a session or change its mode without asking the person. */
const UNASKED_METHODS = ['session/delete', 'session/set_mode']

type Read<Kind> = Extract<OutgoingRead, { kind: Kind }>

/** Returns the id of a request. Notifications have no id, and a response needs no reply. */
function requestId(read: OutgoingRead & { ok: true }): RpcId | undefined {
  return read.kind === 'request' ? read.id : undefined
}

/** Returns true for a request that may allow the agent to do more in this folder from now on. */
function weakensFolder(message: JsonRecord): boolean {
  return readKeepRequest(message)?.keep === true || readBlurFolderRequest(message) !== undefined
}

/** Validates the pages' messages and passes them to their agents. */
export class ToAgent {
  readonly #bridge: CodeBridge
  /** The connections whose agent has stopped reading and for which the log already says so. */
  readonly #stuck = new WeakSet<AgentConnection>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Handles a page's message to its agent. Returns false when the message was refused or dropped. */
  send(owner: number, connId: unknown, text: unknown): boolean {
    if (typeof connId !== 'string' || !CONN_ID.test(connId)) return false
    const waiting = this.#bridge.waiting.get(connId)
    if (waiting) {
      const read = waiting.owner === owner ? readOutgoing(text) : undefined
      if (read?.ok)
        this.#bridge.connections.refuse({ owner, id: connId }, requestId(read), RPC.untrusted, UNTRUSTED_MESSAGE)
      return false
    }
    const conn = this.#bridge.connections.liveConn(owner, connId)
    if (!conn) return false

    const read = readOutgoing(text)
    if (!read.ok) {
      log.warn('onglet Code : message refusé', read.reason)
      const why = read.reason === 'too_big' ? 'Message trop gros (2 Mo au plus).' : 'Message invalide.'
      this.#bridge.connections.refuse(conn, read.id, RPC.invalidRequest, why)
      return false
    }
    return read.kind === 'response' ? this.#sendResponse(conn, read) : this.#sendCall(conn, read)
  }

  /** Passes a page's response to a request of the agent, once. No page may answer permission requests. */
  #sendResponse(conn: AgentConnection, { id, message }: Read<'response'>): boolean {
    const key = id === undefined ? undefined : rpcIdKey(id)
    const asked = key === undefined ? undefined : conn.pageRequests.get(key)
    if (
      key === undefined ||
      asked === undefined ||
      [...conn.permissions.keys()].some((each) => rpcIdKey(each) === key)
    ) {
      log.warn('onglet Code : réponse de la page jetée (aucune requête de l’agent ne l’attend)')
      return false
    }
    conn.pageRequests.delete(key)
    write(conn, { ...message, id: asked })
    this.#bridge.permissions.settleQuestions(conn, (each) => each === key)
    return true
  }

  #sendCall(conn: AgentConnection, read: Read<'request' | 'notification'>): boolean {
    const { method } = read
    const id = requestId(read)
    if ((conn.child.stdin?.writableLength ?? 0) > MAX_UNREAD) {
      if (!this.#stuck.has(conn)) log.warn('onglet Code : Kivo CLI ne lit plus, messages refusés', conn.id.slice(0, 8))
      this.#stuck.add(conn)
      this.#bridge.connections.refuse(conn, id, RPC.invalidRequest, 'Kivo CLI ne lit plus les messages : réessayez.')
      return false
    }
    if (isRemoteMethod(method)) {
      log.warn('onglet Code : pilotage à distance demandé par un message de la page, refusé')
      this.#bridge.connections.refuse(conn, id, RPC.methodNotFound, 'Méthode inconnue.')
      return false
    }
    if (UNASKED_METHODS.includes(method)) {
      log.warn('onglet Code : demande de la page qui passerait outre la personne, refusée', method)
      this.#bridge.connections.refuse(conn, id, RPC.methodNotFound, 'Méthode inconnue.')
      return false
    }
    // The agent follows the path, which may lead to another folder than at its start, so the trust is checked again.
    if (opensSession(method) && !this.#bridge.deps.trust.isTrusted(conn.folder)) {
      log.warn('onglet Code : session refusée, son dossier n’est plus de confiance', conn.id.slice(0, 8))
      this.#bridge.connections.refuse(conn, id, RPC.untrusted, UNTRUSTED_MESSAGE)
      return false
    }
    const confined = confineToFolder(read.message, conn.folder)
    if (!confined.ok) {
      this.#bridge.connections.refuse(conn, id, confined.code, confined.error)
      return false
    }
    // This must come before all decisions below, because these marks tell the agent that the person agreed.
    const message = withoutAppConfirm(confined.message)

    if (method === '_kivo/trash/restore' && !this.#bridge.deps.gestures.take(conn.owner, 'trash-restore')) {
      this.#bridge.connections.refuse(conn, id, RPC.restoreGesture, 'Restaurez d’un clic.', 'gesture_required')
      return false
    }
    if (isSessionDelete(message)) return this.#bridge.sessions.deleteSessions(conn, message, id)
    if (id !== undefined && conn.codeSettings && weakensFolder(message))
      return this.#bridge.modes.folderSetting(conn, message, id)

    if (method === 'session/cancel' && id === undefined) this.#bridge.permissions.cancelSession(conn, message.params)
    watchSessions(conn, message)
    if (changesMode(message) && id === undefined) {
      log.warn('onglet Code : changement de mode en notification jeté')
      return false
    }
    const mode = modeNeedingConfirmation(message)
    if (mode !== undefined && id !== undefined) return this.#bridge.modes.modeChange(conn, message, mode, id)

    sendMode(conn, message)
    const turn = promptRequestId(message)
    if (turn !== null && conn.prompts.size < MAX_PROMPTS) {
      conn.prompts.set(rpcIdKey(turn), safeSessionId(recordOf(message.params).sessionId))
    }
    this.#bridge.deps.onPageMessage(conn.id, message)
    return true
  }
}
