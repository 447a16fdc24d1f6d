import { userInfo } from 'node:os'
import { basename, isAbsolute, win32 } from 'node:path'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'
import { withoutAppImage } from '../core/childEnv.ts'
import { alongPath, type Environment, isFile } from '../core/findPrograms.ts'
import { ensureGitOnPath } from '../core/git.ts'
import { ensureKivoOnPath } from '../core/searchPath.ts'

export interface Shell {
  readonly file: string
  readonly args: readonly string[]
  /** The name that the tab shows. */
  readonly name: string
}

function loginShell(): string | null {
  try {
    return userInfo().shell
  } catch {
    return null
  }
}

/** Returns the shell that the person uses on this computer. */
export function defaultShell(
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
  test: (path: string) => boolean = isFile,
  ofAccount: () => string | null = loginShell,
): Shell {
  if (platform === 'win32') return windowsShell(env, test)
  const isShell = (file: string | null | undefined): file is string => Boolean(file && isAbsolute(file) && test(file))
  const usual = platform === 'darwin' ? '/bin/zsh' : test('/bin/bash') ? '/bin/bash' : '/bin/sh'
  const file = isShell(env.SHELL) ? env.SHELL : ([ofAccount()].find(isShell) ?? usual)
  return { file, args: platform === 'darwin' ? ['-l'] : [], name: basename(file) }
}

function windowsShell(env: Environment, test: (path: string) => boolean): Shell {
  const programs = env.ProgramFiles || 'C:\\Program Files'
  const newest = [...alongPath('pwsh.exe', env, 'win32'), win32.join(programs, 'PowerShell', '7', 'pwsh.exe')]
  const pwsh = newest.find(test)
  if (pwsh) return { file: pwsh, args: ['-NoLogo'], name: 'PowerShell' }
  const powershell = windowsSystemExe('WindowsPowerShell\\v1.0\\powershell.exe', env)
  if (test(powershell)) return { file: powershell, args: ['-NoLogo'], name: 'Windows PowerShell' }
  return { file: env.ComSpec || windowsSystemExe('cmd.exe', env), args: [], name: 'Invite de commandes' }
}

/**
 * The variables that shells don't get: those for this application, Electron and Node.js, and keys that are not meant
 * for the person's programs.
 */
const WITHHELD =
  /^(?:ELECTRON_.*|CHROME_.*|NODE_OPTIONS|NODE_DEBUG.*|KIVOAI_.*|GOOGLE_API_KEY|OPENCODE_SERVER_PASSWORD)$/is

/** Returns the environment of a new shell. */
export function terminalEnv(
  source: Environment,
  appVersion: string,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const env: Record<string, string> = {}
  for (const [name, value] of Object.entries(withoutAppImage(source))) {
    if (value !== undefined && !WITHHELD.test(name)) env[name] = value
  }
  Object.assign(env, {
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    TERM_PROGRAM: 'KivoDesktop',
    TERM_PROGRAM_VERSION: appVersion,
  })
  // An application that was started from the Dock has no language setting, and shells would not show accented letters.
  if (platform === 'darwin') env.LANG ||= 'fr_FR.UTF-8'
  return env
}

export function freshTerminalEnv(appVersion: string): Record<string, string> {
  ensureGitOnPath()
  ensureKivoOnPath()
  return terminalEnv(process.env, appVersion)
}
