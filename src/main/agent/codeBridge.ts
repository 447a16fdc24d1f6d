import type { FolderView, RpcId } from '../../shared/agent/codeBridge.ts'
import { type RemoteView, remoteIndicator } from '../../shared/agent/codeRemote.ts'
import type { ResetResult, UnrestrictedSupport } from '../../shared/agent/unrestricted.ts'
import type { CodeStatus } from '../../shared/site/kivoAI.ts'
import { AgentAccount } from './account.ts'
import * as activity from './activity.ts'
import { type Bridge, type CodeBridgeDeps, newBridge, nowOf } from './connections.ts'
import * as changes from './folderChanges.ts'
import { adoptFolder, recentFoldersChecked, resolveFolder } from './folders.ts'
import { grantStart, ownerFolderIds } from './grants.ts'
import { launcherInfo } from './launcherInfo.ts'
import { openInEditor, openTerminal, revealFolder } from './outside.ts'
import { answerPermission, connectorRecorded } from './permissions.ts'
import * as remote from './remote.ts'
import { start } from './start.ts'
import { killNow, shutdown, stop, stopOwner } from './stop.ts'
import { send } from './toAgent.ts'
import * as unrestricted from './unrestricted.ts'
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

  recentFoldersChecked(): Promise<FolderView[]> {
    return recentFoldersChecked(this.#bridge)
  }

  /** The path of a recent folder, which no page ever gets. */
  folderPath(folderId: unknown): string | null {
    return resolveFolder(this.#bridge, folderId)
  }

  pickFolder(owner: number): Promise<FolderView | null> {
    return changes.pickFolder(this.#bridge, owner)
  }

  /** Takes in a folder that was handed over by the system. */
  adoptFolder(dir: string): string {
    return adoptFolder(this.#bridge, dir)
  }

  /** Takes in a folder that the person made in a page. */
  addFolder(dir: string, owner: number): FolderView {
    return changes.addFolder(this.#bridge, dir, owner)
  }

  relocateFolder(owner: number, folderId: unknown, gesture: boolean): Promise<FolderView | null> {
    return changes.relocateFolder(this.#bridge, owner, folderId, gesture)
  }

  forgetFolder(folderId: unknown, gesture: boolean): Promise<void> {
    return changes.forgetFolder(this.#bridge, folderId, gesture)
  }

  /** Removes a folder from the list, with what idles in it. Throws when an agent works there. */
  forgetEverywhere(dir: string): boolean {
    return changes.forgetEverywhere(this.#bridge, dir)
  }

  /** Removes every folder that is not open, and gives their number. */
  clearFolders(): number {
    return changes.clearFolders(this.#bridge)
  }

  folderBusy(dir: string): boolean {
    return changes.folderBusy(this.#bridge, dir)
  }

  revealFolder(folderId: unknown): Promise<void> {
    return revealFolder(this.#bridge, folderId)
  }

  openInEditor(folderId: unknown) {
    return openInEditor(this.#bridge, folderId)
  }

  openTerminal(folderId: unknown) {
    return openTerminal(this.#bridge, folderId)
  }

  /** Lets a page start once in a folder that was opened for it from outside. */
  grantStart(owner: number, folderId: string): void {
    grantStart(this.#bridge, owner, folderId)
  }

  /** The folders that a page's connections hold. */
  ownerFolderIds(owner: number): string[] {
    return ownerFolderIds(this.#bridge, owner)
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

  // The mode in which the agent asks for nothing

  unrestrictedSupport(): Promise<UnrestrictedSupport> {
    return unrestricted.unrestrictedSupport(this.#bridge)
  }

  /** Has the agent turn back the folders that kept the mode. */
  resetKeptUnrestricted(): Promise<ResetResult> {
    return unrestricted.resetKeptUnrestricted(this.#bridge)
  }

  /** Ends every agent that may use the mode, and gives their number. */
  lockUnrestricted(): number {
    return unrestricted.lockUnrestricted(this.#bridge)
  }

  // Steering from another device

  /** Makes a session steerable, as far as the person agrees. `gesture`: they just clicked for it. */
  shareRemote(owner: number, connId: unknown, sessionId: unknown, gesture: boolean): Promise<{ ok: true }> {
    return remote.shareRemote(this.#bridge, owner, connId, sessionId, gesture)
  }

  stopRemote(owner: number, connId: unknown): Promise<void> {
    return remote.stopRemote(this.#bridge, owner, connId)
  }

  stopRemotesFor(owner: number): void {
    for (const { connId } of this.remotesFor(owner)) void this.stopRemote(owner, connId)
  }

  remotesFor(owner: number): RemoteView[] {
    return remote.remotesFor(this.#bridge, owner)
  }

  /** What the window of a page shows of that. */
  remoteIndicatorFor(owner: number) {
    return remoteIndicator(this.remotesFor(owner), nowOf(this.#bridge))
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

  // What the agents do now

  connBusy(connId: string): boolean {
    return activity.connBusy(this.#bridge, connId)
  }

  workingFor(owner: number): number {
    return activity.workingFor(this.#bridge, owner)
  }

  pendingFor(owner: number): number {
    return activity.pendingFor(this.#bridge, owner)
  }

  questionsFor(owner: number): number {
    return activity.questionsFor(this.#bridge, owner)
  }

  placesFor(owner: number): activity.CodePlace[] {
    return activity.placesFor(this.#bridge, owner)
  }

  /** How many connections keep the computer awake; to be asked every moment. */
  awakeFor(now?: number): number {
    return activity.awakeFor(this.#bridge, now)
  }
}
