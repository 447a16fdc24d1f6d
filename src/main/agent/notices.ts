import { type CodeEvent, DONE_TITLE } from '../../shared/agent/codeNotify.ts'
import { permissionNotice } from '../../shared/approvals/permission.ts'
import { cutText } from '../../shared/approvals/visible.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { FolderOpening } from '../app/folderOpening.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { NotificationCenter } from '../site/notifications.ts'
import type { TurnEnd, WaitEvent } from './connections.ts'

/** A page whose agent keeps asking is announced this often at most. */
const NOTICE_GAP_MS = 20_000
/** The end of a turn is no news when the next turn follows at once. */
const DONE_DELAY_MS = 2000
const SITE_SAID_MS = 10_000
const SITE_HELD_MS = 30_000
const MAX_TITLE = 80
const MAX_BODY = 120

export interface AgentNoticesDeps {
  readonly lang: Lang
  /** Whether the person wants a notice of the event of this page now. */
  wants(event: CodeEvent, owner: number): boolean
  /** Shows a notice of the system; gives a function that removes it. */
  notice(notice: { title: string; body: string; onClick: () => void }): () => void
  /** Brings the page's window to the person's attention, unless they have it before them. */
  flash(owner: number): void
  readonly folderOpening: Pick<FolderOpening, 'openPlace'>
  isBusy(connId: string): boolean
  readonly notifications: Pick<NotificationCenter, 'siteShowedRecently' | 'suppressSite'>
}

/** Tells the person that an agent waits for them, or is done, when they look elsewhere. */
export class AgentNotices {
  readonly #deps: AgentNoticesDeps
  readonly #lastPermission = new Map<number, number>()
  readonly #questions = new Map<number, { at: number; remove: () => void }>()

  constructor(deps: AgentNoticesDeps) {
    this.#deps = deps
  }

  #show(
    owner: number,
    { folder, folderId, sessionId }: WaitEvent,
    title: 'code.permissionTitle' | 'code.questionTitle' | 'code.doneTitle' | 'code.lostTitle',
    body: string,
  ): () => void {
    const { folderOpening, lang, notice } = this.#deps
    const { name } = permissionNotice(undefined, folder)
    return notice({
      title: cutText(t(lang, title, { folder: name }), MAX_TITLE),
      body: cutText(body, MAX_BODY),
      onClick: () => folderOpening.openPlace(owner, folderId, sessionId),
    })
  }

  permission(owner: number, event: WaitEvent & { params: unknown }): void {
    const { lang, wants } = this.#deps
    if (!wants('wait', owner)) return
    const now = steadyNow()
    if (now - (this.#lastPermission.get(owner) ?? Number.NEGATIVE_INFINITY) < NOTICE_GAP_MS) return
    this.#lastPermission.set(owner, now)
    const { step, connector } = permissionNotice(event.params, event.folder)
    const what = connector
      ? t(lang, `approval.family.${connector.family}`, { service: connector.service })
      : t(lang, `approval.step.${step === 'connector' ? 'other' : step}`)
    this.#show(owner, event, 'code.permissionTitle', t(lang, 'code.permissionBody', { step: what }))
  }

  /** The next request of the page's agent is news again, however soon it comes. */
  permissionAnswered(owner: number): void {
    this.#lastPermission.delete(owner)
  }

  question(owner: number, event: WaitEvent): void {
    const { lang, flash, wants } = this.#deps
    flash(owner)
    if (!wants('question', owner)) return
    const last = this.#questions.get(owner)
    const now = steadyNow()
    if (last && now - last.at < NOTICE_GAP_MS) return
    last?.remove()
    const remove = this.#show(owner, event, 'code.questionTitle', t(lang, 'code.questionBody'))
    this.#questions.set(owner, { at: now, remove })
  }

  /** The page has no question left: the next one is news again. */
  questionsSettled(owner: number): void {
    this.#questions.get(owner)?.remove()
    this.#questions.delete(owner)
  }

  /** The agent failed in the middle of its work. */
  lost(owner: number, event: WaitEvent): void {
    const { lang, wants } = this.#deps
    if (wants('done', owner)) this.#show(owner, event, 'code.lostTitle', t(lang, 'code.lostBody'))
  }

  turnEnded(owner: number, turn: TurnEnd): void {
    if (turn.cancelled) return
    const { lang, isBusy, notifications, wants } = this.#deps
    const tell = () => {
      if (isBusy(turn.connId) || !wants('done', owner)) return
      if (notifications.siteShowedRecently(owner, DONE_TITLE, SITE_SAID_MS)) return
      notifications.suppressSite(owner, DONE_TITLE, SITE_HELD_MS)
      this.#show(owner, turn, 'code.doneTitle', t(lang, 'code.doneBody'))
    }
    setTimeout(tell, DONE_DELAY_MS).unref()
  }
}
