import { createHmac } from 'node:crypto'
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
import { CodeBridgeError } from './codeBridgeError.ts'
import { type Bridge, nowOf } from './connections.ts'

/** The person's recent project folders. Pages know them by ids that say nothing of their paths. */

const { platform } = process

export const same = (a: string, b: string) => sameFolder(a, b, platform)

/** The id of a folder for the pages of this installation. */
export function folderId({ deps }: Bridge, dir: string): string {
  const code = createHmac('sha256', deps.salt()).update(folderKey(dir, platform)).digest('hex')
  return `f_${code.slice(0, 24)}`
}

/** The path of a recent folder. A page may hold ids of folders that have left the list since. */
export function resolveFolder(bridge: Bridge, id: unknown): string | null {
  if (typeof id !== 'string' || !FOLDER_ID.test(id)) return null
  return bridge.deps.folders.list().find(({ path }) => folderId(bridge, path) === id)?.path ?? null
}

export function unknownFolder(): CodeBridgeError {
  return new CodeBridgeError('unknown_folder', 'Dossier inconnu : choisissez-le à nouveau.')
}

/** Notes that a folder was just opened. */
export function remember(bridge: Bridge, dir: string): void {
  const { folders, onFoldersChanged } = bridge.deps
  const before = folders.list()
  const after = rememberFolder(before, dir, Date.now(), same)
  folders.save(after)
  if (after.length !== before.length || after.some(({ path }, at) => path !== before[at]?.path)) onFoldersChanged()
}

/** Takes in a folder that was handed over by the system, already checked. */
export function adoptFolder(bridge: Bridge, dir: string): string {
  remember(bridge, dir)
  return folderId(bridge, dir)
}

function listed({ deps }: Bridge): readonly CodeFolder[] {
  return deps.folders.list().slice(0, MAX_CODE_FOLDERS)
}

export function folderViews(bridge: Bridge): FolderView[] {
  const folders = listed(bridge)
  return folders.map(({ path }) => ({ folderId: folderId(bridge, path), label: folderLabel(path, folders, platform) }))
}

export function viewOf(bridge: Bridge, dir: string): FolderView {
  const id = folderId(bridge, dir)
  const view = folderViews(bridge).find((each) => each.folderId === id)
  return view ?? { folderId: id, label: displayName(lastName(dir, platform)) }
}

export function folderCheck(bridge: Bridge): FolderCheck {
  const { deps } = bridge
  bridge.folderCheck ??= createFolderCheck({
    stat: (path) => deps.statFolder(path),
    network: (path) => deps.isNetworkFolder(path),
    now: () => nowOf(bridge),
  })
  return bridge.folderCheck
}

/** The list for pages, with a mark on folders that are certainly gone. Callers that come meanwhile share the answer. */
export function recentFoldersChecked(bridge: Bridge): Promise<FolderView[]> {
  bridge.listing ??= listChecked(bridge).finally(() => {
    bridge.listing = undefined
  })
  return bridge.listing
}

async function listChecked(bridge: Bridge): Promise<FolderView[]> {
  const paths = listed(bridge).map(({ path }) => path)
  const views = folderViews(bridge)
  const states = await checkFolders(folderCheck(bridge), paths)
  return views.map((view, at) => (states[at] === 'missing' ? { ...view, missing: true } : view))
}
