import { statSync } from 'node:fs'
import { posix, win32 } from 'node:path'

export type Environment = Readonly<Record<string, string | undefined>>

/** Returns true when the path is a regular file, or a link to one. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** Returns the name of the variable that holds the search path. Windows writes it in any letter case. */
export function searchPathName(env: Environment, platform: NodeJS.Platform): string {
  if (platform !== 'win32') return 'PATH'
  return Object.keys(env).find((name) => name.toLowerCase() === 'path') ?? 'Path'
}

/**
 * Lists the places along the search path where a program of that name may lie. Relative entries are left out, because
 * they would let a project's folder provide the program.
 */
export function alongPath(name: string, env: Environment, platform: NodeJS.Platform): string[] {
  const { delimiter, isAbsolute, join } = platform === 'win32' ? win32 : posix
  return (env[searchPathName(env, platform)] ?? '')
    .split(delimiter)
    .filter((entry) => isAbsolute(entry))
    .map((entry) => join(entry, name))
}
