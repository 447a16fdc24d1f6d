import { isSessionId } from '../../shared/agent/codeBridge.ts'
import {
  isRemoteMethod,
  MIN_REMOTE_VERSION,
  REMOTE_ACCEPT,
  REMOTE_CHECK,
  REMOTE_NOTICE,
  REMOTE_START,
  REMOTE_STATE,
  REMOTE_STOP,
  type RemoteIndicator,
  type RemoteState,
  type RemoteView,
  readCheck,
  readRemoteNotice,
  readRemoteState,
  remoteIndicator,
} from '../../shared/agent/codeRemote.ts'
import { withAppConfirm } from '../../shared/agent/codeSettings.ts'
import { versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import { visible } from '../../shared/approvals/visible.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { isRecord, type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { asWritten } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { CodeBridge } from './codeBridge.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type AgentConnection, isLive } from './connections.ts'
import { askAgent } from './sessions.ts'

const MAX_REFUSAL = 300

/** Sends the agent a request with the key that proves that it comes from the application and not from a page. */
function command(conn: AgentConnection, method: string, params: JsonRecord): Promise<JsonRecord | null> {
  return askAgent(conn, method, recordOf(withAppConfirm({ params }, conn.appKey).params))
}

/** Returns what all questions about remote control share: the connection, and the session's title if it has one. */
function questionOf({ owner, id: connId, folder, sessions }: AgentConnection, sessionId: string | null) {
  return { owner, connId, folder, session: (sessionId !== null && sessions.get(sessionId)) || null }
}

/**
 * Remote control of a session from another device. The agent does the work and reports its state. The application asks
 * the person before it starts and before each remote page connects, and shows the state as long as it lasts.
 */
export class RemoteSteering {
  readonly #bridge: CodeBridge

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Handles the agent's messages about remote control, which pages never get. Returns false for all other messages. */
  takeRemoteNews(conn: AgentConnection, message: JsonRecord): boolean {
    const { method } = message
    if (method === REMOTE_STATE) this.#remoteState(conn, message)
    else if (method === REMOTE_NOTICE) this.#remoteNotice(conn, message)
    else return isRemoteMethod(method) && !Object.hasOwn(message, 'id')
    return true
  }

  #remoteState(conn: AgentConnection, message: JsonRecord): void {
    const read = readRemoteState(message)
    if (!read) return
    const { id: connId, owner, remote: before, attachAsk } = conn
    const { attach, ...told } = read
    const remoteAnswers = before?.sessionId === read.sessionId ? before.remoteAnswers : 0
    const view: RemoteView = { connId, ...read, remoteAnswers, ...(before?.notice && { notice: before.notice }) }
    conn.remote = read.state === 'stopped' ? null : view
    log.info('onglet Code : pilotage à distance', read.state, read.reason ?? '')

