import { stat } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { readWorkspaceId } from '../../shared/agent/codeBridge.ts'
import { UNTRUSTED_MESSAGE } from '../../shared/agent/codeErrors.ts'
import { hasEnded, killTree, signalRest } from '../core/killTree.ts'
import { AgentAccount } from './account.ts'
import { Activity } from './activity.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type CodeBridgeDeps, isLive, type StartingConnection, toldSafely } from './connections.ts'
import { FolderChanges } from './folderChanges.ts'
import { RecentFolders, unknownFolder } from './folders.ts'
import { FromAgent } from './fromAgent.ts'
import { Grants } from './grants.ts'
import { cancelledStart, Launches } from './launch.ts'
import { AgentProgram } from './launcherInfo.ts'
import { ModeChanges } from './modes.ts'
import { OpenConnections } from './openConnections.ts'
import { OutsidePrograms } from './outside.ts'
import { AskingPages } from './pages.ts'
import { Permissions } from './permissions.ts'
import { RemoteSteering } from './remote.ts'
import { SessionDeletions } from './sessions.ts'
import { ToAgent } from './toAgent.ts'
import { UnrestrictedMode } from './unrestricted.ts'
import { WaitingConnections } from './waiting.ts'

/** The part of the shutdown time that is reserved for the last kill. */
const KILL_RESERVE_MS = 300
const MIN_GRACE_MS = 200

/**
 * Connects the Code pages of the site with the local agents. Pages know folders and connections only by ids that mean
 * nothing elsewhere, and every message between a page and its agent passes through here. The parts below reach each
 * other through this object. `AgentConnection` names the parts that may change each of its members.
 *
 * Arguments from pages are `unknown`, and each operation validates them. A `CodeBridgeError` is a refusal whose text
 * the page gets.
 */
export class CodeBridge {
  readonly deps: CodeBridgeDeps
  readonly account: AgentAccount
  readonly pages = new AskingPages()
  readonly program = new AgentProgram(this)

  readonly folders = new RecentFolders(this)
  readonly folderChanges = new FolderChanges(this)
  readonly outside = new OutsidePrograms(this)
  readonly grants = new Grants(this)

  readonly connections = new OpenConnections(this)
  readonly waiting = new WaitingConnections(this)
  readonly launches = new Launches(this)
  readonly fromAgent = new FromAgent(this)
  readonly toAgent = new ToAgent(this)

  readonly permissions = new Permissions(this)
  readonly sessions = new SessionDeletions(this)
  readonly modes = new ModeChanges(this)
  readonly unrestricted = new UnrestrictedMode(this)
  readonly remote = new RemoteSteering(this)
  readonly activity = new Activity(this)

  readonly #starting = new Set<StartingConnection>()

  constructor(deps: CodeBridgeDeps) {
    this.deps = toldSafely(deps)
    this.account = new AgentAccount({ ...deps, launcherInfo: (cmd) => this.program.launcherInfo(cmd) })
  }

  /** True while an agent process runs or shuts down. */
  get busy(): boolean {
    return this.connections.all.length > 0
  }

  /**
   * Returns the folders that belong to a page: those of its running, waiting and starting connections, and those that
   * were opened for it from outside and in which it has not started an agent yet.
   */
  ownerFolderIds(owner: number): string[] {
    const open = [
      ...this.connections.all.filter(isLive),
      ...this.waiting.all.filter(({ cancelled }) => !cancelled),
      ...[...this.#starting].filter(({ presence }) => !presence.aborted),
    ]
    const held = open.filter((conn) => conn.owner === owner).map(({ folder }) => this.folders.folderId(folder))
    return [...new Set([...held, ...this.grants.grantedTo(owner)])]
  }

  /** Starts an agent for a page in one of the recent folders, if the person agrees. */
  async start(
    owner: number,
    folderId: unknown,
    workspaceId: unknown,
    options: { allowUntrusted?: unknown } = {},
  ): Promise<{ connId: string; trusted?: false }> {
    const presence = this.pages.presence(owner)
    const workspace = readWorkspaceId(workspaceId)
    const dir = this.folders.resolveFolder(folderId)
    if (dir === null) throw unknownFolder()
    const starting = { owner, folder: dir, presence }
    this.#starting.add(starting)
    try {
      return await this.#startIn(starting, workspace, options.allowUntrusted === true)
    } finally {
      this.#starting.delete(starting)
    }
  }

  async #startIn(
    { owner, folder: dir, presence }: StartingConnection,
    workspace: string | undefined,
    allowUntrusted: boolean,
  ): Promise<{ connId: string; trusted?: false }> {
    // Asked now, because a slow computer may need longer for the next steps than a click counts.
    const hasClicked = this.deps.gestures.recent(owner)
    const stats = await stat(dir).catch(() => undefined)
    if (!stats?.isDirectory()) throw new CodeBridgeError('folder_missing', 'Ce dossier n’existe plus.')
    this.launches.checkRoom(owner, dir)
    const agent = await this.program.usableAgent()

    if (presence.aborted) throw cancelledStart()
    if (this.deps.trust.isTrusted(dir)) {
      if (!(await this.grants.allowedToStart(owner, dir))) throw cancelledStart()
    } else {
      const answer = await this.grants.trustQuestion(owner, dir, '', !hasClicked)
      if (presence.aborted) throw cancelledStart()
      if (answer === 'later' && allowUntrusted) {
        this.launches.checkRoom(owner, dir)
        return this.waiting.openDormant(owner, dir, workspace)
      }
      if (answer !== 'trusted') throw new CodeBridgeError('untrusted', UNTRUSTED_MESSAGE)
    }
    return this.launches.launch({ owner, dir, workspace, ...agent, wanted: () => !presence.aborted })
  }

  /** Stops a page's connection. Resolves when its agent and everything that the agent started have ended. */
  async stop(owner: number, connId: unknown): Promise<void> {
    if (typeof connId !== 'string' || this.waiting.dropWaiting(owner, connId, true)) return
    const conn = this.connections.get(connId)
    if (conn?.owner === owner) await this.connections.end(conn, 'stopped')
  }

  /** Ends everything that a page started, chose and requested, because it was reloaded, closed or has crashed. */
  stopOwner(owner: number, hasCrashed = false): void {
    this.pages.leave(owner)
    this.grants.forgetPage(owner)
    this.waiting.dropPage(owner)
    for (const conn of this.connections.all) {
      if (conn.owner !== owner) continue
      if (hasCrashed) this.connections.tellLost(conn)
      void this.connections.end(conn, 'page_closed')
    }
  }

  /** Stops all agents because the application quits. Takes at most `waitMs`. */
  async shutdown(waitMs: number): Promise<void> {
    this.pages.close()
    this.waiting.close()
    const graceMs = Math.max(MIN_GRACE_MS, waitMs - KILL_RESERVE_MS)
    const ends = this.connections.all.map((conn) => this.connections.end(conn, 'app_quit', graceMs))
    await Promise.race([Promise.all(ends), wait(waitMs, undefined, { ref: false })])
    this.killNow()
  }

  /** Ends every agent and all that it started, without a timer: the application exits right after this call. */
  killNow(): void {
    for (const conn of this.connections.all) {
      conn.reason ??= 'app_quit'
      if (hasEnded(conn.child)) signalRest(conn.child, 'SIGKILL')
      else killTree(conn.child, true)
    }
  }
}
