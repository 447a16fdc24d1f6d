import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import type { CodeExitInfo, RpcId } from '../../shared/agent/codeBridge.ts'
import type { RemoteView } from '../../shared/agent/codeRemote.ts'
import { encodeLine, type LineDecoder } from '../../shared/agent/lines.ts'
import type { AgentMode } from '../../shared/approvals/kinds.ts'
import type { JsonRecord } from '../../shared/core/json.ts'
import type { CodeFolder } from '../../shared/core/settings.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'
import type { AgentSignIn } from '../app/agentSignIn.ts'
import type { FolderOpening } from '../app/folderOpening.ts'
import type { ApprovalQueue } from '../approvals/approvalQueue.ts'
import type { Gestures } from '../core/gestures.ts'
import { log } from '../core/log.ts'
import type { Openers } from '../system/openers.ts'
import type { FolderTrust } from '../trust/folderTrust.ts'
import type { LauncherCommand, readKivoVersion, spawnAgent } from './kivoLauncher.ts'
import type { AgentNotices } from './notices.ts'

/** The page that something belongs to: the id of its contents. */
type Owner = number

/** The agent waits for the person; the session only where its id can stand in an address. */
export interface WaitEvent {
  folder: string
  folderId: string
  sessionId: string | null
}

export interface TurnEnd extends WaitEvent {
  connId: string
  cancelled: boolean
}

/** The components, values and callbacks that the agent bridge works with. */
export interface CodeBridgeDeps {
  readonly lang: Lang

  findKivo(): LauncherCommand | null
  readonly agentSignIn: Pick<AgentSignIn, 'run'>

  unrestrictedUnlocked(): boolean
  /** The reset still to be done: no agent could do it when the mode was locked. */
  unrestrictedCleanup: { pending(): boolean; done(): void }

  readonly trust: Pick<FolderTrust, 'isTrusted'>
  /** Asks the person whether they trust a folder, and says whether it is trusted then. */
  askTrust(question: { owner: Owner; connId: string; folder: string }): Promise<boolean>
  readonly gestures: Pick<Gestures, 'recent' | 'take'>

  pickFolder(owner: Owner): Promise<string | null | undefined>
  folders: { list(): readonly CodeFolder[]; save(list: readonly CodeFolder[]): void }
  salt(): string
  isNetworkFolder(path: string): boolean
  readonly folderOpening: Pick<FolderOpening, 'confirm'>
  readonly openers: Pick<Openers, 'revealFolder' | 'openInEditor' | 'openTerminal'>
  readonly approvals: Pick<
    ApprovalQueue,
    'permission' | 'dropConn' | 'remoteAnswered' | 'mode' | 'keep' | 'blur' | 'sessionDelete' | 'share' | 'shareAttach'
  >

  /** Pushes a message to a page; dropped without a word when the page is gone or shows something else. */
  send(owner: Owner, channel: string, payload: unknown): void

  readonly notices: Pick<
    AgentNotices,
    'permission' | 'permissionAnswered' | 'question' | 'questionsSettled' | 'turnEnded' | 'lost'
  >
  onFoldersChanged(): void
  onWorkChange(): void
  onAgentMessage(connId: string, message: JsonRecord): void
  onPageMessage(connId: string, message: JsonRecord): void
  onConnStart(connId: string): void
  /** `hasCrashed`: neither the person, the page nor the application wanted it to end. */
  onConnEnd(connId: string, hasCrashed?: boolean): void
  /** How many of the person's shells run beside the agent, and would end with it. */
  liveTerminals(connId: string): number
  /** A page on another device wants to steer a session of this page; the person is about to be asked. */
  onAttach(owner: Owner): void

  /** Tests put another program in place of the agent, and shorten the waits. */
  readVersion?: typeof readKivoVersion
  spawnAgent?: typeof spawnAgent
  stopGraceMs?: number
  modeSettleMs?: number
  recordTimeoutMs?: number
}

/** Version and abilities of the agent's program; kept while it can be used and its file stays the same. */
export interface LauncherInfo {
  key: string
  version: string | null
  pinFolder: boolean
}

/**
 * A connection that is running or shutting down. Only the files named with a member change it, and the one that adds to a map
 * also limits the map's size. When the agent's process has ended, `openConnections.ts` also clears what was still open.
 */
