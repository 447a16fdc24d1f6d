import { versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import { isRecord, type JsonRecord, recordOf } from '../../shared/core/json.ts'

/** The rules for when and how the agent is updated automatically. */

type Environment = Readonly<Record<string, string | undefined>>

export const KIVO_AUTO_FIRST_DELAY_MS = 20_000
export const KIVO_AUTO_TICK_MS = 3_600_000
export const KIVO_AUTO_EVERY_MS = 86_400_000
export const KIVO_AUTO_RETRY_MS = 3_600_000
export const KIVO_AUTO_COPY_RETRY_MS = 86_400_000
export const KIVO_AUTO_UPDATE_TIMEOUT_MS = 300_000
export const UPDATE_LOCK = 'update.lock'
export const UPDATE_LOCK_STALE_MS = 900_000

/** Where the agent keeps its versions, its settings and its state. */
export interface KivoLayout {
  readonly root: string
  readonly active: string
  readonly versions: string
  readonly settings: string
  /** The file that says which version was installed, and from which channel. */
  readonly record: string
}

function joiner(separator: string): (...parts: string[]) => string {
  const trailing = /[\\/]+$/
  return (...parts) =>
    parts
      .filter((part) => part !== '')
      .map((part, at) => (at === 0 ? part.replace(trailing, '') : part.replace(/^[\\/]+|[\\/]+$/g, '')))
      .join(separator)
}

export function kivoLayout(env: Environment, os: string, systemHome: string): KivoLayout {
  const onWindows = os === 'win32'
  const join = joiner(onWindows ? '\\' : '/')
  const home = (onWindows ? env.USERPROFILE : env.HOME) || systemHome
  const root =
    env.KIVO_INSTALL_DIR ||
    (onWindows ? join(env.LOCALAPPDATA ?? join(home, 'AppData', 'Local'), 'Kivo') : join(home, '.local', 'bin'))
  const share = join(env.XDG_DATA_HOME || join(home, '.local', 'share'), 'kivo')
  const config = env.KIVO_CONFIG_DIR ?? join(env.XDG_CONFIG_HOME || join(home, '.config'), 'kivo')
  return {
    root,
    active: join(root, onWindows ? 'kivo.exe' : 'kivo'),
    versions: env.KIVO_VERSIONS_DIR || (onWindows ? join(root, 'versions') : join(share, 'versions')),
    settings: join(config, 'kivo.json'),
    record: join(env.KIVO_DATA_DIR ?? join(share, 'cli'), 'install.json'),
  }
}

/**
 * Returns true when the agent's folders are the default ones, the only ones into which the bundled version installs.
 */
function usualLayout(env: Environment, os: string): boolean {
  const isMoved = env.KIVO_INSTALL_DIR || env.KIVO_VERSIONS_DIR || env.KIVO_DATA_DIR
  return !isMoved && (os === 'win32' || !env.XDG_DATA_HOME)
}

function parsed(text: string | null): JsonRecord {
  try {
    return recordOf(JSON.parse(text ?? ''))
  } catch {
    return {}
  }
}

export function readKivoUpdateSettings(text: string | null): { auto?: boolean; channel?: string } {
  const { auto, channel } = recordOf(parsed(text).updates)
  return { ...(typeof auto === 'boolean' && { auto }), ...(typeof channel === 'string' && { channel }) }
}

export function readKivoRecordChannel(text: string | null): string | undefined {
  const { channel } = parsed(text)
  return typeof channel === 'string' ? channel : undefined
}

/** A bundled version that could not be installed, and the time of the next attempt. */
export interface FailedCopy {
  readonly version: string
  readonly retryAt: number
}

export interface KivoAutoState {
  readonly nextAt?: number
  readonly copyFailed?: FailedCopy
  readonly appVersion?: string
}

const time = (value: unknown) => (Number.isFinite(Number(value)) && Number(value) > 0 ? Number(value) : undefined)

export function readKivoAutoState(text: string | null): KivoAutoState {
  const { nextAt, copyFailed, appVersion } = parsed(text)
  const next = time(nextAt)
  const { version, retryAt } = isRecord(copyFailed) ? copyFailed : {}
  const retry = time(retryAt)
  return {
    ...(next !== undefined && { nextAt: next }),
    ...(typeof version === 'string' && retry !== undefined && { copyFailed: { version, retryAt: retry } }),
    ...(typeof appVersion === 'string' && { appVersion }),
  }
}

/** Returns the bundled version, unless its installation failed and the time of the next attempt hasn't come. */
export function usableCopy(bundled: string | null, { copyFailed }: KivoAutoState, now: number): string | undefined {
  const isResting = copyFailed?.version === bundled && copyFailed !== undefined && now < copyFailed.retryAt
  return bundled && !isResting ? bundled : undefined
}

export function kivoCheckDue(
  { nextAt, appVersion }: KivoAutoState,
  now: number,
  isStart: boolean,
  version: string,
): boolean {
  // No check is planned further ahead than that, so the clock must have been set back.
  const isLost = nextAt !== undefined && nextAt - now > KIVO_AUTO_EVERY_MS
  return nextAt === undefined || now >= nextAt || isLost || (isStart && appVersion !== version)
}

type SkipReason =
  'setting' | 'env' | 'ci' | 'apiKey' | 'kivoSetting' | 'absent' | 'copy' | 'notYet' | 'unreadable' | 'locked'

export type KivoAutoDecision =
  | { readonly do: 'skip'; readonly reason: SkipReason }
  | { readonly do: 'copy'; readonly from: string; readonly to: string }
  | { readonly do: 'update' }

interface KivoAutoFacts {
  /** True when the person's setting and this build allow automatic updates. */
  readonly enabled: boolean
  readonly env: Environment
  readonly os: string
  readonly settings: { readonly auto?: boolean; readonly channel?: string }
  readonly recordChannel: string | undefined
  readonly agent: { readonly version: string | null; readonly managed: boolean } | undefined
  readonly copy: string | undefined
  readonly isDue: boolean
  readonly isStart: boolean
}

const skip = (reason: SkipReason): KivoAutoDecision => ({ do: 'skip', reason })

export function decideKivoAutoUpdate(facts: KivoAutoFacts): KivoAutoDecision {
  const { agent, copy, enabled, env, isDue, isStart, os, recordChannel, settings } = facts
  if (!enabled) return skip('setting')
  if (env.KIVO_DISABLE_AUTOUPDATE === '1') return skip('env')
  if (env.CI) return skip('ci')
  if (env.KIVO_API_KEY?.trim()) return skip('apiKey')
  if (settings.auto === false) return skip('kivoSetting')
  if (!agent) return skip('absent')
  if (!agent.managed) return skip('copy')
  if (!isDue && !(isStart && copy)) return skip('notYet')
  if (!agent.version) return skip('unreadable')
  const channel = recordChannel ?? settings.channel ?? 'latest'
  const isOlder = copy !== undefined && !versionAtLeast(agent.version, copy)
  if (isOlder && channel === 'latest' && usualLayout(env, os)) return { do: 'copy', from: agent.version, to: copy }
  return isDue ? { do: 'update' } : skip('notYet')
}

/** Returns the version after an update if it is newer than the one before. */
export function upgradedTo(before: string, after: string | null): string | undefined {
  return after !== null && !versionAtLeast(before, after) ? after : undefined
}

/** Returns the last three lines of a program's output, joined into one. */
export function tail(output: string): string {
  return output.trim().split(/\r?\n/).slice(-3).join(' | ').slice(0, 300)
}
