import { isRecord } from '../core/json.ts'
import type { Lang } from '../texts/language.ts'
import type { Palette } from '../windows/palette.ts'

/** The messages between the welcome assistant and its page. */

export const STEP_IDS = ['account', 'kivoCli', 'kivoLink', 'git', 'shortcuts', 'startup'] as const
export type StepId = (typeof STEP_IDS)[number]
export const isStep = (value: unknown): value is StepId => STEP_IDS.some((id) => id === value)

export type StepStatus = 'done' | 'todo' | 'skipped' | 'working' | 'error' | 'blocked'

export const GESTURE_IDS = ['quick', 'capture', 'palette'] as const
export type GestureId = (typeof GESTURE_IDS)[number]

const ACTION_IDS = [
  'signIn',
  'recheck',
  'installKivo',
  'updateKivo',
  'linkKivo',
  'installGit',
  'installGitMachine',
  'openGitSite',
  'copyCommand',
  'tryQuick',
  'openSettings',
  'openKivoDocs',
  'downloadKivo',
  'openTroubleshooting',
  'startupOn',
  'startupOff',
  'startHiddenOn',
  'startHiddenOff',
  'clipboardOn',
  'clipboardOff',
  'dictateOn',
  'dictateOff',
  'useQuickFallback',
] as const
export type ActionId = (typeof ACTION_IDS)[number]

/** The channels of the welcome page. No message gets a reply. */
export const WELCOME_IPC = {
  state: 'kivoai-welcome:state',
  ready: 'kivoai-welcome:ready',
  request: 'kivoai-welcome:request',
} as const

/** The page's name among the application's own pages. */
export const WELCOME_PAGE = 'welcome'

export interface StepAction {
  readonly id: ActionId
  readonly label: string
  readonly primary?: true
}

/** A switch. The names of its two actions are `action` followed by "On" or "Off". */
export interface StepToggle {
  readonly action: 'startup' | 'startHidden' | 'clipboard' | 'dictate'
  readonly label: string
  readonly on: boolean
  readonly disabled?: boolean
  readonly keys?: readonly string[]
}

export interface GestureView {
  readonly id: GestureId
  readonly label: string
  readonly keys: readonly string[]
  readonly done: boolean
  /** True for the shortcut that the person should try next. */
  readonly current: boolean
  /** True when the shortcut is off. */
  readonly off?: true
}

/** A line of text, with an optional tooltip. */
export type Fact = string | { readonly text: string; readonly hint: string }

export interface StepView {
  readonly id: StepId
  readonly status: StepStatus
  readonly title: string
  readonly body: string
  readonly facts: readonly Fact[]
  readonly actions: readonly StepAction[]
  readonly note?: string
  readonly error?: string
  /** True when the first line doesn't describe the state of the step. */
  readonly factsPlain?: true
  readonly gestures?: readonly GestureView[]
  readonly toggles?: readonly StepToggle[]
  /** The command that the person enters in a terminal. */
  readonly command?: string
}

export type WelcomeLabel =
  | 'title'
  | 'subtitle'
  | 'stepOf'
  | 'skip'
  | 'next'
  | 'back'
  | 'finish'
  | 'statusDone'
  | 'statusTodo'
  | 'statusSkipped'
  | 'statusWorking'
  | 'statusError'
  | 'statusBlocked'
  | 'copy'
  | 'copied'
  | 'gestureDone'
  | 'gestureNow'
  | 'gestureOff'
  | 'footnote'

/** Everything that the page draws. */
export interface WelcomeState {
  readonly kind: 'welcome'
  readonly lang: Lang
  readonly colors: Palette
  readonly current: StepId
  readonly steps: readonly StepView[]
  readonly labels: Readonly<Record<WelcomeLabel, string>>
}

export type WelcomeRequest =
  | { readonly type: 'select' | 'skip'; readonly step: StepId }
  | { readonly type: 'action'; readonly step: StepId; readonly action: ActionId }
  | { readonly type: 'next' | 'back' | 'finish' }

export function readWelcomeRequest(payload: unknown): WelcomeRequest | undefined {
  if (!isRecord(payload)) return undefined
  const { type, step } = payload
  switch (type) {
    case 'next':
    case 'back':
    case 'finish':
      return { type }
    case 'select':
    case 'skip':
      return isStep(step) ? { type, step } : undefined
    case 'action': {
      const action = ACTION_IDS.find((id) => id === payload.action)
      return isStep(step) && action ? { type, step, action } : undefined
    }
    default:
      return undefined
  }
}

/** The object that connects the welcome page with the assistant. */
export interface KivoaiWelcome {
  onState(listener: (state: WelcomeState) => void): void
  ready(): void
  request(request: WelcomeRequest): void
}
