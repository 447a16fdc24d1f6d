import { type AuthOutcome, SITE } from '../../shared/channels.ts'
import {
  readBadge,
  readNotificationId,
  readNotify,
  readSiteLang,
  readTheme,
  readUrlPayload,
  type SiteTheme,
} from '../../shared/site/siteReaders.ts'
import { appPath, externalUrl } from '../../shared/site/urls.ts'
import { t } from '../../shared/texts/messages.ts'
import { readPageTitleBar } from '../../shared/windows/titleBar.ts'
import { applyTheme } from '../app/theme.ts'
import type { Application } from '../application.ts'
import { log, safeUrl } from '../core/log.ts'
import type { Checks } from './checks.ts'
import { type Check, type Ipc, refused } from './ipc.ts'

/** Registers the messages and requests that every page of the site can send. */
export function registerSiteRoutes(ipc: Ipc, application: Application, { mainWindow, mayOpen }: Checks): void {
  const { authSessions, badge, context, notifications, platform, siteLanguage, windows } = application
  const { lang, site } = context
  // A gateway's error page in place of the site doesn't know the site's colours.
  const noErrorPage: Check = ({ owner }) => {
    if (windows.windowOf(owner)?.showsErrorPage) throw refused()
  }
  const barLabels = { create: t(lang, 'title.create'), search: t(lang, 'title.search') }

  const signIn = async (address: string, owner: number): Promise<AuthOutcome> => {
    log.info('session d’authentification', safeUrl(address))
    const outcome = await authSessions.open(address)
    log.info('session d’authentification terminée', outcome.outcome)
    if (outcome.outcome === 'return') (windows.windowOf(owner) ?? windows.current())?.showAndFocus()
    return outcome
  }
  const setTheme = (theme: SiteTheme, owner: number) => {
    // The window of this page changes first, and the others follow.
    const own = windows.windowOf(owner)
    own?.strip.setSiteTheme(theme)
    for (const window of windows.all) if (window !== own) window.strip.setSiteTheme(theme)
    applyTheme(application)
  }

  ipc.handlePlainly(
    SITE.authSession,
    { outcome: 'error' },
    { page: 'any', read: readUrlPayload, person: mayOpen, run: (address, { owner }) => signIn(address, owner) },
  )
  ipc.on(SITE.openExternal, {
    page: 'any',
    // An address that can't be opened must not count as an opening.
    read: (payload) => externalUrl(readUrlPayload(payload)),
    person: mayOpen,
    run: (address) => platform.openExternal(address),
  })
  ipc.on(SITE.setBadge, { page: 'any', read: readBadge, run: (count) => badge.set(count) })
  ipc.on(SITE.notify, {
    page: 'any',
    read: readNotify,
    run: (request, { owner }) => notifications.fromSite(request, appPath(request.url, site.origin), owner),
  })
  ipc.on(SITE.notifyClose, { page: 'any', read: readNotificationId, run: (id) => notifications.close(id) })
  ipc.on(SITE.theme, { page: noErrorPage, read: readTheme, run: (theme, { owner }) => setTheme(theme, owner) })
  ipc.on(SITE.ready, { page: 'any', run: (_, { owner }) => windows.windowOf(owner)?.siteReady() })
  ipc.on(SITE.siteLang, { page: mainWindow, read: readSiteLang, run: (spoken) => siteLanguage.seen(spoken) })
  ipc.on(SITE.titleBar, {
    page: mainWindow,
    // Anything but a valid declaration removes the last one.
    run: (_, { owner, payload }) => windows.windowOf(owner)?.strip.setPageBar(readPageTitleBar(payload, barLabels)),
  })
}
