// biome-ignore-all lint/correctness/noNodejsModules: path rules only; used by the main process and its workers, no page bundles it
import { type PlatformPath, posix, win32 } from 'node:path'

/** Returns the path functions for a platform, which may differ from the running one. */
export function rulesOf(platform: string): PlatformPath {
  return platform === 'win32' ? win32 : posix
}

/** Compares paths as written, without reading the disk. A name that starts with two dots counts as outside. */
export function isInsideRoot(folder: string, target: string, rules: PlatformPath): boolean {
  const path = rules.relative(rules.resolve(folder), rules.resolve(target))
  return !path.startsWith('..') && !rules.isAbsolute(path)
}

/** Compares real paths exactly. They have the disk's own spelling, so upper and lower case matter. */
export function insideReal(folder: string, target: string, rules: PlatformPath): boolean {
  const [root, place] = [rules.resolve(folder), rules.resolve(target)]
  return place === root || place.startsWith(root.endsWith(rules.sep) ? root : root + rules.sep)
}

/** Removes the `\\?\` prefix that Windows adds to some real paths. */
export function plainRealPath(path: string): string {
  return path.replace(/^\\\\\?\\UNC\\/i, '\\\\').replace(/^\\\\\?\\(?=[A-Za-z]:)/, '')
}
