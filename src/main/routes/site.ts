import { type AuthOutcome, SITE } from '../../shared/channels.ts'
import {
  type NotifyPayload,
  readBadge,
  readNotificationId,
  readNotify,
  readSiteLang,
  readTheme,
  readUrlPayload,
  type SiteTheme,
} from '../../shared/site/siteReaders.ts'
import { appPath, externalUrl } from '../../shared/site/urls.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { type PageTitleBar, readPageTitleBar } from '../../shared/windows/titleBar.ts'
import { log, safeUrl } from '../core/log.ts'
import { type Check, type Message, type Road, refused, route } from './road.ts'

interface SiteWindow {
  readonly showsErrorPage: boolean
  showAndFocus(): void
  siteReady(): void
  setPageTitleBar(bar: PageTitleBar | null): void
}

export interface SiteRoutesDeps {
  readonly lang: Lang
  readonly siteOrigin: string
  /** The main window that shows that page; none for the quick window. */
  windowOf(owner: number): SiteWindow | undefined
  currentWindow(): SiteWindow | undefined
  /** Whether the page may make something open now. */
  allowPageOpen(owner: number): boolean
  openExternal(address: string): void
  openAuthSession(address: string): Promise<AuthOutcome>
  setBadge(count: number): void
  /** `path` is the page to show when the person clicks the notification. */
  notify(request: NotifyPayload, path: string | undefined, owner: number): void
  closeNotification(id: string): void
  setTheme(theme: SiteTheme, owner: number): void
  /** The language that the site's page is in now. */
  reportLang(lang: Lang): void
}

/** What every page of the site may tell and ask. */
export function registerSiteRoutes(road: Road, deps: SiteRoutesDeps): void {
  const mainWindow: Check = ({ sender }) => {
    if (!deps.windowOf(sender)) throw refused()
  }
  const pageOpen: Check = ({ sender }) => {
    if (!deps.allowPageOpen(sender)) throw refused()
  }
  // A gateway that answers for the site knows nothing of its colours.
  const noErrorPage: Check = ({ sender }) => {
    if (deps.windowOf(sender)?.showsErrorPage) throw refused()
  }
  const barLabels = { create: t(deps.lang, 'title.create'), search: t(deps.lang, 'title.search') }

  const signIn = async (address: string, { sender }: Message): Promise<AuthOutcome> => {
    log.info('session d’authentification', safeUrl(address))
    const outcome = await deps.openAuthSession(address)
    log.info('session d’authentification terminée', outcome.outcome)
    if (outcome.outcome === 'return') (deps.windowOf(sender) ?? deps.currentWindow())?.showAndFocus()
    return outcome
  }
  road.answerPlainly(route(SITE.authSession, { read: readUrlPayload, person: pageOpen, run: signIn }), {
    outcome: 'error',
  } satisfies AuthOutcome)

  road.hearSite([
    route(SITE.openExternal, {
      // An address that opens nothing doesn't count as an opening.
      read: (payload) => externalUrl(readUrlPayload(payload)),
      person: pageOpen,
      run: (address) => deps.openExternal(address),
    }),
    route(SITE.setBadge, { read: readBadge, run: (count) => deps.setBadge(count) }),
    route(SITE.notify, {
      read: readNotify,
      run: (request, { sender }) => deps.notify(request, appPath(request.url, deps.siteOrigin), sender),
    }),
    route(SITE.notifyClose, { read: readNotificationId, run: (id) => deps.closeNotification(id) }),
    route(SITE.theme, {
      page: noErrorPage,
      read: readTheme,
      run: (theme, { sender }) => deps.setTheme(theme, sender),
    }),
    route(SITE.ready, { run: (_, { sender }) => deps.windowOf(sender)?.siteReady() }),
    route(SITE.siteLang, { page: mainWindow, read: readSiteLang, run: (lang) => deps.reportLang(lang) }),
    route(SITE.titleBar, {
      page: mainWindow,
      read: (payload) => readPageTitleBar(payload, barLabels),
      run: (bar, { sender }) => deps.windowOf(sender)?.setPageTitleBar(bar),
    }),
  ])
}
