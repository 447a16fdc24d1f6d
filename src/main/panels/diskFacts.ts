import { join } from 'node:path'
import { toRelative } from '../../shared/panels/paths.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'
import { lstatSync, realpathSync } from '../core/personFiles.ts'
import { isThere } from './diskProbe.ts'

/** Facts about one path of a project folder, read from the disk. */

const windows = process.platform === 'win32'

/** Returns a relative path and the folders around it, from the inside out. The project folder is the empty path. */
export function placesAround(path: string): string[] {
  const places = [path]
  for (let at = path.lastIndexOf('/'); at > 0; at = path.lastIndexOf('/', at - 1)) places.push(path.slice(0, at))
  return path === '' ? places : [...places, '']
}

/** Returns what is at a path. Anything behind a link to the network counts as a file. */
export function kindAt(folder: string, path: string): 'file' | 'folder' | undefined {
  const file = join(folder, path)
  if (diskNetworkLink(file, folder, folder) !== undefined) return 'file'
  try {
    return lstatSync(file).isDirectory() ? 'folder' : 'file'
  } catch {
    return undefined
  }
}

/** Returns true if the file was created before `time`, in milliseconds. */
export function isOlder(folder: string, path: string, time: number): boolean {
  try {
    return lstatSync(join(folder, path)).birthtimeMs < time
  } catch {
    return false
  }
}

/** Returns true if the file is executable. Always false on Windows. */
export function canRun(folder: string, path: string): boolean {
  try {
    return !windows && (lstatSync(join(folder, path)).mode & 0o100) !== 0
  } catch {
    return false
  }
}

/**
 * Returns how many milliseconds ago a path changed. For a deleted path, the nearest folder that exists has the time.
 */
export function changedAgo(folder: string, path: string): number {
  for (const place of placesAround(path)) {
    const file = join(folder, place)
    if (diskNetworkLink(file, folder, folder) !== undefined) return 0
    try {
      return Math.max(Date.now() - lstatSync(file).ctimeMs, 0)
    } catch {}
  }
  return 0
}

/** Returns true if a folder around the path changed less than `ago` milliseconds ago. Ignores the project folder. */
export function isInYounger(folder: string, path: string, ago: number): boolean {
  return placesAround(path).some((place) => place !== path && place !== '' && changedAgo(folder, place) < ago)
}

/**
 * Returns the relative path of a file that the agent names. A link is resolved, because writing to it changes its
 * target.
 */
export function placeInFolder(folder: string, path: string): string {
  const rel = toRelative(folder, path, windows) ?? ''
  const file = join(folder, rel)
  if (rel === '' || diskNetworkLink(file, folder, folder) !== undefined) return rel
  try {
    return toRelative(realpathSync.native(folder), realpathSync.native(file), windows) ?? rel
  } catch {
    return rel
  }
}

/**
 * Returns the git repository inside the project folder that contains the file. Snapshots leave such repositories out.
 */
export function otherRepository(folder: string, path: string): string | undefined {
  return placesAround(path).find((place) => place !== path && place !== '' && isThere(join(folder, place, '.git')))
}
