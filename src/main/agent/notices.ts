import { type CodeEvent, DONE_TITLE } from '../../shared/agent/codeNotify.ts'
import { permissionNotice } from '../../shared/approvals/permission.ts'
import { cutText } from '../../shared/approvals/visible.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { FolderOpening } from '../app/folderOpening.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { NotificationCenter } from '../site/notifications.ts'
import type { TurnEnd, WaitEvent } from './connections.ts'

/** The shortest time between two notices of the same kind about the agents of one page. */
const NOTICE_GAP_MS = 20_000
/** How long the notice about the end of a turn is delayed. It is dropped when the agent works again by then. */
const DONE_DELAY_MS = 2000
const SITE_SAID_MS = 10_000
const SITE_HELD_MS = 30_000
const MAX_TITLE = 80
const MAX_BODY = 120

export interface AgentNoticesDeps {
  readonly lang: Lang
  /** Returns true when the person wants a notice about this event of the page at this moment. */
  wants(event: CodeEvent, owner: number): boolean
  /** Shows a system notification and returns a function that removes it. */
  notice(notice: { title: string; body: string; onClick: () => void }): () => void
  /** Makes the page's window ask for attention, unless it is focused. */
  flash(owner: number): void
  readonly folderOpening: Pick<FolderOpening, 'openPlace'>
  isBusy(connId: string): boolean
  readonly notifications: Pick<NotificationCenter, 'siteShowedRecently' | 'suppressSite'>
}

/** Notifies the person that an agent waits for them, has finished or has failed, when they look elsewhere. */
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

  /** Ends the pause between notices, because the person has answered: the next permission request is news again. */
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

  /** Removes the notice about questions, because the page has none left. The next question gets a notice at once. */
  questionsSettled(owner: number): void {
    this.#questions.get(owner)?.remove()
    this.#questions.delete(owner)
  }

  /** Notifies the person that the agent failed during a turn. */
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
