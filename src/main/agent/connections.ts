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

/** The id of the site's page that a connection or a question belongs to. */
type Owner = number

/** The place of an agent event that the person may want to know. `sessionId` is null when it isn't safe in a URL. */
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
  /** The reset of folders that kept the unrestricted mode. It is pending when it failed while the mode was locked. */
  unrestrictedCleanup: { pending(): boolean; done(): void }

  readonly trust: Pick<FolderTrust, 'isTrusted'>
  /** Asks the person whether they trust a folder. Resolves to true when the folder is trusted afterwards. */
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

  /** Sends a message to a page. Drops it silently when the page is closed or its window shows another site. */
  send(owner: Owner, channel: string, payload: unknown): void

  readonly notices: Pick<
    AgentNotices,
    'permission' | 'permissionAnswered' | 'question' | 'questionsSettled' | 'turnEnded' | 'lost'
  >
  onFoldersChanged(): void
  /** Called when the person showed where a folder lies now. No connection works at its old place any more. */
  onFolderMoved(from: string, to: string): void
  onWorkChange(): void
  onAgentMessage(connId: string, message: JsonRecord): void
  onPageMessage(connId: string, message: JsonRecord): void
  onConnStart(connId: string): void
  /** `hasCrashed` is true unless a stop, the end of the page or the end of the application ended the agent. */
  onConnEnd(connId: string, hasCrashed?: boolean): void
  /** Returns how many terminals of the person run in the folder, including those that a crashed agent has left. */
  liveTerminals(folder: string): number
  /** Called when a page on another device wants to control a session of this page, just before the person is asked. */
  onAttach(owner: Owner): void

  /** Only tests set the members below, to replace the agent's program and to shorten timeouts. */
  readVersion?: typeof readKivoVersion
  spawnAgent?: typeof spawnAgent
  stopGraceMs?: number
  modeSettleMs?: number
  recordTimeoutMs?: number
}

/** The version and abilities of the agent's program. `key` changes when the program's file changes. */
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
  /** The last part of the agent's error output; changed by `launch.ts`. */
  stderr: string
  /**
   * Why the agent was asked to end, or null. Once set, it keeps its value and the connection accepts no page messages.
   * Changed by `openConnections.ts`, and by `codeBridge.ts` when the application quits.
   */
  reason: CodeExitInfo['reason'] | null
  /** The message that the page gets when the application itself ended the agent; changed by `unrestricted.ts`. */
  endMessage: RefusalText | null
  readonly exited: PromiseWithResolvers<void>
  /** True when the process has ended; changed by `openConnections.ts`. */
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
   * `settleQuestions` in `permissions.ts` removes them, because it also removes their notice.
   */
  readonly questions: Map<string, string>
  /** Sessions that the agent itself returned for this folder, with their titles; changed by `sessions.ts`. */
  readonly sessions: Map<string, string | null>
  /** Page requests whose responses say which sessions exist; changed by `sessions.ts`. */
  readonly sessionCalls: Map<string, { method: string; ids?: readonly string[] }>
  /** True while a session deletion waits for the person; changed by `sessions.ts`. */
  deleting: boolean
  /** The application's own requests to the agent; changed by `sessions.ts`. */
  readonly own: Map<string, (reply: JsonRecord | null) => void>
  /** Open turns, with their session where it is known. `toAgent.ts` adds them, `fromAgent.ts` removes them. */
  readonly prompts: Map<string, string | null>
  /** The open turns that the person stopped. `permissions.ts` adds them, `fromAgent.ts` removes them. */
  readonly stoppedPrompts: Set<string>
  /** The key that proves to the agent that the application confirmed a request. It is never sent to a page. */
  readonly appKey: string
  /** True when the agent announced that it supports the code settings; changed by `fromAgent.ts`. */
  codeSettings: boolean
  /**
   * True while a mode, keep, blur or share question of this connection is open in the approval view; changed by
   * `modes.ts` and `remote.ts`.
   */
  asking: boolean
  /** The last permission mode passed to the agent for each session; changed by `modes.ts`. */
  readonly sentModes: Map<string, AgentMode | 'ask'>
  /** Mode changes that the agent has not answered yet. `modes.ts` adds them, `fromAgent.ts` removes them. */
  readonly modeInFlight: Set<string>
  /** Called when no mode change is in flight. `modes.ts` adds them, `fromAgent.ts` removes them. */
  modeWaiters: (() => void)[]
  /** Whether the agent may use its autonomous modes, as it last reported; changed by `fromAgent.ts`. */
  autonomy: 'allowed' | 'denied' | null
  /** When the agent began to only wait for the person, or null while it works or is idle; changed by `activity.ts`. */
  awaitingSince: number | null
  /** True when the agent was started with the unrestricted mode allowed. */
  readonly unrestricted: boolean
  /**
   * The state of remote control, or null when no session can be controlled from another device. Changed by `remote.ts`;
   * `fromAgent.ts` counts the answers given on that device.
   */
  remote: RemoteView | null
  /**
   * The last remote page that asked to connect, by its number, and how to withdraw the question about it. Null when the
   * agent reports no such page. Changed by `remote.ts`.
   */
  attachAsk: { readonly attach: number; withdraw(): void } | null
  /** Commands that the agent runs in the background; changed by `fromAgent.ts`. */
  readonly background: Set<string>
}

/** A connection without an agent: its folder is shown while the person decides whether to trust it. */
export interface DormantConnection {
  readonly id: string
  readonly owner: Owner
  readonly folder: string
  readonly workspace?: string
}

/** A formerly dormant connection. Its folder is trusted, and its agent is about to start. */
export interface UpgradingConnection {
  readonly owner: Owner
  readonly folder: string
  cancelled: boolean
}

/** A connection whose agent does not run yet. */
export interface WaitingConnection extends Readonly<UpgradingConnection> {
  readonly id: string
}

/** A start in flight: the page waits while the agent reports its version or the person decides. */
export interface StartingConnection {
  readonly owner: Owner
  readonly folder: string
  /** Aborted when the page is reloaded or closed, or the application quits. */
  readonly presence: AbortSignal
}

/** Wraps a listener: its exceptions are logged and never reach the code that calls it. */
function told<Event extends unknown[]>(listener: (...event: Event) => void): (...event: Event) => void {
  return (...event) => {
    try {
      listener(...event)
    } catch (error) {
      log.error('onglet Code : un abonné a échoué', error)
    }
  }
}

/** Returns the same dependencies, but their notices and listeners never throw. */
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
    onFolderMoved: told(deps.onFolderMoved),
    onWorkChange: told(deps.onWorkChange),
    onAgentMessage: told(deps.onAgentMessage),
    onPageMessage: told(deps.onPageMessage),
    onConnStart: told(deps.onConnStart),
    onConnEnd: told(deps.onConnEnd),
    onAttach: told(deps.onAttach),
  }
}

/** True while the agent's process runs and no stop was requested, so it accepts page messages. */
export function isLive(conn: AgentConnection): boolean {
  return !conn.done && conn.reason === null
}

/** Returns the text form of a request id. Ids are compared by it, because 7 and "7" mean the same request. */
export function rpcIdKey(id: RpcId): string {
  return String(id)
}

/** Writes a message to the agent, unless its input is closed. All messages to agents go through this function. */
export function write(conn: AgentConnection, message: object): void {
  const { stdin } = conn.child
  if (!stdin || stdin.destroyed || stdin.writableEnded) return
  stdin.write(encodeLine(message))
}
