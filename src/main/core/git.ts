import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { win32 } from 'node:path'
import { alongPath, type Environment, isFile, searchPathName } from './findPrograms.ts'
import { steadyNow } from './steadyClock.ts'

/** Where the installer of git puts it on Windows. */
function windowsGitCandidates(env: Environment): string[] {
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

/** Without Apple's tools, `/usr/bin/git` only offers to install them. The last one is there when they lie elsewhere. */
const APPLE_TOOLS = [
  '/Library/Developer/CommandLineTools/usr/bin/git',
  '/Applications/Xcode.app',
  '/var/db/xcode_select_link',
]

/** The git to run, looked up on the disk. On Windows its folder joins that environment's search path. */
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

/** As `locateGit`, which it asks now and then. */
export function findGit(env: NodeJS.ProcessEnv = process.env): string | undefined {
  const age = steadyNow() - (located?.at ?? 0)
  if (!located || age >= (located.file === undefined ? NOT_FOUND_MS : FOUND_MS)) {
    located = { file: locateGit(env), at: steadyNow() }
  }
  return located.file
}
