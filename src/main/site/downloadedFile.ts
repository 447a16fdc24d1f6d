import { existsSync, renameSync, rmSync, statSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

import { QUARANTINE, quarantineValue, zoneIdentifier } from '../../shared/documents/files.ts'
import { log } from '../core/log.ts'
import { runProgram } from '../core/runProgram.ts'
import { type CodeExportType, codeExportPath } from './codeExport.ts'

/** What happens on the disk to a file that was downloaded. */

const PAUSES_MS = [100, 200, 400, 800]
const XATTR = '/usr/bin/xattr'
const XATTR_LIMITS = { timeoutMs: 5000, maxBytes: 4096 }

/** Gives a whole file its name. Windows refuses that as long as a virus scanner looks at a new file. */
export async function giveName(part: string, freePath: () => string): Promise<string> {
  const rename = () => {
    // Another program may have taken the name since the download began.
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

/** Removes what a download has left there, and nothing that was there before it. What cannot be removed stays. */
export function removeRest(path: string, begunAt = 0): void {
  try {
    if (statSync(path).mtimeMs >= begunAt) rmSync(path)
  } catch {}
}

/** Has a saved export carry its extension. Gives where it is then. */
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

/** Marks a file as the system marks what comes from the internet, if it is not marked yet: it then warns before it runs it. */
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
