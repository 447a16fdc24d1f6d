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

/** How long Chromium may take from the permission to its request for the source. No picture is ready that early. */
const CLAIM_MS = 50

export interface ScreenShareOptions {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  readonly devicePermissions: Pick<DevicePermissions, 'takeShareGesture'>
  readonly meetings: Pick<Meetings, 'takeSound' | 'sharesSound'>
  readonly notifications: Pick<NotificationCenter, 'notice'>
  readonly pages: Pick<SitePages, 'windowFor'>
  readonly sharePicker: Pick<SharePicker, 'pick'>
}

/**
 * Lets a page see only the screen or window that the person chose. Chromium asks for the same permission for two
 * interfaces. With the current one, the page gets the source that this class returns, and Chromium requests it right
 * after the permission. With the old one, the page names the source itself. So a page that has not claimed its choice
 * after `CLAIM_MS` uses the old interface and is stopped before it can send a picture.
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
        if (choice.audio) this.#options.meetings.sharesSound(contents.id)
      }
    })
  }

  /** Answers a site's page that requests the permission through either interface. */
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

  /** Asks the person what the page may see. Resolves to undefined if another document has replaced the page by then. */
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
    // The page must not send anything that it sees until it is known which interface it uses.
    this.#filter.hold(owner)
    // Started before the answer, so that the check also runs if `answer` throws.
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
