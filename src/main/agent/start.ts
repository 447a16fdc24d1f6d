/*
 * Turns a page's request to open a folder into a running agent or, where trust is put off, a
 * dormant connection. The ids arrive untyped and are resolved before the attempt is entered in
 * `bridge.starting`, where it stays until it settles either way. The folder, the free places and
 * the agent are checked before the person is asked.
 */
import { readWorkspaceId } from '../../shared/agent/codeBridge.ts'
import { UNTRUSTED_MESSAGE } from '../../shared/agent/codeErrors.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type Bridge, presence, type StartingConnection } from './connections.ts'
import { resolveFolder, unknownFolder } from './folders.ts'
import { allowedToStart, trustQuestion } from './grants.ts'
import { cancelledStart, checkRoom, launch, usableAgent } from './launch.ts'
import { openDormant } from './waiting.ts'

/** Starts an agent for a page in one of the recent folders, as far as the person agrees. */
export async function start(
  bridge: Bridge,
  owner: number,
  folderId: unknown,
  workspaceId: unknown,
  options: { allowUntrusted?: unknown } = {},
): Promise<{ connId: string; trusted?: false }> {
  const page = presence(bridge, owner)
  const workspace = readWorkspaceId(workspaceId)
  const dir = resolveFolder(bridge, folderId)
  if (dir === null) throw unknownFolder()
  const starting = { owner, folder: dir, page }
  bridge.starting.add(starting)
  try {
    // Strictly `true` counts, because the option arrives as `unknown`.
    return await startIn(bridge, starting, workspace, options.allowUntrusted === true)
  } finally {
    bridge.starting.delete(starting)
  }
}

async function startIn(
  bridge: Bridge,
  { owner, folder: dir, page }: StartingConnection,
  workspace: string | undefined,
  allowUntrusted: boolean,
): Promise<{ connId: string; trusted?: false }> {
  // A failed stat counts as a missing folder.
  const stats = await bridge.deps.statFolder(dir).catch(() => undefined)
  if (!stats?.isDirectory()) throw new CodeBridgeError('folder_missing', 'Ce dossier n’existe plus.')
  checkRoom(bridge, owner, dir)
  const agent = await usableAgent(bridge)

  // The page may have gone during the awaits above, and its signal is the sole trace of that here.
  if (page.aborted) throw cancelledStart()
  if (bridge.deps.trust.isTrusted(dir)) {
    if (!(await allowedToStart(bridge, owner, dir))) throw cancelledStart()
  } else {
    const answer = await trustQuestion(bridge, owner, dir, '', true)
    if (page.aborted) throw cancelledStart()
    if (answer === 'later' && allowUntrusted) {
      // Other connections may have taken the places while the question was open.
      checkRoom(bridge, owner, dir)
      return openDormant(bridge, owner, dir, workspace)
    }
    if (answer !== 'trusted') throw new CodeBridgeError('untrusted', UNTRUSTED_MESSAGE)
  }
  return launch(bridge, { owner, dir, workspace, ...agent, wanted: () => !page.aborted })
}
