import { randomBytes } from 'node:crypto'
import { MAX_AGENT_LINE, MAX_CONNS, MAX_CONNS_PER_FOLDER, MAX_CONNS_PER_PAGE } from '../../shared/agent/codeBridge.ts'
import { UNTRUSTED_MESSAGE } from '../../shared/agent/codeErrors.ts'
import { MIN_ACP_WORKSPACE_VERSION, MIN_UNRESTRICTED_VERSION, versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import { LineDecoder } from '../../shared/agent/lines.ts'
import { asWritten } from '../../shared/texts/language.ts'
import { onGone } from '../core/killTree.ts'
import { log } from '../core/log.ts'
import type { CodeBridge } from './codeBridge.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type AgentConnection, isLive } from './connections.ts'
import { kivoUseWorkspace, type LauncherCommand, spawnAgent } from './kivoLauncher.ts'

const MAX_STDERR = 8000

export function newConnId(): string {
  return `c_${randomBytes(12).toString('hex')}`
}

export function cancelledStart(): CodeBridgeError {
  return new CodeBridgeError('refused', 'Ouverture du dossier annulée.')
}

interface LaunchOrder {
  owner: number
  dir: string
  workspace: string | undefined
  cmd: LauncherCommand
  version: string
  /** The id of the waiting connection whose agent starts. */
  id?: string
  /** Returns true while a page still waits for the agent. */
  wanted(): boolean
}

/** Starts agents in trusted folders, within the limits for connections. */
export class Launches {
  readonly #bridge: CodeBridge

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Throws when the limits allow no further connection. `except` is a waiting connection that the new one replaces. */
  checkRoom(owner: number, dir: string, except?: string): void {
    const conns = this.#bridge.connections.all
    const waiting = this.#bridge.waiting.all.filter(({ id }) => id !== except)
    const all = [...conns, ...waiting]
    const own = all.filter((conn) => conn.owner === owner)
    if (own.length >= MAX_CONNS_PER_PAGE || all.length >= MAX_CONNS) {
      throw new CodeBridgeError('too_many', 'Trop de sessions de Kivo CLI ouvertes : fermez-en une.')
    }
    const key = this.#bridge.folders.folderId(dir)
    const open = [...conns.filter(isLive), ...waiting]
    const here = open.filter((conn) => conn.owner === owner && this.#bridge.folders.folderId(conn.folder) === key)
    if (here.length >= MAX_CONNS_PER_FOLDER) {
      throw new CodeBridgeError('too_many', 'Ce dossier a déjà deux sessions de Kivo CLI ouvertes : fermez-en une.')
    }
  }

  /** Starts the agent, if the page still waits for it and the folder is still trusted. */
  async launch(order: LaunchOrder): Promise<{ connId: string }> {
    const { deps } = this.#bridge
    const { owner, dir, workspace, cmd, version, wanted } = order
    const takesWorkspace = versionAtLeast(version, MIN_ACP_WORKSPACE_VERSION)
    if (workspace !== undefined && !takesWorkspace) {
      const { ok, message } = await kivoUseWorkspace(cmd, workspace)
      const fallback = 'Kivo CLI n’a pas pu passer au workspace ouvert dans Kivo AI.'
      if (!ok) throw new CodeBridgeError('workspace', message ? asWritten(message) : fallback)
    }
    await this.#bridge.unrestricted.payCleanup(version)

    // There must be no `await` from here until the connection is added: the checks must still hold when the agent runs.
    if (!wanted()) throw cancelledStart()
    this.checkRoom(owner, dir, order.id)
    if (!deps.trust.isTrusted(dir)) throw new CodeBridgeError('untrusted', UNTRUSTED_MESSAGE)
    const appKey = randomBytes(32).toString('hex')
    const unrestricted = deps.unrestrictedUnlocked() && versionAtLeast(version, MIN_UNRESTRICTED_VERSION)
    const spawn = deps.spawnAgent ?? spawnAgent
    const child = spawn(cmd, dir, takesWorkspace ? workspace : undefined, appKey, unrestricted)
    const conn: AgentConnection = {
      id: order.id ?? newConnId(),
      owner,
      folder: dir,
      version,
      child,
      decoder: new LineDecoder(MAX_AGENT_LINE),
      stderr: '',
      reason: null,
      endMessage: null,
      exited: Promise.withResolvers(),
      done: false,
      permissions: new Map(),
      recording: new Map(),
      pageRequests: new Map(),
      questions: new Map(),
      sessions: new Map(),
      sessionCalls: new Map(),
      deleting: false,
      own: new Map(),
      prompts: new Map(),
      stoppedPrompts: new Set(),
      appKey,
      codeSettings: false,
      asking: false,
      sentModes: new Map(),
      modeInFlight: new Set(),
      modeWaiters: [],
      autonomy: null,
      awaitingSince: null,
      unrestricted,
      remote: null,
      attachAsk: null,
      background: new Set(),
    }
    this.#bridge.connections.add(conn)
    this.#follow(conn)
    this.#bridge.folders.remember(dir)

    if (workspace !== undefined) {
      log.info('onglet Code : workspace du site', takesWorkspace ? '--workspace' : 'kivo workspace use')
    }
    if (unrestricted) log.info('onglet Code : Sans limite débloqué pour cette session (--allow-unrestricted)')
    log.info('onglet Code : Kivo CLI démarré', conn.id.slice(0, 8), child.pid ?? '?')
    deps.onConnStart(conn.id)
    return { connId: conn.id }
  }

  /** Reads the agent's output until its process has ended. */
  #follow(conn: AgentConnection): void {
    const { child, decoder } = conn
    /** Handles a message so that its failure doesn't lose the other messages of the same chunk. */
    const alone = (take: () => void) => {
      try {
        take()
      } catch (error) {
        log.error('onglet Code : message de Kivo CLI en échec', conn.id.slice(0, 8), error)
      }
    }
    // When too many files are open, `spawn` returns a child without streams that only emits an error.
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      for (const message of decoder.push(text)) alone(() => this.#bridge.fromAgent.fromAgent(conn, message))
      const lost = decoder.takeLostStart()
      if (lost !== undefined) alone(() => this.#bridge.fromAgent.lostFromAgent(conn, lost))
    })
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      conn.stderr = (conn.stderr + text).slice(-MAX_STDERR)
    })
    // The agent may end while the application writes to it. Its exit event reports the reason.
    child.stdin?.on('error', () => {})
    child.on('error', (error: NodeJS.ErrnoException) => {
      // A running process also emits `error`, for example when a signal can't be sent to it.
      if (child.pid !== undefined) return
      log.warn('onglet Code : Kivo CLI ne démarre pas', error.code)
      this.#bridge.connections.ended(conn, { error })
    })
    onGone(child, (code) => this.#bridge.connections.ended(conn, { code }))
  }
}
