import type { PathProbe } from '../../shared/panels/paths.ts'
import { diskLinkReader } from '../core/networkLinks.ts'
import { lstatSync, realpathSync } from '../core/personFiles.ts'

/** Whether anything is at a path, a link that leads nowhere included. */
export function isThere(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined
  } catch {
    return false
  }
}

/** What the system calls the reason of a failure, such as `ENOENT`. */
export function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException | undefined)?.code ?? ''
}

/** How the rules of paths look at the disk. */
export const diskProbe: PathProbe = { realpath: realpathSync.native, exists: isThere, readLink: diskLinkReader }
