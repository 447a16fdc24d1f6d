import { resolve } from 'node:path'
import type { FolderView } from '../../shared/agent/codeBridge.ts'
import { forgetFolderIn, keepOpenFolders, replaceFolder } from '../../shared/agent/codeFolders.ts'
import type { CodeFolder } from '../../shared/core/settings.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'
import { isRoot } from '../../shared/trust/folderTrust.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type AgentConnection, type Bridge, isLive, presence } from './connections.ts'
import { end } from './end.ts'
import { folderCheck, folderId, remember, resolveFolder, same, unknownFolder, viewOf } from './folders.ts'
import { dropGrants, markPicked } from './grants.ts'
import { dropWaiting } from './waiting.ts'

/** What the person does with the list of recent folders. Nothing is ever deleted on the disk, and trust stays as it is. */

/** Takes in a folder that the person made or chose in a page. */
export function addFolder(bridge: Bridge, path: string, owner: number): FolderView {
  const dir = resolve(path)
  remember(bridge, dir)
  markPicked(bridge, owner, folderId(bridge, dir))
  return viewOf(bridge, dir)
}

export function pickFolder(bridge: Bridge, owner: number): Promise<FolderView | null> {
  return inDialog(bridge, owner, undefined, async () => {
    const dir = await chooseFolder(bridge, owner)
    return dir === null ? null : addFolder(bridge, dir, owner)
  })
}

/**
 * One dialog a page. Who asks for the same meanwhile shares its outcome; any other wish ends as if the person had chosen
 * nothing, for what they choose was not meant for it.
 */
function inDialog(
  { dialogs }: Bridge,
  owner: number,
  lost: string | undefined,
  choose: () => Promise<FolderView | null>,
): Promise<FolderView | null> {
  const open = dialogs.get(owner)
  if (open) return open.lost === lost ? open.chosen : Promise.resolve(null)
  const chosen = choose().finally(() => dialogs.delete(owner))
  dialogs.set(owner, { lost, chosen })
  return chosen
}

/** Has the person choose a folder in the system's dialog. Null when they chose none, or their page is gone. */
async function chooseFolder(bridge: Bridge, owner: number): Promise<string | null> {
  const { deps } = bridge
  const page = presence(bridge, owner)
  const chosen = await deps.pickFolder(owner)
  if (!chosen) return null
  const dir = resolve(chosen)
  const stats = await deps.statFolder(dir).catch(() => undefined)
  if (!stats?.isDirectory() || page.aborted) return null
  if (isRoot(dir, process.platform)) {
    throw new CodeBridgeError('unknown_folder', 'Choisissez un dossier de projet, pas la racine d’un disque.')
  }
  return dir
}

function gestureRequired(message: RefusalText): CodeBridgeError {
  return new CodeBridgeError('gesture_required', message)
}

function refuseBusy(bridge: Bridge, dir: string): void {
  if (!folderBusy(bridge, dir)) return
  const why = 'Kivo travaille dans ce dossier. Attendez la fin ou arrêtez-le, puis retirez-le de la liste.'
  throw new CodeBridgeError('busy', why)
}

/** Has the person say where a listed folder is now. */
export async function relocateFolder(
  bridge: Bridge,
  owner: number,
  id: unknown,
  gesture: boolean,
): Promise<FolderView | null> {
  const old = resolveFolder(bridge, id)
  if (old === null) throw unknownFolder()
  if (!gesture) throw gestureRequired('Choisissez le nouvel emplacement d’un clic.')
  refuseBusy(bridge, old)
  return inDialog(bridge, owner, old, () => relocate(bridge, owner, old))
}

async function relocate(bridge: Bridge, owner: number, old: string): Promise<FolderView | null> {
  const dir = await chooseFolder(bridge, owner)
  if (dir === null) return null

  // The dialog may have been open for long.
  refuseBusy(bridge, old)
  const { deps } = bridge
  const list = replaceFolder(deps.folders.list(), old, dir, Date.now(), same)
  if (!list) throw unknownFolder()
  if (!same(old, dir)) {
    stopFolder(bridge, old)
    dropGrants(bridge, folderId(bridge, old))
  }
  deps.folders.save(list)
  for (const path of [old, dir]) folderCheck(bridge).forget(path)
  markPicked(bridge, owner, folderId(bridge, dir))
  deps.onFoldersChanged()
  return viewOf(bridge, dir)
}

/** A page's wish to remove a folder from the list. One that is not listed is no fault: another page may have removed it. */
export async function forgetFolder(bridge: Bridge, id: unknown, gesture: boolean): Promise<void> {
  const dir = resolveFolder(bridge, id)
  if (dir === null) return
  if (!gesture) throw gestureRequired('Retirez le dossier d’un clic.')
  forgetEverywhere(bridge, dir)
}

/** Removes a folder from the list and stops what waits or idles in it, unless the agent works there. */
export function forgetEverywhere(bridge: Bridge, dir: string): boolean {
  refuseBusy(bridge, dir)
  stopFolder(bridge, dir)
  return forgetPath(bridge, dir)
}

/** Removes a folder from the list and stops nothing. True when it was listed. */
export function forgetPath(bridge: Bridge, dir: string): boolean {
  return saveWithout(bridge, (list) => forgetFolderIn(list, dir, same)) > 0
}

/** Empties the list but for the folders that are open. Gives the number of those that went. */
export function clearFolders(bridge: Bridge): number {
  return saveWithout(bridge, (list) => keepOpenFolders(list, (path) => folderOpenAnywhere(bridge, path)))
}

function saveWithout(bridge: Bridge, shorten: (list: readonly CodeFolder[]) => CodeFolder[]): number {
  const { folders, onFoldersChanged } = bridge.deps
  const before = folders.list()
  const after = shorten(before)
  if (after.length === before.length) return 0
  folders.save(after)
  for (const { path } of before.filter((folder) => !after.includes(folder))) {
    dropGrants(bridge, folderId(bridge, path))
    folderCheck(bridge).forget(path)
  }
  onFoldersChanged()
  return before.length - after.length
}

function connsIn(bridge: Bridge, dir: string): AgentConnection[] {
  return [...bridge.conns.values()].filter((conn) => same(conn.folder, dir))
}

/** Ends every connection in the folder, of every page. */
export function stopFolder(bridge: Bridge, dir: string): void {
  for (const [id, waiting] of [...bridge.dormant, ...bridge.upgrading]) {
    if (same(waiting.folder, dir)) dropWaiting(bridge, waiting.owner, id, true)
  }
  for (const conn of connsIn(bridge, dir)) void end(bridge, conn, 'stopped')
}

export function folderOpenAnywhere(bridge: Bridge, dir: string): boolean {
  const starting = [...bridge.upgrading.values()].filter(({ cancelled }) => !cancelled)
  const waiting = [...bridge.dormant.values(), ...starting]
  return connsIn(bridge, dir).some(isLive) || waiting.some(({ folder }) => same(folder, dir))
}

/** Whether an agent works in the folder, for whatever page, or waits there for the person. */
export function folderBusy(bridge: Bridge, dir: string): boolean {
  return connsIn(bridge, dir).some((conn) => {
    const { prompts, waiting, questions, background } = conn
    return isLive(conn) && prompts.size + waiting.size + questions.size + background.size > 0
  })
}
