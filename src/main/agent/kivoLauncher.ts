import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { isAbsolute, join, posix, win32 } from 'node:path'
import { MIN_PIN_FOLDER_VERSION } from '../../shared/agent/codeErrors.ts'
import {
  acpArgs,
  type KivoAccountStatus,
  launcherMessage,
  parseVersion,
  parseWhoami,
  parseWhoamiJson,
  plainText,
  versionAtLeast,
} from '../../shared/agent/kivoFacts.ts'
import { windowsKivoFolder } from '../../shared/core/systemPaths.ts'
import { childEnv } from '../core/childEnv.ts'
import { alongPath, type Environment, isFile } from '../core/findPrograms.ts'
import { ensureGitOnPath } from '../core/git.ts'
import { CHILD_OPTIONS, killTreeNow } from '../core/killTree.ts'
import { log } from '../core/log.ts'
import { runProgram } from '../core/runProgram.ts'

/** The program to run, and what stands before the arguments of every command. */
export interface LauncherCommand {
  file: string
  args: readonly string[]
  /** A developer works on it: its version number may be older than what it can do. */
  inDevelopment?: true
}

export interface KivoRunResult {
  /** Null when the program could not start, was killed, or ended by a signal. */
  code: number | null
  stdout: string
  stderr: string
  /** Why there is no code, when this process knows. */
  error?: string
}

const MAX_OUTPUT_BYTES = 1_048_576

const VERSION_TIMEOUT_MS = 15_000
const COMMAND_TIMEOUT_MS = 30_000

const LOCKED_LINE = /^KIVO_UNRESTRICTED_LOCKED[ \t]+\d+[ \t]*\r?$/m

// Finding the agent

/** The agent installed on this computer, looked up on the disk at every call. */
export function findKivo(env: Environment = process.env): LauncherCommand | null {
  const file = kivoPlaces(env, process.platform, homedir()).find(isFile)
  return file === undefined ? null : { file, args: [] }
}

/** Where an installed agent may lie, the likeliest place first. */
export function kivoPlaces(env: Environment, platform: NodeJS.Platform, home: string): string[] {
  const onWindows = platform === 'win32'
  const path = onWindows ? win32 : posix
  const name = onWindows ? 'kivo.exe' : 'kivo'
  const usual = onWindows
    ? [path.join(windowsKivoFolder(env, home), name)]
    : [path.join(home, '.local/bin', name), `/usr/local/bin/${name}`, `/opt/homebrew/bin/${name}`]
  return [...usual, ...alongPath(name, env, platform)]
}

/** The agent that a test names: undefined when none is named, null when there shall be no agent at all. */
export function testKivoCommand(env: Environment, locked: boolean): LauncherCommand | null | undefined {
  const value = env.KIVOAI_KIVO_COMMAND
  if (locked || env.KIVOAI_DESKTOP_TEST !== '1' || !value) return undefined
  const [file, ...args] = readTexts(value)
  // A broken setting means no agent: the installed one must not stand in for it.
  return file === undefined ? null : { file, args }
}

function readTexts(json: string): string[] {
  try {
    const value: unknown = JSON.parse(json)
    return Array.isArray(value) && value.every((item) => typeof item === 'string') ? value : []
  } catch {
    return []
  }
}

/** The agent that a developer works with. */
export function devKivoBin(env: Environment, packaged: boolean): LauncherCommand | undefined {
  const file = env.KIVOAI_KIVO_BIN
  return !packaged && file && isAbsolute(file) && isFile(file) ? { file, args: [], inDevelopment: true } : undefined
}

/** The agent to run; looked up at every call, since the person may install one meanwhile. */
export function kivoCommand(installed: boolean, env: Environment = process.env): LauncherCommand | null {
  const named = testKivoCommand(env, installed)
  return named !== undefined ? named : (devKivoBin(env, installed) ?? findKivo(env))
}

// What the agent inherits

/** These point an agent at other services and folders: an installed application never passes them on. */
const TEST_VARIABLES = new Set([
  'KIVO_BASE_URL',
  'KIVO_DATA_DIR',
  'KIVO_CONFIG_DIR',
  'KIVO_DISABLE_KEYCHAIN',
  'XDG_DATA_HOME',
  'XDG_CONFIG_HOME',
  'XDG_STATE_HOME',
  'XDG_CACHE_HOME',
])

/** The environment of an agent child: the application's own, without what is meant for the application alone. */
export function kivoEnvFor(source: Environment, installed: boolean, extra: Environment = {}): NodeJS.ProcessEnv {
  const passed = Object.entries(childEnv(source)).filter(
    ([name]) => !installed || !TEST_VARIABLES.has(name.toUpperCase()),
  )
  // The agent signs in where the site is.
  const { KIVOAI_SITE } = source
  const site = KIVOAI_SITE === undefined ? {} : { KIVOAI_SITE }
  return { ...Object.fromEntries(passed), ...site, NO_COLOR: '1', FORCE_COLOR: '0', ...extra }
}

let installedBuild = false

/** Called once, before any agent starts. */
export function setKivoPackaged(locked: boolean): void {
  installedBuild = locked
}

