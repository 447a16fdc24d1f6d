import type { CodeExitInfo } from '../../shared/agent/codeBridge.ts'
import { isWorkspaceAccountRefusal, launcherMessage, loginReason, needsLogin } from '../../shared/agent/kivoFacts.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { asWritten } from '../../shared/texts/language.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'
import { killTree } from '../core/killTree.ts'
import { log } from '../core/log.ts'
import type { AgentConnection, Bridge } from './connections.ts'
import { questionsChanged } from './permissions.ts'

export const NOT_STARTED = 'Kivo CLI n’a pas pu démarrer.' satisfies RefusalText

/** The time an agent has to save the conversation after its input closed. */
const STOP_GRACE_MS = 3000

/** Asks an agent to end, and kills it when it does not. Settles when its process has ended and the page was told. */
export function end(
  { deps }: Bridge,
  conn: AgentConnection,
  reason: CodeExitInfo['reason'],
  graceMs = deps.stopGraceMs ?? STOP_GRACE_MS,
): Promise<void> {
  const { child, exited } = conn
  if (conn.done) return exited.promise
  conn.reason ??= reason
  child.stdin.end()
  const limit = setTimeout(() => killTree(child), graceMs).unref()
  return exited.promise.finally(() => clearTimeout(limit))
}

/** What became of the process: an exit code, null for a signal, or the error that kept it from starting. */
export type ProcessEnd = { code: number | null } | { error: Error }

/** Puts away a connection whose process has ended, once, and tells the page. */
export function ended(bridge: Bridge, conn: AgentConnection, how: ProcessEnd): void {
  if (conn.done) return
  conn.done = true
  const { deps } = bridge
  const { id, owner } = conn
  bridge.conns.delete(id)

  conn.waiting.clear()
  if (conn.questions.size > 0) {
    conn.questions.clear()
    questionsChanged(bridge, owner)
  }
  for (const finish of [...conn.recording.values()]) finish(false)
  for (const settle of [...conn.own.values()]) settle(null)
  conn.remote = null
  conn.attachAsk = null
  conn.modeInFlight.clear()
  for (const wake of conn.modeWaiters.splice(0)) wake()
  deps.dropApprovals(id)

  const info = exitInfo(conn, how)
  info.message &&= deps.localize(asWritten(info.message))
  const login = info.reason === 'signed_out' ? [loginReason(conn.stderr) ?? 'ancienne phrase'] : []
  const { skipped } = conn.decoder
  const lost = skipped > 0 ? [skipped, 'lignes ignorées'] : []
  log.info('onglet Code : Kivo CLI arrêté', id.slice(0, 8), info.code, info.reason, ...login, ...lost)
  deps.onConnEnd(id, owner)
  deps.send(owner, CODE_IPC.exit, { connId: id, info })
  conn.exited.resolve()
}

function exitInfo({ reason, endMessage, stderr }: AgentConnection, how: ProcessEnd): CodeExitInfo {
  const code = 'error' in how ? null : how.code
  if (reason) return { code, reason, ...(endMessage && { message: endMessage }) }
  if ('error' in how) return { code, reason: 'spawn_failed', message: NOT_STARTED }
  if (needsLogin(stderr)) return { code, reason: 'signed_out' }
  const message = code === 0 ? '' : launcherMessage(stderr)
  const because = code !== 0 && isWorkspaceAccountRefusal(stderr) ? 'workspace_account' : 'exited'
  return { code, reason: because, ...(message && { message }) }
}
