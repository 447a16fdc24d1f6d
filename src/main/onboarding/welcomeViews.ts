/*
 * Turns a snapshot of the onboarding, the `WelcomeDesk`, into the complete state that the page
 * draws. `welcomeState` builds a view for each step: `statusOf` derives the status, a method of
 * `Views` supplies facts and actions, and `stepView` adds the stored note and error. Nothing here
 * changes the desk or keeps state between calls, so the same input gives the same view. What the
 * person can click is decided here, while the action ids are carried out elsewhere.
 */
import { MIN_PIN_FOLDER_VERSION } from '../../shared/agent/codeErrors.ts'
import { versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import { PRODUCT_NAME } from '../../shared/config.ts'
import type { Settings } from '../../shared/core/settings.ts'
import {
  type ActionId,
  type Fact,
  GESTURE_IDS,
  type GestureId,
  type GestureView,
  STEP_IDS,
  type StepAction,
  type StepId,
  type StepStatus,
  type StepView,
  type WelcomeState,
} from '../../shared/onboarding/welcome.ts'
import type { CodeStatus } from '../../shared/site/kivoAI.ts'
import { type Lang, NBSP, type Values } from '../../shared/texts/language.ts'
import { shortcutLabel } from '../../shared/texts/shortcutLabel.ts'
import { type WelcomeKey, wt } from '../../shared/texts/welcome.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import type { GitDetection } from './git.ts'
import type { OnboardingRecord } from './record.ts'

/** What the last read of the computer found. */
export interface WelcomeFacts {
  readonly signedIn: boolean
  /** Null when the status of the agent could not be read. */
  readonly kivo: CodeStatus | null
  readonly git: GitDetection | null
  /** The version of the agent that the application ships with. */
  readonly bundled: string | null
}

/** Everything that the state of the page is derived from. */
export interface WelcomeDesk {
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  readonly installed: boolean
  /** The folder where the agent will be installed. */
  readonly installFolder: string
  readonly protocolWanted: boolean
  readonly facts: WelcomeFacts
  readonly marks: OnboardingRecord['steps']
  readonly current: StepId
  readonly working: ReadonlySet<StepId>
  readonly notes: ReadonlyMap<StepId, string>
  readonly errors: ReadonlyMap<StepId, string>
  /** True when git can only be installed for all users of this computer. */
  readonly gitNeedsMachine: boolean
  /** True while the assistant waits for the person to sign in on the site. */
  readonly waitingSignIn: boolean
  readonly seenGestures: ReadonlySet<GestureId>
  readonly settings: Settings
  /** True when the system refuses the quick window's shortcut. */
  readonly quickTaken: boolean
  /** A free shortcut that could replace the refused one. */
  readonly quickFallback: string | undefined
}

/**
 * Ordinary spaces become non-breaking ones once, when the module loads.
 */
const PRODUCT = PRODUCT_NAME.replaceAll(' ', NBSP)
/** The shortcut that a switch turns on if the person never chose one. */
export const SUGGESTED = { clipboard: 'Alt+Shift+Space', dictate: 'Alt+Shift+D' } as const

/** Returns a text of the assistant. The product's name never breaks across lines. */
export const welcomeText = (lang: Lang, key: WelcomeKey, values: Values = {}): string =>
  wt(lang, key, { product: PRODUCT, ...values })

/** Returns true when the agent is too old for the Code page of this application. */
function kivoOutdated(kivo: CodeStatus | null): boolean {
  // Without a version there is nothing to compare, so such an agent counts as recent enough and
  // its step can be done.
  if (!kivo?.installed || !('version' in kivo)) return false
  // Either reason is enough: the agent's status demands an update, or the version is below the
  // minimum.
  return kivo.updateRequired || !versionAtLeast(kivo.version, MIN_PIN_FOLDER_VERSION)
}

/**
 * A fact that couldn't be read is null and counts as not done. The last two steps have no such
 * fact and rely on the stored mark.
 */
function factDone({ facts, marks }: Pick<WelcomeDesk, 'facts' | 'marks'>, id: StepId): boolean {
  const { signedIn, kivo, git } = facts
  switch (id) {
    case 'account':
      return signedIn
    case 'kivoCli':
      return kivo?.installed === true && !kivoOutdated(kivo)
    case 'kivoLink':
      return kivo?.signedIn === true
    case 'git':
      return git?.state === 'present'
    case 'shortcuts':
    case 'startup':
      return marks[id] === 'done'
  }
}

/** Returns the status of a step. Facts count more than errors, and errors more than a skipped step. */
export function statusOf(desk: WelcomeDesk, id: StepId): StepStatus {
  const { facts, marks, working, errors } = desk
  // Comes first because a refresh can already show the step as done while its action is still
  // finishing.
  if (working.has(id)) return 'working'
  if (factDone(desk, id)) return 'done'
  // An outdated agent is an error even without a stored message. An error left over from an
  // earlier attempt no longer counts once the facts show the step as done.
  if (errors.has(id) || (id === 'kivoCli' && kivoOutdated(facts.kivo))) return 'error'
  if (marks[id] === 'skipped') return 'skipped'
  return id === 'kivoLink' && !(facts.kivo?.installed && facts.signedIn) ? 'blocked' : 'todo'
}

/** Returns the three gestures with their present state. */
export function gestureList(desk: WelcomeDesk): GestureView[] {
  const { lang, platform, seenGestures, settings, quickTaken } = desk
  // The palette's shortcut is fixed for each platform and isn't read from the settings, so it
  // can't be off.
  const shortcuts: Record<GestureId, string | null> = {
    quick: settings.quickShortcut,
    capture: settings.captureShortcut,
    palette: platform === 'darwin' ? 'Command+K' : 'Control+K',
  }
  const labels = {
    quick: 'shortcuts.gestureQuick',
    capture: 'shortcuts.gestureCapture',
    palette: 'shortcuts.gesturePalette',
  } as const
  // The quick window can have a shortcut in the settings and still be off, because the system
  // refuses it.
  const isOff = (id: GestureId) => shortcuts[id] === null || (id === 'quick' && quickTaken)
  // The first usable gesture that the person hasn't tried becomes the current one. If the quick
  // shortcut is refused and the capture was seen, that is the palette. When none is left, no
  // gesture is current.
  const next = GESTURE_IDS.find((id) => !seenGestures.has(id) && !isOff(id))
  return GESTURE_IDS.map((id) => ({
    id,
    label: welcomeText(lang, labels[id]),
    keys: keysOf(shortcuts[id], lang, platform),
    done: seenGestures.has(id),
    current: id === next,
    ...(isOff(id) && { off: true as const }),
  }))
}

/**
 * Splits a label into single keys for drawing: `Alt+Shift+D` becomes three. No shortcut gives an
 * empty list.
 */
const keysOf = (shortcut: string | null, lang: Lang, platform: NodeJS.Platform) =>
  shortcut === null ? [] : shortcutLabel(shortcut, lang, platform).split('+')

/** The parts of a step's view that each step provides itself. */
type Content = Pick<StepView, 'facts' | 'actions' | 'factsPlain' | 'gestures' | 'toggles' | 'command'> & {
  readonly note?: string | undefined
}

/**
 * Has one public method for each step, named exactly like its `StepId`, because `stepView` looks
 * the method up by that id. A new step needs a method here and an entry in `TEXTS`.
 */
class Views {
  readonly #desk: WelcomeDesk

  constructor(desk: WelcomeDesk) {
    this.#desk = desk
  }

  #text(key: WelcomeKey, values?: Values): string {
    return welcomeText(this.#desk.lang, key, values)
  }

  #action(id: ActionId, key: WelcomeKey, primary = false, values?: Values): StepAction {
    // The spread leaves `primary` out when it is false, so the property is either `true` or
    // absent.
    return { id, label: this.#text(key, values), ...(primary && { primary: true as const }) }
  }

  account(): Content {
    const { facts, protocolWanted, waitingSignIn } = this.#desk
    // Waiting for the sign-in takes precedence over the hint about the protocol. Without either,
    // the content has no note and `stepView` can use the stored one.
    const note = waitingSignIn ? 'account.waiting' : protocolWanted ? undefined : 'account.noProtocol'
    return {
      ...(note && { note: this.#text(note) }),
      facts: [this.#text(facts.signedIn ? 'account.signedIn' : 'account.signedOut')],
      actions: facts.signedIn
        ? []
        : [this.#action('signIn', 'account.signIn', true), this.#action('recheck', 'account.recheck')],
    }
  }

  kivoCli(): Content {
    const { errors, platform } = this.#desk
    const { facts, actions } = this.#agent()
    // Help is added after the normal actions, so the button to try again keeps its place in front.
    if (platform === 'win32' && errors.has('kivoCli')) {
      return { facts, actions: [...actions, this.#action('openTroubleshooting', 'kivo.troubleshooting')] }
    }
    return { facts, actions }
  }

  #agent(): Content {
    // The folder is renamed to `hint` because the facts below pass it on under that name.
    const { facts, installFolder: hint } = this.#desk
    const { kivo, bundled } = facts
    if (kivo?.installed) {
      const installed =
        'version' in kivo
          ? this.#text('kivo.installed', { version: kivo.version })
          : this.#text('kivo.installedNoVersion')
      // An agent that is recent enough needs no button. An outdated one gets the update as its
      // single action.
      if (!kivoOutdated(kivo)) return { facts: [installed], actions: [] }
      return {
        facts: [installed, this.#text('kivo.updateRequired', { min: MIN_PIN_FOLDER_VERSION })],
        actions: [this.#action('updateKivo', 'kivo.update', true)],
      }
    }
    const missing = this.#text('kivo.missing')
    // With a bundled version the agent can be installed without a download. Otherwise the person
    // gets the download, with the documentation as a second way.
    if (bundled !== null) {
      return {
        facts: [missing, this.#text('kivo.bundled', { version: bundled }), { text: this.#text('kivo.where'), hint }],
        actions: [this.#action('installKivo', 'kivo.install', true)],
      }
    }
    return {
      facts: [missing, { text: this.#text('kivo.download'), hint }],
      actions: [this.#action('downloadKivo', 'kivo.downloadInstall', true), this.#action('openKivoDocs', 'kivo.docs')],
    }
  }

  kivoLink(): Content {
    const { kivo, signedIn } = this.#desk.facts
    // The order matters: a linked agent is reported first, then the missing agent, then the
    // missing account. The link button appears when neither requirement is missing, which matches
    // the `blocked` case in `statusOf`.
    if (kivo?.signedIn) {
      const { account } = kivo
      // The agent can be signed in without naming its account, which needs a text of its own.
      const linked = account ? this.#text('link.linked', { account }) : this.#text('link.linkedNoAccount')
      return { facts: [linked, this.#text('link.otherAccount')], actions: [] }
    }
    if (!kivo?.installed) return { facts: [this.#text('link.needKivo')], actions: [] }
    if (!signedIn) return { facts: [this.#text('link.needAccount')], actions: [] }
    return { facts: [this.#text('link.notLinked')], actions: [this.#action('linkKivo', 'link.link', true)] }
  }

  git(): Content {
    const { facts, gitNeedsMachine } = this.#desk
    const { git } = facts
    const missing = this.#text('git.missing')
    // Nothing was detected, so it isn't known which way of installing fits, and no action is
    // offered.
    if (!git) return { facts: [missing], actions: [] }
    if (git.state === 'present') {
      const { version } = git
      return {
        facts: [version ? this.#text('git.present', { version }) : this.#text('git.presentNoVersion')],
        actions: [],
      }
    }
    // The site is a secondary button beside an installer and the primary one when it is the sole
    // way left.
    const site = (primary: boolean) => this.#action('openGitSite', 'git.openSite', primary)
    if (git.install === 'winget') {
      // The flag is set after an installation for one user turned out to be impossible, so the
      // offer changes to one for the whole computer.
      return gitNeedsMachine
        ? {
            facts: [missing, this.#text('git.needsMachine')],
            actions: [this.#action('installGitMachine', 'git.installMachine', true), site(false)],
          }
        : {
            facts: [missing, this.#text('git.wingetHow')],
            actions: [this.#action('installGit', 'git.installWinget', true), site(false)],
          }
    }
    // Uses the same action id as winget. `WelcomeActions.run` picks the installer by platform.
    if (git.install === 'xcode') {
      return {
        facts: [missing, this.#text('git.xcode')],
        actions: [this.#action('installGit', 'git.installXcode', true)],
      }
    }
    // The command is shown in the view, and the copy action reads the same field from the facts.
    if (git.command) {
      return {
        facts: [missing, this.#text('git.linuxHow')],
        actions: [this.#action('copyCommand', 'welcome.copy')],
        command: git.command,
      }
    }
    // Reached when there is neither a known installer nor a command, so the site is all that
    // remains.
    return { facts: [missing, this.#text('git.noWinget')], actions: [site(true)] }
  }

  shortcuts(): Content {
    const { lang, platform, settings, quickTaken, quickFallback } = this.#desk
    const gestures = gestureList(this.#desk)
    const facts: Fact[] = []
    // This action stays in every case. A fallback is put in front of it with `unshift`, so the
    // primary button comes first.
    const actions = [this.#action('openSettings', 'shortcuts.change')]
    if (quickTaken) {
      const shortcut = shortcutLabel(settings.quickShortcut, lang, platform)
      // The refused shortcut is named in both texts. The fallback decides whether the text can
      // point to a replacement.
      facts.push(this.#text(quickFallback ? 'shortcuts.taken' : 'shortcuts.takenNone', { shortcut }))
      if (quickFallback) {
        const free = { shortcut: shortcutLabel(quickFallback, lang, platform) }
        actions.unshift(this.#action('useQuickFallback', 'shortcuts.useFallback', true, free))
      }
    } else if (gestures.every(({ done, off }) => done || off)) facts.push(this.#text('shortcuts.allDone'))
    // A switch that is off shows the suggested keys, which are the ones it would turn on. With no
    // clipboard shortcut set, it is off and shows the keys of `Alt+Shift+Space`.
    const toggle = (action: 'clipboard' | 'dictate', key: WelcomeKey, shortcut: string | null) => ({
      action,
      label: this.#text(key),
      on: shortcut !== null,
      keys: keysOf(shortcut ?? SUGGESTED[action], lang, platform),
    })
    return {
      facts,
      actions,
      factsPlain: true,
      gestures,
      toggles: [
        toggle('clipboard', 'shortcuts.clipboardToggle', settings.clipboardShortcut),
        toggle('dictate', 'shortcuts.dictateToggle', settings.dictateShortcut),
      ],
    }
  }

  startup(): Content {
    const { installed, platform, settings } = this.#desk
    // A hidden start has a meaning only together with the start at login. If `startHidden` is true
    // and `launchAtLogin` is false, the second switch is shown off and disabled, while the stored
    // setting stays as it is.
    const { launchAtLogin, startHidden } = settings
    const hidden = platform === 'darwin' ? 'startup.hiddenMac' : 'startup.hidden'
    return {
      facts: [],
      actions: [],
      toggles: [
        { action: 'startup', label: this.#text('startup.atLogin'), on: launchAtLogin, disabled: !installed },
        {
          action: 'startHidden',
          label: this.#text(hidden),
          on: launchAtLogin && startHidden,
          disabled: !launchAtLogin,
        },
      ],
    }
  }
}

/**
 * Gives the first part of each step's text keys, which differs from the id for `kivoCli` and
 * `kivoLink`. `as const` keeps the literal types, so the compiler can check keys such as
 * `kivo.title`.
 */
const TEXTS = {
  account: 'account',
  kivoCli: 'kivo',
  kivoLink: 'link',
  git: 'git',
  shortcuts: 'shortcuts',
  startup: 'startup',
} as const

function stepView(desk: WelcomeDesk, id: StepId): StepView {
  const { lang, notes, errors } = desk
  // A note from the step itself wins, and the stored one fills in when there is none. Taking
  // `note` out of `content` keeps an undefined value from being spread into the view.
  const { note = notes.get(id), ...content } = new Views(desk)[id]()
  const error = errors.get(id)
  return {
    id,
    status: statusOf(desk, id),
    title: welcomeText(lang, `${TEXTS[id]}.title`),
    body: welcomeText(lang, `${TEXTS[id]}.body`),
    ...content,
    ...(note !== undefined && { note }),
    ...(error !== undefined && { error }),
  }
}

/** Returns everything that the page draws. */
export function welcomeState(desk: WelcomeDesk, colors: Palette): WelcomeState {
  const { current, lang, platform } = desk
  const text = (key: WelcomeKey, values?: Values) => welcomeText(lang, key, values)
  // The step number in the labels counts from 1, so the third id in `STEP_IDS` gives `n` 3.
  // `current` has to be in that list, because an unknown id would give 0.
  return {
    kind: 'welcome',
    lang,
    colors,
    current,
    steps: STEP_IDS.map((id) => stepView(desk, id)),
    labels: {
      title: text('welcome.title'),
      subtitle: text('welcome.subtitle'),
      stepOf: text('welcome.stepOf', { n: STEP_IDS.indexOf(current) + 1, total: STEP_IDS.length }),
      skip: text('welcome.skip'),
      next: text('welcome.next'),
      back: text('welcome.back'),
      finish: text('welcome.finish'),
      statusDone: text('status.done'),
      statusTodo: text('status.todo'),
      statusSkipped: text('status.skipped'),
      statusWorking: text('status.working'),
      statusError: text('status.error'),
      statusBlocked: text('status.blocked'),
      copy: text('welcome.copy'),
      copied: text('welcome.copied'),
      gestureDone: text('shortcuts.gestureDone'),
      gestureNow: text('shortcuts.gestureNow'),
      gestureOff: text('shortcuts.gestureOff'),
      footnote: text(platform === 'darwin' ? 'welcome.footnote' : 'welcome.footnoteMenu'),
    },
  }
}
