import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'

const POLL_MS = 700

/** From nothing to what the person should know first. */
const TELLING = ['', 'waiting', 'reconnecting', 'attached', 'confirming'] as const

/** Brings what the agents do to all who show it. It only reads what is in memory; who shows it ignores what it knows. */
export class ActivityPoll {
  readonly #application: Application
  /** The pages of closed windows that are still steered from another device: the person knows of these. */
  #told = new Set<number>()

  constructor(application: Application) {
    this.#application = application
  }

  start(): void {
    setInterval(() => this.#look(), POLL_MS).unref()
  }

  #look(): void {
    const { codeBridge, tray, windows } = this.#application
    const steeredAway = new Set<number>()
    let most = 0
    for (const window of windows.all) {
      const owner = window.siteContentsId
      if (owner === undefined) continue
      const remote = codeBridge.remoteIndicatorFor(owner)
      window.setRemote(remote)
      most = Math.max(most, TELLING.indexOf(remote.state))
      if (remote.state !== '' && !window.win.isVisible()) steeredAway.add(owner)
    }
    tray.setRemote(TELLING[most] ?? '')
    for (const owner of steeredAway) if (!this.#told.has(owner)) this.#tellOfRemote()
    this.#told = steeredAway
  }

  /** Whoever closed the window may believe that this ended with it, so nothing holds the notice back. */
  #tellOfRemote(): void {
    const { context, lifecycle, notifications } = this.#application
    notifications.notice({
      title: t(context.lang, 'remote.hiddenNotifyTitle'),
      body: t(context.lang, 'remote.hiddenNotifyBody'),
      always: true,
      onClick: () => lifecycle.showMain(),
    })
  }
}
