import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { win32 } from 'node:path'
import { alongPath, type Environment, isFile, searchPathName } from './findPrograms.ts'
import { steadyNow } from './steadyClock.ts'

/** Lists the places where the installer of git puts it on Windows. */
function windowsGitCandidates(env: Environment): string[] {
  const { ProgramW6432, ProgramFiles, LOCALAPPDATA } = env
  return [ProgramW6432, ProgramFiles, LOCALAPPDATA && win32.join(LOCALAPPDATA, 'Programs')].flatMap((folder) =>
    folder ? [win32.join(folder, 'Git', 'cmd', 'git.exe')] : [],
  )
}

/**
 * On Windows, puts an installed git in front of a search path that has none. With the application's own environment,
 * every program that it starts later finds git.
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

/**
 * The places of Apple's tools. Without them, `/usr/bin/git` only offers to install them. The last path is a link that
 * exists when the tools lie in another folder.
 */
const APPLE_TOOLS = [
  '/Library/Developer/CommandLineTools/usr/bin/git',
  '/Applications/Xcode.app',
  '/var/db/xcode_select_link',
]

/** Looks for git on the disk. On Windows, also adds its folder to the search path of `env`. */
export function locateGit(
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
  test: (path: string) => boolean = isFile,
  exists: (path: string) => boolean = existsSync,
): string | undefined {
  if (platform === 'win32') {
    ensureGitOnPath(env, platform, test)
    const usual = windowsGitCandidates({
      ...env,
      ProgramFiles: env.ProgramFiles || 'C:\\Program Files',
      LOCALAPPDATA: env.LOCALAPPDATA || win32.join(homedir(), 'AppData', 'Local'),
    })
    return [...alongPath('git.exe', env, platform), ...usual].find(test)
  }
  const places = [...alongPath('git', env, platform), '/opt/homebrew/bin/git', '/usr/local/bin/git', '/usr/bin/git']
  const works = (file: string) => platform !== 'darwin' || file !== '/usr/bin/git' || APPLE_TOOLS.some(exists)
  return places.find((file) => test(file) && works(file))
}

const FOUND_MS = 60_000
const NOT_FOUND_MS = 5_000
let located: { file: string | undefined; at: number } | undefined

/** Returns what `locateGit` found. The result is cached for a minute, or for 5 seconds when there was no git. */
export function findGit(env: NodeJS.ProcessEnv = process.env): string | undefined {
  const age = steadyNow() - (located?.at ?? 0)
  if (!located || age >= (located.file === undefined ? NOT_FOUND_MS : FOUND_MS)) {
    located = { file: locateGit(env), at: steadyNow() }
  }
  return located.file
}
