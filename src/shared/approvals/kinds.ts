import { changesMode } from '../agent/codeSettings.ts'
import { recordOf } from '../core/json.ts'
import type { Lang } from '../texts/language.ts'
import type { OfferDetails, SessionDeleteDetails, TrustDetails } from './details.ts'
import type { ApprovalOption, PermissionDetails } from './permission.ts'

/** The types and rules that the approval view and its queue share. All texts in them are safe to show as they are. */

/** How long a question must be on screen before the person can accept it. */
export const APPROVAL_ARM_MS = 700

export type AgentMode = 'edits' | 'auto' | 'unrestricted'

interface ByKind {
  refused: { title: string; reason: string }
  /** `kept` is set when the folder's next sessions start in this mode too. */
  mode: { mode: AgentMode; kept?: true }
  keep: { mode: string }
  blur: { from: string; to: string }
  delete: SessionDeleteDetails
  trust: TrustDetails & { broad?: true }
  folder: { name: string; path: string; hidden: boolean; invited: boolean }
  origin: { origin: string; name: string; hidden: boolean }
  port: { address: string; name: string; hidden: boolean; network: boolean }
  pclink: { title: string; body: string }
  setting: { setting: string; title: string; body: string }
  share: {
    stage: 'confirm' | 'blur'
    name: string
    session: string | undefined
    mode: string
    blur: string
    hidden: boolean
  }
  shareAttach: { name: string; session: string | undefined; client: string }
  remoteAnswered: { title: string; outcome: RemoteOutcome }
  pccode: { title: string; body: string; code: string }
}

export type RemoteOutcome = 'allowed' | 'refused' | 'cancelled'

/** What the approval view shows of a question. The options are its buttons, in order. */
export type ApprovalDetails =
  | PermissionDetails
  | (OfferDetails & { options: ApprovalOption[] })
  | { [Kind in keyof ByKind]: ByKind[Kind] & { kind: Kind; options: ApprovalOption[] } }[keyof ByKind]

