/*
 * Turns requests into questions that the approval queue can show: texts in the interface language,
 * names with hidden characters marked, and buttons with a tone and an emphasis. The builders keep
 * no state and never touch the queue. The queue calls one, adds a key, an owner and callbacks to
 * the result, and starts a timer if `timeoutMs` is set. What the person may answer is fixed by the
 * options built here, because the queue looks up an answer's id among them. The emphasis follows
 * the risk: a risky acceptance is drawn quietly or beside a highlighted refusal.
 */
import {
  folderName,
  offerDetails,
  sessionDeleteDetails,
  type TaskOffer,
  trustDetails,
} from '../../shared/approvals/details.ts'
import type { AgentMode, ApprovalDetails, RemoteOutcome } from '../../shared/approvals/kinds.ts'
import type { ApprovalOption, OptionNames, OptionTone } from '../../shared/approvals/permission.ts'
import { visible } from '../../shared/approvals/visible.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import type { TrustBlock } from '../../shared/trust/folderTrust.ts'

/** A question before it is queued. */
export interface Question {
  /**
   * The connection that the question belongs to, or another name for its origin. The queue withdraws questions by it.
   */
  connId: string
  /**
   * Needed to withdraw one question rather than all of a connection. Without it, a withdrawal by
   * request id or an answer from another device never matches the question.
   */
  requestId?: string | number
  /** The folder's name in the view, or an empty text. */
  folder: string
  /**
   * `kind` also steers the queue: `permission` questions don't count towards its limit, and
   * `refused` cards stay when their connection is dropped.
   */
  details: ApprovalDetails
  /** How long the question may wait before it is withdrawn. */
  timeoutMs?: number | undefined
}

/** A request that belongs to a site's page. */
interface Owned {
  /**
   * The page whose queue and window get the question.
   */
  owner: number
}
/**
 * The caller supplies `connId`, so the question goes away with that connection. For requests that
 * extend only `Owned`, the builder sets `connId` itself.
 */
interface OfConnection extends Owned {
  connId: string
  folder: string
}

export interface ModeRequest extends OfConnection {
  mode: AgentMode
  /** The mode before the change. */
  from?: string | undefined
  /**
   * Reaches the details only when true; otherwise the field is absent.
   */
  kept?: boolean | undefined
  timeoutMs?: number | undefined
}
export interface KeepRequest extends OfConnection {
  mode: string
  timeoutMs?: number | undefined
}
export interface BlurRequest extends OfConnection {
  from: string
  to: string
}
export interface SessionDeleteRequest extends OfConnection {
  titles: readonly (string | null | undefined)[]
}
export interface TrustQuestion extends OfConnection {
  outside: readonly string[]
  blocked?: TrustBlock | undefined
  broad: boolean
}
export interface FolderRequest extends Owned {
  folder: string
  /** True when the person was already about to choose a folder. */
  invited: unknown
}
export interface OriginRequest extends Owned {
  folder: string
  origin: string
}
export interface PortRequest extends OfConnection {
  address: string
  /**
   * Deliberately `unknown`: only the exact value `true` counts, so 1 or 'true' gives false.
   */
  network: unknown
}
export interface SettingRequest extends Owned {
  setting: string
  /** The texts of the question, in the language of the interface. */
  title: string
  body: string
  ok: string
}
/**
 * Serves both stages of sharing. Each stage is queued as a question of its own, so `timeoutMs`
 * starts afresh for the second.
 */
export interface ShareRequest extends OfConnection {
  session?: string | null | undefined
  mode: string
  blur: string
  timeoutMs?: number | undefined
}
export interface ShareAttachRequest extends OfConnection {
  session?: string | null | undefined
  client?: string | null | undefined
  /**
   * Tells apart several requests on one connection, as part of the question's `requestId`.
   */
  attach: number
}
export interface OfferRequest extends Owned {
  offerId: string
  offer: TaskOffer
  /** The folder that the person chose. There is none at first. */
  folder?: string | undefined
}

/**
 * Two minutes. After that the queue withdraws the question and the answer is false.
 */
const SHARE_ATTACH_MS = 120_000
/**
 * Limits for names that come from outside, in UTF-16 units. They apply after hidden characters are
 * marked, so the marks count towards the length.
 */
const MAX_SESSION = 200
const MAX_CLIENT = 80

/** Settings with little effect. Their question doesn't highlight the refusal. */
const LOW_RISK_SETTINGS = new Set(['openAtLogin', 'pinnedTitles', 'explorerMenu'])

/**
 * A button has at most one of these, or none.
 */
type Flag = 'primary' | 'quiet'

/**
 * The flag becomes a property of its own: 'quiet' adds `quiet: true`. Without a flag nothing is
 * added, because spreading undefined has no effect.
 */
