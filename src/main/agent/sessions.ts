/*
 * Sends the application's own requests to an agent, keeps track of the sessions that the agent has
 * named, and deletes sessions once the person agrees. All state lives on the connection: `own`
 * holds open requests, `sessionCalls` the page requests whose responses matter, and `sessions` the
 * known ids with their titles. A page request must be recorded before its response arrives, or
 * `noteSessions` ignores the response. A deletion first completes `sessions` with lists of its
 * own, then asks the person, and only then passes the page's message on.
 */
import { randomBytes } from 'node:crypto'
import { isRpcId, RPC, type RpcId } from '../../shared/agent/codeBridge.ts'
import { readSessionDelete, SESSION_DELETE } from '../../shared/approvals/details.ts'
import { isRecord, type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { log } from '../core/log.ts'
import type { CodeBridge } from './codeBridge.ts'
import { type AgentConnection, isLive, rpcIdKey, write } from './connections.ts'

/**
 * Applies to one request. In the worst case `listForDelete` waits almost this long for each of its
 * 20 lists, about 5 minutes in total.
 */
const ASK_TIMEOUT_MS = 15_000

/**
 * Limits what an agent can make the application remember. When the map is full, new ids are
 * ignored but known ones still get new titles.
 */
const MAX_SESSIONS = 5000
const MAX_ID = 128
const MAX_TITLE = 500
const MAX_CALLS = 1000

/**
 * Ends the listing even if the agent returns a new cursor every time.
 */
const MAX_LISTINGS = 20

const LISTING_METHODS = ['session/list', 'session/new', 'session/fork', SESSION_DELETE]

/** Sends the agent a request of the application. Resolves to null when the agent ends or doesn't answer in time. */
export function askAgent(
  conn: AgentConnection,
  method: string,
  params: JsonRecord,
  timeoutMs = ASK_TIMEOUT_MS,
): Promise<JsonRecord | null> {
  // `ended` has already settled the entries of `own`, so a new one would only wait for its
  // timeout.
  if (conn.done) return Promise.resolve(null)
  const id = `kivo-desktop-${randomBytes(9).toString('hex')}`
  const { promise, resolve } = Promise.withResolvers<JsonRecord | null>()
  // Whichever comes first settles the request: the reply, the timeout or the end of the agent. The
  // entry is then gone, and a second call changes nothing.
  const settle = (reply: JsonRecord | null) => {
    clearTimeout(limit)
    conn.own.delete(id)
    resolve(reply)
  }
  const limit = setTimeout(() => settle(null), timeoutMs).unref()
  // Registered before the message is written, so that the reply finds its entry.
  conn.own.set(id, settle)
  write(conn, { jsonrpc: '2.0', id, method, params })
  return promise
}

function rememberSession({ sessions }: AgentConnection, id: unknown, title: unknown): void {
  if (typeof id !== 'string' || id === '' || id.length > MAX_ID) return
  if (!sessions.has(id) && sessions.size >= MAX_SESSIONS) return
  // A blank or missing title never erases a known one: a session titled `Shop` keeps that title,
  // and a new session gets null.
  const given = typeof title === 'string' && title.trim() !== '' ? title.slice(0, MAX_TITLE) : undefined
  sessions.set(id, given ?? sessions.get(id) ?? null)
}

function rememberListed(conn: AgentConnection, sessions: unknown): void {
  if (!Array.isArray(sessions)) return
  for (const session of sessions) {
    if (isRecord(session)) rememberSession(conn, session.sessionId, session.title)
  }
}

/** Records a page request whose response will name sessions. What a page itself says about sessions never counts. */
export function watchSessions({ sessionCalls }: AgentConnection, { id, method }: JsonRecord, ids?: string[]): void {
  if (typeof method !== 'string' || !LISTING_METHODS.includes(method) || !isRpcId(id)) return
  // Forgets all open calls at the limit. Their responses then no longer add or remove sessions.
  if (sessionCalls.size >= MAX_CALLS) sessionCalls.clear()
  sessionCalls.set(rpcIdKey(id), { method, ...(ids && { ids }) })
}

/** Reads from the agent's notifications and responses which sessions exist. */
export function noteSessions(conn: AgentConnection, message: JsonRecord): void {
  const { method, params, id, result } = message
  if (method === 'session/update') {
    const { sessionId, update } = recordOf(params)
    // An update can rename a known session but can't introduce one.
    const known = typeof sessionId === 'string' && conn.sessions.has(sessionId)
    const { sessionUpdate, title } = recordOf(update)
    if (known && sessionUpdate === 'session_info_update') rememberSession(conn, sessionId, title)
    return
  }
  if (method !== undefined || !isRpcId(id)) return
  const call = conn.sessionCalls.get(rpcIdKey(id))
  // Removed before the result is checked, so an error response also frees its entry.
  conn.sessionCalls.delete(rpcIdKey(id))
  if (!call || !isRecord(result)) return
  if (call.method === 'session/list') rememberListed(conn, result.sessions)
  else if (call.method === SESSION_DELETE) {
    const { deleted } = result
    // With `ids` a and b and `deleted` containing only a, b stays known. If the response has no
    // such list, all requested ids count as deleted.
    for (const gone of call.ids ?? []) {
      if (!Array.isArray(deleted) || deleted.includes(gone)) conn.sessions.delete(gone)
    }
  } else rememberSession(conn, result.sessionId, undefined)
}

/** Asks the agent for the folder's sessions, list by list, until it has named all wanted ones. */
async function listForDelete(conn: AgentConnection, wanted: readonly string[]): Promise<void> {
  let cursor: unknown
  for (let asked = 0; asked < MAX_LISTINGS; asked++) {
    // Checked before each list, so nothing is sent when the ids are already known.
    if (!isLive(conn) || wanted.every((id) => conn.sessions.has(id))) return
    const reply = await askAgent(conn, 'session/list', {
      cwd: conn.folder,
      ...(cursor === undefined ? {} : { cursor }),
      _meta: { kivo: { includeArchived: true } },
    })
    const result = isRecord(reply?.result) ? reply.result : {}
    // These requests are not in `sessionCalls`, so `noteSessions` would not pick up their results.
    rememberListed(conn, result.sessions)
    cursor = result.nextCursor
    // Also ends after a timeout or an error, because `result` is then empty.
    if (!Array.isArray(result.sessions) || typeof cursor !== 'string' || cursor === '') return
  }
}

/** Deletes sessions of a folder when the person agrees. The agent must have named them on this connection. */
export class SessionDeletions {
  readonly #bridge: CodeBridge

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /**
   * Handles a page's request to delete sessions. The agent gets it only after the person has agreed. Returns false when
   * the request is refused at once.
   */
  deleteSessions(conn: AgentConnection, message: JsonRecord, id: RpcId | undefined): boolean {
    if (id === undefined) return false
    const ids = readSessionDelete(message)
    if (!ids) {
      this.#bridge.connections.refuse(conn, id, RPC.invalidParams, 'Demande invalide.')
      return false
    }
    if (conn.deleting) {
      this.#bridge.connections.refuse(conn, id, RPC.invalidRequest, 'Une suppression attend déjà votre accord.')
      return false
    }
    // Set before the listing starts, so a second request is refused even while no question is
    // visible yet.
    conn.deleting = true
    void this.#confirmDeletion(conn, ids)
      .catch(() => 'cancelled' as const)
      .then((outcome) => {
        // Reset before the check for a live agent, so that every outcome clears it, including a
        // failure, which counts as cancelled.
        conn.deleting = false
        if (!isLive(conn)) return
        if (outcome === 'unknown') {
          this.#bridge.connections.refuse(conn, id, RPC.invalidParams, 'Session inconnue dans ce dossier.')
          return
        }
        log.info('onglet Code : suppression de sessions', outcome === 'confirmed' ? 'confirmée' : 'annulée', ids.length)
        if (outcome === 'cancelled') {
          this.#bridge.connections.refuse(conn, id, RPC.cancelled, 'Suppression annulée.')
          return
        }
        // Must come before `write`. The ids let `noteSessions` forget the deleted sessions when
        // the response arrives.
        watchSessions(conn, message, ids)
        write(conn, message)
      })
    return true
  }

  async #confirmDeletion(
    conn: AgentConnection,
    ids: readonly string[],
  ): Promise<'confirmed' | 'cancelled' | 'unknown'> {
    const { deps } = this.#bridge
    await listForDelete(conn, ids)
    if (!isLive(conn)) return 'cancelled'
    // One unknown id refuses the whole request, so the person is never asked about a part of it.
    if (!ids.every((id) => conn.sessions.has(id))) return 'unknown'
    const { owner, id: connId, folder } = conn
    // The titles come from what the agent reported, not from the page's request.
    const titles = ids.map((id) => conn.sessions.get(id) ?? null)
    return (await deps.approvals.sessionDelete({ owner, connId, folder, titles })) ? 'confirmed' : 'cancelled'
  }
}
