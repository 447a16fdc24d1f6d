import { statSync } from 'node:fs'
import type { Bridge, LauncherInfo } from './connections.ts'
import { joinRun } from './joinRun.ts'
import { canPinFolder, type LauncherCommand, readKivoVersion } from './kivoLauncher.ts'

/** A launcher is known by its file as it is now: an update makes its facts be read again. */
function commandKey({ file, args }: LauncherCommand): string {
  let state: unknown = 'absent'
  try {
    const { size, mtimeMs } = statSync(file)
    state = [size, mtimeMs]
  } catch {}
  return JSON.stringify([file, args, state])
}

export async function launcherInfo(bridge: Bridge, cmd: LauncherCommand): Promise<LauncherInfo> {
  const { deps, launcher, reading } = bridge
  const key = commandKey(cmd)
  if (launcher?.key === key) return launcher
  return joinRun(reading, key, async () => {
    const version = await (deps.readVersion ?? readKivoVersion)(cmd)
    const pinFolder = version !== null && (await canPinFolder(cmd, version).catch(() => false))
    const info = { key, version, pinFolder }
    // Only a good answer is kept: an agent that was too slow once must not be shut out until it is replaced.
    if (pinFolder) bridge.launcher = info
    return info
  })
}
