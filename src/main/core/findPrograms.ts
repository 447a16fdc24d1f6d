import { statSync } from 'node:fs'
import { posix, win32 } from 'node:path'

export type Environment = Readonly<Record<string, string | undefined>>

/** Whether a regular file lies there, following links. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** The name of the variable that holds the search path: Windows writes it in any letter case. */
export function searchPathName(env: Environment, platform: NodeJS.Platform): string {
  if (platform !== 'win32') return 'PATH'
  return Object.keys(env).find((name) => name.toLowerCase() === 'path') ?? 'Path'
}

/** Where a program of that name may lie along the search path. A relative entry would let a project's folder provide it. */
export function alongPath(name: string, env: Environment, platform: NodeJS.Platform): string[] {
  const { delimiter, isAbsolute, join } = platform === 'win32' ? win32 : posix
  return (env[searchPathName(env, platform)] ?? '')
    .split(delimiter)
    .filter((entry) => isAbsolute(entry))
    .map((entry) => join(entry, name))
}