function option(optionId: string, label: string, tone: OptionTone, flag?: Flag): ApprovalOption {
  return { optionId, label, tone, ...(flag && { [flag]: true }) }
}

/** Returns the buttons for a risky acceptance: the refusal is the main button. */
function cautious(lang: Lang, accept: ApprovalOption, cancel: MessageKey = 'approval.modeCancel'): ApprovalOption[] {
  // The acceptance comes first and the refusal second; the emphasis, not the order, marks the main
  // button. Callers choose the refusal's label, but its id stays `cancel`.
  return [accept, option('cancel', t(lang, cancel), 'reject', 'primary')]
}

/**
 * For questions with little risk: the refusal is offered without being highlighted.
 */
function plain(lang: Lang, accept: ApprovalOption): ApprovalOption[] {
  return [accept, option('cancel', t(lang, 'approval.modeCancel'), 'reject')]
}

export function closeOption(lang: Lang, flag?: Flag): ApprovalOption {
  return option('close', t(lang, 'approval.close'), 'reject', flag)
}

/**
 * Drops the information whether anything was hidden. Builders that report it read `found`
 * themselves.
 */
function visibleFolder(path: string): string {
  return visible(path).text
}

/** Returns the labels of the options that an agent offers. */
export function optionNames(lang: Lang): OptionNames {
  // The queue passes these to `readPermissionRequest`, which builds the options of an agent's
  // request.
  return {
    allow_once: t(lang, 'approval.allowOnce'),
    allow_always: t(lang, 'approval.allowAlways'),
    allow_other: t(lang, 'approval.allowOther'),
    reject_once: t(lang, 'approval.reject'),
    reject_always: t(lang, 'approval.rejectAlways'),
    delete_trash: t(lang, 'approval.filesDeleteTrashButton'),
    delete_now: t(lang, 'approval.filesDeleteNowButton'),
  }
}

export function modeQuestion(lang: Lang, { connId, folder, mode, from, kept, timeoutMs }: ModeRequest): Question {
  // `unrestricted` gets the quiet `allow` button, other modes an `always` button. "Stay on Ask" is
  // true only if Ask is the current mode, so it appears when `from` is 'ask' or not given. Going
  // from 'auto' to 'edits' shows "Cancel" instead, since refusing leaves the mode at 'auto'.
  const options =
    mode === 'unrestricted'
      ? cautious(lang, option('confirm', t(lang, 'approval.modeConfirmUnrestricted'), 'allow', 'quiet'))
      : cautious(
          lang,
          option(
            'confirm',
            t(lang, mode === 'auto' ? 'approval.modeConfirmAuto' : 'approval.modeConfirmEdits'),
            'always',
          ),
          from === undefined || from === 'ask' ? 'approval.modeStay' : 'approval.modeCancel',
        )
  return { connId, folder, timeoutMs, details: { kind: 'mode', mode, ...(kept && { kept }), options } }
}

export function keepQuestion(lang: Lang, { connId, folder, mode, timeoutMs }: KeepRequest): Question {
  const label = t(lang, 'approval.keepConfirm')
  // Same split as for a mode change: keeping `unrestricted` is drawn quietly and with the tone
  // `allow`.
  const accept =
    mode === 'unrestricted' ? option('confirm', label, 'allow', 'quiet') : option('confirm', label, 'always')
  const options = cautious(lang, accept, 'approval.keepCancel')
  return { connId, folder, timeoutMs, details: { kind: 'keep', mode, options } }
}

/**
 * Doesn't compare `from` with `to`. The caller must ask only when the change lowers the
 * protection, because the label says so.
 */
export function blurQuestion(lang: Lang, { connId, folder, from, to }: BlurRequest): Question {
  const accept = option('confirm', t(lang, 'approval.blurConfirm'), 'always')
  return {
    connId,
    folder,
    details: { kind: 'blur', from, to, options: cautious(lang, accept, 'approval.blurCancel') },
  }
}

export function sessionDeleteQuestion(lang: Lang, { connId, folder, titles }: SessionDeleteRequest): Question {
  const accept = option('delete', t(lang, 'approval.deleteConfirm'), 'danger')
  // The second argument is the text for sessions without a title. The queue answers an empty list
  // with false before it gets here.
  const shown = sessionDeleteDetails(titles, t(lang, 'approval.deleteUntitled'))
  const options = cautious(lang, accept, 'approval.deleteCancel')
  return { connId, folder, details: { kind: 'delete', ...shown, options } }
}

export function trustQuestion(lang: Lang, { connId, folder, outside, blocked, broad }: TrustQuestion): Question {
  // A blocked folder gets no `trust` option at all, so no answer can accept it. The remaining
  // button keeps the id `later` but is labelled as closing.
  const options = blocked
    ? [option('later', t(lang, 'approval.close'), 'reject', 'primary')]
    : [
        option('trust', t(lang, 'approval.trustConfirm'), 'allow'),
        option('later', t(lang, 'approval.trustLater'), 'reject'),
      ]
  const shown = trustDetails(folder, outside, blocked)
  return {
    connId,
    folder: visibleFolder(folder),
    details: { kind: 'trust', ...shown, ...(broad && !blocked && { broad }), options },
  }
}

