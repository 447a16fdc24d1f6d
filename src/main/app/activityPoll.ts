import type { KivoActivity } from '../../shared/agent/kivoActivity.ts'
import { trayRemoteRank } from '../../shared/system/activity.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'

const POLL_MS = 700

/**
 * Polls what the agents do, and updates the title strips, the menus and the tray. It runs as long as the process, so it
 * only reads memory, and the receivers ignore unchanged values.
 */
export class ActivityPoll {
  readonly #application: Application
  /** The pages of hidden windows that another device still controls, and about which the person was notified. */
  #told = new Set<number>()

  constructor(application: Application) {
    this.#application = application
  }

  start(): void {
    setInterval(() => this.#look(), POLL_MS).unref()
  }

  #look(): void {
    const { appMenu, codeBridge, keepAwake, menus, tray, windows } = this.#application
    keepAwake.refresh()
    // Compared with what the menus show, not with the last poll, because other events rebuild the menus in between.
    const standing = process.platform === 'darwin' ? [appMenu, tray] : [tray]
    const busyFolders = menus.busyFolders.join('\n')
    if (standing.some((menu) => menu.busyFolders.join('\n') !== busyFolders)) menus.refresh()
    const awake = keepAwake.active
    const steeredAway = new Set<number>()
    let mostTelling: keyof typeof trayRemoteRank = ''
    for (const window of windows.all) {
      const owner = window.siteContentsId
      if (owner === undefined) continue
      window.strip.setKivoActivity(this.#activityOf(owner, awake))
      const remote = codeBridge.remote.remoteIndicatorFor(owner)
      window.strip.setRemote(remote)
      if (trayRemoteRank[remote.state] > trayRemoteRank[mostTelling]) mostTelling = remote.state
      if (remote.state !== '' && window.closedAway) steeredAway.add(owner)
    }
    tray.setRemote(mostTelling)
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

  /** The person may think that closing the window ended the remote session, so this notice is always shown. */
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
