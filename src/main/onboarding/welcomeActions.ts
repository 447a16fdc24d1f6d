/*
 * Carries out what a person starts in the onboarding assistant. `run` sends a switch to the
 * settings flow and a button to its own method, and long actions go through `#busy`, which blocks
 * a second start, turns a thrown error into a message and reads the computer again. Results aren't
 * returned: they land in `memory` as notes, errors and flags, and a push then lets the page be
 * drawn from them. Downloads go to a temporary folder that is removed after the installation, and
 * `sweepDownloads` clears those that an earlier run left behind.
 */
import { lstat, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { KIVO_INSTALL_URL, launcherMessage, versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import { DESKTOP_SETTINGS_PATH, GIT_PAGE, KIVO_DESKTOP_TROUBLESHOOTING_URL, SIGN_IN_PATH } from '../../shared/config.ts'
import type { DesktopPatch } from '../../shared/core/desktopSettings.ts'
import { messageOf } from '../../shared/core/messageOf.ts'
import type { ActionId, StepId } from '../../shared/onboarding/welcome.ts'
import type { CodeStatus } from '../../shared/site/kivoAI.ts'
import { installReason } from '../../shared/texts/installReasons.ts'
import type { Lang, Values } from '../../shared/texts/language.ts'
import { shortcutLabel } from '../../shared/texts/shortcutLabel.ts'
import type { WelcomeKey } from '../../shared/texts/welcome.ts'
import type { AgentAccount } from '../agent/account.ts'
import type { KivoRunResult } from '../agent/kivoLauncher.ts'
import type { GlobalShortcuts } from '../app/globalShortcuts.ts'
import type { SettingsFlow } from '../app/settingsFlow.ts'
import { log } from '../core/log.ts'
import type { Platform } from '../system/platform.ts'
import type { QuickWindow } from '../windows/quickWindow.ts'
import type * as git from './git.ts'
import type { InstallQueue } from './installQueue.ts'
import type { DownloadOutcome } from './kivoDownload.ts'
import type { WelcomeMain } from './onboarding.ts'
import type { StepMark } from './record.ts'
import type { SetupResult } from './setupActions.ts'
import { SUGGESTED, type WelcomeFacts, welcomeText } from './welcomeViews.ts'

/**
 * Most members are narrowed with `Pick`, so a test or another caller has to supply just the
 * methods used here.
 */
export interface WelcomeActionDeps extends Pick<Platform, 'openExternal' | 'copyText'> {
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  readonly windows: { current(): WelcomeMain | undefined }
  readonly agentAccount: Pick<AgentAccount, 'status' | 'signIn'>
  readonly installQueue: Pick<InstallQueue, 'setup'>
  readonly git: Pick<typeof git, 'installGitWithWinget' | 'startXcodeToolsInstall'>
  /** Downloads the agent's release into that folder. */
  download(folder: string): Promise<DownloadOutcome>
  /** Runs the agent's own update. Returns `undefined` when no agent is installed. */
  updateAgent(): Promise<KivoRunResult> | undefined
  readonly settingsFlow: Pick<SettingsFlow, 'apply'>
  readonly shortcuts: Pick<GlobalShortcuts, 'quickFallback'>
  readonly quickWindow: Pick<QuickWindow, 'show' | 'focused'>
}

/** What the actions need from the assistant. */
interface Assistant {
  facts(): WelcomeFacts
  push(): void
  /** Reads the state of the computer again after an action. */
  refresh(): Promise<void>
  show(): void
  hide(): void
  /** Shows the hidden assistant again when the person has finished in the main window. */
  comeBack(): void
  mark(step: StepId, mark: StepMark): void
}

/** A failed action, with a message for the person. */
class ActionFailed extends Error {}

const DOWNLOAD_PREFIX = 'kivo-desktop-kivo-cli-'
/**
 * `mkdtemp` adds six random characters to the prefix. The pattern is anchored at both ends, so
 * `kivo-desktop-kivo-cli-aB3dE9` matches and `kivo-desktop-kivo-cli-old` is left alone.
 */
const DOWNLOAD_FOLDER = new RegExp(`^${DOWNLOAD_PREFIX}[A-Za-z0-9]{6}$`)
/**
 * The age at which a download counts as interrupted. No download or installation takes that long, even in another
 * running copy of the application.
 */
const LEFT_AFTER_MS = 3_600_000

/** Removes the folders of downloads that were interrupted by the end of the application. */
export async function sweepDownloads(): Promise<void> {
  // A temporary folder that can't be read counts as empty, so the sweep then does nothing instead
  // of failing.
  for (const name of await readdir(tmpdir()).catch(() => [])) {
    if (!DOWNLOAD_FOLDER.test(name)) continue
    const folder = join(tmpdir(), name)
    // `lstat` doesn't follow a symbolic link, so the age is that of the entry itself. An entry
    // that vanished in the meantime gives `undefined` and is skipped.
    const at = await lstat(folder).then(
      ({ mtimeMs }) => mtimeMs,
      () => undefined,
    )
    // A younger folder may belong to a download that is still running in another copy. A folder
    // that can't be removed stays, and the loop goes on with the next one.
    if (at !== undefined && Date.now() - at > LEFT_AFTER_MS) await rm(folder, { recursive: true }).catch(() => {})
  }
}

/**
 * An action listed here is a switch: `run` finds its patch before it reaches the `switch`. A
 * `null` shortcut turns that shortcut off.
 */
const SETTINGS: Partial<Record<ActionId, DesktopPatch>> = {
  startupOn: { openAtLogin: true },
  startupOff: { openAtLogin: false },
  startHiddenOn: { startHidden: true },
  startHiddenOff: { startHidden: false },
  clipboardOn: { clipboardShortcut: SUGGESTED.clipboard },
  clipboardOff: { clipboardShortcut: null },
  dictateOn: { dictateShortcut: SUGGESTED.dictate },
  dictateOff: { dictateShortcut: null },
}

/**
 * Gives `undefined` both for a status that couldn't be read and for one that carries no version,
 * so callers have one case to check.
 */
function versionOf(status: CodeStatus | null): string | undefined {
  return status && 'version' in status ? status.version : undefined
}

/** What the buttons and switches of the assistant do. */
export class WelcomeActions {
  /**
   * This state outlives a single action. Notes and errors are kept by step, so a step has at most
   * one of each and a new one replaces the old.
   */
  readonly memory = {
    /** The steps that have a long action running. */
    working: new Set<StepId>(),
    notes: new Map<StepId, string>(),
    errors: new Map<StepId, string>(),
    gitNeedsMachine: false,
    waitingSignIn: false,
  }
  readonly #deps: WelcomeActionDeps
  readonly #assistant: Assistant

  constructor(deps: WelcomeActionDeps, assistant: Assistant) {
    this.#deps = deps
    this.#assistant = assistant
  }

  #text(key: WelcomeKey, values?: Values): string {
    return welcomeText(this.#deps.lang, key, values)
  }

  /**
   * Stores the text without drawing it. The caller has to push, or run inside `#busy`, which
   * pushes at the end.
   */
  #note(step: StepId, key: WelcomeKey, values?: Values): void {
    this.memory.notes.set(step, this.#text(key, values))
  }

  /** Ends the wait for the sign-in on the site. Returns true when the assistant was waiting. */
  signInEnded(): boolean {
    // The flag is read before it is cleared, so a second call in a row returns false.
    const { waitingSignIn } = this.memory
    this.memory.waitingSignIn = false
    return waitingSignIn
  }

  async run(step: StepId, action: ActionId): Promise<void> {
    const { openExternal, platform, quickWindow, windows } = this.#deps
    // These functions are called without their object, so an implementation must not depend on
    // `this`.
    const { facts, push, refresh } = this.#assistant
    const patch = SETTINGS[action]
    if (patch) return this.#applyToggle(step, patch)
    switch (action) {
      case 'signIn':
        return this.#signIn()
      case 'recheck':
        return refresh()
      case 'installKivo':
        // `#noteKivo` throws for a failed setup, and `#busy` turns that into the error of the
        // step.
        return this.#busy(step, async () => this.#noteKivo(await this.#deps.installQueue.setup('install-kivo-cli')))
      case 'downloadKivo':
        return this.#busy(step, () => this.#downloadKivo(step))
      case 'updateKivo':
        return this.#busy(step, () => this.#updateKivo())
      case 'linkKivo':
        return this.#busy(step, () => this.#linkKivo())
      case 'installGit':
        // The macOS path runs outside `#busy`, so the step isn't marked as working while the
        // installer is being started.
        return platform === 'darwin' ? this.#installAppleTools(step) : this.#busy(step, () => this.#wingetGit('user'))
      case 'installGitMachine':
        return this.#busy(step, () => this.#wingetGit('machine'))
      case 'openKivoDocs':
        return openExternal(KIVO_INSTALL_URL)
      case 'openTroubleshooting':
        return openExternal(KIVO_DESKTOP_TROUBLESHOOTING_URL)
      case 'openGitSite': {
        const { git } = facts()
        // `git` is null when no detection is available. The general page then stands in for the
        // address that comes with a missing git.
        return openExternal(git?.state === 'missing' ? git.url : GIT_PAGE)
      }
      case 'copyCommand': {
        const { git } = facts()
        if (git?.state === 'missing' && git.command) this.#deps.copyText(git.command)
        this.#note(step, 'welcome.copied')
        return push()
      }
      case 'tryQuick':
        return quickWindow.show()
      case 'openSettings': {
        const window = windows.current()
        if (!window) return
        window.showAndFocus()
        // The settings open in the main window, which the assistant covers. On macOS the person can put it behind.
        if (platform !== 'darwin') this.#assistant.hide()
        // `comeBack` has to wait for the navigation, otherwise the assistant could return before
        // the settings are open.
        await window.navigate(DESKTOP_SETTINGS_PATH)
        return this.#assistant.comeBack()
      }
      case 'useQuickFallback':
        return this.#useQuickFallback(step)
    }
  }

  /**
   * Runs a long action, one at a time for each step. The step counts as working until the computer was read again, so
   * that a second click can't start the action once more.
   */
  async #busy(step: StepId, work: () => Promise<void>): Promise<void> {
    const { working, notes, errors } = this.memory
    // The check and the `add` below run without an `await` between them, so two quick clicks can't
    // both pass.
    if (working.has(step)) return
    working.add(step)
    errors.delete(step)
    notes.delete(step)
    // Draws the working state, without the old note and error, before the work starts.
    this.#assistant.push()
    try {
      await work()
    } catch (error) {
      log.warn('assistant : action en échec', step, error)
      errors.set(step, messageOf(error))
      // The note showed the progress of the action.
      notes.delete(step)
    }
    // `finally` releases the step even when the refresh fails. Without it, the step would stay in
    // `working` and refuse further starts.
    await this.#assistant.refresh().finally(() => working.delete(step))
    this.#assistant.push()
  }

  // The account

  async #signIn(): Promise<void> {
    const main = this.#deps.windows.current()
    if (!main) return
    // Set before the push, so that the assistant already shows the waiting note when it is hidden.
    // `signInEnded` clears it.
    this.memory.waitingSignIn = true
    this.#assistant.push()
    main.showAndFocus()
    this.#assistant.hide()
    await main.navigate(SIGN_IN_PATH)
  }

  async #linkKivo(): Promise<void> {
    const { agentAccount, windows } = this.#deps
    const owner = windows.current()?.siteContentsId
    // Checked before the agent's sign-in starts, so that a missing account gives its own message
    // and opens nothing.
    if (owner === undefined) throw new ActionFailed(this.#text('link.needAccount'))
    // The assistant comes back whether the sign-in succeeds or rejects. A rejection still goes on
    // to `#busy`.
    const { signedIn } = await agentAccount.signIn().finally(() => this.#assistant.show())
    if (!signedIn) throw new ActionFailed(this.#text('link.failed'))
  }

  // The agent

  async #downloadKivo(step: StepId): Promise<void> {
    const { download, installQueue } = this.#deps
    this.#note(step, 'kivo.downloading')
    this.#assistant.push()
    // The shared prefix lets `sweepDownloads` recognize this folder if the application ends before
    // the cleanup below.
    const folder = await mkdtemp(join(tmpdir(), DOWNLOAD_PREFIX))
    try {
      const release = await download(folder)
      if (!release.ok) throw this.#notInstalled(release.reason, 'kivo.downloadFailed')
      // The `await` matters: without it, `finally` would delete the folder while the installation
      // still reads from it.
      this.#noteKivo(await installQueue.setup('install-kivo-cli', folder))
    } finally {
      // A failed removal is ignored so that it can't hide the result of the installation. A later
      // sweep can remove the folder once it is old enough.
      await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
    }
  }

  /**
   * Returns the error instead of throwing it, so that `#noteKivo` can still extend the message.
   */
  #notInstalled(reason: string, key: 'kivo.downloadFailed' | 'kivo.failed' | 'kivo.unavailable'): ActionFailed {
    return new ActionFailed(this.#text(key, { reason: installReason(this.#deps.lang, reason) }))
  }

  /**
   * Success leaves a note, while `failed` and `unavailable` throw. It therefore has to run inside
   * `#busy`.
   */
  #noteKivo({ kivo, path }: SetupResult, isUpdate = false): void {
    const { platform } = this.#deps
    switch (kivo.status) {
      case 'installed':
        // Comes before the other notes because the person has to know the folder that isn't on the
        // path. An agent at `/a/bin/kivo` gives `/a/bin`.
        if (path?.status === 'failed') this.#note('kivoCli', 'kivo.pathFailed', { dir: dirname(kivo.active) })
        else if (isUpdate) this.#note('kivoCli', 'kivo.updated', { version: kivo.version })
        else this.#note('kivoCli', 'kivo.installedNow')
        return
      case 'kept':
        this.#note('kivoCli', 'kivo.kept', { version: kivo.version })
        return
      case 'failed': {
        const failed = this.#notInstalled(kivo.reason, 'kivo.failed')
        throw platform === 'win32' ? new ActionFailed(`${failed.message} ${this.#text('kivo.failedWindows')}`) : failed
      }
      case 'unavailable':
        throw this.#notInstalled(kivo.reason, 'kivo.unavailable')
    }
  }

  async #updateKivo(): Promise<void> {
    const { agentAccount, installQueue, updateAgent } = this.#deps
    const { kivo, bundled } = this.#assistant.facts()
    const before = versionOf(kivo)
    // With 1.2.0 installed and 1.3.0 bundled, the application upgrades the agent itself. With
    // equal versions, or when either one is unknown, the agent's own update runs instead.
    if (before && bundled && !versionAtLeast(before, bundled)) {
      const upgraded = await installQueue.setup('upgrade-kivo-cli')
      // The old agent may lie where only its own installer can write. The application prefers the new one.
      const isElsewhere = upgraded.kivo.status === 'absent'
      return this.#noteKivo(isElsewhere ? await installQueue.setup('install-kivo-cli') : upgraded, true)
    }
    const run = await updateAgent()
    if (!run) throw new ActionFailed(this.#text('kivo.missing'))
    // A status that can't be read gives no version, so the exit code alone then decides whether
    // the update failed.
    const after = versionOf(await agentAccount.status().catch(() => null))
    const isNewer = after !== undefined && after !== before
    // The agent may have updated itself before its command failed.
    if (run.code !== 0 && !isNewer) {
      // `||` skips an empty text where `??` would keep it. A run with no error, no output and exit
      // code 2 gives `code 2`.
      const reason = run.error ?? (launcherMessage(run.stderr || run.stdout) || `code ${run.code}`)
      throw this.#notInstalled(reason, 'kivo.failed')
    }
    if (isNewer) this.#note('kivoCli', 'kivo.updated', { version: after })
    else this.#note('kivoCli', 'kivo.upToDate', { version: after ?? before ?? '' })
  }

  // Git

  async #installAppleTools(step: StepId): Promise<void> {
    // The `?` fills the place of the exit code, since only the outcome is read here. Outcomes
    // other than `failed` show the waiting note.
    const { outcome } = await this.#deps.git.startXcodeToolsInstall()
    if (outcome === 'failed') this.memory.errors.set(step, this.#text('git.failed', { code: '?' }))
    else this.#note(step, 'git.xcodeWaiting')
    await this.#assistant.refresh()
  }

  async #wingetGit(scope: 'user' | 'machine'): Promise<void> {
    this.#note('git', 'git.installing')
    this.#assistant.push()
    const result = await this.#deps.git.installGitWithWinget(scope)
    // Removes the progress note before the outcome is handled, because `needs-machine` sets no
    // note of its own.
    this.memory.notes.delete('git')
    switch (result.outcome) {
      case 'installed':
      case 'present':
        this.memory.gitNeedsMachine = false
        return this.#note('git', 'git.installed')
      case 'needs-machine':
        // Not an error: the flag makes the git step offer the installation for all users, which
        // runs this method again with the scope `machine`.
        this.memory.gitNeedsMachine = true
        return
      case 'cancelled':
        return this.#note('git', 'git.cancelled')
      case 'failed': {
        // `>>> 0` reads a negative exit code as unsigned: -2147467259 becomes `0x80004005`.
        // Without it, the text would contain a minus sign.
        const code = result.code === null ? '?' : `0x${(result.code >>> 0).toString(16).toUpperCase()}`
        throw new ActionFailed(this.#text('git.failed', { code }))
      }
    }
  }

  // Settings

  async #apply(step: StepId, patch: DesktopPatch): Promise<void> {
    // An earlier error has nothing to do with this change.
    this.memory.errors.delete(step)
    // A failure is stored and not thrown, so callers have to look in `errors` to learn how it
    // went.
    try {
      await this.#deps.settingsFlow.apply(patch)
    } catch (error) {
      this.memory.errors.set(step, messageOf(error))
    }
  }

  async #applyToggle(step: StepId, patch: DesktopPatch): Promise<void> {
    await this.#apply(step, patch)
    // The startup step has no fact on the computer to prove it done, so `factDone` relies on this
    // mark. The switch for the hidden start doesn't set it.
    if ('openAtLogin' in patch) this.#assistant.mark('startup', 'done')
    this.#assistant.push()
  }

  async #useQuickFallback(step: StepId): Promise<void> {
    const { lang, platform, shortcuts } = this.#deps
    const free = shortcuts.quickFallback()
    if (free === undefined) return
    await this.#apply(step, { quickShortcut: free })
    // `#apply` cleared the earlier error, so an error found here comes from this change and the
    // note would be wrong.
    if (!this.memory.errors.has(step)) {
      this.#note(step, 'shortcuts.fallbackDone', { shortcut: shortcutLabel(free, lang, platform) })
    }
    this.#assistant.push()
  }
}