/**
 * An invitation must be exactly `true`. Any other value, even the text 'true', gets the cautious
 * buttons with the quiet acceptance.
 */
export function folderQuestion(lang: Lang, { folder, invited }: FolderRequest): Question {
  // Name and path are marked separately, and a hidden character in either one sets `hidden`.
  const [name, path] = [folderName(folder), visible(folder)]
  const label = t(lang, 'confirm.open')
  return {
    connId: '',
    folder: path.text,
    details: {
      kind: 'folder',
      name: name.text,
      path: path.text,
      hidden: name.found || path.found,
      invited: invited === true,
      options:
        invited === true
          ? plain(lang, option('open', label, 'allow'))
          : cautious(lang, option('open', label, 'allow', 'quiet')),
    },
  }
}

export function originQuestion(lang: Lang, { folder, origin }: OriginRequest): Question {
  // The details hold the marked text, which can differ from the real origin. Code that opens the
  // page must use its own copy of the origin.
  const [address, name] = [visible(origin), folderName(folder)]
  const options = plain(lang, option('open', t(lang, 'approval.originOpen'), 'allow'))
  const hidden = address.found || name.found
  return {
    connId: '',
    folder: visibleFolder(folder),
    details: { kind: 'origin', origin: address.text, name: name.text, hidden, options },
  }
}

export function portQuestion(lang: Lang, { connId, folder, address, network }: PortRequest): Question {
  const [shown, name] = [visible(address), folderName(folder)]
  // The options are written out because the refusal has the id `refuse`, while `cautious` would
  // give it `cancel`.
  return {
    connId,
    folder: visibleFolder(folder),
    details: {
      kind: 'port',
      address: shown.text,
      name: name.text,
      hidden: shown.found || name.found,
      network: network === true,
      options: [
        option('allow', t(lang, 'approval.portAllow'), 'allow', 'quiet'),
        option('refuse', t(lang, 'approval.reject'), 'reject', 'primary'),
      ],
    },
  }
}

/** Returns the question whether to link this computer to Kivo Bot, or to unlink it. */
export function pcLinkQuestion(lang: Lang, change: 'link' | 'unlink'): Question {
  // `as const` keeps the type as the two possible prefixes, so that the compiler can check the
  // message keys built from it.
  const texts = `kivobot.${change}Confirm` as const
  // The acceptance has the id `link` for unlinking too. That works because the queue returns only
  // whether the person accepted.
  const options = cautious(lang, option('link', t(lang, `${texts}.ok`), 'allow'))
  return {
    connId: `kivobot-${change}`,
    folder: '',
    details: { kind: 'pclink', title: t(lang, `${texts}.title`), body: t(lang, `${texts}.body`), options },
  }
}

export function settingQuestion(lang: Lang, { setting, title, body, ok }: SettingRequest): Question {
  // A setting missing from the list counts as risky, so a new one is cautious by default:
  // 'openAtLogin' gets plain buttons, 'camera' a highlighted refusal.
  const options = LOW_RISK_SETTINGS.has(setting)
    ? plain(lang, option('confirm', ok, 'allow'))
    : cautious(lang, option('confirm', ok, 'allow', 'quiet'))
  return { connId: `setting:${setting}`, folder: '', details: { kind: 'setting', setting, title, body, options } }
}

/** Returns the names of the folder and the session for the questions about control from another device. */
function sharedNames(folder: string, session: string | null | undefined) {
  // An empty title is treated like a missing one, so the view gets no session name.
  const title = session ? visible(session) : undefined
  // Splits at both kinds of slash and skips empty parts, so '/home/me/app/' gives 'app'. A path of
  // slashes alone gives an empty name.
  const name =
    visibleFolder(folder)
      .split(/[\\/]/)
      .filter((part) => part !== '')
      .at(-1) ?? ''
  // `hidden` is about the whole title, so it stays true even if the marked character lies beyond
  // the cut.
  return { name, session: title?.text.slice(0, MAX_SESSION), hidden: title?.found === true }
}

/**
 * The queue asks the stage `confirm` first, and `blur` only after an acceptance and when `blur`
 * isn't 'off'. Both stages show the same names and differ in the label and in `stage`.
 */
