import { type LeaveWork, NO_WORK } from '../../shared/core/leave.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

/** What runs in a window, and what becomes of it when the window is hidden or its page is over. */
export class WindowWork {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  /** What would stop with the page of that window. */
  of({ siteContentsId: owner }: MainWindow): LeaveWork {
    const { codeBridge, codePanels, meetings } = this.#application
    if (owner === undefined) return NO_WORK
    return {
      kivo: codeBridge.activity.workingFor(owner),
      terminals: codePanels.liveTerminals(owner),
      unsaved: codePanels.unsavedFiles(owner),
      records: meetings.records(owner),
      shared: codeBridge.remote.remotesFor(owner).length > 0,
    }
  }

  /**
   * What would stop with the application whatever becomes of its windows: a task of Kivo Bot, text that was not saved in
   * any folder, and a recording in the quick window.
   */
  ofApplication(): LeaveWork {
    const { codePanels, kivoBotPc, meetings } = this.#application
    return {
      ...NO_WORK,
      kivo: kivoBotPc.taskRuns ? 1 : 0,
      unsaved: codePanels.unsavedFiles(),
      records: meetings.light === 'recording',
    }
  }

  /** Whether the page may end one of its agents. The person is asked while something of theirs runs beside it. */
  async mayStop(owner: number, connId: unknown): Promise<boolean> {
    const { codeBridge, codePanels, leave, windows } = this.#application
    const conn = codeBridge.connections.liveConn(owner, connId)
    const window = windows.windowOf(owner)
    if (!conn || !window) return true
    const kivo = codeBridge.activity.connBusy(conn.id) ? 1 : 0
    const terminals = codePanels.terminalsOf(conn.id)
    return leave.confirmLeave('folder', window, { ...NO_WORK, kivo, terminals, shared: conn.remote !== null })
  }

  /** Lets a window finish unseen. */
  toBackground(window: MainWindow): void {
    window.site.setVisible(false)
    window.hide()
    this.#tellOfBackground(window)
  }

  /** Tells that the agent goes on in a window that was just hidden, and how to find it again. */
  #tellOfBackground(window: MainWindow): void {
    const { context, notifications } = this.#application
    const { lang } = context
    const waiting = this.#waitingIn(window)
    const body = process.platform === 'darwin' ? 'notify.backgroundBodyMac' : 'notify.backgroundBody'
    notifications.notice({
      title: waiting ?? t(lang, 'notify.backgroundTitle'),
      body: t(lang, waiting ? 'code.questionBody' : body),
      onClick: () => window.showAndFocus(),
    })
  }

  /** What an agent waits for in that window already, as its notice is titled; nothing when none does. */
  #waitingIn({ siteContentsId: owner }: MainWindow): string | undefined {
    const { approvals, codeBridge, context, kivoBotPc } = this.#application
    if (owner === undefined) return undefined
    const { activity } = codeBridge
    const place = activity.placesFor(owner).find(({ state }) => state !== 'working')
    const title = place?.state === 'asking' ? 'code.questionTitle' : 'code.permissionTitle'
    const folder = place?.name ?? (approvals.count(owner) > 0 ? kivoBotPc.waitingFolder : undefined)
    return folder === undefined ? undefined : t(context.lang, title, { folder })
  }

  /** The close button hid the window: the person learns, once or while something runs, that it is still there. */
  onHidden(window: MainWindow): void {
    const { codeBridge, context, lifecycle, notifications } = this.#application
    const { lang, settings } = context
    window.site.setVisible(false)
    const works =
      codeBridge.activity.workingFor(window.siteContentsId ?? 0) > 0 || this.#waitingIn(window) !== undefined
    if (works && settings.get().notifications) {
      this.#tellOfBackground(window)
      return
    }
    if (process.platform === 'darwin' || settings.get().trayHintShown) return
    settings.set('trayHintShown', true, { quiet: true })
    notifications.notice({
      title: t(lang, 'notify.trayHint'),
      body: t(lang, 'notify.trayHintBody'),
      onClick: () => lifecycle.showMain(),
    })
  }

  /** Drops all that belongs to a page that is over. Its questions go first: nobody may still say yes to them. */
  forgetPage(owner: number, hasCrashed = false): void {
    const { approvals, background, codeBridge, codePanels, meetings, previews } = this.#application
    approvals.dropOwner(owner)
    previews.closeOwner(owner)
    codePanels.closeOwner(owner, hasCrashed)
    codeBridge.stopOwner(owner, hasCrashed)
    background.forget(owner)
    meetings.pageGone(owner)
  }
}
