import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { regExportArgs, regExportText } from '../../shared/core/regExport.ts'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'

/** Access to the person's Windows registry through `reg.exe`. Each call blocks the process. */

export const REG_TIMEOUT_MS = 15_000

/** Runs `reg.exe` and returns true when it succeeded. */
export function runReg(args: readonly string[]): boolean {
  try {
    execFileSync(windowsSystemExe('reg.exe'), args, { windowsHide: true, stdio: 'ignore', timeout: REG_TIMEOUT_MS })
    return true
  } catch {
    return false
  }
}

/** Returns an export of that key and everything below it, or null when that fails. */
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
