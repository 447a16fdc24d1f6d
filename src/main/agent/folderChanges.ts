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

/** What the person does with the list of recent folders. Nothing is ever deleted on the disk, and trust stays as it is. */
export class FolderChanges {
  readonly #bridge: CodeBridge
  /** The folder dialog that is open over a page, and what for: a folder to find again, or none in particular. */
  readonly #dialogs = new Map<number, { lost: string | undefined; chosen: Promise<FolderView | null> }>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Takes in a folder that the person made or chose in a page. */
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
   * One dialog a page. Who asks for the same meanwhile shares its outcome; any other wish ends as if the person had chosen
   * nothing, for what they choose was not meant for it.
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

  /** Has the person choose a folder in the system's dialog. Null when they chose none, or their page is gone. */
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

  /** Nothing that would end with the folder's agents may run there. */
  #refuseBusy(dir: string): void {
    if (this.folderBusy(dir)) {
      const why = 'Kivo travaille dans ce dossier. Attendez la fin ou arrêtez-le, puis retirez-le de la liste.'
      throw new CodeBridgeError('busy', why)
    }
    if (this.#connsIn(dir).some(({ id }) => this.#bridge.deps.liveTerminals(id) > 0)) {
      throw new CodeBridgeError('busy', 'Un terminal tourne encore dans ce dossier. Fermez-le, puis réessayez.')
    }
  }

  /** Has the person say where a listed folder is now. */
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

    // The dialog may have been open for long.
    this.#refuseBusy(old)
    const { deps } = this.#bridge
    const list = replaceFolder(deps.folders.list(), old, dir, Date.now(), same)
    if (!list) throw unknownFolder()
    if (!same(old, dir)) {
      this.stopFolder(old)
      this.#bridge.grants.dropGrants(this.#bridge.folders.folderId(old))
    }
    deps.folders.save(list)
    for (const path of [old, dir]) this.#bridge.folders.folderCheck().forget(path)
    this.#bridge.grants.markPicked(owner, this.#bridge.folders.folderId(dir))
    deps.onFoldersChanged()
    return this.#bridge.folders.viewOf(dir)
  }

  /** A page's wish to remove a folder from the list. One that is not listed is no fault: another page may have removed it. */
  async forgetFolder(id: unknown, gesture: boolean): Promise<void> {
    const dir = this.#bridge.folders.resolveFolder(id)
    if (dir === null) return
    if (!gesture) throw gestureRequired('Retirez le dossier d’un clic.')
    this.forgetEverywhere(dir)
  }

  /** Removes a folder from the list and stops what waits or idles in it, unless the agent works there. */
  forgetEverywhere(dir: string): boolean {
    this.#refuseBusy(dir)
    this.stopFolder(dir)
    return this.forgetPath(dir)
  }

  /** Removes a folder from the list and stops nothing. True when it was listed. */
  forgetPath(dir: string): boolean {
    return this.#saveWithout((list) => forgetFolderIn(list, dir, same)) > 0
  }

  /** Empties the list but for the folders that are open. Gives the number of those that went. */
  clearFolders(): number {
    return this.#saveWithout((list) => keepOpenFolders(list, (path) => this.folderOpenAnywhere(path)))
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

  /** Ends every connection in the folder, of every page. */
  stopFolder(dir: string): void {
    this.#bridge.waiting.dropFolder(dir)
    for (const conn of this.#connsIn(dir)) void this.#bridge.connections.end(conn, 'stopped')
  }

  folderOpenAnywhere(dir: string): boolean {
    return (
      this.#connsIn(dir).some(isLive) ||
      this.#bridge.waiting.all.some(({ folder, cancelled }) => !cancelled && same(folder, dir))
    )
  }

  /** Whether an agent works in the folder, for whatever page, or waits there for the person. */
  folderBusy(dir: string): boolean {
    return this.#connsIn(dir).some((conn) => {
      const { prompts, permissions, questions, background } = conn
      return isLive(conn) && prompts.size + permissions.size + questions.size + background.size > 0
    })
  }
}
