import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join, posix, win32 } from 'node:path'
import { parseVersion } from '../../shared/agent/kivoFacts.ts'
import { messageOf } from '../../shared/core/messageOf.ts'
import { windowsKivoFolder } from '../../shared/core/systemPaths.ts'
import { childEnv } from '../core/childEnv.ts'
import type { Environment } from '../core/findPrograms.ts'
import { patiently, writeWhole } from '../core/wholeFile.ts'
import {
  compareKivoVersions,
  parseManifest,
  preferredTargets,
  type ReleaseArtifact,
  type ReleaseManifest,
  sha256,
  verifiedBinary,
  verifyManifestSignature,
} from './kivoRelease.ts'

/**
 * Where Kivo CLI lies on this computer, and how one version replaces another. Everything here blocks, so it runs in the
 * install worker or in a process that the installer starts, never in the application's main process.
 */

export interface KivoInstallPaths {
  /** The folder of the active launcher, which is on the search path. */
  readonly bin: string
  /** The launcher that the person and the application start. */
  readonly active: string
  /** The folder that has one subfolder for each installed version. */
  readonly versions: string
  readonly state: string
  readonly exe: string
}

/**
 * Returns the agent's places on this system. With `overrides`, the environment may change them, for development builds.
 */
export function kivoPaths(platform: string, env: Environment, home = homedir(), overrides = false): KivoInstallPaths {
  const chosen = (name: string) => (overrides && env[name]) || undefined
  if (platform === 'win32') {
    const { join } = win32
    const bin = chosen('KIVO_INSTALL_DIR') ?? windowsKivoFolder(env, home)
    const state = chosen('KIVO_DATA_DIR') ?? join(env.USERPROFILE || home, '.local', 'share', 'kivo', 'cli')
    return { bin, active: join(bin, 'kivo.exe'), versions: join(bin, 'versions'), state, exe: 'kivo.exe' }
  }
  const { join } = posix
  const bin = chosen('KIVO_INSTALL_DIR') ?? join(home, '.local', 'bin')
  const data = join(chosen('XDG_DATA_HOME') ?? join(home, '.local', 'share'), 'kivo')
  const state = chosen('KIVO_DATA_DIR') ?? join(data, 'cli')
  return { bin, active: join(bin, 'kivo'), versions: join(data, 'versions'), state, exe: 'kivo' }
}

// A folder that holds a release

type ReleaseFolder =
  | { readonly error: string }
  | {
      readonly dir: string
      readonly manifest: ReleaseManifest
      /** The builds whose files are in the folder. */
      readonly targets: readonly string[]
    }

export function readBundle(dir: string, keys: readonly string[]): ReleaseFolder {
  let bytes: Buffer
  let signature: string
  try {
    bytes = readFileSync(join(dir, 'manifest.json'))
    signature = readFileSync(join(dir, 'manifest.json.sig'), 'utf8')
  } catch {
    return { error: 'Kivo CLI n’est pas fourni avec cette version de Kivo Desktop.' }
  }
  if (!verifyManifestSignature(bytes, signature, keys)) {
    return { error: 'La copie de Kivo CLI fournie avec Kivo Desktop n’est pas authentique.' }
  }
  try {
    const manifest = parseManifest(bytes)
    const there = Object.entries(manifest.platforms).filter(([, { file }]) => existsSync(join(dir, file)))
    return { dir, manifest, targets: there.map(([target]) => target) }
  } catch {
    return { error: 'La copie de Kivo CLI fournie avec Kivo Desktop est illisible.' }
  }
}

// Asking a program for its version

const PROBE_TIMEOUT_MS = 20_000

/** Returns the environment for reading an agent's version: without the application's variables and without updates. */
export function quietEnv(env: Environment): NodeJS.ProcessEnv {
  return { ...childEnv(env), KIVO_DISABLE_AUTOUPDATE: '1', NO_COLOR: '1', FORCE_COLOR: '0' }
}

