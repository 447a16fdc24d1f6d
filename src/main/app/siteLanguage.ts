/*
 * Delays saving a reported language until no new report has come for a set time, so that a brief
 * switch isn't stored.
 */
import { SITE_LANG_STABLE_MS, SiteLangKeeper } from '../../shared/core/settingsGuard.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { Application } from '../application.ts'
import { steadyNow } from '../core/steadyClock.ts'

/** Saves the site's language for the next start after it has stayed the same for a while. */
export class SiteLanguage {
  readonly #application: Application
  readonly #keeper = new SiteLangKeeper()
  #timer: NodeJS.Timeout | undefined

  constructor(application: Application) {
    this.#application = application
  }

  seen(lang: Lang): void {
    this.#keeper.seen(lang, steadyNow())
    // Each report restarts the wait, even one with the same language.
    clearTimeout(this.#timer)
    // The extra 50 ms make sure that the keeper's full period is over when it is asked.
    this.#timer = setTimeout(() => this.#settle(), SITE_LANG_STABLE_MS + 50)
    // A waiting timer doesn't keep the process alive.
    this.#timer.unref()
  }

  #settle(): void {
    const { settings } = this.#application.context
    const lang = this.#keeper.settle(settings.get().siteLang, steadyNow())
    if (lang) settings.set('siteLang', lang, { quiet: true })
  }
}