export function shareQuestion(lang: Lang, stage: 'confirm' | 'blur', request: ShareRequest): Question {
  const { connId, folder, mode, blur, timeoutMs } = request
  const label = t(lang, stage === 'confirm' ? 'approval.shareConfirm' : 'approval.shareBlurConfirm')
  const options = cautious(lang, option('confirm', label, 'allow', 'quiet'))
  const names = sharedNames(folder, request.session)
  return { connId, folder, timeoutMs, details: { kind: 'share', stage, ...names, mode, blur, options } }
}

/**
 * The return type makes `requestId` required, because the queue uses it to withdraw just this
 * question: `attach` 7 becomes 'attach-7'.
 */
export function shareAttachQuestion(
  lang: Lang,
  { connId, folder, session, client, attach }: ShareAttachRequest,
): Question & { requestId: string } {
  const accept = option('confirm', t(lang, 'approval.shareAttachConfirm'), 'allow', 'quiet')
  const names = sharedNames(folder, session)
  return {
    connId,
    requestId: `attach-${attach}`,
    folder,
    timeoutMs: SHARE_ATTACH_MS,
    details: {
      kind: 'shareAttach',
      name: names.name,
      session: names.session,
      client: visible(client).text.slice(0, MAX_CLIENT),
      options: cautious(lang, accept, 'approval.shareAttachRefuse'),
    },
  }
}

/** Returns the question that shows the code. The code appears only there, so no page of the site ever gets it. */
export function pcCodeQuestion(lang: Lang, code: string): Question {
  // There is nothing to accept, so closing is the only button. No `timeoutMs` is set, so the code
  // doesn't vanish while the person is still typing it.
  return {
    connId: 'kivobot-code',
    folder: '',
    details: {
      kind: 'pccode',
      title: t(lang, 'kivobot.code.title', { code }),
      body: t(lang, 'kivobot.code.body'),
      code,
      options: [closeOption(lang, 'primary')],
    },
  }
}

export function offerQuestion(lang: Lang, { offerId, offer, folder }: OfferRequest, now: number): Question {
  // Stays the main button whether or not a folder was chosen.
  const refuse = option('refuse', t(lang, 'approval.offerRefuse'), 'reject', 'primary')
  // The queue hands the ids `pick`, `launch` and `repick` back to its caller and turns any other
  // into a refusal, so they must match its list. `repick` has the tone `reject` because it starts
  // nothing, yet it isn't a refusal of the offer.
  const options = folder
    ? [
        option('launch', t(lang, 'approval.offerLaunch'), 'allow'),
        option('repick', t(lang, 'approval.offerRepick'), 'reject'),
        refuse,
      ]
    : [option('pick', t(lang, 'approval.offerPick'), 'allow'), refuse]
  // The queue passes `Date.now()` as `now`, not its steady clock. Taking the time as an argument
  // keeps the result repeatable in tests.
  return {
    connId: `kivobot-offer:${offerId}`,
    folder: visibleFolder(folder ?? ''),
    details: { ...offerDetails(offer, folder, now), options },
  }
}

/**
 * The queue may copy a new card over one that is already waiting. The waiting card then keeps its
 * key and place, and only these fields change.
 */
export function refusedCard(lang: Lang, connId: string, folder: string, title: string, reason: string): Question {
  return { connId, folder, details: { kind: 'refused', title, reason, options: [closeOption(lang)] } }
}

/**
 * Limits a title taken from a command; the request's own title isn't cut here.
 */
const MAX_ANSWERED_TITLE = 160
/**
 * Six seconds, after which the card goes away by itself.
 */
const REMOTE_ANSWERED_MS = 6000

/**
 * Returns the card that replaces a question when it was answered on another device, so that it doesn't just disappear.
 */
export function remoteAnsweredCard(lang: Lang, answered: Question, outcome: RemoteOutcome): Question {
  // The prefix gives the card a connection name of its own, so it stays when the agent's
  // connection is dropped. It carries no `requestId`, so a repeated report of the same answer
  // doesn't match it.
  return {
    connId: `remote-answered:${answered.connId}`,
    folder: answered.folder,
    timeoutMs: REMOTE_ANSWERED_MS,
    details: {
      kind: 'remoteAnswered',
      title: answeredTitle(lang, answered.details),
      outcome,
      options: [closeOption(lang)],
    },
  }
}

function answeredTitle(lang: Lang, details: ApprovalDetails): string {
  // Only permission requests have a title to repeat; the card for any other kind gets an empty
  // one.
  if (details.kind !== 'permission') return ''
  const { title, command, step } = details
  // The limit of 1 stops the split at the first line, so 'ls\npwd' gives 'ls'. Without a command
  // the result is undefined.
  const firstLine = command?.split('\n', 1)[0]?.slice(0, MAX_ANSWERED_TITLE)
  // `||` also skips empty texts: with no title and a command that starts with a line break, the
  // name of the step is used. A `connector` step borrows the text for `other`.
  return title || firstLine || t(lang, `approval.step.${step === 'connector' ? 'other' : step}`)
}
