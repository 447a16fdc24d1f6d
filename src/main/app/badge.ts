import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'

/** Shows the site's number of unread conversations on the tray, the taskbar and the Dock, where the system can. */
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
      // The taskbar button has room for one overlay, and the recording light has priority.
      if (meetings.overlay(window)) continue
      void applyBadge(
        count,
        window.win,
        async (text) => {
          const image = await window.strip.badgeImage(text)
          // A recording may have started while the image was drawn.
          return meetings.overlay(window) ? null : image
        },
        (n) => t(lang, 'tray.tooltipBadge', { count: n }),
      )
    }
  }
}
