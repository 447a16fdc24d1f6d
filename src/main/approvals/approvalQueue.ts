import { randomBytes } from 'node:crypto'
import {
  APPROVAL_ARM_MS,
  type ApprovalLabels,
  type ApprovalViewState,
  LABEL_KEYS,
  mustBeComeTo,
  type RemoteOutcome,
} from '../../shared/approvals/kinds.ts'
import { accepts, readPermissionRequest, type Unrestricted } from '../../shared/approvals/permission.ts'
import { CodedError } from '../../shared/core/codedError.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Gestures } from '../core/gestures.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import * as kinds from './kinds.ts'

/** The part of a main window that the queue uses. */
export interface ApprovalHost {
  /** Shows or updates the question, or removes it with `null`. */
  showApproval(state: ApprovalViewState | null): void
  isApprovalContents(viewId: number): boolean
}

export interface ApprovalQueueDeps {
  readonly lang: Lang
  hostOf(owner: number): ApprovalHost | null | undefined
  /** Must use the same clock as `now`. */
  readonly gestures: Pick<Gestures, 'lastAt' | 'lastMoveAt' | 'lastKeyAt' | 'lastTabAt' | 'lastPress' | 'writing'>
  now?(): number
}

/** The question that a page's window shows. */
interface Shown {
  readonly key: string
  /**
   * When the question appeared. `armedAt` is the time when it was last shown anew: only later gestures can accept it.
   */
  readonly since: number
  readonly armedAt: number
  readonly showing: number
}

interface ApprovalItem extends kinds.Question {
  readonly key: string
  readonly owner: number
  /**
   * Called with the chosen option, empty for a refusal. Returns `record_failed` if an acceptance could not be saved.
   */
  settle(optionId: string): unknown
  /** Called instead of `settle` when the question ends without an answer. */
  drop(): void
  timer?: NodeJS.Timeout
}

export interface PermissionQuestion {
  owner: number
  connId: string
  requestId: string | number
  folder: string
  /** The parameters exactly as the agent sent them. */
  params: unknown
  unrestricted?: Unrestricted | undefined
}

/**
 * How many questions that a page can cause may wait in its window. Permission requests of the agent don't count: many
 * of its steps may wait at once, and each refusal would cost work.
 */
const MAX_WAITING = 5
/** How old the person's last gesture may be for an answer to count. */
const GESTURE_MS = 5000
/** How much too early an acceptance may seem, because the view measures the delay on its own clock. */
const ARM_TOLERANCE_MS = 150

const REFUSED_REASONS = {
  too_big: 'approval.tooBig',
  connector_args: 'approval.connectorArgs',
  unreadable: 'approval.unreadable',
} as const

/**
 * All questions that only the person can decide. Each page has its own queue, and its window shows the first question.
 * Only that window's approval view can answer, after a gesture of the person in it. A question that ends in any other
 * way counts as refused.
 */
export class ApprovalQueue {
  readonly #deps: ApprovalQueueDeps
  readonly #labels: ApprovalLabels
  #items: ApprovalItem[] = []
  readonly #shown = new Map<number, Shown>()
  #showings = 0

  constructor(deps: ApprovalQueueDeps) {
    this.#deps = deps
    const labels = LABEL_KEYS.map((key) => [key, t(deps.lang, `approval.${key}`)])
    this.#labels = Object.fromEntries(labels)
  }

