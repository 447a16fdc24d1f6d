import { connHoldsAwake } from '../../shared/agent/codeActivity.ts'
import { safeSessionId } from '../../shared/agent/codeBridge.ts'
import { displayName, lastName } from '../../shared/agent/codeFolders.ts'
import type { KivoPlace } from '../../shared/agent/kivoActivity.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { CodeBridge } from './codeBridge.ts'
import { type AgentConnection, isLive } from './connections.ts'

/** A folder and session in which the agent works for a page. */
interface CodePlace {
  readonly folderId: string
  readonly name: string
  readonly state: KivoPlace['state']
  readonly sessionId: string | null
}

function waitingIn({ permissions, questions }: AgentConnection): number {
  return permissions.size + questions.size
}

function isBusy(conn: AgentConnection): boolean {
  return conn.prompts.size > 0 || waitingIn(conn) > 0
}

/** Returns the ids of the sessions in which a permission request or a question waits for the person. */
function askingSessions({ permissions, questions }: AgentConnection): string[] {
  return [...[...permissions.values()].map(({ sessionId }) => sessionId), ...questions.values()]
}

/** Reports which agents work and which wait for the person. */
export class Activity {
  readonly #bridge: CodeBridge

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  #live(): AgentConnection[] {
    return this.#bridge.connections.all.filter(isLive)
  }

  connBusy(connId: string): boolean {
    const conn = this.#bridge.connections.get(connId)
    return conn !== undefined && isLive(conn) && isBusy(conn)
  }

  /** Returns how many connections of the page have an open turn, permission request or question. */
  workingFor(owner: number): number {
    return this.#live().filter((conn) => conn.owner === owner && isBusy(conn)).length
  }

  #sumFor(owner: number, count: (conn: AgentConnection) => number): number {
    return this.#bridge.connections.all.reduce((sum, conn) => (conn.owner === owner ? sum + count(conn) : sum), 0)
  }

  /** Returns how many permission requests of the page's agents wait for the person. */
  pendingFor(owner: number): number {
    return this.#sumFor(owner, ({ permissions }) => permissions.size)
  }

  questionsFor(owner: number): number {
    return this.#sumFor(owner, ({ questions }) => questions.size)
  }

  /** Returns where the page's agents work. Places that wait for the person come first. */
  placesFor(owner: number): CodePlace[] {
    const places = this.#live()
      .filter((conn) => conn.owner === owner && isBusy(conn))
      .map((conn): CodePlace => {
        const state = conn.permissions.size > 0 ? 'waiting' : conn.questions.size > 0 ? 'asking' : 'working'
        const sessions = state === 'working' ? [...conn.prompts.values()] : askingSessions(conn)
        return {
          folderId: this.#bridge.folders.folderId(conn.folder),
          name: displayName(lastName(conn.folder, process.platform)),
          state,
          sessionId: sessions.find((id) => safeSessionId(id) !== null) ?? null,
        }
      })
    const works = (place: CodePlace) => Number(place.state === 'working')
    return places.sort((a, b) => works(a) - works(b) || a.name.localeCompare(b.name))
  }

  /**
   * Returns how many connections keep the computer awake. Must be called regularly: the waiting time of a connection
   * starts at the first call that finds it waiting.
   */
  awakeFor(): number {
    const now = steadyNow()
    return this.#live().filter((conn) => {
      const asking = askingSessions(conn)
      const turns = [...conn.prompts.values()]
      const onlyWaits = asking.length > 0 && turns.every((session) => session !== null && asking.includes(session))
      conn.awaitingSince = onlyWaits ? (conn.awaitingSince ?? now) : null
      return connHoldsAwake({ computing: turns.length > 0 && !onlyWaits, waitingSince: conn.awaitingSince }, now)
    }).length
  }
}
