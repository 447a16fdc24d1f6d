import { isRpcId, RPC, type RpcId } from '../../shared/agent/codeBridge.ts'
import {
  BLUR_STATUS,
  blurFloor,
  blurLowers,
  changesMode,
  isModeDescent,
  PERMISSION_STATUS,
  type PermissionMode,
  readBlurFolderRequest,
  readBlurStatus,
  readKeepRequest,
  readModeChange,
  readPermissionStatus,
  withAppConfirm,
  withConfirmedMode,
} from '../../shared/agent/codeSettings.ts'
import type { AgentMode } from '../../shared/approvals/kinds.ts'
import { type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { t } from '../../shared/texts/messages.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { CodeBridge } from './codeBridge.ts'
import { type AgentConnection, isLive, rpcIdKey, write } from './connections.ts'
import { askAgent } from './sessions.ts'

/** The time limit for a whole decision: the requests to the agent and the question to the person. */
const MODE_DECISION_MS = 150_000
const MODE_STATUS_MS = 5000
const MODE_SETTLE_MS = 10_000
/** How much earlier than its deadline a timer may fire. */
const TIMER_SLACK_MS = 20
/** How long a refused question is not shown again for the same folder. */
const REFUSAL_COOLDOWN_MS = 30_000

const MAX_MODES = 5000
const MAX_IN_FLIGHT = 100

/** Writes a page's message to the agent, and records the mode that it sets. */
export function sendMode(conn: AgentConnection, message: JsonRecord): void {
  const { sentModes, modeInFlight } = conn
  const change = readModeChange(message)
  if (change && (sentModes.has(change.sessionId) || sentModes.size < MAX_MODES)) {
    sentModes.set(change.sessionId, change.mode)
  }
  const { id } = message
  if (changesMode(message) && isRpcId(id) && modeInFlight.size < MAX_IN_FLIGHT) modeInFlight.add(rpcIdKey(id))
  write(conn, message)
}

/** The modes that need the person's consent, from the most careful to the freest. */
const ASKED_MODES: readonly AgentMode[] = ['edits', 'auto', 'unrestricted']

type Cooling = AgentMode | 'keep' | 'blur'

/** The purpose for which a click in the page is used up, so that it counts only once. */
const MODE_CLICK = 'permission-mode'

const ALREADY_ASKING = 'Une confirmation attend déjà votre réponse.'

type Outcome = 'confirmed' | 'refused' | 'cooling' | 'busy' | 'timeout'

interface Decision {
  /** `plain` means that the request needs no confirmation. */
  outcome: Outcome | 'plain'
  /** The mode that the question showed to the person. */
  shown?: PermissionMode
}

const REFUSALS: Record<
  'keep' | 'blur',
  Record<Exclude<Outcome, 'confirmed'>, readonly [code: number, text: RefusalText]>
> = {
  keep: {
    refused: [RPC.cancelled, 'Mode non gardé : refusé dans l’appli.'],
    cooling: [RPC.cancelled, 'Mode non gardé : vous venez de refuser, réessayez dans un instant.'],
    busy: [RPC.invalidRequest, 'Un changement de mode est en cours : réessayez dans un instant.'],
    timeout: [RPC.cancelled, 'Question restée sans réponse : le mode n’est pas gardé.'],
  },
  blur: {
    refused: [RPC.cancelled, 'Kivo Blur inchangé : refusé dans l’appli.'],
    cooling: [RPC.cancelled, 'Kivo Blur inchangé : vous venez de refuser, réessayez dans un instant.'],
    busy: [RPC.cancelled, 'Réglage annulé.'],
    timeout: [RPC.cancelled, 'Réglage annulé.'],
  },
}

/**
 * Asks the person before the agent may do more on its own or hide less from the models. A page's request for that waits
 * here until the person agrees in the approval view. A mode that makes the agent more careful needs no question.
 */
export class ModeChanges {
  readonly #bridge: CodeBridge
  /** When the person last refused. The key is the kind of question and the folder's id, joined by a colon. */
  readonly #refusedAt = new Map<string, number>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Waits until the agent has answered every mode change. Resolves to false when it ends or doesn't answer in time. */
  #modeSettled(conn: AgentConnection): Promise<boolean> {
    const { deps } = this.#bridge
    if (conn.modeInFlight.size === 0) return Promise.resolve(true)
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const limit = setTimeout(() => resolve(false), deps.modeSettleMs ?? MODE_SETTLE_MS).unref()
    conn.modeWaiters.push(() => resolve(isLive(conn)))
    return promise.finally(() => clearTimeout(limit))
  }

  #coolingKey(kind: Cooling, { folder }: AgentConnection): string {
    return `${kind}:${this.#bridge.folders.folderId(folder)}`
  }

  #isCooling(key: string): boolean {
    return steadyNow() - (this.#refusedAt.get(key) ?? Number.NEGATIVE_INFINITY) < REFUSAL_COOLDOWN_MS
  }

  /**
   * Returns true when a page must not ask for a mode yet, because the person has just refused this mode or a more
   * careful one. A new click in the page ends the wait, except after a refusal of the unrestricted mode. A refusal
   * doesn't block more careful modes, because the person may still want one of them.
   */
  #mustWait(conn: AgentConnection, mode: AgentMode): boolean {
    const isResting = (refused: AgentMode) => this.#isCooling(this.#coolingKey(refused, conn))
    if (mode === 'unrestricted' && isResting('unrestricted')) return true
    const upToIt = ASKED_MODES.slice(0, ASKED_MODES.indexOf(mode) + 1)
    return upToIt.some(isResting) && !this.#bridge.deps.gestures.take(conn.owner, MODE_CLICK)
  }

  #noteRefusal(conn: AgentConnection, mode: AgentMode): void {
    this.#refusedAt.set(this.#coolingKey(mode, conn), steadyNow())
    // Uses up earlier clicks, so that they don't end the wait.
    this.#bridge.deps.gestures.take(conn.owner, MODE_CLICK)
  }

  #hasPassed(deadline: number): boolean {
    return steadyNow() >= deadline - TIMER_SLACK_MS
  }

  /** Handles a page's request for any mode except the most careful one. Returns false when it is refused at once. */
  modeChange(conn: AgentConnection, message: JsonRecord, mode: AgentMode, id: RpcId): boolean {
    if (mode === 'unrestricted' && this.#isLocked(conn)) {
      log.warn('onglet Code : passage en Sans limite refusé (pas débloqué pour cette session)')
      this.#refuseLocked(conn, id)
      return false
    }
    if (mode === 'unrestricted' && this.#isSteered(conn, message)) {
      this.#refuseSteered(conn, id)
      return false
    }
    if (conn.asking) {
      this.#bridge.connections.refuse(conn, id, RPC.invalidRequest, ALREADY_ASKING)
      return false
    }
    if (this.#mustWait(conn, mode)) {
      const why =
        mode === 'unrestricted'
          ? 'Mode Sans limite non activé : vous venez de refuser, réessayez dans un instant.'
          : 'Mode inchangé : vous venez de refuser, réessayez dans un instant.'
      this.#bridge.connections.refuse(conn, id, RPC.cancelled, why)
      return false
    }
    conn.asking = true
    void this.#decideMode(conn, message, mode, id)
    return true
  }

  #isLocked(conn: AgentConnection): boolean {
    const { deps } = this.#bridge
    return !conn.unrestricted || !deps.unrestrictedUnlocked()
  }

  #refuseLocked(conn: AgentConnection, id: RpcId): void {
    const why =
      'Le mode Sans limite n’est pas débloqué pour cette session : débloquez-le dans les réglages avancés de Kivo Desktop, puis rouvrez la session.'
    this.#bridge.connections.refuse(conn, id, RPC.invalidParams, why, 'unrestricted_locked')
  }

  /** Returns true when another device may control the session, which must then not get the unrestricted mode. */
  #isSteered({ remote }: AgentConnection, { params }: JsonRecord): boolean {
    return remote !== null && (remote.sessionId === null || remote.sessionId === recordOf(params).sessionId)
  }

  #refuseSteered(conn: AgentConnection, id: RpcId): void {
    const why = t(this.#bridge.deps.lang, 'remote.notUnrestricted')
    this.#bridge.connections.refuse(conn, id, RPC.invalidParams, why)
  }

  async #decideMode(conn: AgentConnection, message: JsonRecord, mode: AgentMode, id: RpcId): Promise<void> {
    const deadline = steadyNow() + MODE_DECISION_MS
    const question = this.#modeQuestion(conn, message, mode, deadline)
    const { ok, asked } = await question.catch(() => ({ ok: false, asked: false }))
    conn.asking = false
    const late = this.#hasPassed(deadline)
    const refused = asked && !ok && !late
    // Recorded even if the connection has ended, because the refusal applies to the folder.
    if (refused) this.#noteRefusal(conn, mode)
    if (!isLive(conn)) return

    if (late) {
      log.info('onglet Code : mode', mode, 'question restée sans réponse')
      this.#bridge.connections.refuse(
        conn,
        id,
        RPC.invalidParams,
        'Question restée sans réponse : le mode n’a pas changé.',
        'timeout',
      )
      return
    }
    const outcome = ok ? (asked ? 'confirmé' : 'sans question (descente)') : 'refusé'
    if (mode === 'unrestricted' || (ok && !asked)) log.info('onglet Code : mode', mode, outcome)
    if (!ok) {
      this.#bridge.connections.refuse(
        conn,
        id,
        RPC.invalidParams,
        'Changement de mode refusé dans l’appli.',
        'declined',
      )
      return
    }
    // The person may have locked the mode while the question was open.
    if (mode === 'unrestricted' && this.#isLocked(conn)) {
      this.#refuseLocked(conn, id)
      return
    }
    if (mode === 'unrestricted' && this.#isSteered(conn, message)) {
      this.#refuseSteered(conn, id)
      return
    }
    const value = recordOf(message.params).value
    sendMode(conn, value === 'unrestricted' ? withAppConfirm(message, conn.appKey) : message)
  }

  /** Decides whether the agent may get the mode change. `asked` is true when the person was asked about it. */
  async #modeQuestion(
    conn: AgentConnection,
    message: JsonRecord,
    mode: AgentMode,
    deadline: number,
  ): Promise<{ ok: boolean; asked: boolean }> {
    const { deps } = this.#bridge
    const given = recordOf(message.params).sessionId
    const sessionId = typeof given === 'string' ? given : undefined
    const readStatus = async () => {
      if (!conn.codeSettings) return undefined
      const params = sessionId === undefined ? {} : { sessionId }
      return readPermissionStatus(await askAgent(conn, PERMISSION_STATUS, params, MODE_STATUS_MS))
    }

    const status = await readStatus()
    if (!isLive(conn)) return { ok: false, asked: false }
    const from = sessionId === undefined ? undefined : status?.mode
    if (sessionId !== undefined && isModeDescent(mode, from, conn.sentModes.get(sessionId))) {
      return { ok: true, asked: false }
    }

    const ask = async (kept: boolean) => {
      const timeoutMs = deadline - steadyNow()
      if (timeoutMs <= 0) return false
      const { owner, id: connId, folder } = conn
      return deps.approvals.mode({ owner, connId, folder, mode, kept, from, timeoutMs })
    }
    const kept = status?.keep === true
    if (!(await ask(kept))) return { ok: false, asked: true }
    if (kept || !conn.codeSettings) return { ok: true, asked: true }
    // While the question was open, another connection may have made the folder keep its mode. The change would then
    // also apply to the folder's next sessions, so the person must be asked about that, too.
    const after = await readStatus()
    if (!isLive(conn)) return { ok: false, asked: true }
    return { ok: after?.keep !== true || (await ask(true)), asked: true }
  }

  /** Handles a page's request to keep the session's mode for the folder, or to set the folder's blur level. */
  folderSetting(conn: AgentConnection, message: JsonRecord, id: RpcId): true {
    if (conn.asking) {
      this.#bridge.connections.refuse(conn, id, RPC.invalidRequest, ALREADY_ASKING)
      return true
    }
    conn.asking = true
    const keep = readKeepRequest(message)
    const kind = keep ? 'keep' : 'blur'
    const cooling = this.#coolingKey(kind, conn)
    const decide = keep
      ? this.#decideKeep(conn, keep.sessionId, cooling)
      : this.#decideBlur(conn, readBlurFolderRequest(message), cooling)
    decide.then(
      ({ outcome, shown }) => {
        conn.asking = false
        if (!isLive(conn)) return
        log.info('onglet Code : réglage du dossier', keep ? 'mode gardé' : 'Kivo Blur', outcome)
        if (outcome === 'plain') {
          write(conn, message)
          return
        }
        if (outcome === 'confirmed') {
          const confirmed = withAppConfirm(message, conn.appKey)
          write(conn, shown ? withConfirmedMode(confirmed, shown) : confirmed)
          return
        }
        if (outcome === 'refused') this.#refusedAt.set(cooling, steadyNow())
        this.#bridge.connections.refuse(conn, id, ...REFUSALS[kind][outcome])
      },
      (error) => {
        conn.asking = false
        log.warn('onglet Code : réglage du dossier en échec', error)
        if (isLive(conn)) this.#bridge.connections.refuse(conn, id, RPC.cancelled, 'Réglage annulé.')
      },
    )
    return true
  }

  async #decideKeep(conn: AgentConnection, sessionId: string, cooling: string): Promise<Decision> {
    const deadline = steadyNow() + MODE_DECISION_MS
    // The question must show the mode that the folder will keep, so pending mode changes come first.
    if (!(await this.#modeSettled(conn))) return { outcome: isLive(conn) ? 'busy' : 'refused' }
    const status = readPermissionStatus(await askAgent(conn, PERMISSION_STATUS, { sessionId }))
    if (!status) return { outcome: 'plain' }
    if (!isLive(conn)) return { outcome: 'refused' }
    if (this.#isCooling(cooling)) return { outcome: 'cooling' }
    const timeoutMs = deadline - steadyNow()
    if (timeoutMs <= 0) return { outcome: 'timeout' }

    const { owner, id: connId, folder } = conn
    const { mode } = status
    const ok = await this.#bridge.deps.approvals.keep({ owner, connId, folder, mode, timeoutMs })
    if (this.#hasPassed(deadline)) return { outcome: 'timeout' }
    return ok ? { outcome: 'confirmed', shown: mode } : { outcome: 'refused' }
  }

  async #decideBlur(
    conn: AgentConnection,
    request: ReturnType<typeof readBlurFolderRequest>,
    cooling: string,
  ): Promise<Decision> {
    const status = readBlurStatus(await askAgent(conn, BLUR_STATUS, {}))
    if (!status || !request || !blurLowers(request.level, status)) return { outcome: 'plain' }
    if (!isLive(conn)) return { outcome: 'refused' }
    if (this.#isCooling(cooling)) return { outcome: 'cooling' }

    const { owner, id: connId, folder } = conn
    const to = request.level ?? status.folderDefault
    const ok = await this.#bridge.deps.approvals.blur({ owner, connId, folder, from: blurFloor(status), to })
    return { outcome: ok ? 'confirmed' : 'refused' }
  }
}
