import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { FolderView } from '../../shared/agent/codeBridge.ts'
import { forgetFolderIn, keepOpenFolders, replaceFolder } from '../../shared/agent/codeFolders.ts'
import type { CodeFolder } from '../../shared/core/settings.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'
import { isRoot } from '../../shared/trust/folderTrust.ts'
import type { CodeBridge } from './codeBridge.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type AgentConnection, isLive } from './connections.ts'
import { same, unknownFolder } from './folders.ts'

function gestureRequired(message: RefusalText): CodeBridgeError {
  return new CodeBridgeError('gesture_required', message)
}

/** Changes the list of recent folders for the person. It never deletes files and never changes a folder's trust. */
export class FolderChanges {
  readonly #bridge: CodeBridge
  /** The open folder dialog of each page. `lost` is the listed folder that the person locates, if any. */
  readonly #dialogs = new Map<number, { lost: string | undefined; chosen: Promise<FolderView | null> }>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Adds a folder that the person created or chose in a page, and allows that page to start agents there. */
  addFolder(path: string, owner: number): FolderView {
    const dir = resolve(path)
    this.#bridge.folders.remember(dir)
    this.#bridge.grants.markPicked(owner, this.#bridge.folders.folderId(dir))
    return this.#bridge.folders.viewOf(dir)
  }

