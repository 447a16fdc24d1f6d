import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'

/** The site's number of unread conversations, wherever the system has a place for it. */
export class Badge {
  readonly #application: Application
  #count = 0

  constructor(application: Application) {
    this.#application = application
  }

  set(count: number): void {
    this.#count = count
    this.refresh()
  }

  refresh(): void {
    const { applyBadge, context, meetings, tray, windows } = this.#application
    const { lang, settings } = context
    const count = settings.get().badge ? this.#count : 0
    tray.setBadge(count)
    for (const window of windows.all) {
      // The taskbar button has one place, and the light of a recording comes first.
      if (meetings.overlay(window)) continue
      void applyBadge(
        count,
        window.win,
        async (text) => {
          const image = await window.strip.badgeImage(text)
          // A recording may have begun while the number was drawn.
          return meetings.overlay(window) ? null : image
        },
        (n) => t(lang, 'tray.tooltipBadge', { count: n }),
      )
    }
  }
}