/** The keys of the texts that the view lays out itself. They are sent with every question. */
export const LABEL_KEYS = [
  'heading',
  'filesDeleteOne',
  'filesDeleteMany',
  'filesDeleteUnknown',
  'filesDeleteTrash',
  'filesDeletePermanent',
  'filesDeletePatch',
  'filesDeleteUnread',
  'filesDeleteList',
  'position',
  'folderLine',
  'command',
  'changes',
  'args',
  'otherParams',
  'allParams',
  'wholeFolder',
  'learnMore',
  'files',
  'commandArgs',
  'commandFolder',
  'commandEnv',
  'emptyLines',
  'trust',
  'hidden',
  'outside',
  'outsideTag',
  'scrollHint',
  'alwaysHelp',
  'whatWillBeDone',
  'recipients',
  'recipientsOne',
  'noParams',
  'refusedHeading',
  'close',
  'modeHeading',
  'modeEdits',
  'modeAuto',
  'modeEditsBody',
  'modeAutoBody',
  'modeAutoDeletes',
  'modeAutoWarn',
  'modeEditsWarn',
  'modeKept',
  'modeAsk',
  'modeUnrestricted',
  'modeUnrestrictedBody',
  'modeUnrestrictedRisk',
  'modeUnrestrictedWarn',
  'modeKeptUnrestricted',
  'keepBodyUnrestricted',
  'publishWhat',
  'publishWhy',
  'publishHowLocked',
  'publishHowUnlocked',
  'publish.git_push',
  'publish.pr_create',
  'publish.deploy',
  'publish.package_publish',
  'publish.forge_write',
  'publish.unrestricted_launch',
  'publishWhyRelaunch',
  'publishWhyBoth',
  'publishAnd',
  'keepHeading',
  'keepBodyAuto',
  'keepBodyEdits',
  'keepBodyAsk',
  'keepStill',
  'keepWarn',
  'blurHeading',
  'blur.off',
  'blur.detect',
  'blur.secrets',
  'blur.redact',
  'blur.strict',
  'blurBodyOff',
  'blurBodyDetect',
  'blurBodySecrets',
  'blurBodyRedact',
  'blurScope',
  'deleteHeadingOne',
  'deleteHeadingMany',
  'deleteStep',
  'deleteBodyOne',
  'deleteBodyMany',
  'deleteMoreOne',
  'deleteMoreMany',
  'trustHeading',
  'trustBody',
  'trustBodyBroad',
  'trustOutside',
  'trustHelp',
  'trustBlockedHeading',
  'trustBlockedNetwork',
  'trustBlockedElsewhere',
  'trustBlockedUnreadable',
  'trustBlockedInvalid',
  'trustBlockedBroad',
  'trustBlockedHelp',
  'folderHeading',
  'folderBody',
  'folderHelp',
  'folderHelpUninvited',
  'originHeading',
  'originBody',
  'originHelp',
  'originMore',
  'portHeading',
  'portBody',
  'portNetwork',
  'portHelp',
  'portMore',
  'portEnter',
  'offerHeading',
  'offerOriginFil',
  'offerOriginTask',
  'offerPromptLabel',
  'offerAskOnly',
  'offerFolderMode',
  'offerChooseBody',
  'offerLaunchBody',
  'offerExpires',
  'settingStep',
  'settingHelp',
  'shareHeading',
  'shareSees',
  'shareCan',
  'shareNotSees',
  'shareWhere',
  'shareNext',
  'shareStop',
  'shareHelp',
  'shareMode.ask',
  'shareMode.edits',
  'shareMode.auto',
  'shareBlurHeading',
  'shareBlurBody',
  'shareBlurHelp',
  'shareSession',
  'remoteAnsweredHeading',
  'shareAttachHeading',
  'shareAttachClient',
  'shareAttachUnknown',
  'shareAttachSees',
  'shareAttachOnly',
  'shareAttachHelp',
  'remoteAnswered.allowed',
  'remoteAnswered.refused',
  'remoteAnswered.cancelled',
  'step.execute',
  'step.edit',
  'step.create',
  'step.read',
  'step.delete',
  'step.move',
  'step.search',
  'step.fetch',
  'step.think',
  'step.other',
  'family.read',
  'family.send',
  'family.create',
  'family.update',
  'family.cancel',
  'family.delete',
  'family.other',
  'field.recipients',
  'field.subject',
  'field.body',
  'field.amount',
  'field.files',
  'field.links',
  'field.other',
] as const
export type ApprovalLabels = Readonly<Record<(typeof LABEL_KEYS)[number], string>>

export interface ApprovalViewState {
  readonly kind: 'approval'
  readonly lang: Lang
  readonly key: string
  readonly position: 1
  /** The number of questions for this page, including the one on screen. */
  readonly total: number
  readonly folder: string
  readonly details: ApprovalDetails
  readonly labels: ApprovalLabels
  readonly armMs: number
  /** Changes each time the question is shown again. The view then starts over and must be armed again. */
  readonly showing: number
  /** How many milliseconds ago the person last typed. Null when they are not in the middle of a text. */
  readonly wroteMsAgo: number | null
}

/** The update for a change in the number of queued questions. It leaves out the details, which may be long. */
export type ApprovalCount = Pick<ApprovalViewState, 'key' | 'position' | 'total'> & { readonly kind: 'approvalCount' }

/** Returns true when accepting the question lets the agent act without asking. */
export function isUnrestricted(details: ApprovalDetails): boolean {
  return (details.kind === 'mode' || details.kind === 'keep') && details.mode === 'unrestricted'
}

/**
 * Returns true when the person must move the pointer or Tab to the accepting button after the question appears. A page
 * chooses when it asks, so it could place the button under a click that is already under way. The agent's own
 * permission requests need no such move, because the person often answers several in a row.
 */
export function mustBeComeTo({ kind }: ApprovalDetails): boolean {
  return kind !== 'permission'
}

/** Returns the mode that a page's message would set, or undefined when the person needn't confirm it. */
export function modeNeedingConfirmation(message: unknown): AgentMode | undefined {
  const call = recordOf(message)
  const { value } = recordOf(call.params)
  if (!changesMode(call) || value === 'ask') return undefined
  return value === 'edits' || value === 'auto' ? value : 'unrestricted'
}
