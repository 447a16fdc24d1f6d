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
    const { context, tray } = this.#application
    tray?.setBadge(context.settings.get().badge ? this.#count : 0)
  }
}
