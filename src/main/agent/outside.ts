import { UNTRUSTED_MESSAGE } from '../../shared/agent/codeErrors.ts'
import type { EditorName, TerminalKind } from '../../shared/system/openers.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import type { Bridge } from './connections.ts'
import { resolveFolder, unknownFolder } from './folders.ts'

/** Opening the agent's folder in the person's other programs. */

async function existingFolder(bridge: Bridge, folderId: unknown): Promise<string> {
  const dir = resolveFolder(bridge, folderId)
  if (dir === null) throw unknownFolder()
  const stats = await bridge.deps.statFolder(dir).catch(() => undefined)
  if (!stats?.isDirectory()) throw new CodeBridgeError('folder_missing', 'Ce dossier n’existe plus.')
  return dir
}

/** An editor may run what the folder declares as soon as it opens it, and so may a shell. */
function requireTrust({ deps }: Bridge, dir: string): void {
  if (!deps.trust.isTrusted(dir)) throw new CodeBridgeError('untrusted', UNTRUSTED_MESSAGE)
}

export async function revealFolder(bridge: Bridge, folderId: unknown): Promise<void> {
  bridge.deps.revealFolder(await existingFolder(bridge, folderId))
}

export async function openInEditor(bridge: Bridge, folderId: unknown): Promise<{ opened: EditorName | 'files' }> {
  const dir = await existingFolder(bridge, folderId)
  requireTrust(bridge, dir)
  return { opened: await bridge.deps.openInEditor(dir) }
}

export async function openTerminal(bridge: Bridge, folderId: unknown): Promise<{ opened: TerminalKind }> {
  const dir = await existingFolder(bridge, folderId)
  requireTrust(bridge, dir)
  const opened = await bridge.deps.openTerminal(dir)
  if (opened === null) throw new CodeBridgeError('not_installed', 'Aucun terminal trouvé sur cet ordinateur.')
  return { opened }
}
