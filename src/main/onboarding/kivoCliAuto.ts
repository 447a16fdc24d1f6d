import { closeSync, mkdirSync, openSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { messageOf } from '../../shared/core/messageOf.ts'
import type { kivoEnv, kivoUpdate, LauncherCommand, readKivoVersion } from '../agent/kivoLauncher.ts'
import type { Environment } from '../core/findPrograms.ts'
import { log } from '../core/log.ts'
import { writeWhole } from '../core/wholeFile.ts'
import type { InstallQueue } from './installQueue.ts'
import {
  decideKivoAutoUpdate,
  type FailedCopy,
  KIVO_AUTO_COPY_RETRY_MS,
  KIVO_AUTO_EVERY_MS,
  KIVO_AUTO_FIRST_DELAY_MS,
  KIVO_AUTO_RETRY_MS,
  KIVO_AUTO_TICK_MS,
  KIVO_AUTO_UPDATE_TIMEOUT_MS,
  type KivoAutoDecision,
  type KivoAutoState,
  type KivoLayout,
  kivoCheckDue,
  kivoLayout,
  readKivoAutoState,
  readKivoRecordChannel,
  readKivoUpdateSettings,
  tail,
  UPDATE_LOCK,
  UPDATE_LOCK_STALE_MS,
  upgradedTo,
  usableCopy,
} from './kivoCliAutoPlan.ts'
import type { Onboarding } from './onboarding.ts'

export interface KivoCliAutoUpdateDeps {
  enabled(): boolean
  kivoCommand(): LauncherCommand | null
  readonly kivoEnv: typeof kivoEnv
  readonly readKivoVersion: typeof readKivoVersion
  readonly kivoUpdate: typeof kivoUpdate
  readonly installQueue: Pick<InstallQueue, 'bundledKivoVersion'>
  readonly onboarding: Pick<Onboarding, 'upgradeKivoFromBundle'>
  onUpdated(version: string): void
  readonly stateFile: string
  readonly appVersion: string
}

/** Ends a check. `copyFailed` is the bundled version that could not be installed; by default, the known one stays. */
type Finish = (ok: boolean, copyFailed?: FailedCopy | null) => void

/** Returns true while another process updates the agent. A lock that a crash left behind expires. */
function kivoUpdateLockHeld(folder: string): boolean {
  try {
    return Date.now() - statSync(join(folder, UPDATE_LOCK)).mtimeMs <= UPDATE_LOCK_STALE_MS
  } catch {
    return false
  }
}

/**
 * Takes the lock for updates of the agent. Returns the function that releases it, or nothing if another process has it.
 */
export function takeKivoUpdateLock(folder: string): (() => void) | undefined {
  const file = join(folder, UPDATE_LOCK)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    if (!kivoUpdateLockHeld(folder)) rmSync(file, { force: true })
    closeSync(openSync(file, 'wx'))
  } catch {
    return undefined
  }
  try {
    writeFileSync(file, String(process.pid))
  } catch {
    // On a full disk the file stays empty, but it works as a lock all the same.
  }
  let isHeld = true
  const release = () => {
    if (!isHeld) return
    isHeld = false
    process.off('exit', release)
    try {
      rmSync(file, { force: true })
    } catch {}
  }
  // When the application quits, the code that waits for the installation never runs.
  process.once('exit', release)
  return release
}

function textOf(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return null
  }
}

function realPath(path: string): string {
  let real = path
  try {
    real = realpathSync(path)
  } catch {}
  return process.platform === 'win32' ? real.toLowerCase() : real
}

/**
 * Returns true when the agent lies where its own installer puts it, and always if `KIVO_INSTALL_DIR` is set. Other
 * copies are not updated automatically.
 */
function isManagedKivo(file: string, env: Environment, { active, versions }: KivoLayout): boolean {
  if (env.KIVO_INSTALL_DIR) return true
  const real = realPath(file)
  return real === realPath(active) || real.startsWith(realPath(versions) + sep)
}

/** Keeps the agent up to date without the person's help. */
export class KivoCliAutoUpdate {
  readonly #deps: KivoCliAutoUpdateDeps
  #first: NodeJS.Timeout | undefined
  #hourly: NodeJS.Timeout | undefined
  #running: Promise<KivoAutoDecision | undefined> | undefined

  constructor(deps: KivoCliAutoUpdateDeps) {
    this.#deps = deps
  }

  start(firstDelayMs = KIVO_AUTO_FIRST_DELAY_MS): void {
    this.stop()
    this.#first = setTimeout(() => void this.check('démarrage'), firstDelayMs).unref()
    this.#hourly = setInterval(() => void this.check('jour'), KIVO_AUTO_TICK_MS).unref()
  }

