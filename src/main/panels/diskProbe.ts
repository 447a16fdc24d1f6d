import type { PathProbe } from '../../shared/panels/paths.ts'
import { diskLinkReader } from '../core/networkLinks.ts'
import { lstatSync, realpathSync } from '../core/personFiles.ts'

/** Returns true when anything exists at a path, even a dangling link. */
export function isThere(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined
  } catch {
    return false
  }
}

/** Returns the system's error code, such as `ENOENT`, or an empty string. */
export function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException | undefined)?.code ?? ''
}

/** The disk functions that the shared path rules use. */
export const diskProbe: PathProbe = { realpath: realpathSync.native, exists: isThere, readLink: diskLinkReader }
