import { homedir } from 'node:os'
import { join } from 'node:path'
import { isRecord } from '../../shared/core/json.ts'
import type { Environment } from '../core/findPrograms.ts'
import { type InstallOutcome, installKivoCli, type KivoInstallPaths, kivoPaths } from './kivoInstall.ts'
import { addToUnixShellPath, addToWindowsUserPath, type PathOutcome, unixPathHas } from './kivoPath.ts'
import { KIVO_RELEASE_KEYS } from './kivoRelease.ts'
import { SETUP_ACTIONS, type SetupAction } from './setupHelper.ts'

/** The one request that an install worker gets. */
export interface SetupRequest {
  readonly action: SetupAction
  /** The folder of the release. */
  readonly bundleDir: string
  /** True for the installed application. Only a development build may install the agent into other folders. */
  readonly packaged: boolean
}

/** The result of an installation. The install worker sends it, and the installer reads it as one line of JSON. */
export interface SetupResult {
  readonly kivo: InstallOutcome
  /** Set only when the search path was checked. */
  readonly path?: PathOutcome
}

export const failed = (reason: string): SetupResult => ({ kivo: { status: 'failed', reason } })

export function isRequest(value: unknown): value is SetupRequest {
  if (!isRecord(value)) return false
  const { action, bundleDir, packaged } = value
  return (
    SETUP_ACTIONS.some((known) => known === action) && typeof bundleDir === 'string' && typeof packaged === 'boolean'
  )
}

const OS_DIR: Readonly<Record<string, string>> = { win32: 'win', darwin: 'mac', linux: 'linux' }

/** Returns the folder with the release of the agent that the application ships with. */
export function bundleDirFor(packaged: boolean, resourcesPath: string, appPath: string, platform: string): string {
  return packaged ? join(resourcesPath, 'kivo-cli') : join(appPath, '.cache', 'kivo-cli', OS_DIR[platform] ?? platform)
}

interface SetupContext {
  readonly bundleDir: string
  readonly platform: string
  readonly arch: string
  readonly env: Environment
  readonly paths: KivoInstallPaths
  /** By default, the keys that the application was built with. */
  readonly keys?: readonly string[]
}

interface SetupContextOptions {
  readonly bundleDir: string
  readonly packaged: boolean
  readonly env?: Environment
  readonly platform?: string
  readonly arch?: string
}

export function setupContext(options: SetupContextOptions): SetupContext {
  const { bundleDir, packaged, env = process.env, platform = process.platform, arch = process.arch } = options
  return { bundleDir, platform, arch, env, paths: kivoPaths(platform, env, homedir(), !packaged) }
}

/** Installs or upgrades the agent. Blocks until it is done. */
export function runSetupAction(action: SetupAction, context: SetupContext): SetupResult {
  const { keys = KIVO_RELEASE_KEYS, env, paths, platform } = context
  const fresh = action === 'install-kivo-cli'
  const kivo = installKivoCli({ ...context, keys, mode: fresh ? 'install' : 'upgrade' })
  if (!fresh || kivo.status !== 'installed' || env.KIVO_NO_MODIFY_PATH === '1') return { kivo }
  if (platform === 'win32') return { kivo, path: addToWindowsUserPath(paths.bin, env) }
  const path: PathOutcome = unixPathHas(env.PATH, paths.bin)
    ? { status: 'present' }
    : addToUnixShellPath(paths.bin, env, homedir(), platform)
  return { kivo, path }
}

/** Returns the exit code that tells the installer how it went. */
export function exitCodeFor({ kivo, path }: SetupResult): number {
  if (kivo.status === 'installed') return path?.status === 'failed' ? 1 : 0
  return { kept: 10, absent: 11, unavailable: 20, failed: 30 }[kivo.status]
}