export function binaryVersion(file: string, env: Environment): string | null {
  if (!existsSync(file)) return null
  const { error, status, stdout, stderr } = spawnSync(file, ['--version'], {
    cwd: tmpdir(),
    env: quietEnv(env),
    stdio: ['ignore', 'pipe', 'pipe'],
    encoding: 'utf8',
    windowsHide: true,
    timeout: PROBE_TIMEOUT_MS,
    // A program that ignores a polite signal could block the installation for ever.
    killSignal: 'SIGKILL',
  })
  const failed = error !== undefined || status !== 0
  return parseVersion(failed ? `${stdout ?? ''}${stderr ?? ''}` : stdout)
}

// Putting a version in place

function attempt(work: () => void): void {
  try {
    work()
  } catch {}
}

/** The delays between attempts, because Windows refuses to rename a new program while a virus scanner reads it. */
const PAUSES_MS = [100, 200, 400, 800]

/** Writes a file atomically, even while two installations run. */
export function writeAtomic(file: string, data: string | Uint8Array, mode?: number): void {
  writeWhole(file, data, {
    ...(mode !== undefined && { mode }),
    beside: `${file}.part-${process.pid}`,
    pausesMs: PAUSES_MS,
  })
}

/** Makes `src` the program that the person starts. If that fails, the previous one stays in place. */
function activate(src: string, paths: KivoInstallPaths, platform: string, stamp: string): void {
  const { bin, active } = paths
  mkdirSync(bin, { recursive: true })
  if (platform !== 'win32') {
    const link = join(bin, `.kivo.new-${stamp}`)
    rmSync(link, { force: true })
    symlinkSync(src, link)
    renameSync(link, active)
    return
  }
  const copy = `${active}.new-${stamp}`
  copyFileSync(src, copy)
  try {
    patiently(() => takePlace(copy, active, `${active}.old-${stamp}`), PAUSES_MS)
  } catch (error) {
    attempt(() => rmSync(copy, { force: true }))
    throw error
  }
}

/**
 * Replaces the active program on Windows, where a running program can be renamed, but neither overwritten nor removed.
 * If the copy can't take its place, the old program gets its name back at once, before the next attempt.
 */
function takePlace(copy: string, active: string, old: string): void {
  if (existsSync(active)) renameSync(active, old)
  try {
    renameSync(copy, active)
  } catch (error) {
    if (existsSync(old)) renameSync(old, active)
    throw error
  }
}

const LEFTOVERS = ['kivo.old-', 'kivo.new-', 'kivo.exe.old-', 'kivo.exe.new-', '.kivo.new-']
/** The age at which another process's files count as left behind. It is longer than an installation takes. */
const LEFT_BEHIND_AFTER_MS = 300_000

/**
 * Returns true for a file that an earlier installation left behind. A recent file of another process is not one: the
 * installer doesn't use the queue, and its file may be the only launcher at that moment.
 */
function isLeftover(name: string): boolean {
  if (!LEFTOVERS.some((start) => name.startsWith(start))) return false
  const [, madeAt, pid] = /-(\d+)-(\d+)$/.exec(name) ?? []
  return Number(pid) === process.pid || !(Date.now() - Number(madeAt) < LEFT_BEHIND_AFTER_MS)
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}

/** Removes what earlier installations left behind. Files that are in use stay. */
function cleanup({ bin, versions }: KivoInstallPaths, platform: string): void {
  attempt(() => {
    for (const name of readdirSync(bin).filter(isLeftover)) rmSync(join(bin, name), { recursive: true, force: true })
  })
  attempt(() => {
    for (const name of readdirSync(versions, { recursive: true, encoding: 'utf8' })) {
      // The process that wrote this file was ended before the file was complete.
      const [, pid] = /\bkivo(?:\.exe)?\.part-(\d+)$/.exec(name) ?? []
      if (pid && !isRunning(Number(pid))) rmSync(join(versions, name), { force: true })
    }
  })
  attempt(() => rmSync(join(bin, platform === 'win32' ? 'kivo-agent.exe' : 'kivo-agent'), { force: true }))
}

// The whole installation

