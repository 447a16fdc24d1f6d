import { statSync } from 'node:fs'
import { UPDATE_REQUIRED_MESSAGE } from '../../shared/agent/codeErrors.ts'
import type { CodeBridge } from './codeBridge.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import type { LauncherInfo } from './connections.ts'
import { joinRun } from './joinRun.ts'
import { canPinFolder, type LauncherCommand, readKivoVersion } from './kivoLauncher.ts'

/** Identifies an agent by its command and the state of its file, so that its version is read again after an update. */
function commandKey({ file, args }: LauncherCommand): string {
  let state: unknown = 'absent'
  try {
    const { size, mtimeMs } = statSync(file)
    state = [size, mtimeMs]
  } catch {}
  return JSON.stringify([file, args, state])
}

/** The agent that is installed on this computer, and what it supports. */
export class AgentProgram {
  readonly #bridge: CodeBridge
  #known: LauncherInfo | undefined
  readonly #reading = new Map<string, Promise<LauncherInfo>>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  async launcherInfo(cmd: LauncherCommand): Promise<LauncherInfo> {
    const { deps } = this.#bridge
    const key = commandKey(cmd)
    if (this.#known?.key === key) return this.#known
    return joinRun(this.#reading, key, async () => {
      const version = await (deps.readVersion ?? readKivoVersion)(cmd)
      const pinFolder = version !== null && (await canPinFolder(cmd, version).catch(() => false))
      const info = { key, version, pinFolder }
      // Only a usable agent is cached: one that was too slow once must not be refused until its file changes.
      if (pinFolder) this.#known = info
      return info
    })
  }

  /** Returns the installed agent. Throws when there is none, or when it can't be confined to one folder. */
  async usableAgent(): Promise<{ cmd: LauncherCommand; version: string }> {
    const cmd = this.#bridge.deps.findKivo()
    if (!cmd) throw new CodeBridgeError('not_installed', 'Kivo CLI n’est pas installé sur cet ordinateur.')
    const { version, pinFolder } = await this.launcherInfo(cmd)
    if (version === null) {
      throw new CodeBridgeError('not_installed', 'Kivo CLI ne répond pas. Réinstallez-le, puis réessayez.')
    }
    if (!pinFolder) throw new CodeBridgeError('update_required', UPDATE_REQUIRED_MESSAGE)
    return { cmd, version }
  }
}
