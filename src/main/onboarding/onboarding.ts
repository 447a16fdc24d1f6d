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

/** The main window that the assistant acts on. */
export type WelcomeMain = Pick<
  MainWindow,
  'visible' | 'siteContentsId' | 'approvalShown' | 'currentAppUrl' | 'showAndFocus' | 'navigate'
>

export interface OnboardingDeps extends WelcomeActionDeps {
  /** Runs from an installed package. */
  readonly installed: boolean
  readonly dataFolder: string
  /** Where the agent will be installed. */
  readonly installFolder: string
  /** The assistant may open without being asked. */
  readonly autoOpen: boolean
  colors(): Palette
  window(content: { state(): WelcomeState; onClosed(): void; onFocus(): void }): WelcomeWindow
  readonly gestures: Pick<Gestures, 'lastInputAt'>
  readonly signIn: {
    isSignedIn(): Promise<boolean>
    /** Calls the listener at every change. The answer ends the watch. */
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
/** The person sees the last gesture ticked before the page goes on. */
const MOVE_ON_MS = 1400
const POLL_MS = 5000
/** For so long the person must have left the main window alone before the assistant covers it again. */
const CALM_MS = 3000

/** Walks a new person through what makes the application useful, and shows how far this computer is. */
export class Onboarding {
  readonly #deps: OnboardingDeps
  readonly #store: OnboardingStore
  readonly #installer: InstallerChoices | undefined
  readonly #window: WelcomeWindow
  readonly #actions: WelcomeActions
  /** The main window below the assistant. */
  #below: WelcomeMain | undefined
  /** `aside`: it comes back by itself; `away`: the person was sent elsewhere. */
  #where: 'shown' | 'aside' | 'away' = 'shown'
  #comingBack: NodeJS.Timeout | undefined

  #current: StepId = 'account'
  /** The step was chosen since the window opened: the first read of the computer must not change it. */
  #chosen = false
  /** The window opened without a step, which the first read of the computer decides. */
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
      // The person may have installed git meanwhile, or signed in elsewhere.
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
      comeBack: () => {
        if (this.#where !== 'away') return
        this.#where = 'aside'
        this.#comeBackWhenCalm()
      },
      mark: (step, mark) => this.#mark(step, mark),
    })
  }

  /** The assistant opens by itself at this start, and offers another shortcut if the quick window's is taken. */
  get firstRun(): boolean {
    return this.#deps.autoOpen && !this.#store.get().seen
  }

  /** The person wants the application's links to lead to it. */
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
      // The person answers a question, or uses the quick window, with which they may have opened the application.
      if (main.approvalShown() || this.#deps.quickWindow.visible) this.#openWhenReady(NEXT_TRY_MS, furtherTries)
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

  /** Brings the window forward, or makes it; true when it is a new one. */
  #show(): boolean {
    const isNew = this.#window.open()
    if (isNew) this.#below = this.#deps.windows.current()
    this.#where = 'shown'
    this.questionShown()
    return isNew
  }

  /** A main window asks the person something. Below the assistant nobody would see it. */
  questionShown(): void {
    if (this.#below?.approvalShown()) this.#stepAside()
  }

  #stepAside(): void {
    // On a Mac it is a window like any other, which the person can put behind.
    if (this.#deps.platform === 'darwin' || !this.#window.isOpen || this.#where !== 'shown') return
    this.#where = 'aside'
    this.#window.hide()
    this.#comeBackWhenCalm()
  }

  #comeBackWhenCalm(): void {
    const lastInput = () => this.#deps.gestures.lastInputAt(this.#below?.siteContentsId ?? 0)
    const before = lastInput()
    clearTimeout(this.#comingBack)
    this.#comingBack = setTimeout(() => {
      if (this.#where !== 'aside' || !this.#window.isOpen) return
      const isBusy = this.#below?.approvalShown() || isSettingsPage(this.#below?.currentAppUrl() ?? '')
      if (isBusy || lastInput() !== before) {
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

  /** Brings the agent to the version that the application carries. */
  async upgradeKivoFromBundle(): Promise<InstallOutcome> {
    const { kivo } = await this.#deps.installQueue.setup('upgrade-kivo-cli')
    if (this.#window.isOpen) void this.#refreshAfter()
    return kivo
  }

  // The state of this computer

  /** Reads account, agent and git anew. Callers that come meanwhile share the read. */
  #refresh(): Promise<void> {
    this.#refreshing ??= this.#read().finally(() => {
      this.#refreshing = undefined
    })
    return this.#refreshing
  }

  /** Reads once more after a change, which a read that was under way may have missed. */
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
      this.#show()
    }
    if (this.#unplaced) this.#place()
    this.#window.push()
    this.#syncPolling()
  }

  /** The first step that is left to do. */
  #place(): void {
    this.#unplaced = false
    if (this.#chosen) return
    const desk = this.#desk()
    this.#current = STEP_IDS.find((id) => !['done', 'skipped'].includes(statusOf(desk, id))) ?? 'account'
  }

  /** Apple's installer tells nobody when it is done. */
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

  /** A step that is done once the person has gone past it. */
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

  /** The person did one of the gestures, wherever that was. */
  gestureSeen(gesture: GestureId): void {
    // The palette opens in the middle of the main window.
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