  #now(): number {
    return this.#deps.now?.() ?? steadyNow()
  }

  /** Returns how many questions wait for a page, or for all pages. */
  count(owner?: number): number {
    return owner === undefined ? this.#items.length : this.#of(owner).length
  }

  #of(owner: number): ApprovalItem[] {
    return this.#items.filter((item) => item.owner === owner)
  }

  #push(
    owner: number,
    question: kinds.Question,
    { settle = () => {}, drop = () => {} }: Partial<Pick<ApprovalItem, 'settle' | 'drop'>> = {},
    place: 'last' | 'first' = 'last',
  ): void {
    const item: ApprovalItem = { ...question, key: `a_${randomBytes(12).toString('hex')}`, owner, settle, drop }
    if (place === 'last') this.#items.push(item)
    else this.#items.unshift(item)
    if (question.timeoutMs !== undefined) {
      item.timer = setTimeout(() => this.#expire(item), Math.max(0, question.timeoutMs))
      item.timer.unref()
    }
    this.#render(owner)
  }

  #expire(item: ApprovalItem): void {
    if (!this.#items.includes(item)) return
    log.info('fenêtre d’autorisation : question retirée à l’échéance', item.details.kind)
    this.#withdraw([item])
    this.#render(item.owner)
  }

  #remove(gone: readonly ApprovalItem[]): void {
    this.#items = this.#items.filter((item) => !gone.includes(item))
    for (const item of gone) clearTimeout(item.timer)
  }

  #withdraw(gone: readonly ApprovalItem[]): void {
    this.#remove(gone)
    for (const item of gone) item.drop()
  }

  /** Shows the first question of a page. A question that is already on screen doesn't start its delay again. */
  #render(owner: number): void {
    const host = this.#deps.hostOf(owner)
    const items = this.#of(owner)
    const [head] = items
    if (!host) {
      this.dropOwner(owner)
      return
    }
    if (!head) {
      this.#shown.delete(owner)
      host.showApproval(null)
      return
    }
    const shown = this.#shown.get(owner)
    const { showing } = shown?.key === head.key ? shown : this.#appear(owner, head.key)
    const { writing } = this.#deps.gestures
    host.showApproval({
      kind: 'approval',
      lang: this.#deps.lang,
      key: head.key,
      position: 1,
      total: items.length,
      folder: head.folder,
      details: head.details,
      labels: this.#labels,
      armMs: APPROVAL_ARM_MS,
      showing,
      wroteMsAgo: writing.goesOn ? this.#now() - writing.at : null,
    })
  }

  #appear(owner: number, key: string, since = this.#now()): Shown {
    const armedAt = this.#now()
    this.#deps.gestures.writing.questionAppears(armedAt)
    this.#showings += 1
    const shown = { key, since, armedAt, showing: this.#showings }
    this.#shown.set(owner, shown)
    return shown
  }

  /** Shows the question of a page anew, so that earlier gestures of the person can't accept it. */
  rearm(owner: number): void {
    const shown = this.#shown.get(owner)
    if (!shown) return
    this.#appear(owner, shown.key, shown.since)
    this.#render(owner)
  }

  /** Handles an answer from an approval view. Returns false when the answer doesn't count. */
  answer(senderId: number, key: unknown, optionId: unknown): boolean {
    if (typeof key !== 'string' || typeof optionId !== 'string') return false
    const item = this.#items.find((each) => each.key === key)
    if (!item) return false
    const shown = this.#shown.get(item.owner)
    if (!this.#deps.hostOf(item.owner)?.isApprovalContents(senderId) || shown?.key !== key) {
      log.warn('fenêtre d’autorisation : réponse refusée (vue ou demande inattendue)')
      return false
    }
    const chosen = item.details.options.find((option) => option.optionId === optionId)
    const objection = this.#objection(senderId, item, chosen !== undefined && accepts(chosen), shown)
    if (objection) {
      log.warn(`fenêtre d’autorisation : ${objection}`)
      // The view accepts no second answer until the question is shown again.
      this.rearm(item.owner)
      return false
    }
    // The code that asked may ask the next question at once, so the queue is updated before it gets the answer.
    this.#remove([item])
    this.#render(item.owner)
    void this.#settle(item, chosen?.optionId ?? '')
    return true
  }

  /** Returns why the person's gestures in the view don't prove that this answer is theirs, or nothing if they do. */
  #objection(viewId: number, { details }: ApprovalItem, isYes: boolean, shown: Shown): string | undefined {
    const { gestures } = this.#deps
    const at = gestures.lastAt(viewId)
    if (at == null || this.#now() - at > GESTURE_MS) {
      return 'réponse refusée (aucun geste de la personne dans la vue)'
    }
    const { hasLast, mayRefuse } = gestures.writing
    if (isYes ? hasLast : !mayRefuse) return 'réponse refusée (la personne écrivait)'
    if (!isYes) return undefined
    const armed = shown.armedAt + APPROVAL_ARM_MS - ARM_TOLERANCE_MS
    const press = gestures.lastPress(viewId)
    const byKeyboard = !press || (gestures.lastKeyAt(viewId) ?? 0) > press.at
    if ((byKeyboard ? at : press.restedAt) < armed) return 'acceptation refusée (geste d’avant l’armement)'
    if (!mustBeComeTo(details)) return undefined
    const came = byKeyboard
      ? (gestures.lastTabAt(viewId) ?? 0) >= armed
      : press.byFinger || (gestures.lastMoveAt(viewId) ?? 0) >= shown.since
    return came ? undefined : 'acceptation refusée (pointeur immobile depuis la question)'
  }

  async #settle(item: ApprovalItem, optionId: string): Promise<void> {
    const { owner, connId, folder, details } = item
    try {
      if ((await item.settle(optionId)) !== 'record_failed') return
    } catch {
      return
    }
    const title = (details.kind === 'permission' && details.title) || ''
    this.#refused(owner, connId, folder, title, 'approval.recordFailed')
  }

  #refused(
    owner: number,
    connId: string,
    folder: string,
    title: string,
    reason: (typeof REFUSED_REASONS)[keyof typeof REFUSED_REASONS] | 'approval.recordFailed',
  ): void {
    const { lang } = this.#deps
    const card = kinds.refusedCard(lang, connId, folder, title, t(lang, reason))
    const before = this.#of(owner).find((item) => item.details.kind === 'refused')
    if (!before) {
      this.#push(owner, card)
      return
    }
    // An agent may be refused again and again, so each page has a single card, which shows the newest refusal.
    Object.assign(before, card)
    this.#render(owner)
  }

  /**
   * Withdraws the questions of a connection, or only those of the given requests. Refusal cards stay, because an agent
   * often ends right after a refusal, before the person could read the reason.
   */
  dropConn(connId: string, requestIds?: readonly (string | number)[]): void {
    const gone = this.#items.filter(
      (item) =>
        item.connId === connId &&
        item.details.kind !== 'refused' &&
        (!requestIds || (item.requestId !== undefined && requestIds.includes(item.requestId))),
    )
    this.#withdraw(gone)
    for (const owner of new Set(gone.map((item) => item.owner))) this.#render(owner)
  }

  /** Withdraws all questions of a page that was closed, was reloaded or has crashed. */
  dropOwner(owner: number): void {
    this.#withdraw(this.#of(owner))
    this.#shown.delete(owner)
    this.#deps.hostOf(owner)?.showApproval(null)
  }

  /** Withdraws the question of a request that was answered on another device. Returns true if it was on screen. */
  remoteAnswered(answer: { connId: string; requestId: string | number; outcome: RemoteOutcome }): boolean {
    const { connId, requestId, outcome } = answer
    const item = this.#items.find(
      (each) => each.connId === connId && each.requestId !== undefined && String(each.requestId) === String(requestId),
    )
    if (!item) return false
    const onScreen = this.#shown.get(item.owner)?.key === item.key
    this.#withdraw([item])
    if (onScreen) {
      this.#push(item.owner, kinds.remoteAnsweredCard(this.#deps.lang, item, outcome), {}, 'first')
    } else this.#render(item.owner)
    return onScreen
  }

  /** Asks the person. Returns the chosen option, empty for a refusal, or nothing if the question ends unanswered. */
  #ask(owner: number, question: kinds.Question): Promise<string | undefined> {
    if (!this.#deps.hostOf(owner)) return Promise.resolve(undefined)
    return new Promise((resolve) => this.#push(owner, question, { settle: resolve, drop: () => resolve(undefined) }))
  }

  /**
   * Asks the person and returns true if they accept. Rejects when too many questions wait already, because the person
   * has not seen this one and so did not refuse it. If the question ends without an answer, it calls `unanswered` and
   * returns false.
   */
  async #confirm(owner: number, question: kinds.Question, unanswered?: () => void): Promise<boolean> {
    if (this.#of(owner).filter(({ details }) => details.kind !== 'permission').length >= MAX_WAITING) {
      log.warn('fenêtre d’autorisation : trop de questions en attente, refusée', question.details.kind)
      throw new CodedError('busy', 'Une confirmation attend déjà votre réponse.')
    }
    const chosen = await this.#ask(owner, question)
    if (chosen === undefined) unanswered?.()
    return question.details.options.some((option) => option.optionId === chosen && accepts(option))
  }

  /**
   * Asks the person whether the agent may do something. `answer` gets the chosen option, empty for a refusal, and the
   * options that were shown. When the question is withdrawn, only `withdrawn` is called. Without that callback, the
   * code that withdraws the question must answer the agent.
   */
  permission(
    request: PermissionQuestion,
    answer: (optionId: string, offered: string[]) => unknown,
    withdrawn?: () => void,
  ): void {
    const { owner, connId, requestId, folder, params, unrestricted } = request
    if (!this.#deps.hostOf(owner)) {
      log.warn('autorisation de Kivo CLI sans fenêtre : annulée')
      answer('', [])
      return
    }
    const read = readPermissionRequest(params, folder, kinds.optionNames(this.#deps.lang), { unrestricted })
    if (!read.ok) {
      log.warn('autorisation de Kivo CLI refusée d’office', read.reason)
      answer('', [])
      this.#refused(owner, connId, folder, read.title, REFUSED_REASONS[read.reason])
      return
    }
    const { details } = read
    const offered = details.options.map((option) => option.optionId)
    this.#push(
      owner,
      { connId, requestId, folder, details },
      {
        settle: (optionId) => answer(optionId, offered),
        ...(withdrawn && { drop: withdrawn }),
      },
    )
  }

  mode(request: kinds.ModeRequest): Promise<boolean> {
    return this.#confirm(request.owner, kinds.modeQuestion(this.#deps.lang, request))
  }

  keep(request: kinds.KeepRequest): Promise<boolean> {
    return this.#confirm(request.owner, kinds.keepQuestion(this.#deps.lang, request))
  }

  blur(request: kinds.BlurRequest): Promise<boolean> {
    return this.#confirm(request.owner, kinds.blurQuestion(this.#deps.lang, request))
  }

  async sessionDelete(request: kinds.SessionDeleteRequest): Promise<boolean> {
    if (request.titles.length === 0) return false
    return this.#confirm(request.owner, kinds.sessionDeleteQuestion(this.#deps.lang, request))
  }

  trust(request: kinds.TrustQuestion, unanswered?: () => void): Promise<boolean> {
    return this.#confirm(request.owner, kinds.trustQuestion(this.#deps.lang, request), unanswered)
  }

  folder(request: kinds.FolderRequest): Promise<boolean> {
    return this.#confirm(request.owner, kinds.folderQuestion(this.#deps.lang, request))
  }

  previewOrigin(request: kinds.OriginRequest): Promise<boolean> {
    return this.#confirm(request.owner, kinds.originQuestion(this.#deps.lang, request))
  }

  previewPort(request: kinds.PortRequest): Promise<boolean> {
    return this.#confirm(request.owner, kinds.portQuestion(this.#deps.lang, request))
  }

  pcLink({ owner }: { owner: number }): Promise<boolean> {
    return this.#confirm(owner, kinds.pcLinkQuestion(this.#deps.lang, 'link'))
  }

  pcUnlink({ owner }: { owner: number }): Promise<boolean> {
    return this.#confirm(owner, kinds.pcLinkQuestion(this.#deps.lang, 'unlink'))
  }

  setting(request: kinds.SettingRequest): Promise<boolean> {
    return this.#confirm(request.owner, kinds.settingQuestion(this.#deps.lang, request))
  }

  /**
   * Asks whether another device may control a session. Kivo Blur hides nothing there, so it needs its own confirmation.
   */
  async share(request: kinds.ShareRequest): Promise<boolean> {
    const ask = (stage: 'confirm' | 'blur') =>
      this.#confirm(request.owner, kinds.shareQuestion(this.#deps.lang, stage, request))
    return (await ask('confirm')) && (request.blur === 'off' || (await ask('blur')))
  }

  /** Asks whether a page on another device may control a session. `drop` withdraws only this question. */
  shareAttach(request: kinds.ShareAttachRequest): { answer: Promise<boolean>; drop(): void } {
    const question = kinds.shareAttachQuestion(this.#deps.lang, request)
    return {
      answer: this.#confirm(request.owner, question),
      drop: () => this.dropConn(question.connId, [question.requestId]),
    }
  }

  /** Shows the code that links this computer until the person closes it. */
  async pcCode({ owner, code }: { owner: number; code: string }): Promise<void> {
    await this.#ask(owner, kinds.pcCodeQuestion(this.#deps.lang, code))
  }

  /** Asks the person about an offered task. */
  async offer(request: kinds.OfferRequest): Promise<'pick' | 'launch' | 'repick' | 'refuse' | 'unanswered'> {
    const chosen = await this.#ask(request.owner, kinds.offerQuestion(this.#deps.lang, request, Date.now()))
    if (chosen === undefined) return 'unanswered'
    return chosen === 'pick' || chosen === 'launch' || chosen === 'repick' ? chosen : 'refuse'
  }
}
