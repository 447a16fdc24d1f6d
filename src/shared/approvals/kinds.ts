import { changesMode } from '../agent/codeSettings.ts'
import { recordOf } from '../core/json.ts'
import type { Lang } from '../texts/language.ts'
import type { OfferDetails, SessionDeleteDetails, TrustDetails } from './details.ts'
import type { ApprovalOption, PermissionDetails } from './permission.ts'

/** What the approval view and the queue behind it must agree on. Every text here may be shown as it is. */

/** How long a question stands on screen before it can be accepted. */
export const APPROVAL_ARM_MS = 700

export type AgentMode = 'edits' | 'auto' | 'unrestricted'

interface ByKind {
  refused: { title: string; reason: string }
  /** `kept`: the folder keeps the mode for its next sessions. */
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

/** What is shown of a question, with its buttons in their order. */
export type ApprovalDetails =
  | PermissionDetails
  | (OfferDetails & { options: ApprovalOption[] })
  | { [Kind in keyof ByKind]: ByKind[Kind] & { kind: Kind; options: ApprovalOption[] } }[keyof ByKind]

/** The texts that the view lays out itself, sent with every question. */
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
  /** The questions of this page, the shown one included. */
  readonly total: number
  readonly folder: string
  readonly details: ApprovalDetails
  readonly labels: ApprovalLabels
  readonly armMs: number
  /** Another number shows the question afresh. */
  readonly showing: number
  /** How long ago the person last wrote, if they may still be writing. */
  readonly wroteMsAgo: number | null
}

/** All that changes about a question when others are queued behind it: it may be long, and they may be many. */
export type ApprovalCount = Pick<ApprovalViewState, 'key' | 'position' | 'total'> & { readonly kind: 'approvalCount' }

/** Whether a yes lets the agent act without asking. */
export function isUnrestricted(details: ApprovalDetails): boolean {
  return (details.kind === 'mode' || details.kind === 'keep') && details.mode === 'unrestricted'
}

/**
 * Whether a yes takes a person who came to the button after the question had appeared. A page chooses the moment of its
 * questions, and what the hand is busy with then. The agent's own requests are answered one after the other.
 */
export function mustBeComeTo({ kind }: ApprovalDetails): boolean {
  return kind !== 'permission'
}

/** The mode that a page's message to the agent would set, when the person must confirm it. */
export function modeNeedingConfirmation(message: unknown): AgentMode | undefined {
  const call = recordOf(message)
  const { value } = recordOf(call.params)
  if (!changesMode(call) || value === 'ask') return undefined
  return value === 'edits' || value === 'auto' ? value : 'unrestricted'
}
