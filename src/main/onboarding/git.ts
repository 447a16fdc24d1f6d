import { spawn } from 'node:child_process'
import { lstatSync, readFileSync } from 'node:fs'
import { win32 } from 'node:path'
import { GIT_PAGE, GIT_PAGE_WINDOWS } from '../../shared/config.ts'
import { alongPath, type Environment, isFile } from '../core/findPrograms.ts'
import { ensureGitOnPath, locateGit } from '../core/git.ts'
import { runProgram } from '../core/runProgram.ts'

export type GitDetection =
  | { state: 'present'; version: string | null; file: string }
  | {
      state: 'missing'
      /** The way to install git: the Windows package manager, by hand, or Apple's installer. */
      install: 'winget' | 'manual' | 'xcode'
      /** Where git can be downloaded. */
      url: string
      /** The command that installs git on Linux. */
      command?: string
    }

export type GitInstallOutcome =
  | { outcome: 'installed' | 'present' | 'needs-machine' | 'cancelled' | 'started' }
  | { outcome: 'failed'; code: number | null }

/** What the functions in this file need from the computer. */
export interface Computer {
  isFile(path: string): boolean
  /** Returns true when anything lies there. An application from the Windows store is not a regular file. */
  exists(path: string): boolean
  read(path: string): string
  run(file: string, args: readonly string[], timeoutMs: number): Promise<QuietResult>
}

interface QuietResult {
  /** Null when the program did not start or was stopped. */
  code: number | null
  out: string
}

/** Exit codes of the Windows package manager. */
const WINGET = {
  noApplicableInstaller: 0x8a150010,
  alreadyInstalled: 0x8a150061,
  installCancelled: 0x8a15010c,
} as const
/**
 * The exit code when the person refuses the administrator rights. It comes from Windows, not from the package manager.
 */
const CANCELLED_BY_PERSON = 1223

const PROBE_TIMEOUT_MS = 10_000
const INSTALL_TIMEOUT_MS = 20 * 60_000
const MAX_OUTPUT_BYTES = 1024 * 1024

async function runQuietly(file: string, args: readonly string[], timeoutMs: number): Promise<QuietResult> {
  const { code, stdout, stderr } = await runProgram(file, args, { timeoutMs, maxBytes: MAX_OUTPUT_BYTES })
  return { code: code === null ? null : code >>> 0, out: `${stdout}${stderr}` }
}

const thisComputer: Computer = {
  isFile,
  exists: (path) => lstatSync(path, { throwIfNoEntry: false }) !== undefined,
  read: (path) => readFileSync(path, 'utf8'),
  run: runQuietly,
}

/** Returns what `ask` reads from the disk, or `otherwise` when it throws. */
function attempt<Value>(ask: () => Value, otherwise: Value): Value {
  try {
    return ask()
  } catch {
    return otherwise
  }
}

/** Finds git on this computer, or tells how the person can install it. */
export async function detectGit(
  env: Environment = process.env,
  platform = process.platform,
  computer = thisComputer,
): Promise<GitDetection> {
  const file = locateGit({ ...env }, platform, computer.isFile, computer.exists)
  if (file !== undefined) {
    const { out } = await computer.run(file, ['--version'], PROBE_TIMEOUT_MS)
    return { state: 'present', version: parseGitVersion(out), file }
  }
  if (platform === 'win32') {
    const install = findWinget(env, computer) === undefined ? 'manual' : 'winget'
    return { state: 'missing', install, url: GIT_PAGE_WINDOWS }
  }
  if (platform === 'darwin') return { state: 'missing', install: 'xcode', url: GIT_PAGE }
  const command = linuxGitCommand(attempt(() => computer.read('/etc/os-release'), ''))
  return { state: 'missing', install: 'manual', command, url: GIT_PAGE }
}

function parseGitVersion(output: string): string | null {
  return /git version (\d+\.\d+(?:\.\d+)?)/.exec(output)?.[1] ?? null
}

const INSTALL_COMMANDS: readonly (readonly [RegExp, string])[] = [
  [/\b(?:debian|ubuntu)\b/, 'sudo apt install git'],
  [/\b(?:fedora|rhel|centos)\b/, 'sudo dnf install git'],
  [/\barch\b/, 'sudo pacman -S git'],
  [/\b(?:suse|opensuse)\b/, 'sudo zypper install git'],
  [/\balpine\b/, 'sudo apk add git'],
]

/** Returns the command that installs git on the Linux system that this `/etc/os-release` describes. */
export function linuxGitCommand(osRelease: string): string {
  const value = (key: string) => new RegExp(`^${key}="?([^"\r\n]*)`, 'm').exec(osRelease)?.[1]?.toLowerCase() ?? ''
  const system = `${value('ID')} ${value('ID_LIKE')}`
  return INSTALL_COMMANDS.find(([name]) => name.test(system))?.[1] ?? 'sudo apt install git'
}

function findWinget(env: Environment, computer: Computer): string | undefined {
  const { LOCALAPPDATA } = env
  const usual = LOCALAPPDATA && win32.join(LOCALAPPDATA, 'Microsoft', 'WindowsApps', 'winget.exe')
  if (usual && attempt(() => computer.exists(usual), false)) return usual
  return alongPath('winget.exe', env, 'win32').find(computer.isFile)
}

/** Installs git through the Windows package manager, for this person or for the whole computer. */
export async function installGitWithWinget(
  scope: 'user' | 'machine',
  env: NodeJS.ProcessEnv = process.env,
  computer = thisComputer,
): Promise<GitInstallOutcome> {
  const winget = findWinget(env, computer)
  if (winget === undefined) return { outcome: 'failed', code: null }
  const { code } = await computer.run(
    winget,
    [
      ...['install', '--id', 'Git.Git', '-e', '--source', 'winget', '--scope', scope],
      ...['--silent', '--accept-package-agreements', '--accept-source-agreements', '--disable-interactivity'],
    ],
    INSTALL_TIMEOUT_MS,
  )
  if (code === 0) {
    ensureGitOnPath(env, 'win32', computer.isFile)
    return { outcome: 'installed' }
  }
  if (code === WINGET.alreadyInstalled) return { outcome: 'present' }
  if (code === WINGET.noApplicableInstaller && scope === 'user') return { outcome: 'needs-machine' }
  if (code === WINGET.installCancelled || code === CANCELLED_BY_PERSON) return { outcome: 'cancelled' }
  return { outcome: 'failed', code }
}

/** Opens Apple's installer for its command-line tools. When it has finished, `detectGit` finds git. */
export function startXcodeToolsInstall(file = '/usr/bin/xcode-select'): Promise<GitInstallOutcome> {
  const { promise, resolve } = Promise.withResolvers<GitInstallOutcome>()
  const failed = () => resolve({ outcome: 'failed', code: null })
  try {
    const installer = spawn(file, ['--install'], { detached: true, stdio: 'ignore' })
    // A missing program is reported only by this event.
    installer.on('error', failed)
    installer.on('spawn', () => resolve({ outcome: 'started' }))
    installer.unref()
  } catch {
    failed()
  }
  return promise
}
