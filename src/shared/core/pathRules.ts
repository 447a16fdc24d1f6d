// biome-ignore-all lint/correctness/noNodejsModules: path rules only; used by the main process and its workers, no page bundles it
import { type PlatformPath, posix, win32 } from 'node:path'

/** How a system writes its paths, whichever one runs. */
export function rulesOf(platform: string): PlatformPath {
  return platform === 'win32' ? win32 : posix
}

/** For a path as somebody wrote it, by its letters alone. A first name that begins with two dots counts as outside. */
export function isInsideRoot(folder: string, target: string, rules: PlatformPath): boolean {
  const path = rules.relative(rules.resolve(folder), rules.resolve(target))
  return !path.startsWith('..') && !rules.isAbsolute(path)
}

/** For real locations, which are in the disk's own letters: so they are compared exactly. */
export function insideReal(folder: string, target: string, rules: PlatformPath): boolean {
  const [root, place] = [rules.resolve(folder), rules.resolve(target)]
  return place === root || place.startsWith(root.endsWith(rules.sep) ? root : root + rules.sep)
}

/** Windows names some real paths in its long form; everything else here uses the plain one. */
export function plainRealPath(path: string): string {
  return path.replace(/^\\\\\?\\UNC\\/i, '\\\\').replace(/^\\\\\?\\(?=[A-Za-z]:)/, '')
}
