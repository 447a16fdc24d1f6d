import { OPEN_FOLDER_GRANT_MS } from '../../shared/app/openFolder.ts'
import { type Bridge, isLive, nowOf, presence } from './connections.ts'
import { folderId } from './folders.ts'
import { joinRun } from './joinRun.ts'

/**
 * A page may know every recent folder, yet an agent starts only where the person sent that page: they chose the folder
 * there, opened it for that page from outside, or say yes when asked. Nothing of this outlives the application.
 */

/** Lets a page start once in a folder that the person opened for it from outside. */
export function grantStart(bridge: Bridge, owner: number, id: string, ttlMs = OPEN_FOLDER_GRANT_MS): void {
  bridge.granted.set(owner, validGrants(bridge, owner).set(id, nowOf(bridge) + ttlMs))
}

function validGrants(bridge: Bridge, owner: number): Map<string, number> {
  const now = nowOf(bridge)
  return new Map([...(bridge.granted.get(owner) ?? [])].filter(([, until]) => until >= now))
}

/** Uses up a page's grant. True when it still held. */
function takeGrant(bridge: Bridge, owner: number, id: string): boolean {
  const grants = bridge.granted.get(owner)
  const until = grants?.get(id)
  grants?.delete(id)
  if (grants?.size === 0) bridge.granted.delete(owner)
  return until !== undefined && until >= nowOf(bridge)
}

/**
 * The folders that belong to a page: those of its connections, also of connections that wait or are being started, and
 * those that were opened for it from outside and that it has not come to start in yet.
 */
export function ownerFolderIds(bridge: Bridge, owner: number): string[] {
  const open = [
    ...[...bridge.conns.values()].filter(isLive),
    ...bridge.dormant.values(),
    ...[...bridge.upgrading.values()].filter(({ cancelled }) => !cancelled),
    ...[...bridge.starting].filter(({ page }) => !page.aborted),
  ]
  const held = open.filter((conn) => conn.owner === owner).map(({ folder }) => folderId(bridge, folder))
  return [...new Set([...held, ...validGrants(bridge, owner).keys()])]
}

export function designated(bridge: Bridge, owner: number, id: string): boolean {
  const until = bridge.granted.get(owner)?.get(id)
  return bridge.picked.get(owner)?.has(id) === true || (until !== undefined && until >= nowOf(bridge))
}

export function markPicked(bridge: Bridge, owner: number, id: string): void {
  takeGrant(bridge, owner, id)
  const picked = bridge.picked.get(owner) ?? new Set()
  bridge.picked.set(owner, picked.add(id))
}

/** A folder has left the list: whoever opens it again must say so again. */
export function dropGrants(bridge: Bridge, id: string): void {
  for (const picked of bridge.picked.values()) picked.delete(id)
  bridge.confirmed.delete(id)
  for (const owner of [...bridge.granted.keys()]) takeGrant(bridge, owner, id)
}

/** One question about a folder at a time: whoever asks meanwhile waits for the same answer. A failure is a no. */
function askOnce(open: Map<string, Promise<boolean>>, id: string, ask: () => Promise<boolean>): Promise<boolean> {
  return joinRun(open, id, () => Promise.try(ask).catch(() => false))
}

/** Asks the person whether to trust a folder, unless nothing shows that they want it opened here. */
export async function trustQuestion(
  bridge: Bridge,
  owner: number,
  folder: string,
  connId: string,
  needGesture: boolean,
): Promise<'trusted' | 'later' | 'not_asked'> {
  const { deps, trusting } = bridge
  const id = folderId(bridge, folder)
  if (needGesture && !designated(bridge, owner, id) && !deps.recentGesture(owner)) return 'not_asked'
  const page = presence(bridge, owner)
  const yes = await askOnce(trusting, id, () => deps.askTrust({ owner, connId, folder }))
  // After a reload the answer was given to another document, which designated nothing.
  if (!page.aborted) markPicked(bridge, owner, id)
  return yes && deps.trust.isTrusted(folder) ? 'trusted' : 'later'
}

/** Whether an agent may start for the page in a trusted folder. Asks the person when they did not choose it there. */
export async function allowedToStart(bridge: Bridge, owner: number, dir: string): Promise<boolean> {
  const { deps, confirmed, confirming } = bridge
  const id = folderId(bridge, dir)
  if (bridge.picked.get(owner)?.has(id) || confirmed.has(id)) return true
  if (takeGrant(bridge, owner, id)) {
    markPicked(bridge, owner, id)
    return true
  }
  return askOnce(confirming, id, async () => {
    const yes = await deps.confirmFolder(owner, dir)
    if (yes) confirmed.add(id)
    return yes
  })
}
