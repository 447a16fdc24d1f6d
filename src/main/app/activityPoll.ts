import type { KivoActivity } from '../../shared/agent/kivoActivity.ts'
import { trayRemoteRank } from '../../shared/system/activity.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'

const POLL_MS = 700

/**
 * Asks the agents what they do, and brings that to all who show it or depend on it. It runs as long as the process, so it
 * only reads what is in memory, and hands it to those who ignore what they know already.
 */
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
    const { appMenu, codeBridge, keepAwake, meetings, menus, quickWindow, tray, windows } = this.#application
    keepAwake.refresh()
    // Other events rebuild the menus between two looks, so what they show counts and not what the last look saw.
    const standing = process.platform === 'darwin' ? [appMenu, tray] : [tray]
    const busyFolders = menus.busyFolders.join('\n')
    if (standing.some((menu) => menu.busyFolders.join('\n') !== busyFolders)) menus.refresh()
    const awake = keepAwake.active
    const steeredAway = new Set<number>()
    let isWatched = !quickWindow.visible && meetings.mayStillSee(quickWindow.siteContents?.id)
    let mostTelling: keyof typeof trayRemoteRank = ''
    for (const window of windows.all) {
      const owner = window.siteContentsId
      if (owner === undefined) continue
      window.strip.setKivoActivity(this.#activityOf(owner, awake))
      const remote = codeBridge.remote.remoteIndicatorFor(owner)
      window.strip.setRemote(remote)
      if (trayRemoteRank[remote.state] > trayRemoteRank[mostTelling]) mostTelling = remote.state
      if (remote.state !== '' && window.closedAway) steeredAway.add(owner)
      if (!window.visible && meetings.mayStillSee(owner)) isWatched = true
    }
    tray.setRemote(mostTelling)
    tray.setWatched(isWatched)
    for (const owner of steeredAway) if (!this.#told.has(owner)) this.#tellOfRemote()
    this.#told = steeredAway
  }

  #activityOf(owner: number, awake: boolean): KivoActivity {
    const { codeBridge } = this.#application
    return {
      working: codeBridge.activity.workingFor(owner),
      waiting: codeBridge.activity.pendingFor(owner) + codeBridge.activity.questionsFor(owner),
      places: codeBridge.activity.placesFor(owner).map(({ name, state }) => ({ name, state })),
      awake,
    }
  }

  /** Whoever closed the window may believe that this ended with it, so nothing holds the notice back. */
  #tellOfRemote(): void {
    const { context, lifecycle, notifications } = this.#application
    notifications.notice({
      title: t(context.lang, 'remote.hiddenNotifyTitle'),
      body: t(context.lang, 'remote.hiddenNotifyBody'),
      always: true,
      onClick: () => lifecycle.showAll(),
    })
  }
}
