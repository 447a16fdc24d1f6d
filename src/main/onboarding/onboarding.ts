import { isSettingsPage } from '../../shared/core/settingsGuard.ts'
import {
  type GestureId,
  STEP_IDS,
  type StepId,
  type WelcomeRequest,
  type WelcomeState,
} from '../../shared/onboarding/welcome.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import type { GlobalShortcuts } from '../app/globalShortcuts.ts'
import type { Gestures } from '../core/gestures.ts'
import { log } from '../core/log.ts'
import type { SettingsStore } from '../core/settingsStore.ts'
import type { LocalWindow } from '../windows/localWindow.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import type * as git from './git.ts'
import type { InstallQueue } from './installQueue.ts'
import type { InstallOutcome } from './kivoInstall.ts'
import { OnboardingStore, readInstallerFile } from './onboardingStore.ts'
import type { InstallerChoices, StepMark } from './record.ts'
import { sweepDownloads, type WelcomeActionDeps, WelcomeActions } from './welcomeActions.ts'
import {
  gestureList,
  statusOf,
  type WelcomeDesk,
  type WelcomeFacts,
  welcomeState,
  welcomeText,
} from './welcomeViews.ts'

type WelcomeWindow = Pick<
  LocalWindow,
  'isOpen' | 'open' | 'hide' | 'showQuietly' | 'push' | 'applyTheme' | 'isPage' | 'close'
>

/** The part of the main window that the assistant uses. */
export type WelcomeMain = Pick<
  MainWindow,
  'visible' | 'siteContentsId' | 'approvalShown' | 'currentAppUrl' | 'showAndFocus' | 'navigate'
>

export interface OnboardingDeps extends WelcomeActionDeps {
  /** True when the application runs from an installed package. */
  readonly installed: boolean
  readonly dataFolder: string
  /** The folder where the agent will be installed. */
  readonly installFolder: string
  /** True when the assistant may open by itself. */
  readonly autoOpen: boolean
  colors(): Palette
  window(content: { state(): WelcomeState; onClosed(): void; onFocus(): void }): WelcomeWindow
  readonly gestures: Pick<Gestures, 'lastInputAt'>
  readonly signIn: {
    isSignedIn(): Promise<boolean>
    /** Calls the listener when the person signs in or out. Returns the function that removes it. */
    onChange(listener: () => void): () => void
  }
  readonly git: Pick<typeof git, 'detectGit' | 'installGitWithWinget' | 'startXcodeToolsInstall'>
  readonly installQueue: Pick<InstallQueue, 'setup' | 'bundledKivoVersion'>
  readonly settings: Pick<SettingsStore, 'get'>
  readonly shortcuts: Pick<GlobalShortcuts, 'taken' | 'quickFallback'>
}

const FIRST_TRY_MS = 1200
const NEXT_TRY_MS = 1000
const FURTHER_TRIES = 60
/** How long the person sees that the last gesture is done before the next step appears. */
const MOVE_ON_MS = 1400
const POLL_MS = 5000
/** How long the person must leave the main window alone before the assistant covers it again. */
const CALM_MS = 3000

/** Guides a new person through the setup of the application, and shows what is already done on this computer. */
export class Onboarding {
  readonly #deps: OnboardingDeps
  readonly #store: OnboardingStore
  readonly #installer: InstallerChoices | undefined
  readonly #window: WelcomeWindow
  readonly #actions: WelcomeActions
  /** The main window that the assistant covers. */
  #below: WelcomeMain | undefined
  /** `aside`: the assistant is hidden and comes back by itself. `away`: an action has sent the person elsewhere. */
  #where: 'shown' | 'aside' | 'away' = 'shown'
  #comingBack: NodeJS.Timeout | undefined

  #current: StepId = 'account'
  /** True when a step was chosen since the window opened. The first read of the computer must not change it then. */
  #chosen = false
  /** True until the first read of the computer has decided at which step the window starts. */
  #unplaced = false
  #facts: WelcomeFacts = { signedIn: false, kivo: null, git: null, bundled: null }
  readonly #seenGestures = new Set<GestureId>()

  #refreshing: Promise<void> | undefined
  #poll: NodeJS.Timeout | undefined
  #movingOn: NodeJS.Timeout | undefined
  #endSignInWatch: (() => void) | undefined

