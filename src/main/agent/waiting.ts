import type { CodeExitInfo } from '../../shared/agent/codeBridge.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { localizeMessage } from '../../shared/texts/refusals.ts'
import { log } from '../core/log.ts'
import type { CodeBridge } from './codeBridge.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type DormantConnection, isLive, type UpgradingConnection, type WaitingConnection } from './connections.ts'
import { same } from './folders.ts'
import { cancelledStart, newConnId } from './launch.ts'
import { NOT_STARTED } from './openConnections.ts'

/** The connections to folders that are not trusted yet. With the trust, the agent starts under the same id. */
export class WaitingConnections {
  readonly #bridge: CodeBridge
  readonly #dormant = new Map<string, DormantConnection>()
  readonly #upgrading = new Map<string, UpgradingConnection>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  openDormant(owner: number, dir: string, workspace: string | undefined): { connId: string; trusted: false } {
    const id = newConnId()
    this.#dormant.set(id, { id, owner, folder: dir, ...(workspace !== undefined && { workspace }) })
    this.#bridge.folders.remember(dir)
    log.info('onglet Code : dossier ouvert sans confiance (Kivo CLI pas lancé)', id.slice(0, 8))
    return { connId: id, trusted: false }
  }

  /** Asks the person again whether to trust the folder of a connection. */
  async requestTrust(owner: number, connId: unknown): Promise<{ trusted: boolean }> {
    const id = String(connId)
    if (this.#upgrading.get(id)?.owner === owner) return { trusted: true }
    const dormant = this.#dormant.get(id)
    const conn = dormant?.owner === owner ? dormant : this.#bridge.connections.liveConn(owner, connId)
    if (!conn) throw new CodeBridgeError('unknown_session', 'Session inconnue.')

    const { folder } = conn
    const trusted =
      this.#bridge.deps.trust.isTrusted(folder) ||
      (await this.#bridge.grants.trustQuestion(owner, folder, id, false)) === 'trusted'
    if (trusted && conn === dormant) void this.#upgrade(dormant)
    return { trusted }
  }

  /** Applies a change of the trusted folders: starts the agents that waited for it, and stops agents without trust. */
  trustChanged(): void {
    const { trust } = this.#bridge.deps
    for (const dormant of [...this.#dormant.values()]) {
      if (trust.isTrusted(dormant.folder)) void this.#upgrade(dormant)
    }
    for (const conn of this.#bridge.connections.all) {
      if (!isLive(conn) || trust.isTrusted(conn.folder)) continue
      log.info('onglet Code : session arrêtée, son dossier n’est plus de confiance', conn.id.slice(0, 8))
      void this.#bridge.connections.end(conn, 'stopped')
    }
  }

  /** Starts the agent of a connection that waited for trust. The page gets the result as a message. */
  async #upgrade(dormant: DormantConnection): Promise<void> {
    const { id, owner, folder, workspace } = dormant
    if (this.#dormant.get(id) !== dormant) return
    const { deps } = this.#bridge
    const presence = this.#bridge.pages.presence(owner)
    const upgrading = { owner, folder, cancelled: false }
    this.#dormant.delete(id)
    this.#upgrading.set(id, upgrading)
    try {
      const agent = await this.#bridge.program.usableAgent()
      const wanted = () => !upgrading.cancelled
      if (!wanted()) throw cancelledStart()
      await this.#bridge.launches.launch({ id, owner, dir: folder, workspace, ...agent, wanted })
      log.info('onglet Code : dossier de confiance, Kivo CLI lancé')
      deps.send(owner, CODE_IPC.trust, { connId: id, trusted: true })
    } catch (error) {
      const known = error instanceof CodeBridgeError ? error : undefined
      log.warn('onglet Code : Kivo CLI pas lancé après la confiance', known?.code ?? error)
      deps.onConnEnd(id)
      if (presence.aborted) return
      const message = localizeMessage(deps.lang, known?.message ?? NOT_STARTED)
      const info: CodeExitInfo = upgrading.cancelled
        ? { code: null, reason: 'stopped' }
        : { code: null, reason: 'spawn_failed', message }
      deps.send(owner, CODE_IPC.exit, { connId: id, info })
    } finally {
      this.#upgrading.delete(id)
    }
  }

  /** Closes a waiting connection of the page. Returns false when the id names none. */
  dropWaiting(owner: number, connId: string, notify: boolean): boolean {
    const upgrading = this.#upgrading.get(connId)
    if (upgrading?.owner === owner) {
      // `#upgrade` checks this mark and notifies the page.
      upgrading.cancelled = true
      return true
    }
    if (this.#dormant.get(connId)?.owner !== owner) return false
    this.#dormant.delete(connId)
    this.#bridge.deps.onConnEnd(connId)
    const info: CodeExitInfo = { code: null, reason: 'stopped' }
    if (notify) this.#bridge.deps.send(owner, CODE_IPC.exit, { connId, info })
    return true
  }

  get(connId: string): Pick<DormantConnection, 'owner' | 'folder'> | undefined {
    return this.#dormant.get(connId) ?? this.#upgrading.get(connId)
  }

  get all(): readonly WaitingConnection[] {
    const dormant = [...this.#dormant.values()].map((conn) => ({ ...conn, cancelled: false }))
    return [...dormant, ...[...this.#upgrading].map(([id, conn]) => ({ ...conn, id }))]
  }

  /** Closes the waiting connections of a page that was reloaded or closed. */
  dropPage(owner: number): void {
    for (const { id } of this.all) this.dropWaiting(owner, id, false)
  }

  dropFolder(dir: string): void {
    for (const { id, owner, folder } of this.all) if (same(folder, dir)) this.dropWaiting(owner, id, true)
  }

  /** Drops all waiting connections because the application quits. */
  close(): void {
    this.#dormant.clear()
    for (const upgrading of this.#upgrading.values()) upgrading.cancelled = true
  }
}