  pickFolder(owner: number): Promise<FolderView | null> {
    return this.#inDialog(owner, undefined, async () => {
      const dir = await this.#chooseFolder(owner)
      return dir === null ? null : this.addFolder(dir, owner)
    })
  }

  /**
   * Opens at most one dialog per page. A concurrent call for the same purpose shares its result. Any other call gets
   * null, because the person's choice was not meant for it.
   */
  #inDialog(
    owner: number,
    lost: string | undefined,
    choose: () => Promise<FolderView | null>,
  ): Promise<FolderView | null> {
    const open = this.#dialogs.get(owner)
    if (open) return open.lost === lost ? open.chosen : Promise.resolve(null)
    const chosen = choose().finally(() => this.#dialogs.delete(owner))
    this.#dialogs.set(owner, { lost, chosen })
    return chosen
  }

  /** Lets the person choose a folder. Returns null when they chose none, or when their page was reloaded or closed. */
  async #chooseFolder(owner: number): Promise<string | null> {
    const { deps } = this.#bridge
    const presence = this.#bridge.pages.presence(owner)
    const chosen = await deps.pickFolder(owner)
    if (!chosen) return null
    const dir = resolve(chosen)
    const stats = await stat(dir).catch(() => undefined)
    if (!stats?.isDirectory() || presence.aborted) return null
    if (isRoot(dir, process.platform)) {
      throw new CodeBridgeError('unknown_folder', 'Choisissez un dossier de projet, pas la racine d’un disque.')
    }
    return dir
  }

  /** Throws while the agent works in the folder or a terminal runs there. They would end, or go on unseen. */
  #refuseBusy(dir: string): void {
    if (this.folderBusy(dir)) {
      const why = 'Kivo travaille dans ce dossier. Attendez la fin ou arrêtez-le, puis retirez-le de la liste.'
      throw new CodeBridgeError('busy', why)
    }
    // After a crash of the agent, the person can only close its terminals by opening the folder again.
    const canClose = () => this.#connsIn(dir).length > 0 || existsSync(dir)
    if (this.#bridge.deps.liveTerminals(dir) > 0 && canClose()) {
      throw new CodeBridgeError('busy', 'Un terminal tourne encore dans ce dossier. Fermez-le, puis réessayez.')
    }
  }

  /** Lets the person choose the new location of a listed folder. */
  async relocateFolder(owner: number, id: unknown, gesture: boolean): Promise<FolderView | null> {
    const old = this.#bridge.folders.resolveFolder(id)
    if (old === null) throw unknownFolder()
    if (!gesture) throw gestureRequired('Choisissez le nouvel emplacement d’un clic.')
    this.#refuseBusy(old)
    return this.#inDialog(owner, old, () => this.#relocate(owner, old))
  }

  async #relocate(owner: number, old: string): Promise<FolderView | null> {
    const dir = await this.#chooseFolder(owner)
    if (dir === null) return null

    // The dialog may have been open for a long time, so the agent may work there now.
    this.#refuseBusy(old)
    const { deps } = this.#bridge
    const list = replaceFolder(deps.folders.list(), old, dir, Date.now(), same)
    if (!list) throw unknownFolder()
    const moved = same(old, dir) ? undefined : this.stopFolder(old)
    if (moved) this.#bridge.grants.dropGrants(this.#bridge.folders.folderId(old))
    deps.folders.save(list)
    for (const path of [old, dir]) this.#bridge.folders.folderCheck().forget(path)
    this.#bridge.grants.markPicked(owner, this.#bridge.folders.folderId(dir))
    deps.onFoldersChanged()
    if (moved) {
      await moved
      deps.onFolderMoved(old, dir)
    }
    return this.#bridge.folders.viewOf(dir)
  }

  /** Removes a folder from the list for a page. An unknown id is no error: another page may have removed the folder. */
  async forgetFolder(id: unknown, gesture: boolean): Promise<void> {
    const dir = this.#bridge.folders.resolveFolder(id)
    if (dir === null) return
    if (!gesture) throw gestureRequired('Retirez le dossier d’un clic.')
    this.forgetEverywhere(dir)
  }

  /** Removes a folder from the list and closes its connections. Throws while the agent works there. */
  forgetEverywhere(dir: string): boolean {
    this.#refuseBusy(dir)
    void this.stopFolder(dir)
    return this.forgetPath(dir)
  }

  /** Removes a folder from the list without closing its connections. Returns true when the folder was listed. */
  forgetPath(dir: string): boolean {
    return this.#saveWithout((list) => forgetFolderIn(list, dir, same)) > 0
  }

  /** Removes all folders from the list except those with an agent or a terminal. Returns how many were removed. */
  clearFolders(): number {
    const isOpen = (path: string) => this.folderOpenAnywhere(path) || this.#bridge.deps.liveTerminals(path) > 0
    return this.#saveWithout((list) => keepOpenFolders(list, isOpen))
  }

  #saveWithout(shorten: (list: readonly CodeFolder[]) => CodeFolder[]): number {
    const { folders, onFoldersChanged } = this.#bridge.deps
    const before = folders.list()
    const after = shorten(before)
    if (after.length === before.length) return 0
    folders.save(after)
    for (const { path } of before.filter((folder) => !after.includes(folder))) {
      this.#bridge.grants.dropGrants(this.#bridge.folders.folderId(path))
      this.#bridge.folders.folderCheck().forget(path)
    }
    onFoldersChanged()
    return before.length - after.length
  }

  #connsIn(dir: string): AgentConnection[] {
    return this.#bridge.connections.all.filter((conn) => same(conn.folder, dir))
  }

  /** Ends every connection in the folder, of every page. Resolves when their agents have ended. */
  async stopFolder(dir: string): Promise<void> {
    this.#bridge.waiting.dropFolder(dir)
    await Promise.all(this.#connsIn(dir).map((conn) => this.#bridge.connections.end(conn, 'stopped')))
  }

  folderOpenAnywhere(dir: string): boolean {
    return (
      this.#connsIn(dir).some(isLive) ||
      this.#bridge.waiting.all.some(({ folder, cancelled }) => !cancelled && same(folder, dir))
    )
  }

  /** Returns true while an agent of any page works in the folder or waits there for the person. */
  folderBusy(dir: string): boolean {
    return this.#connsIn(dir).some((conn) => {
      const { prompts, permissions, questions, background } = conn
      return isLive(conn) && prompts.size + permissions.size + questions.size + background.size > 0
    })
  }
}
