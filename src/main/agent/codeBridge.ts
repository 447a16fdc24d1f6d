import type { RpcId } from '../../shared/codeBridge.ts'
import { AgentAccount, type CodeStatus } from './account.ts'
import { type Bridge, type CodeBridgeDeps, newBridge } from './connections.ts'
import { adoptFolder } from './folders.ts'
import { launcherInfo } from './launch.ts'
import { answerPermission, connectorRecorded } from './permissions.ts'
import { start } from './start.ts'
import { killNow, shutdown, stop, stopOwner } from './stop.ts'
import { send } from './toAgent.ts'
import { cliOf, connFolder, requestTrust, trustChanged, viewFolder } from './waiting.ts'

/**
 * Stands between the Code pages of the site and the local agents. A page names folders and connections by ids that mean
 * nothing elsewhere; what it sends, and what an agent answers, passes through here.
 *
 * What pages give is `unknown`: each operation reads it. Refusals that a page is told are `CodeBridgeError`s.
 */
export class CodeBridge {
  readonly #bridge: Bridge
  readonly #account: AgentAccount

  constructor(deps: CodeBridgeDeps) {
    this.#bridge = newBridge(deps)
    this.#account = new AgentAccount({ ...deps, launcherInfo: (cmd) => launcherInfo(this.#bridge, cmd) })
  }

  /** Whether any agent process is left to end. */
  get busy(): boolean {
    return this.#bridge.conns.size > 0
  }

  // The agent's account

  status(): Promise<CodeStatus> {
    return this.#account.status()
  }

  signIn(owner: number): Promise<{ signedIn: boolean }> {
    return this.#account.signIn(owner)
  }

  signOut(): Promise<{ signedIn: boolean }> {
    return this.#account.signOut()
  }

  // Folders

  /** Takes in a folder that was handed over by the system. */
  adoptFolder(dir: string): string {
    return adoptFolder(this.#bridge, dir)
  }

  // Connections

  start(owner: number, folderId: unknown, workspaceId: unknown, options?: { allowUntrusted?: unknown }) {
    return start(this.#bridge, owner, folderId, workspaceId, options)
  }

  stop(owner: number, connId: unknown): Promise<void> {
    return stop(this.#bridge, owner, connId)
  }

  /** The page was reloaded, left the site or is gone. */
  stopOwner(owner: number): void {
    stopOwner(this.#bridge, owner)
  }

  shutdown(waitMs: number): Promise<void> {
    return shutdown(this.#bridge, waitMs)
  }

  killNow(): void {
    killNow(this.#bridge)
  }

  // Trust

  requestTrust(owner: number, connId: unknown): Promise<{ trusted: boolean }> {
    return requestTrust(this.#bridge, owner, connId)
  }

  /** The list of trusted folders has changed. */
  trustChanged(): void {
    trustChanged(this.#bridge)
  }

  // Messages and permissions

  send(owner: number, connId: unknown, text: unknown): boolean {
    return send(this.#bridge, owner, connId, text)
  }

  answerPermission(connId: string, requestId: RpcId, optionId: string, offered: readonly string[]) {
    return answerPermission(this.#bridge, connId, requestId, optionId, offered)
  }

  connectorRecorded(owner: number, connId: unknown, requestId: unknown, ok: unknown): boolean {
    return connectorRecorded(this.#bridge, owner, connId, requestId, ok)
  }

  // What others ask about a connection

  /** The folder that a page's agent works in. */
  connFolder(owner: number, connId: unknown): string | null {
    return connFolder(this.#bridge, owner, connId)
  }

  /** The folder that a page's connection shows, also while it waits for trust. */
  viewFolder(owner: number, connId: unknown): string | null {
    return viewFolder(this.#bridge, owner, connId)
  }

  /** The version of the agent that runs. */
  cliOf(owner: number, connId: unknown) {
    return cliOf(this.#bridge, owner, connId)
  }
}
