import type { CodeExitInfo } from '../../shared/agent/codeBridge.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { log } from '../core/log.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type Bridge, type DormantConnection, isLive, liveConn, presence } from './connections.ts'
import { end, NOT_STARTED } from './end.ts'
import { remember } from './folders.ts'
import { trustQuestion } from './grants.ts'
import { cancelledStart, launch, newConnId, usableAgent } from './launch.ts'

/** Connections to folders that are not trusted yet. Their agents start, under the same ids, once they are. */

export function openDormant(
  bridge: Bridge,
  owner: number,
  dir: string,
  workspace: string | undefined,
): { connId: string; trusted: false } {
  const id = newConnId()
  bridge.dormant.set(id, { id, owner, folder: dir, ...(workspace !== undefined && { workspace }) })
  remember(bridge, dir)
  log.info('onglet Code : dossier ouvert sans confiance (Kivo CLI pas lancé)', id.slice(0, 8))
  return { connId: id, trusted: false }
}

/** Asks the person again whether to trust the folder of a connection. */
export async function requestTrust(bridge: Bridge, owner: number, connId: unknown): Promise<{ trusted: boolean }> {
  const id = String(connId)
  if (bridge.upgrading.get(id)?.owner === owner) return { trusted: true }
  const dormant = bridge.dormant.get(id)
  const conn = dormant?.owner === owner ? dormant : liveConn(bridge, owner, connId)
  if (!conn) throw new CodeBridgeError('unknown_session', 'Session inconnue.')

  const { folder } = conn
  const trusted =
    bridge.deps.trust.isTrusted(folder) || (await trustQuestion(bridge, owner, folder, id, false)) === 'trusted'
  if (trusted && conn === dormant) void upgrade(bridge, dormant)
  return { trusted }
}

/** Follows the list of trusted folders: agents start and end with the trust in their folder. */
export function trustChanged(bridge: Bridge): void {
  const { trust } = bridge.deps
  for (const dormant of [...bridge.dormant.values()]) {
    if (trust.isTrusted(dormant.folder)) void upgrade(bridge, dormant)
  }
  for (const conn of bridge.conns.values()) {
    if (!isLive(conn) || trust.isTrusted(conn.folder)) continue
    log.info('onglet Code : session arrêtée, son dossier n’est plus de confiance', conn.id.slice(0, 8))
    void end(bridge, conn, 'stopped')
  }
}

/** Starts the agent of a connection that waited for trust. What comes of it reaches the page by message. */
async function upgrade(bridge: Bridge, dormant: DormantConnection): Promise<void> {
  const { id, owner, folder, workspace } = dormant
  if (bridge.dormant.get(id) !== dormant) return
  const { deps } = bridge
  const page = presence(bridge, owner)
  const upgrading = { owner, folder, cancelled: false }
  bridge.dormant.delete(id)
  bridge.upgrading.set(id, upgrading)
  try {
    const agent = await usableAgent(bridge)
    const wanted = () => !upgrading.cancelled
    if (!wanted()) throw cancelledStart()
    await launch(bridge, { id, owner, dir: folder, workspace, ...agent, wanted })
    log.info('onglet Code : dossier de confiance, Kivo CLI lancé')
    deps.send(owner, CODE_IPC.trust, { connId: id, trusted: true })
  } catch (error) {
    const known = error instanceof CodeBridgeError ? error : undefined
    log.warn('onglet Code : Kivo CLI pas lancé après la confiance', known?.code ?? error)
    deps.onConnEnd(id, owner)
    if (page.aborted) return
    const message = deps.localize(known?.message ?? NOT_STARTED)
    const info: CodeExitInfo = upgrading.cancelled
      ? { code: null, reason: 'stopped' }
      : { code: null, reason: 'spawn_failed', message }
    deps.send(owner, CODE_IPC.exit, { connId: id, info })
  } finally {
    bridge.upgrading.delete(id)
  }
}

/** Closes a waiting connection of the page. False when the id names none. */
export function dropWaiting(bridge: Bridge, owner: number, connId: string, notify: boolean): boolean {
  const upgrading = bridge.upgrading.get(connId)
  if (upgrading?.owner === owner) {
    // Whoever starts its agent finds this mark and tells the page.
    upgrading.cancelled = true
    return true
  }
  if (bridge.dormant.get(connId)?.owner !== owner) return false
  bridge.dormant.delete(connId)
  bridge.deps.onConnEnd(connId, owner)
  const info: CodeExitInfo = { code: null, reason: 'stopped' }
  if (notify) bridge.deps.send(owner, CODE_IPC.exit, { connId, info })
  return true
}

/** The folder that a page's connection works in. */
export function connFolder(bridge: Bridge, owner: number, connId: unknown): string | null {
  return liveConn(bridge, owner, connId)?.folder ?? null
}

/** The folder that a page's connection shows, also while it waits for trust. */
export function viewFolder(bridge: Bridge, owner: number, connId: unknown): string | null {
  const id = String(connId)
  const upgrading = bridge.upgrading.get(id)
  const waiting = [bridge.dormant.get(id), upgrading?.cancelled ? undefined : upgrading]
  const shown = [liveConn(bridge, owner, connId), ...waiting].find((conn) => conn?.owner === owner)
  return shown?.folder ?? null
}

export function cliOf(
  bridge: Bridge,
  owner: number,
  connId: unknown,
): { live: true; version: string } | { live: false; version: null } {
  const conn = liveConn(bridge, owner, connId)
  return conn ? { live: true, version: conn.version } : { live: false, version: null }
}
