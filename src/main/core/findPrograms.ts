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
function searchPathName(env: Environment, platform: NodeJS.Platform): string {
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

/** Where the installer of git puts it on Windows. */
export function windowsGitCandidates(env: Environment): string[] {
  const { ProgramW6432, ProgramFiles, LOCALAPPDATA } = env
  return [ProgramW6432, ProgramFiles, LOCALAPPDATA && win32.join(LOCALAPPDATA, 'Programs')].flatMap((folder) =>
    folder ? [win32.join(folder, 'Git', 'cmd', 'git.exe')] : [],
  )
}

/**
 * On Windows, puts an installed git in front of the search path that lacks one. With the application's own environment,
 * every program started from then on finds it.
 */
export function ensureGitOnPath(
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
  test: (path: string) => boolean = isFile,
): void {
  if (platform !== 'win32' || alongPath('git.exe', env, platform).some(test)) return
  const git = windowsGitCandidates(env).find(test)
  if (git === undefined) return
  const name = searchPathName(env, platform)
  env[name] = `${win32.dirname(git)};${env[name] ?? ''}`
}