  stop(): void {
    clearTimeout(this.#first)
    clearInterval(this.#hourly)
  }

  /** Checks for an update and installs it. Never rejects. Concurrent calls share one check. */
  check(why: string): Promise<KivoAutoDecision | undefined> {
    this.#running ??= this.#check(why)
      .catch((error) => {
        log.warn('Kivo CLI : mise à jour automatique en échec', messageOf(error))
        return undefined
      })
      .finally(() => {
        this.#running = undefined
      })
    return this.#running
  }

  async #check(why: string): Promise<KivoAutoDecision> {
    const { appVersion, enabled, installQueue, kivoCommand, kivoEnv, readKivoVersion } = this.#deps
    const env = kivoEnv()
    const layout = kivoLayout(env, process.platform, homedir())
    const command = kivoCommand()
    const state = readKivoAutoState(textOf(this.#deps.stateFile))
    const isStart = why !== 'jour'
    const isDue = kivoCheckDue(state, Date.now(), isStart, appVersion)
    const decide = (version: string | null) =>
      decideKivoAutoUpdate({
        enabled: enabled(),
        env,
        os: process.platform,
        settings: readKivoUpdateSettings(textOf(layout.settings)),
        recordChannel: readKivoRecordChannel(textOf(layout.record)),
        agent: command ? { version, managed: isManagedKivo(command.file, env, layout) } : undefined,
        copy: usableCopy(installQueue.bundledKivoVersion(), state, Date.now()),
        isDue,
        isStart,
      })
    const tellSkip = (decision: KivoAutoDecision) => {
      if (decision.do !== 'skip' || decision.reason === 'notYet') return
      log.info('Kivo CLI : mise à jour automatique passée', why, decision.reason)
    }

    // Decides with a made-up version first, so that the agent isn't started when the check would be skipped anyway.
    const first = decide('0.0.0')
    if (first.do === 'skip' || !command) {
      tellSkip(first)
      return first
    }
    const version = await readKivoVersion(command)
    const decision = decide(version)
    const finish: Finish = (ok, copyFailed = state.copyFailed ?? null) => this.#finish(state, isDue, ok, copyFailed)
    if (decision.do === 'skip') {
      tellSkip(decision)
      if (decision.reason !== 'notYet') finish(false)
      return decision
    }
    const stateFolder = dirname(layout.record)
    const isDone =
      decision.do === 'copy'
        ? await this.#installCopy(decision, stateFolder, finish)
        : await this.#runUpdate(command, version ?? '', stateFolder, finish)
    if (isDone) return decision
    log.info('Kivo CLI : une mise à jour est déjà en cours ailleurs, nouvel essai plus tard', why)
    finish(false)
    return { do: 'skip', reason: 'locked' }
  }

  /** Installs the bundled version. Returns false when another process holds the lock. */
  async #installCopy(
    { from, to }: { readonly from: string; readonly to: string },
    stateFolder: string,
    finish: Finish,
  ): Promise<boolean> {
    const { onboarding, onUpdated } = this.#deps
    const release = takeKivoUpdateLock(stateFolder)
    if (!release) return false
    try {
      log.info('Kivo CLI : copie fournie plus récente, installation', `${from} → ${to}`)
      const outcome = await onboarding.upgradeKivoFromBundle()
      if (outcome.status === 'installed' || outcome.status === 'kept') {
        finish(true, null)
        if (outcome.status === 'kept') return true
        const { version, previous } = outcome
        log.info('Kivo CLI : installé depuis la copie fournie', version, previous ? `(précédente : ${previous})` : '')
        onUpdated(version)
        return true
      }
      const reason = 'reason' in outcome ? outcome.reason : ''
      log.warn('Kivo CLI : copie fournie non installée', outcome.status, reason)
      finish(false, { version: to, retryAt: Date.now() + KIVO_AUTO_COPY_RETRY_MS })
      return true
    } finally {
      release()
    }
  }

  /** Runs the agent's own update command, which takes the lock itself. Returns false when another process holds it. */
  async #runUpdate(command: LauncherCommand, version: string, stateFolder: string, finish: Finish): Promise<boolean> {
    const { kivoUpdate, onUpdated, readKivoVersion } = this.#deps
    if (kivoUpdateLockHeld(stateFolder)) return false
    log.info('Kivo CLI : recherche d’une mise à jour (kivo update)', version)
    const { code, stdout, stderr } = await kivoUpdate(command, KIVO_AUTO_UPDATE_TIMEOUT_MS)
    if (code !== 0) {
      log.warn('Kivo CLI : kivo update en échec', code, tail(`${stdout}\n${stderr}`))
      finish(false)
      return true
    }
    const newer = upgradedTo(version, await readKivoVersion(command))
    log.info('Kivo CLI : kivo update fini', newer ?? 'déjà à jour', tail(stdout))
    finish(true)
    if (newer) onUpdated(newer)
    return true
  }

  #finish(state: KivoAutoState, isDue: boolean, ok: boolean, copyFailed: FailedCopy | null): void {
    const { appVersion, stateFile } = this.#deps
    const isSame =
      copyFailed?.version === state.copyFailed?.version && copyFailed?.retryAt === state.copyFailed?.retryAt
    if (!isDue && isSame) return
    const checkedAt = Date.now()
    const next = isDue
      ? { checkedAt, nextAt: checkedAt + (ok ? KIVO_AUTO_EVERY_MS : KIVO_AUTO_RETRY_MS) }
      : { nextAt: state.nextAt }
    try {
      writeWhole(stateFile, `${JSON.stringify({ ...next, ...(copyFailed && { copyFailed }), appVersion })}\n`)
    } catch (error) {
      log.warn('Kivo CLI : état de la mise à jour automatique non enregistré', (error as { code?: string }).code ?? '')
    }
  }
}
