import { createHmac } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { FOLDER_ID, type FolderView } from '../../shared/agent/codeBridge.ts'
import {
  checkFolders,
  createFolderCheck,
  displayName,
  type FolderCheck,
  folderKey,
  folderLabel,
  lastName,
  rememberFolder,
  sameFolder,
} from '../../shared/agent/codeFolders.ts'
import { type CodeFolder, MAX_CODE_FOLDERS } from '../../shared/core/settings.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { CodeBridge } from './codeBridge.ts'
import { CodeBridgeError } from './codeBridgeError.ts'

const { platform } = process

export const same = (a: string, b: string) => sameFolder(a, b, platform)

export function unknownFolder(): CodeBridgeError {
  return new CodeBridgeError('unknown_folder', 'Dossier inconnu : choisissez-le à nouveau.')
}

/** The person's recent project folders. Pages know them by ids that reveal nothing about the paths. */
export class RecentFolders {
  readonly #bridge: CodeBridge
  #check: FolderCheck | undefined
  #listing: Promise<FolderView[]> | undefined

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Returns the id by which pages know a folder. It depends on the salt of this installation. */
  folderId(dir: string): string {
    const { deps } = this.#bridge
    const code = createHmac('sha256', deps.salt()).update(folderKey(dir, platform)).digest('hex')
    return `f_${code.slice(0, 24)}`
  }

  /** Returns the path of a recent folder, or null: a page may hold the id of a folder that left the list. */
  resolveFolder(id: unknown): string | null {
    if (typeof id !== 'string' || !FOLDER_ID.test(id)) return null
    return this.#bridge.deps.folders.list().find(({ path }) => this.folderId(path) === id)?.path ?? null
  }

  /** Adds a folder that was just opened to the list, or updates its time. */
  remember(dir: string): void {
    const { folders, onFoldersChanged } = this.#bridge.deps
    const before = folders.list()
    const after = rememberFolder(before, dir, Date.now(), same)
    folders.save(after)
    if (after.length !== before.length || after.some(({ path }, at) => path !== before[at]?.path)) onFoldersChanged()
  }

  /** Adds a folder that the operating system passed to the application. The caller has already validated it. */
  adoptFolder(dir: string): string {
    this.remember(dir)
    return this.folderId(dir)
  }

  #listed(): readonly CodeFolder[] {
    const { deps } = this.#bridge
    return deps.folders.list().slice(0, MAX_CODE_FOLDERS)
  }

  folderViews(): FolderView[] {
    const folders = this.#listed()
    return folders.map(({ path }) => ({ folderId: this.folderId(path), label: folderLabel(path, folders, platform) }))
  }

  viewOf(dir: string): FolderView {
    const id = this.folderId(dir)
    const view = this.folderViews().find((each) => each.folderId === id)
    return view ?? { folderId: id, label: displayName(lastName(dir, platform)) }
  }

  folderCheck(): FolderCheck {
    const { deps } = this.#bridge
    this.#check ??= createFolderCheck({
      stat,
      network: (path) => deps.isNetworkFolder(path),
      now: steadyNow,
    })
    return this.#check
  }

  /** Returns the list for pages, with a mark on missing folders. Concurrent callers share the result. */
  recentFoldersChecked(): Promise<FolderView[]> {
    this.#listing ??= this.#listChecked().finally(() => {
      this.#listing = undefined
    })
    return this.#listing
  }

  async #listChecked(): Promise<FolderView[]> {
    const paths = this.#listed().map(({ path }) => path)
    const states = await checkFolders(this.folderCheck(), paths)
    const missing = new Set(paths.filter((_, at) => states[at] === 'missing').map((path) => this.folderId(path)))
    // The list is read again here, because a concurrent caller may have come after the person added a folder.
    return this.folderViews().map((view) => (missing.has(view.folderId) ? { ...view, missing: true } : view))
  }
}
