import { connHoldsAwake } from '../../shared/agent/codeActivity.ts'
import { safeSessionId } from '../../shared/agent/codeBridge.ts'
import { displayName, lastName } from '../../shared/agent/codeFolders.ts'
import { type AgentConnection, type Bridge, isLive, nowOf } from './connections.ts'
import { folderId } from './folders.ts'

/** What the agents do now. Asked often, so nothing here is remembered but since when somebody waits for the person. */

/** A folder and session in which the agent works for a page. */
export interface CodePlace {
  readonly folderId: string
  readonly name: string
  readonly state: 'waiting' | 'working'
  readonly sessionId: string | null
}

function live(bridge: Bridge): AgentConnection[] {
  return [...bridge.conns.values()].filter(isLive)
}

function waitingIn({ waiting, questions }: AgentConnection): number {
  return waiting.size + questions.size
}

function isBusy(conn: AgentConnection): boolean {
  return conn.prompts.size > 0 || waitingIn(conn) > 0
}

export function connBusy(bridge: Bridge, connId: string): boolean {
  const conn = bridge.conns.get(connId)
  return conn !== undefined && isLive(conn) && isBusy(conn)
}

/** How many connections of the page have a turn, a permission or a question open. */
export function workingFor(bridge: Bridge, owner: number): number {
  return live(bridge).filter((conn) => conn.owner === owner && isBusy(conn)).length
}

function sumFor(bridge: Bridge, owner: number, count: (conn: AgentConnection) => number): number {
  return [...bridge.conns.values()].reduce((sum, conn) => (conn.owner === owner ? sum + count(conn) : sum), 0)
}

/** How many permission requests of the page's agents wait for the person. */
export function pendingFor(bridge: Bridge, owner: number): number {
  return sumFor(bridge, owner, ({ waiting }) => waiting.size)
}

export function questionsFor(bridge: Bridge, owner: number): number {
  return sumFor(bridge, owner, ({ questions }) => questions.size)
}

/** Where the page's agents work, those that wait for the person first. */
export function placesFor(bridge: Bridge, owner: number): CodePlace[] {
  const places = live(bridge)
    .filter((conn) => conn.owner === owner && isBusy(conn))
    .map((conn): CodePlace => {
      const isWaiting = waitingIn(conn) > 0
      const sessions = isWaiting ? askingSessions(conn) : [...conn.prompts.values()]
      return {
        folderId: folderId(bridge, conn.folder),
        name: displayName(lastName(conn.folder, process.platform)),
        state: isWaiting ? 'waiting' : 'working',
        sessionId: sessions.find((id) => safeSessionId(id) !== null) ?? null,
      }
    })
  // "waiting" comes before "working" in any order of letters.
  return places.sort((a, b) => a.state.localeCompare(b.state) || a.name.localeCompare(b.name))
}

/** The sessions in which something waits for the person, as the agent named them. */
function askingSessions({ waiting, questions }: AgentConnection): string[] {
  return [...[...waiting.values()].map(({ sessionId }) => sessionId), ...questions.values()]
}

/**
 * How many connections keep the computer awake. To be asked again and again, also while nobody wants to know: the time of
 * those that only wait for the person counts from the first time they were seen so.
 */
export function awakeFor(bridge: Bridge, now = nowOf(bridge)): number {
  return live(bridge).filter((conn) => {
    const asking = askingSessions(conn)
    const turns = [...conn.prompts.values()]
    const onlyWaits = asking.length > 0 && turns.every((session) => session !== null && asking.includes(session))
    conn.awaitingSince = onlyWaits ? (conn.awaitingSince ?? now) : null
    return connHoldsAwake({ computing: turns.length > 0 && !onlyWaits, waitingSince: conn.awaitingSince }, now)
  }).length
}