export interface InstallOptions {
  /** The folder of the release. */
  readonly bundleDir: string
  readonly keys: readonly string[]
  readonly paths: KivoInstallPaths
  /** With `upgrade`, nothing is installed where no agent is. */
  readonly mode: 'install' | 'upgrade'
  readonly platform?: string
  readonly arch?: string
  readonly env?: Environment
  now?(): number
  readVersion?(file: string): string | null
}

export type InstallOutcome =
  | {
      readonly status: 'installed'
      readonly version: string
      readonly target: string
      /** The older version that was replaced. */
      readonly previous?: string
      readonly active: string
    }
  /** The installed version is as new as the release, or newer. */
  | { readonly status: 'kept'; readonly version: string; readonly active: string }
  | { readonly status: 'absent' }
  | { readonly status: 'unavailable' | 'failed'; readonly reason: string }

export function installKivoCli(options: InstallOptions): InstallOutcome {
  const { paths, mode, platform = process.platform, arch = process.arch, env = process.env } = options
  const { now = Date.now, readVersion = (file) => binaryVersion(file, env) } = options
  const { active } = paths

  const folder = readBundle(options.bundleDir, options.keys)
  if ('error' in folder) return { status: 'unavailable', reason: folder.error }
  const { dir, manifest, targets } = folder
  const { version } = manifest

  const present = existsSync(active)
  const installed = present ? readVersion(active) : null
  if (installed !== null && compareKivoVersions(installed, version) >= 0) {
    return { status: 'kept', version: installed, active }
  }
  if (mode === 'upgrade' && !present) return { status: 'absent' }

  const candidates = preferredTargets(platform, arch).flatMap((target) => {
    const artifact = manifest.platforms[target]
    return artifact && targets.includes(target) ? [{ target, artifact }] : []
  })
  if (candidates.length === 0) {
    return { status: 'unavailable', reason: `Kivo CLI n’est pas fourni pour cet ordinateur (${platform}-${arch}).` }
  }

  const executable = join(paths.versions, version, paths.exe)
  let reason = 'Kivo CLI ne démarre pas sur cet ordinateur.'
  const works = ({ target, artifact }: { target: string; artifact: ReleaseArtifact }) => {
    try {
      unpack(dir, artifact, executable, platform)
      if (readVersion(executable) === version) return true
      reason = `Kivo CLI ${version} (${target}) ne démarre pas sur cet ordinateur.`
    } catch (error) {
      reason = messageOf(error)
    }
    // The launcher may lead to this version. An agent that is too slow to answer now is better than none.
    if (!leadsTo(active, executable)) attempt(() => rmSync(dirname(executable), { recursive: true, force: true }))
    return false
  }
  const chosen = candidates.find(works)
  if (!chosen) return { status: 'failed', reason }
  const { target } = chosen

  try {
    activate(executable, paths, platform, `${now()}-${process.pid}`)
  } catch (error) {
    return { status: 'failed', reason: `Kivo CLI n’a pas pu être mis en place : ${messageOf(error)}` }
  }
  cleanup(paths, platform)
  const previous = installed === null ? {} : { previous: installed }
  attempt(() => {
    mkdirSync(paths.state, { recursive: true, mode: 0o700 })
    writeAtomic(join(paths.state, 'channel'), 'public')
    const record = { version, ...previous, channel: 'latest', target, activatedAt: now() }
    writeAtomic(join(paths.state, 'install.json'), `${JSON.stringify(record)}\n`)
  })
  return { status: 'installed', version, target, ...previous, active }
}

function leadsTo(launcher: string, executable: string): boolean {
  return existsSync(launcher) && existsSync(executable) && realpathSync(launcher) === realpathSync(executable)
}

/** Writes the verified executable of one build to its place, unless it is already there. */
function unpack(dir: string, artifact: ReleaseArtifact, executable: string, platform: string): void {
  const mode = platform === 'win32' ? undefined : 0o755
  if (!existsSync(executable) || sha256(readFileSync(executable)) !== artifact.binary_sha256) {
    writeAtomic(executable, verifiedBinary(artifact, readFileSync(join(dir, artifact.file))), mode)
  }
  if (mode !== undefined) chmodSync(executable, mode)
}
