import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { regExportArgs, regExportText } from '../../shared/core/regExport.ts'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'

/** The person's Windows registry through the system's own program, for a process that does nothing else meanwhile. */

export const REG_TIMEOUT_MS = 15_000

/** Whether `reg.exe` did what these arguments ask. */
export function runReg(args: readonly string[]): boolean {
  try {
    execFileSync(windowsSystemExe('reg.exe'), args, { windowsHide: true, stdio: 'ignore', timeout: REG_TIMEOUT_MS })
    return true
  } catch {
    return false
  }
}

/** The text of an export of that key and all below it. It goes through a file in a temporary folder of its own. */
export function exportedKey(key: string, folderPrefix: string, fileName: string): string | null {
  let folder: string | undefined
  try {
    folder = mkdtempSync(join(tmpdir(), folderPrefix))
    const file = join(folder, fileName)
    return runReg(regExportArgs(key, file)) ? regExportText(readFileSync(file)) : null
  } catch {
    return null
  } finally {
    if (folder) removeFolder(folder)
  }
}

function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {}
}
