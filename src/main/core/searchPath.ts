import { homedir } from 'node:os'
import { isAbsolute, posix, win32 } from 'node:path'
import { windowsKivoFolder } from '../../shared/core/systemPaths.ts'
import { childEnv } from './childEnv.ts'
import { isFile, searchPathName } from './findPrograms.ts'
import { log } from './log.ts'
import { runProgram } from './runProgram.ts'

/** What the application's own search path lacks. It is inherited by terminals, the agent, git and its hooks. */

/** Adds the folders that the search path lacks, at its end: what the person's programs find today stays the same. */
function addFolders(env: NodeJS.ProcessEnv, platform: NodeJS.Platform, folders: readonly string[]): string[] {
  const { delimiter } = platform === 'win32' ? win32 : posix
  const plain = (folder: string) => (platform === 'win32' ? folder.toLowerCase() : folder).replace(/[\\/]+$/, '')
  const name = searchPathName(env, platform)
  const present = (env[name] ?? '').split(delimiter).filter((folder) => folder !== '')
  const missing = folders.filter((folder) => !present.some((one) => plain(one) === plain(folder)))
  if (missing.length > 0) env[name] = [...present, ...missing].join(delimiter)
  return missing
}

/** On Windows, a running program doesn't hear of the `Path` entry that the agent's installation made. */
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
 * Takes over the search path of the person's login shell. macOS starts an application from the Dock with the system's own
 * folders alone, so git hooks and the agent would not find what the person has installed.
 */
export async function adoptLoginPath(
  shell: string,
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  // `exec` ends the shell there, so that no file it reads at its end can print after the answer.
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
