import { setTimeout as wait } from 'node:timers/promises'
import { hasEnded, killTree, signalRest } from '../core/killTree.ts'
import type { Bridge } from './connections.ts'
import { end } from './end.ts'
import { dropWaiting } from './waiting.ts'

/** What the shutdown keeps of its time for the last kill. */
const KILL_RESERVE_MS = 300
const MIN_GRACE_MS = 200

/** Stops a page's connection. Settles when nothing of it is left. */
export async function stop(bridge: Bridge, owner: number, connId: unknown): Promise<void> {
  if (typeof connId !== 'string' || dropWaiting(bridge, owner, connId, true)) return
  const conn = bridge.conns.get(connId)
  if (conn?.owner === owner) await end(bridge, conn, 'stopped')
}

/** The page was reloaded or is gone: what it started, chose and asked for ends with it. */
export function stopOwner(bridge: Bridge, owner: number): void {
  bridge.pages.get(owner)?.abort()
  bridge.pages.delete(owner)
  bridge.picked.delete(owner)
  for (const id of [...bridge.dormant.keys(), ...bridge.upgrading.keys()]) dropWaiting(bridge, owner, id, false)
  for (const conn of bridge.conns.values()) {
    if (conn.owner === owner) void end(bridge, conn, 'page_closed')
  }
}

/** Ends everything because the application quits; takes `waitMs` at most. */
export async function shutdown(bridge: Bridge, waitMs: number): Promise<void> {
  bridge.closing = true
  for (const page of bridge.pages.values()) page.abort()
  bridge.dormant.clear()
  for (const upgrading of bridge.upgrading.values()) upgrading.cancelled = true
  const graceMs = Math.max(MIN_GRACE_MS, waitMs - KILL_RESERVE_MS)
  const ends = [...bridge.conns.values()].map((conn) => end(bridge, conn, 'app_quit', graceMs))
  await Promise.race([Promise.all(ends), wait(waitMs, undefined, { ref: false })])
  killNow(bridge)
}

/** Kills every agent with all that it started. Nothing can follow up after this. */
export function killNow(bridge: Bridge): void {
  for (const conn of bridge.conns.values()) {
    conn.reason ??= 'app_quit'
    if (hasEnded(conn.child)) signalRest(conn.child, 'SIGKILL')
    else killTree(conn.child, true)
  }
}
