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
  /** As its tab is called. */
  readonly name: string
}

function loginShell(): string | null {
  try {
    return userInfo().shell
  } catch {
    return null
  }
}

/** The shell that the person uses on this computer. */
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

/** Meant for this application or for what carries it, or a key that no program of the person expects there. */
const WITHHELD =
  /^(?:ELECTRON_.*|CHROME_.*|NODE_OPTIONS|NODE_DEBUG.*|KIVOAI_.*|GOOGLE_API_KEY|OPENCODE_SERVER_PASSWORD)$/is

/** What a shell knows of its surroundings. */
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
  // Started from the Dock, the application has no language, and shells would not know letters with accents.
  if (platform === 'darwin') env.LANG ||= 'fr_FR.UTF-8'
  return env
}

export function freshTerminalEnv(appVersion: string): Record<string, string> {
  ensureGitOnPath()
  ensureKivoOnPath()
  return terminalEnv(process.env, appVersion)
}
