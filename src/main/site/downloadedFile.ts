import { existsSync, renameSync, rmSync, statSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

import { QUARANTINE, quarantineValue, zoneIdentifier } from '../../shared/documents/files.ts'
import { log } from '../core/log.ts'
import { runProgram } from '../core/runProgram.ts'
import { type CodeExportType, codeExportPath } from './codeExport.ts'

/** File operations for downloads. */

const PAUSES_MS = [100, 200, 400, 800]
const XATTR = '/usr/bin/xattr'
const XATTR_LIMITS = { timeoutMs: 5000, maxBytes: 4096 }

/** Renames a finished download. Retries, because Windows refuses while a virus scanner reads the file. */
export async function giveName(part: string, freePath: () => string): Promise<string> {
  const rename = () => {
    // Another program may have taken the name since the download started.
    const path = freePath()
    renameSync(part, path)
    return path
  }
  for (const pause of PAUSES_MS) {
    try {
      return rename()
    } catch {
      await wait(pause)
    }
  }
  return rename()
}

/** Deletes the rest of a failed download, but no file that is older than the download. Errors are ignored. */
export function removeRest(path: string, begunAt = 0): void {
  try {
    if (statSync(path).mtimeMs >= begunAt) rmSync(path)
  } catch {}
}

/** Adds the missing extension to a saved export. Returns the file's path. */
export function keepExportType(saved: string, type: CodeExportType): string {
  const path = saved && codeExportPath(saved, type, existsSync)
  if (path === saved) return saved
  try {
    renameSync(saved, path)
    return path
  } catch (error) {
    log.warn('export de Code : extension non ajoutée', error)
    return saved
  }
}

interface Surroundings {
  platform: NodeJS.Platform
  run: typeof runProgram
}

/** Marks a file as downloaded from the internet, if it isn't marked yet. The system then warns before it runs it. */
export async function markFromInternet(
  file: string,
  address: string,
  { platform, run }: Surroundings = { platform: process.platform, run: runProgram },
): Promise<void> {
  if (platform === 'darwin') {
    if ((await run(XATTR, ['-p', QUARANTINE, file], XATTR_LIMITS)).code === 0) return
    const { code, stderr } = await run(XATTR, ['-w', QUARANTINE, quarantineValue(Date.now()), file], XATTR_LIMITS)
    if (code === 0) log.info('téléchargement : quarantaine posée par l’appli')
    else log.warn('téléchargement : quarantaine non posée', stderr.toString().trim())
  }
  if (platform === 'win32') {
    try {
      await writeFile(`${file}:Zone.Identifier`, zoneIdentifier(address), { flag: 'wx' })
      log.info('téléchargement : marque « venu d’Internet » posée par l’appli')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return
      log.warn('téléchargement : marque « venu d’Internet » non posée', error)
    }
  }
}
