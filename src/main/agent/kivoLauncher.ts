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
import { runProgram, TIMED_OUT } from '../core/runProgram.ts'

/** The agent's program, and the arguments that precede those of every command. */
export interface LauncherCommand {
  file: string
  args: readonly string[]
  /** Set for a developer's build, which may support more than its version number says. */
  inDevelopment?: true
}

export interface KivoRunResult {
  /** Null when the program could not start, was killed, or was ended by a signal. */
  code: number | null
  stdout: string
  stderr: string
  /** Why there is no exit code, if the reason is known. */
  error?: string
}

const MAX_OUTPUT_BYTES = 1_048_576

const VERSION_TIMEOUT_MS = 15_000
const COMMAND_TIMEOUT_MS = 30_000
/** An agent that runs for this long has started, even if it is slow to answer. */
const START_MS = 5000

const LOCKED_LINE = /^KIVO_UNRESTRICTED_LOCKED[ \t]+\d+[ \t]*\r?$/m

// Finding the agent

/** Finds the agent that is installed on this computer. Every call searches the disk. */
export function findKivo(env: Environment = process.env): LauncherCommand | null {
  const file = kivoPlaces(env, process.platform, homedir()).find(isFile)
  return file === undefined ? null : { file, args: [] }
}

/** Returns where an installed agent may be, the most likely place first. */
export function kivoPlaces(env: Environment, platform: NodeJS.Platform, home: string): string[] {
  const onWindows = platform === 'win32'
  const path = onWindows ? win32 : posix
  const name = onWindows ? 'kivo.exe' : 'kivo'
  const usual = onWindows
    ? [path.join(windowsKivoFolder(env, home), name)]
    : [path.join(home, '.local/bin', name), `/usr/local/bin/${name}`, `/opt/homebrew/bin/${name}`]
  return [...usual, ...alongPath(name, env, platform)]
}

/** Returns the agent that a test names: undefined when the test names none, null when there must be no agent. */
export function testKivoCommand(env: Environment, locked: boolean): LauncherCommand | null | undefined {
  const value = env.KIVOAI_KIVO_COMMAND
  if (locked || env.KIVOAI_DESKTOP_TEST !== '1' || !value) return undefined
  const [file, ...args] = readTexts(value)
  // An invalid value means that there is no agent, so that a test never runs the installed one by mistake.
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

/** Returns the agent that a developer has built, or undefined. An installed application ignores it. */
export function devKivoBin(env: Environment, packaged: boolean): LauncherCommand | undefined {
  const file = env.KIVOAI_KIVO_BIN
  return !packaged && file && isAbsolute(file) && isFile(file) ? { file, args: [], inDevelopment: true } : undefined
}

/** Finds the agent to run. Every call searches for it, because the person may install one at any time. */
export function kivoCommand(installed: boolean, env: Environment = process.env): LauncherCommand | null {
  const named = testKivoCommand(env, installed)
  return named !== undefined ? named : (devKivoBin(env, installed) ?? findKivo(env))
}

// What the agent inherits

/** The variables that point an agent to other services and folders. An installed application never passes them on. */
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

/** Returns the environment of an agent process: the application's own, without the variables that are private to it. */
export function kivoEnvFor(source: Environment, installed: boolean, extra: Environment = {}): NodeJS.ProcessEnv {
  const passed = Object.entries(childEnv(source)).filter(
    ([name]) => !installed || !TEST_VARIABLES.has(name.toUpperCase()),
  )
  // The agent must sign in to the same site as the application.
  const { KIVOAI_SITE } = source
  const site = KIVOAI_SITE === undefined ? {} : { KIVOAI_SITE }
  return { ...Object.fromEntries(passed), ...site, NO_COLOR: '1', FORCE_COLOR: '0', ...extra }
}

let installedBuild = false

/** Stores whether this is an installed application. Must be called once, before any agent starts. */
export function setKivoPackaged(locked: boolean): void {
  installedBuild = locked
}

export function kivoEnv(extra: Environment = {}): NodeJS.ProcessEnv {
  // This changes the application's own environment, which the agent inherits.
  ensureGitOnPath()
  return kivoEnvFor(process.env, installedBuild, extra)
}

// Running it

/** Runs a short command of the agent and waits until it ends. Never rejects. */
export async function runKivo(
  cmd: LauncherCommand,
  args: readonly string[],
  timeoutMs: number,
  extra: Environment = {},
): Promise<KivoRunResult> {
  const { stdout, stderr, ...end } = await runProgram(cmd.file, [...cmd.args, ...args], {
    // In the current folder, the agent would read the configuration of a folder that the person may not trust.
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

/** Returns false when the agent can't run at all, for example because its file is damaged. */
export async function kivoStarts(cmd: LauncherCommand): Promise<boolean> {
  const { code, error } = await runKivo(cmd, ['--version'], START_MS)
  return code === 0 || error === TIMED_OUT
}

/** Reads which account the agent works for. A caller that passes the agent's version saves one run of the agent. */
export async function readKivoStatus(cmd: LauncherCommand, knownVersion?: string): Promise<KivoAccountStatus> {
  const version = knownVersion ?? (await readKivoVersion(cmd))
  if (version === null) return { state: 'error' }
  const { code, stdout, stderr } = await runKivo(cmd, ['whoami', '--json'], COMMAND_TIMEOUT_MS)
  const status = parseWhoamiJson(version, stdout) ?? parseWhoami(version, code, `${stdout}\n${stderr}`)
  log.info('Kivo CLI', version, status.state)
  return status
}

/**
 * Returns true when the agent can be confined to one folder. A developer's build is tested by a command, in an empty
 * profile so that it touches no real account.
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

/** Makes the agent reset every folder that kept the unrestricted mode. Returns true when the agent confirms it. */
export async function kivoLockUnrestricted(cmd: LauncherCommand): Promise<boolean> {
  const { code, stdout } = await runKivo(cmd, ['--lock-unrestricted'], COMMAND_TIMEOUT_MS)
  const locked = code === 0 && LOCKED_LINE.test(plainText(stdout))
  if (!locked) log.warn('Kivo CLI : modes gardés Sans limite non ramenés', code)
  return locked
}

/** Switches an agent that doesn't support `--workspace` to the workspace that is open on the site. */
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
 * Starts the agent in protocol mode in a project folder. The caller must end it with `killTree`. When the program can't
 * run, the child emits an `error` event. Only the caller and this agent know `confirmKey`.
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