export function kivoEnv(extra: Environment = {}): NodeJS.ProcessEnv {
  // In the application's own environment, which an agent inherits.
  ensureGitOnPath()
  return kivoEnvFor(process.env, installedBuild, extra)
}

// Running it

/** Runs one short command of the agent to its end. Never rejects. */
export async function runKivo(
  cmd: LauncherCommand,
  args: readonly string[],
  timeoutMs: number,
  extra: Environment = {},
): Promise<KivoRunResult> {
  const { stdout, stderr, ...end } = await runProgram(cmd.file, [...cmd.args, ...args], {
    // Never the current folder: the agent would read the configuration of a folder that nobody trusted.
    cwd: tmpdir(),
    env: kivoEnv(extra),
    timeoutMs,
    maxBytes: MAX_OUTPUT_BYTES,
    kill: killTreeNow,
  })
  return { ...end, stdout: stdout.toString(), stderr: stderr.toString() }
}

export async function readKivoVersion(cmd: LauncherCommand): Promise<string | null> {
  const { code, stdout, stderr } = await runKivo(cmd, ['--version'], VERSION_TIMEOUT_MS)
  const version = parseVersion(stdout + stderr)
  if (version === null) log.warn('Kivo CLI : version illisible', code)
  return version
}

/** Whose account the agent works for. A known version spares reading it again. */
export async function readKivoStatus(cmd: LauncherCommand, knownVersion?: string): Promise<KivoAccountStatus> {
  const version = knownVersion ?? (await readKivoVersion(cmd))
  if (version === null) return { state: 'error' }
  const { code, stdout, stderr } = await runKivo(cmd, ['whoami', '--json'], COMMAND_TIMEOUT_MS)
  const status = parseWhoamiJson(version, stdout) ?? parseWhoami(version, code, `${stdout}\n${stderr}`)
  log.info('Kivo CLI', version, status.state)
  return status
}

/**
 * Whether the agent can be held to one folder. One in development is judged by what it answers, in an empty profile that
 * touches no real account.
 */
export async function canPinFolder(cmd: LauncherCommand, version: string): Promise<boolean> {
  if (versionAtLeast(version, MIN_PIN_FOLDER_VERSION)) return true
  if (!cmd.inDevelopment) return false
  const folder = mkdtempSync(join(tmpdir(), 'kivoai-kivo-probe-'))
  try {
    const { stdout } = await runKivo(cmd, ['whoami', '--json'], VERSION_TIMEOUT_MS, {
      KIVO_DATA_DIR: join(folder, 'data'),
      KIVO_CONFIG_DIR: join(folder, 'config'),
      KIVO_DISABLE_KEYCHAIN: '1',
    })
    return parseWhoamiJson(version, stdout) !== null
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}

export async function kivoLogout(cmd: LauncherCommand): Promise<boolean> {
  const { code } = await runKivo(cmd, ['logout'], COMMAND_TIMEOUT_MS)
  log.info('Kivo CLI : déconnexion', ...outcome(code, 'faite'))
  return code === 0
}

/** Has the agent turn back every folder that kept the unrestricted mode. */
export async function kivoLockUnrestricted(cmd: LauncherCommand): Promise<boolean> {
  const { code, stdout } = await runKivo(cmd, ['--lock-unrestricted'], COMMAND_TIMEOUT_MS)
  const locked = code === 0 && LOCKED_LINE.test(plainText(stdout))
  if (!locked) log.warn('Kivo CLI : modes gardés Sans limite non ramenés', code)
  return locked
}

/** Switches an agent that knows no `--workspace` to the workspace that the site has open. */
export async function kivoUseWorkspace(
  cmd: LauncherCommand,
  workspaceId: string,
): Promise<{ ok: boolean; message: string }> {
  const { code, stdout, stderr } = await runKivo(cmd, ['workspace', 'use', workspaceId], COMMAND_TIMEOUT_MS)
  log.info('Kivo CLI : workspace', ...outcome(code, 'choisi'))
  return code === 0 ? { ok: true, message: '' } : { ok: false, message: launcherMessage(`${stdout}\n${stderr}`) }
}

function outcome(code: number | null, done: string): unknown[] {
  return code === 0 ? [done] : ['code', code]
}

export function kivoUpdate(cmd: LauncherCommand, timeoutMs: number): Promise<KivoRunResult> {
  return runKivo(cmd, ['update'], timeoutMs)
}

/**
 * Starts the agent in protocol mode in a project folder. Whoever starts it ends it, with `killTree`; a program that
 * cannot run is reported by the child's error event. The confirmation key is known to its owner and this agent alone.
 */
export function spawnAgent(
  cmd: LauncherCommand,
  folder: string,
  workspaceId?: string,
  confirmKey?: string,
  unrestricted = false,
): ChildProcessWithoutNullStreams {
  return spawn(cmd.file, [...cmd.args, ...acpArgs(workspaceId, unrestricted)], {
    ...CHILD_OPTIONS,
    cwd: folder,
    env: kivoEnv(confirmKey ? { KIVO_APP_CONFIRM_KEY: confirmKey } : {}),
    stdio: 'pipe',
  })
}