export interface AgentConnection {
  readonly id: string
  readonly owner: Owner
  readonly folder: string
  readonly version: string
  readonly child: ChildProcessWithoutNullStreams
  readonly decoder: LineDecoder
  /** The end of the agent's error output; changed by `launch.ts`. */
  stderr: string
  /**
   * Why the agent was asked to end; from then on it takes no page messages. The first reason stays. Changed by
   * `openConnections.ts`, and by `codeBridge.ts` when the application quits.
   */
  reason: CodeExitInfo['reason'] | null
  /** The page's message about an end that the application brought about; changed by `unrestricted.ts`. */
  endMessage: RefusalText | null
  readonly exited: PromiseWithResolvers<void>
  /** True once the process has ended; changed by `openConnections.ts`. */
  done: boolean
  /**
   * Permission requests without an answer, by the id as the agent sent it. `fromAgent.ts` adds them; it and `permissions.ts`
   * remove them.
   */
  readonly permissions: Map<RpcId, { sessionId: string; params: unknown }>
  /** Consents that the page is recording for the service's connectors; changed by `permissions.ts`. */
  readonly recording: Map<RpcId, (recorded: boolean) => void>
  /**
   * Agent requests that the page may answer: the text form of the id to the id as the agent sent it. `fromAgent.ts` adds
   * them; it and `toAgent.ts` remove them.
   */
  readonly pageRequests: Map<string, RpcId>
  /**
   * Agent questions that wait for the person, with their session, empty when unknown. `fromAgent.ts` adds them; only
   * `settleQuestions` in `permissions.ts` removes them, because their notice may have to go, too.
   */
  readonly questions: Map<string, string>
  /** Sessions that the agent itself returned for this folder, with their titles; changed by `sessions.ts`. */
  readonly sessions: Map<string, string | null>
  /** Page requests whose answers tell which sessions exist; changed by `sessions.ts`. */
  readonly sessionCalls: Map<string, { method: string; ids?: readonly string[] }>
  /** A session deletion waits for the person; changed by `sessions.ts`. */
  deleting: boolean
  /** The application's own requests to the agent; changed by `sessions.ts`. */
  readonly own: Map<string, (reply: JsonRecord | null) => void>
  /** Open turns, with their session where it is known. `toAgent.ts` adds them, `fromAgent.ts` removes them. */
  readonly prompts: Map<string, string | null>
  /** Proves to the agent that the application confirmed a request. No page ever learns it. */
  readonly appKey: string
  /** The agent announced its code settings; changed by `fromAgent.ts`. */
  codeSettings: boolean
  /**
   * A mode, keep, blur or share question of this connection is open in the approval view; changed by `modes.ts` and
   * `remote.ts`.
   */
  asking: boolean
  /** The last permission mode passed to the agent for each session; changed by `modes.ts`. */
  readonly sentModes: Map<string, AgentMode | 'ask'>
  /** Mode changes that the agent has not answered yet. `modes.ts` adds them, `fromAgent.ts` removes them. */
  readonly modeInFlight: Set<string>
  /** Called when no mode change is in flight. `modes.ts` adds them, `fromAgent.ts` removes them. */
  modeWaiters: (() => void)[]
  /** Whether the agent may use its autonomous modes, as it last said; changed by `fromAgent.ts`. */
  autonomy: 'allowed' | 'denied' | null
  /** Since when the agent only waits for the person; changed by `activity.ts`. */
  awaitingSince: number | null
  /** Launched with the unrestricted mode allowed. */
  readonly unrestricted: boolean
  /**
   * How far a session of the agent is steered from another device; null when none can be. Changed by `remote.ts`;
   * `fromAgent.ts` counts the answers from there.
   */
  remote: RemoteView | null
  /**
   * The last page that wanted to steer, by its number, as long as the agent waits for the person to decide; changed by
   * `remote.ts`.
   */
  attachAsk: { readonly attach: number; withdraw(): void } | null
  /** Commands that the agent runs in the background; changed by `fromAgent.ts`. */
  readonly background: Set<string>
}

/** A folder that is shown while the person decides whether to trust it. Runs no agent. */
export interface DormantConnection {
  readonly id: string
  readonly owner: Owner
  readonly folder: string
  readonly workspace?: string
}

/** A dormant connection whose folder was trusted, until its agent runs. */
export interface UpgradingConnection {
  readonly owner: Owner
  readonly folder: string
  cancelled: boolean
}

/** A connection whose agent does not run yet. */
export interface WaitingConnection extends Readonly<UpgradingConnection> {
  readonly id: string
}

/** A start that a page waits for: the agent may be slow to answer, and the person to decide. */
export interface StartingConnection {
  readonly owner: Owner
  readonly folder: string
  /** Aborted when the page is reloaded or closed, or the application quits. */
  readonly presence: AbortSignal
}

/** The listener, whose failure is logged and stops nothing here. */
function told<Event extends unknown[]>(listener: (...event: Event) => void): (...event: Event) => void {
  return (...event) => {
    try {
      listener(...event)
    } catch (error) {
      log.error('onglet Code : un abonné a échoué', error)
    }
  }
}

/** The same record, but a notice or a listener that fails stops nothing here. */
export function toldSafely(deps: CodeBridgeDeps): CodeBridgeDeps {
  const { notices } = deps
  return {
    ...deps,
    notices: {
      permission: told((...event) => notices.permission(...event)),
      permissionAnswered: told((...event) => notices.permissionAnswered(...event)),
      question: told((...event) => notices.question(...event)),
      turnEnded: told((...event) => notices.turnEnded(...event)),
      lost: told((...event) => notices.lost(...event)),
      questionsSettled: told((...event) => notices.questionsSettled(...event)),
    },
    onFoldersChanged: told(deps.onFoldersChanged),
    onWorkChange: told(deps.onWorkChange),
    onAgentMessage: told(deps.onAgentMessage),
    onPageMessage: told(deps.onPageMessage),
    onConnStart: told(deps.onConnStart),
    onConnEnd: told(deps.onConnEnd),
    onAttach: told(deps.onAttach),
  }
}

/** Takes page messages: its process runs, and nobody asked it to end. */
export function isLive(conn: AgentConnection): boolean {
  return !conn.done && conn.reason === null
}

/** The text form of a request id, by which both sides' ids are compared: 7 and "7" are one. */
export function rpcIdKey(id: RpcId): string {
  return String(id)
}

/** Every message of the application to an agent goes through here. */
export function write(conn: AgentConnection, message: object): void {
  const { stdin } = conn.child
  if (!stdin || stdin.destroyed || stdin.writableEnded) return
  stdin.write(encodeLine(message))
}
