import { type Session, type WebContents, webContents } from 'electron'

import { isAppUrl } from '../../shared/site/urls.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { DevicePermissions } from '../app/devicePermissions.ts'
import type { Meetings } from '../app/meetings.ts'
import type { SitePages } from '../app/sitePages.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { cutPage } from './cutPage.ts'
import type { NotificationCenter } from './notifications.ts'
import type { RequestFilter } from './requestFilter.ts'
import { MEETING_SOUND, type ShareChoice, ShareGrants } from './shareGrants.ts'
import type { SharePicker } from './sharePicker.ts'

/** The platform's time from the permission to its request for the source. The first picture takes longer. */
const CLAIM_MS = 50

export interface ScreenShareOptions {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  readonly devicePermissions: Pick<DevicePermissions, 'takeShareGesture'>
  readonly meetings: Pick<Meetings, 'takeSound' | 'sharesScreen'>
  readonly notifications: Pick<NotificationCenter, 'notice'>
  readonly pages: Pick<SitePages, 'windowFor'>
  readonly sharePicker: Pick<SharePicker, 'pick'>
}

/**
 * Lets a page see what the person chose, and nothing else. The platform asks for one permission on two roads: on the
 * present one the page then gets what this class answers, on the older one whatever the page itself has named. The present
 * one claims the choice right after the permission. A page that has not by then is on the older one, and is cut before it
 * can send a picture.
 */
export class ScreenShares {
  readonly #options: ScreenShareOptions
  readonly #filter: RequestFilter
  readonly #grants = new ShareGrants()

  constructor(options: ScreenShareOptions, filter: RequestFilter) {
    this.#options = options
    this.#filter = filter
  }

  start(session: Session): void {
    session.setDisplayMediaRequestHandler(({ frame, securityOrigin }, answer) => {
      const isSite = isAppUrl(securityOrigin || frame?.url, this.#options.allowedOrigins)
      const contents = frame && isSite ? webContents.fromFrame(frame) : undefined
      const choice = contents && this.#claim(contents.id)
      if (!contents || !choice) answer(null)
      else if (choice === MEETING_SOUND) answer(frame && !frame.parent ? { video: frame, audio: 'loopback' } : null)
      else {
        answer({ video: choice.source, ...(choice.audio && { audio: 'loopback' }) })
        this.#options.meetings.sharesScreen(contents.id, choice.audio)
      }
    })
  }

  /** Answers a page of the site that asks for the permission, on whichever road. */
  async decide(contents: WebContents, audio: boolean, answer: (granted: boolean) => void): Promise<void> {
    if (audio && this.#options.meetings.takeSound(contents.id)) {
      this.#grant(contents, MEETING_SOUND, answer)
      return
    }
    if (!this.#options.devicePermissions.takeShareGesture(contents.id)) {
      log.info('partage d’écran refusé : sans clic de la personne dans la page')
      answer(false)
      return
    }
    const choice = await this.#ask(contents, audio)
    if (choice) this.#grant(contents, choice, answer)
    else answer(false)
  }

  /** The person's choice for the document that asked. One that took its place meanwhile gets nothing. */
  async #ask(contents: WebContents, audio: boolean): Promise<ShareChoice | undefined> {
    let changed = false
    const onNavigation = (details: { isMainFrame: boolean; isSameDocument: boolean }) => {
      if (details.isMainFrame && !details.isSameDocument) changed = true
    }
    const onGone = () => {
      changed = true
    }
    contents.on('did-start-navigation', onNavigation)
    contents.on('render-process-gone', onGone)
    const { pages, sharePicker } = this.#options
    const choice = await sharePicker.pick(pages.windowFor(contents.id), audio).catch((error: unknown) => {
      log.warn('partage d’écran : choix en échec', error)
      return undefined
    })
    if (contents.isDestroyed()) return undefined
    contents.off('did-start-navigation', onNavigation)
    contents.off('render-process-gone', onGone)
    if (choice && changed) log.info('partage d’écran refusé : la page a changé pendant le choix')
    return changed ? undefined : choice
  }

  #grant(contents: WebContents, choice: ShareChoice | typeof MEETING_SOUND, answer: (granted: boolean) => void): void {
    const owner = contents.id
    const { number, displaced } = this.#grants.give(owner, choice, steadyNow())
    if (displaced) {
      this.#cut(contents)
      answer(false)
      return
    }
    // Nothing that the page sees may leave it before it is known on which road it is.
    this.#filter.hold(owner)
    // Before the answer, or nobody would look should that fail.
    setTimeout(() => {
      if (this.#grants.unclaimed(owner, number)) this.#cut(contents)
    }, CLAIM_MS)
    answer(true)
  }

  #claim(owner: number): ShareChoice | typeof MEETING_SOUND | undefined {
    const choice = this.#grants.take(owner, steadyNow())
    if (choice) this.#filter.release(owner)
    return choice
  }

  #cut(contents: WebContents): void {
    const { allowedOrigins, lang, notifications } = this.#options
    const owner = contents.id
    this.#grants.drop(owner)
    if (!contents.isDestroyed()) cutPage(contents, allowedOrigins, () => this.#filter.release(owner))
    log.warn('partage d’écran : capture demandée hors du choix de partage (ancienne interface), page coupée')
    notifications.notice({ title: t(lang, 'share.cutTitle'), body: t(lang, 'share.cutBody'), always: true })
  }
}
