import { stat } from 'node:fs/promises'
import { UNTRUSTED_MESSAGE } from '../../shared/agent/codeErrors.ts'
import type { EditorName, TerminalKind } from '../../shared/system/openers.ts'
import type { CodeBridge } from './codeBridge.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { unknownFolder } from './folders.ts'

/** Opens project folders in other programs of the person: the file manager, an editor or a terminal. */
export class OutsidePrograms {
  readonly #bridge: CodeBridge

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  async #existingFolder(folderId: unknown): Promise<string> {
    const dir = this.#bridge.folders.resolveFolder(folderId)
    if (dir === null) throw unknownFolder()
    const stats = await stat(dir).catch(() => undefined)
    if (!stats?.isDirectory()) throw new CodeBridgeError('folder_missing', 'Ce dossier n’existe plus.')
    return dir
  }

  /** Throws when the folder is not trusted, because an editor or a shell may run code from it at once. */
  #requireTrust(dir: string): void {
    const { deps } = this.#bridge
    if (!deps.trust.isTrusted(dir)) throw new CodeBridgeError('untrusted', UNTRUSTED_MESSAGE)
  }

  async revealFolder(folderId: unknown): Promise<void> {
    void this.#bridge.deps.openers.revealFolder(await this.#existingFolder(folderId))
  }

  async openInEditor(folderId: unknown): Promise<{ opened: EditorName | 'files' }> {
    const dir = await this.#existingFolder(folderId)
    this.#requireTrust(dir)
    return { opened: await this.#bridge.deps.openers.openInEditor(dir) }
  }

  async openTerminal(folderId: unknown): Promise<{ opened: TerminalKind }> {
    const dir = await this.#existingFolder(folderId)
    this.#requireTrust(dir)
    const opened = await this.#bridge.deps.openers.openTerminal(dir)
    if (opened === null) throw new CodeBridgeError('not_installed', 'Aucun terminal trouvé sur cet ordinateur.')
    return { opened }
  }
}
