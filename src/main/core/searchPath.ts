import { homedir } from 'node:os'
import { isAbsolute, posix, win32 } from 'node:path'
import { windowsKivoFolder } from '../../shared/core/systemPaths.ts'
import { childEnv } from './childEnv.ts'
import { isFile, searchPathName } from './findPrograms.ts'
import { log } from './log.ts'
import { runProgram } from './runProgram.ts'

/** Completes the application's search path, which terminals, the agent, git and its hooks inherit. */

/** Appends the folders that the search path lacks. At its end, they don't change what the existing commands start. */
function addFolders(env: NodeJS.ProcessEnv, platform: NodeJS.Platform, folders: readonly string[]): string[] {
  const { delimiter } = platform === 'win32' ? win32 : posix
  const plain = (folder: string) => (platform === 'win32' ? folder.toLowerCase() : folder).replace(/[\\/]+$/, '')
  const name = searchPathName(env, platform)
  const present = (env[name] ?? '').split(delimiter).filter((folder) => folder !== '')
  const missing = folders.filter((folder) => !present.some((one) => plain(one) === plain(folder)))
  if (missing.length > 0) env[name] = [...present, ...missing].join(delimiter)
  return missing
}

/** Adds the agent's folder on Windows, where a running program doesn't see what an installation adds to `Path`. */
export function ensureKivoOnPath(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  test: (path: string) => boolean = isFile,
): void {
  if (platform !== 'win32') return
  const folder = windowsKivoFolder(env, homedir())
  if (test(win32.join(folder, 'kivo.exe'))) addFolders(env, platform, [folder])
}

const SHELL_LIMITS = { timeoutMs: 5_000, maxBytes: 65_536 }

/**
 * Adds the folders from the search path of the person's login shell. macOS starts an application from the Dock with the
 * system's own folders only, so git hooks and the agent would not find the programs that the person installed.
 */
export async function adoptLoginPath(
  shell: string,
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  // `exec` replaces the shell, so none of its logout files can print after the answer.
  const args = ['-lc', 'echo; exec /usr/bin/printenv PATH']
  const { code, stdout, error } = await runProgram(shell, args, { ...SHELL_LIMITS, cwd: homedir(), env: childEnv(env) })
  if (code !== 0) {
    log.warn('PATH du shell non lu', error ?? code)
    return
  }
  const folders = stdout.toString().trimEnd().split('\n').at(-1)?.split(':') ?? []
  const added = addFolders(
    env,
    platform,
    folders.filter((folder) => isAbsolute(folder)),
  )
  if (added.length > 0) log.info('PATH complété par celui du shell', added.length)
}
