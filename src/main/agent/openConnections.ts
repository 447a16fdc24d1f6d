import { type CodeExitInfo, type RpcId, rpcError } from '../../shared/agent/codeBridge.ts'
import { isWorkspaceAccountRefusal, launcherMessage, loginReason, needsLogin } from '../../shared/agent/kivoFacts.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { localizeMessage, type RefusalText } from '../../shared/texts/refusals.ts'
import { killTree } from '../core/killTree.ts'
import { log } from '../core/log.ts'
import type { CodeBridge } from './codeBridge.ts'
import { type AgentConnection, isLive } from './connections.ts'

export const NOT_STARTED = 'Kivo CLI n’a pas pu démarrer.' satisfies RefusalText

/** How long an agent may take to save the conversation after its input was closed. Then it is killed. */
const STOP_GRACE_MS = 3000

/** The requested ends. An agent that ends for any other reason counts as crashed. */
const WANTED_ENDS: readonly CodeExitInfo['reason'][] = ['stopped', 'page_closed', 'app_quit']

/** How a process ended: its exit code, null for a signal, or the error that kept it from starting. */
type ProcessEnd = { code: number | null } | { error: Error }

function exitInfo({ reason, endMessage, stderr }: AgentConnection, how: ProcessEnd): CodeExitInfo {
  const code = 'error' in how ? null : how.code
  if (reason) return { code, reason, ...(endMessage && { message: endMessage }) }
  if ('error' in how) return { code, reason: 'spawn_failed', message: NOT_STARTED }
  if (needsLogin(stderr)) return { code, reason: 'signed_out' }
  const message = code === 0 ? '' : launcherMessage(stderr)
  const because = code !== 0 && isWorkspaceAccountRefusal(stderr) ? 'workspace_account' : 'exited'
  return { code, reason: because, ...(message && { message }) }
}

/** The connections whose agent process has not ended yet. */
export class OpenConnections {
  readonly #bridge: CodeBridge
  readonly #conns = new Map<string, AgentConnection>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  get all(): readonly AgentConnection[] {
    return [...this.#conns.values()]
  }

  get(connId: string): AgentConnection | undefined {
    return this.#conns.get(connId)
  }

  add(conn: AgentConnection): void {
    this.#conns.set(conn.id, conn)
  }

  /** Returns a running connection that belongs to the page. `connId` comes from the page and can be any value. */
  liveConn(owner: number, connId: unknown): AgentConnection | undefined {
    const conn = typeof connId === 'string' ? this.#conns.get(connId) : undefined
    return conn && conn.owner === owner && isLive(conn) ? conn : undefined
  }

  /** Returns the folder in which a page's connection works. */
  connFolder(owner: number, connId: unknown): string | null {
    return this.liveConn(owner, connId)?.folder ?? null
  }

  /** Returns the folder that a page's connection shows, even while the folder waits for trust. */
  viewFolder(owner: number, connId: unknown): string | null {
    const waiting = this.#bridge.waiting.all.find(({ id, cancelled }) => id === connId && !cancelled)
    return this.connFolder(owner, connId) ?? (waiting?.owner === owner ? waiting.folder : null)
  }

  /** Returns the version of the connection's running agent. */
  cliOf(owner: number, connId: unknown): { live: true; version: string } | { live: false; version: null } {
    const conn = this.liveConn(owner, connId)
    return conn ? { live: true, version: conn.version } : { live: false, version: null }
  }

  /** Answers a page's request with an error in place of the agent. */
  refuse(
    { owner, id: connId }: Pick<AgentConnection, 'owner' | 'id'>,
    id: RpcId | undefined,
    code: number,
    text: RefusalText,
    reason?: string,
  ): void {
    if (id === undefined) return
    const { deps } = this.#bridge
    const message = rpcError(id, code, localizeMessage(deps.lang, text))
    const error = reason === undefined ? message.error : { ...message.error, data: { reason } }
    deps.send(owner, CODE_IPC.message, { connId, message: { ...message, error } })
  }

  /** Asks an agent to end, and kills it after the grace period. Resolves when the page was notified of the end. */
  end(
    conn: AgentConnection,
    reason: CodeExitInfo['reason'],
    graceMs = this.#bridge.deps.stopGraceMs ?? STOP_GRACE_MS,
  ): Promise<void> {
    const { child, exited } = conn
    if (conn.done) return exited.promise
    conn.reason ??= reason
    child.stdin.end()
    const limit = setTimeout(() => killTree(child), graceMs).unref()
    return exited.promise.finally(() => clearTimeout(limit))
  }

  /** Notifies the person of an unfinished turn, unless the agent was asked to end. */
  tellLost({ folder, owner, prompts, reason }: AgentConnection): void {
    const { deps, folders } = this.#bridge
    const [sessionId] = prompts.values()
    if (reason !== null || sessionId === undefined) return
    deps.notices.lost(owner, { folder, folderId: folders.folderId(folder), sessionId })
  }

  /** Cleans up a connection whose process has ended, and notifies the page. A second call does nothing. */
  ended(conn: AgentConnection, how: ProcessEnd): void {
    if (conn.done) return
    conn.done = true
    const { deps } = this.#bridge
    const { id, owner } = conn
    this.#conns.delete(id)

    conn.permissions.clear()
    this.#bridge.permissions.settleQuestions(conn, () => true)
    for (const finish of [...conn.recording.values()]) finish(false)
    for (const settle of [...conn.own.values()]) settle(null)
    conn.remote = null
    conn.attachAsk = null
    conn.modeInFlight.clear()
    for (const wake of conn.modeWaiters.splice(0)) wake()
    deps.approvals.dropConn(id)

    const info = exitInfo(conn, how)
    info.message &&= localizeMessage(deps.lang, info.message)
    const login = info.reason === 'signed_out' ? [loginReason(conn.stderr) ?? 'ancienne phrase'] : []
    const { skipped } = conn.decoder
    const lost = skipped > 0 ? [skipped, 'lignes ignorées'] : []
    log.info('onglet Code : Kivo CLI arrêté', id.slice(0, 8), info.code, info.reason, ...login, ...lost)
    this.tellLost(conn)
    deps.onConnEnd(id, !WANTED_ENDS.includes(info.reason))
    deps.send(owner, CODE_IPC.exit, { connId: id, info })
    conn.exited.resolve()
  }
}
