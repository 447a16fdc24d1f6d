/*
 * Carries out what the site's pages ask for: windows, sign-in, notifications, the badge, the theme
 * and the language. Most calls go straight to a part of the slots, while the language first passes
 * through a timer shared by all pages that report it.
 */
import { SITE_LANG_STABLE_MS, SiteLangKeeper } from '../../shared/core/settingsGuard.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { SiteRoutesDeps } from '../routes/site.ts'
import { openExternal } from '../site/openExternal.ts'
import type { Slots } from '../slots.ts'
import { allowPageOpen, refreshBadge } from './actions.ts'

/** Keeps the language of the site for the next start, once it has stayed the same for a while. */
function langReporter({ basis: { settings } }: Slots): (lang: Lang) => void {
  const keeper = new SiteLangKeeper()
  let timer: NodeJS.Timeout | undefined
  const settle = () => {
    const lang = keeper.settle(settings.get().siteLang, Date.now())
    if (lang) settings.set('siteLang', lang, { quiet: true })
  }
  return (lang) => {
    keeper.seen(lang, Date.now())
    // Each report starts the wait again, so a language that keeps changing is not settled until
    // the reports stop.
    clearTimeout(timer)
    // The extra 50 ms make the check run after the period has passed, not right on its limit.
    timer = setTimeout(settle, SITE_LANG_STABLE_MS + 50)
    // A waiting timer must not keep the process running.
    timer.unref()
  }
}

export function siteRoutesDeps(slots: Slots): SiteRoutesDeps {
  const { basis, windows } = slots
  return {
    lang: basis.lang,
    siteOrigin: basis.site.origin,
    windowOf: (owner) => windows.windowOf(owner),
    currentWindow: () => windows.current(),
    allowPageOpen: (owner) => allowPageOpen(slots, owner),
    openExternal,
    openAuthSession: (address) => slots.authSessions.open(address),
    setBadge: (count) => {
      // Stored first, because refreshBadge receives only the slots.
      slots.siteBadge = count
      refreshBadge(slots)
    },
    notify: (request, path, owner) => slots.notifications.fromSite(request, path, owner),
    closeNotification: (id) => slots.notifications.close(id),
    setTheme: (theme, owner) => {
      // The page's own window first: the others only follow.
      const own = windows.windowOf(owner)
      own?.setSiteTheme(theme)
      for (const window of windows.all) if (window !== own) window.setSiteTheme(theme)
      slots.quickWindow?.applyTheme()
      slots.codePanels?.applyTheme()
    },
    reportLang: langReporter(slots),
  }
}