    // The agent may report the same state again. The person must not be asked twice about the same remote page.
    if (attachAsk?.attach !== attach) {
      conn.attachAsk = null
      attachAsk?.withdraw()
      if (attach !== undefined && isLive(conn)) this.#askAttach(conn, attach, read)
    }
    this.#bridge.deps.send(owner, CODE_IPC.remote, { connId, remote: { connId, ...told, remoteAnswers } })
  }

  #askAttach(conn: AgentConnection, attach: number, { sessionId, client }: RemoteState): void {
    const { deps } = this.#bridge
    deps.onAttach(conn.owner)
    const { answer, drop } = deps.approvals.shareAttach({ ...questionOf(conn, sessionId), client, attach })
    const ask = { attach, withdraw: drop }
    conn.attachAsk = ask
    const settle = (ok: boolean) => {
      if (conn.attachAsk !== ask || !isLive(conn)) return
      log.info('onglet Code : page qui veut piloter', ok ? 'acceptée' : 'refusée')
      void command(conn, REMOTE_ACCEPT, { attach, ok })
    }
    answer.then(settle, () => settle(false))
  }

  #remoteNotice(conn: AgentConnection, message: JsonRecord): void {
    const read = readRemoteNotice(message)
    if (!read) return
    log.info('onglet Code : pilotage à distance, avertissement', read.text)
    if (conn.remote) conn.remote.notice = { text: read.text, at: steadyNow() }
  }

  async shareRemote(owner: number, connId: unknown, sessionId: unknown, gesture: boolean): Promise<{ ok: true }> {
    const { lang } = this.#bridge.deps
    if (!gesture) throw new CodeBridgeError('gesture_required', t(lang, 'remote.clickToShare'))
    const conn = this.#bridge.connections.liveConn(owner, connId)
    if (!conn) throw new CodeBridgeError('unknown_session', 'Session inconnue.')
    if (!versionAtLeast(conn.version, MIN_REMOTE_VERSION)) {
      throw new CodeBridgeError('update_required', t(lang, 'remote.agentTooOld', { version: MIN_REMOTE_VERSION }))
    }
    if (!isSessionId(sessionId)) throw new CodeBridgeError('unknown_session', t(lang, 'remote.openSessionFirst'))
    if (conn.asking) throw new CodeBridgeError('busy', t(lang, 'remote.otherQuestion'))
    conn.asking = true
    try {
      await this.#share(conn, sessionId)
      return { ok: true }
    } finally {
      conn.asking = false
    }
  }

  async #share(conn: AgentConnection, sessionId: string): Promise<void> {
    const { deps } = this.#bridge
    const { lang } = deps
    const check = readCheck(await command(conn, REMOTE_CHECK, { sessionId }))
    if (!check) throw new CodeBridgeError('refused', t(lang, 'remote.noReply'))
    if (!check.ok) {
      const why = check.message ? asWritten(check.message) : t(lang, 'remote.refusedByAgent')
      throw new CodeBridgeError('refused', check.reason === 'mode' ? t(lang, 'remote.unknownMode') : why)
    }
    const { mode, blur, active } = check
    if (mode === 'unrestricted') throw new CodeBridgeError('refused', t(lang, 'remote.notUnrestricted'))
    if (active === sessionId) return

    const ok = await deps.approvals.share({ ...questionOf(conn, sessionId), mode, blur }).catch(() => false)
    log.info('onglet Code : pilotage à distance', ok ? 'confirmé' : 'annulé')
    if (!ok) throw new CodeBridgeError('refused', t(lang, 'remote.cancelled'))
    if (!isLive(conn)) throw new CodeBridgeError('unknown_session', 'Session inconnue.')

    const reply = await command(conn, REMOTE_START, { sessionId, blurConsent: blur !== 'off' })
    if (reply && !isRecord(reply.error)) return
    // The page gets an error, so an agent that was only slow must not share the session after all.
    if (!reply) void command(conn, REMOTE_STOP, {})
    const why = visible(recordOf(reply?.error).message).text.slice(0, MAX_REFUSAL)
    throw new CodeBridgeError('refused', why ? asWritten(why) : t(lang, 'remote.noReply'))
  }

  /** Ends remote control. Resolves when the agent has answered or the request has timed out. */
  async stopRemote(owner: number, connId: unknown): Promise<void> {
    const conn = this.#bridge.connections.liveConn(owner, connId)
    if (conn?.remote) await command(conn, REMOTE_STOP, {})
  }

  stopRemotesFor(owner: number): void {
    for (const { connId } of this.remotesFor(owner)) void this.stopRemote(owner, connId)
  }

  /** Returns the state of remote control that the page's window shows. */
  remoteIndicatorFor(owner: number): RemoteIndicator {
    return remoteIndicator(this.remotesFor(owner), steadyNow())
  }

  remotesFor(owner: number): RemoteView[] {
    return this.#bridge.connections.all.flatMap((conn) =>
      conn.owner === owner && conn.remote ? { ...conn.remote } : [],
    )
  }
}