  constructor(deps: OnboardingDeps) {
    this.#deps = deps
    this.#store = new OnboardingStore(deps.dataFolder)
    this.#installer = deps.installed && deps.platform === 'win32' ? readInstallerFile(deps.dataFolder) : undefined
    this.#window = deps.window({
      state: () => welcomeState(this.#desk(), deps.colors()),
      onClosed: () => {
        this.#endSignInWatch?.()
        this.#endSignInWatch = undefined
        this.#syncPolling()
      },
      // The person may have installed git or signed in somewhere else.
      onFocus: () => void this.#refreshAfter(),
    })
    this.#actions = new WelcomeActions(deps, {
      facts: () => this.#facts,
      push: () => this.#window.push(),
      refresh: () => this.#refreshAfter(),
      show: () => this.#window.isOpen && this.#show(),
      hide: () => {
        this.#where = 'away'
        this.#window.hide()
      },
      comeBack: () => this.#comeBack(),
      mark: (step, mark) => this.#mark(step, mark),
    })
  }

  /** True when the assistant opens by itself at this start. */
  get firstRun(): boolean {
    return this.#deps.autoOpen && !this.#store.get().seen
  }

  /** Returns true when the person wants the application to open its own links. */
  protocolWanted(): boolean {
    return this.#installer?.protocol ?? true
  }

  start(): void {
    this.#applyInstallerChoices()
    void sweepDownloads()
    if (this.firstRun) this.#openWhenReady(FIRST_TRY_MS, FURTHER_TRIES)
  }

  #applyInstallerChoices(): void {
    const { settings, settingsFlow } = this.#deps
    const { id, autostart } = this.#installer ?? {}
    if (id === undefined || id === this.#store.get().installerApplied) return
    this.#store.update((record) => ({ ...record, installerApplied: id }))
    if (autostart && !settings.get().launchAtLogin) settingsFlow.apply({ openAtLogin: true }).catch(() => {})
  }

  #openWhenReady(ms: number, furtherTries: number): void {
    const attempt = () => {
      const main = this.#deps.windows.current()
      if (!main) return
      // The person is answering a question or using the quick window, which may be why they started the application.
      if (main.approvalShown() || this.#deps.quickWindow.focused) this.#openWhenReady(NEXT_TRY_MS, furtherTries)
      else if (main.visible && main.currentAppUrl()) this.open()
      else if (furtherTries > 0) this.#openWhenReady(NEXT_TRY_MS, furtherTries - 1)
    }
    setTimeout(attempt, ms).unref()
  }

  // The window

  open(step?: StepId): void {
    if (!this.#store.get().seen) this.#store.update((record) => ({ ...record, seen: true }))
    if (step) this.#current = step
    if (this.#show()) {
      this.#chosen = step !== undefined
      this.#unplaced = true
      this.#endSignInWatch = this.#deps.signIn.onChange(() => void this.#refreshAfter())
    }
    void this.#refresh()
  }

  /** Brings the window to the front, or creates it. Returns true when it is new. */
  #show(): boolean {
    const isNew = this.#window.open()
    if (isNew) this.#below = this.#deps.windows.current()
    this.#where = 'shown'
    this.questionShown()
    return isNew
  }

  /** Hides the assistant if the main window below it asks the person a question, which they could not see. */
  questionShown(): void {
    if (this.#below?.approvalShown()) this.#stepAside()
  }

  #stepAside(): void {
    // On macOS the assistant is an ordinary window, which the person can put behind the other.
    if (this.#deps.platform === 'darwin' || !this.#window.isOpen || this.#where !== 'shown') return
    this.#where = 'aside'
    this.#window.hide()
    this.#comeBackWhenCalm()
  }

  /** Lets the assistant come back by itself after an action has sent the person elsewhere. */
  #comeBack(): void {
    if (this.#where !== 'away') return
    this.#where = 'aside'
    this.#comeBackWhenCalm()
  }

  #comeBackWhenCalm(): void {
    const lastInput = () => this.#deps.gestures.lastInputAt(this.#below?.siteContentsId ?? 0)
    const before = lastInput()
    clearTimeout(this.#comingBack)
    this.#comingBack = setTimeout(() => {
      if (this.#where !== 'aside' || !this.#window.isOpen) return
      const below = this.#below
      const isBusy = below?.approvalShown() || isSettingsPage(below?.currentAppUrl() ?? '')
      // Without its main window, which the person may have closed to the tray, the assistant would appear alone.
      const isElsewhere = below?.visible === false || this.#deps.quickWindow.focused
      if (isBusy || isElsewhere || lastInput() !== before) {
        this.#comeBackWhenCalm()
        return
      }
      this.#where = 'shown'
      this.#window.showQuietly()
    }, CALM_MS).unref()
  }

  close(): void {
    this.#window.close()
  }

  push(): void {
    this.#window.push()
  }

  applyTheme(): void {
    this.#window.applyTheme()
  }

  isPage(id: number): boolean {
    return this.#window.isPage(id)
  }

  #desk(): WelcomeDesk {
    const { lang, platform, installed, installFolder, settings, shortcuts } = this.#deps
    const quickTaken = shortcuts.taken.includes('quickShortcut')
    return {
      lang,
      platform,
      installed,
      installFolder,
      protocolWanted: this.protocolWanted(),
      facts: this.#facts,
      marks: this.#store.get().steps,
      current: this.#current,
      ...this.#actions.memory,
      seenGestures: this.#seenGestures,
      settings: settings.get(),
      quickTaken,
      quickFallback: quickTaken ? shortcuts.quickFallback() : undefined,
    }
  }

  /** Upgrades the agent to the version that the application ships with. */
  async upgradeKivoFromBundle(): Promise<InstallOutcome> {
    const { kivo } = await this.#deps.installQueue.setup('upgrade-kivo-cli')
    if (this.#window.isOpen) void this.#refreshAfter()
    return kivo
  }

  // The state of this computer

  /** Reads the account, the agent and git again. Concurrent calls share one read. */
  #refresh(): Promise<void> {
    this.#refreshing ??= this.#read().finally(() => {
      this.#refreshing = undefined
    })
    return this.#refreshing
  }

  /** Waits for a read that is in flight, which may have missed the last change, and reads once more. */
  async #refreshAfter(): Promise<void> {
    await this.#refreshing
    await this.#refresh()
  }

  async #read(): Promise<void> {
    const { agentAccount, git, installQueue, signIn } = this.#deps
    const [signedIn, kivo, gitDetection] = await Promise.all([
      signIn.isSignedIn().catch(() => false),
      agentAccount.status().catch(() => null),
      git.detectGit().catch(() => null),
    ])
    this.#facts = { signedIn, kivo, git: gitDetection, bundled: installQueue.bundledKivoVersion() }
    if (signedIn && this.#actions.signInEnded() && this.#window.isOpen) {
      if (this.#current === 'account') this.#current = 'kivoCli'
      // The person may have signed in there, and goes on writing.
      if (this.#deps.quickWindow.focused) this.#comeBack()
      else this.#show()
    }
    if (this.#unplaced) this.#place()
    this.#window.push()
    this.#syncPolling()
  }

  /** Starts at the first step that is left to do, unless a step was chosen. */
  #place(): void {
    this.#unplaced = false
    if (this.#chosen) return
    const desk = this.#desk()
    this.#current = STEP_IDS.find((id) => !['done', 'skipped'].includes(statusOf(desk, id))) ?? 'account'
  }

  /** Polls while Apple's installer runs, because it doesn't report its end. */
  #syncPolling(): void {
    const { lang } = this.#deps
    const waits = this.#actions.memory.notes.get('git') === welcomeText(lang, 'git.xcodeWaiting')
    if (waits && this.#facts.git?.state !== 'present' && this.#window.isOpen) {
      this.#poll ??= setInterval(() => void this.#refresh(), POLL_MS).unref()
    } else {
      clearInterval(this.#poll)
      this.#poll = undefined
    }
  }

  // What the person does

  #mark(step: StepId, mark: StepMark): void {
    this.#store.update((record) => ({ ...record, steps: { ...record.steps, [step]: mark } }))
  }

  /** Marks the current step as done if it is enough to have seen it. */
  #markSeen(): void {
    if (this.#current === 'shortcuts' || this.#current === 'startup') this.#mark(this.#current, 'done')
  }

  #go(from: StepId, by: 1 | -1): void {
    this.#current = STEP_IDS[STEP_IDS.indexOf(from) + by] ?? from
  }

  request(request: WelcomeRequest): void {
    if (request.type === 'action') {
      this.#actions.run(request.step, request.action).catch((error) => log.warn('assistant : action en échec', error))
      return
    }
    if (request.type === 'finish') {
      if (this.#current === 'startup') this.#markSeen()
      this.#store.update((record) => ({ ...record, finishedAt: Date.now() }))
      this.close()
      return
    }
    this.#chosen = true
    switch (request.type) {
      case 'select':
        this.#current = request.step
        break
      case 'skip':
        if (statusOf(this.#desk(), request.step) !== 'done') this.#mark(request.step, 'skipped')
        this.#actions.memory.errors.delete(request.step)
        this.#go(request.step, 1)
        break
      case 'next':
        this.#markSeen()
        this.#go(this.#current, 1)
        break
      case 'back':
        this.#go(this.#current, -1)
    }
    this.#window.push()
  }

  /** Records that the person made one of the gestures, in any window. */
  gestureSeen(gesture: GestureId): void {
    // The palette opens in the middle of the main window, where the assistant would cover it.
    if (gesture === 'palette') this.#stepAside()
    if (this.#seenGestures.has(gesture)) return
    this.#seenGestures.add(gesture)
    if (!this.#window.isOpen) return
    const isAll = gestureList(this.#desk()).every(({ done, off }) => done || off)
    if (isAll && this.#current === 'shortcuts') {
      this.#mark('shortcuts', 'done')
      this.#moveOn()
    }
    this.#window.push()
  }

  #moveOn(): void {
    clearTimeout(this.#movingOn)
    this.#movingOn = setTimeout(() => {
      if (this.#current !== 'shortcuts' || !this.#window.isOpen) return
      if (this.#where === 'aside') {
        this.#moveOn()
        return
      }
      this.#current = 'startup'
      this.#window.push()
    }, MOVE_ON_MS).unref()
  }
}
