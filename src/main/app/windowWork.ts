import { type LeaveWork, NO_WORK } from '../../shared/core/leave.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

/** The work that runs in a window, and what happens to it when the window is hidden or its page ends. */
export class WindowWork {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  /** Returns the work that would stop with the window's page. */
  of({ siteContentsId: owner }: MainWindow): LeaveWork {
    const { codeBridge, codePanels, meetings } = this.#application
    if (owner === undefined) return NO_WORK
    return {
      kivo: codeBridge.activity.workingFor(owner),
      terminals: codePanels.liveTerminals(owner),
      unsaved: codePanels.unsavedFiles(owner),
      records: meetings.records(owner),
    }
  }

  /** Returns the work that no window's page holds: tasks of Kivo Bot, unsaved text, recordings in the quick window. */
  ofApplication(): LeaveWork {
    const { codePanels, kivoBotPc, meetings } = this.#application
    return {
      ...NO_WORK,
      kivo: kivoBotPc.taskRuns ? 1 : 0,
      unsaved: codePanels.unsavedFiles(),
      records: meetings.light === 'recording',
    }
  }

  /** Hides a window whose page goes on working. */
  toBackground(window: MainWindow): void {
    window.site.setVisible(false)
    window.hide()
    this.#tellOfBackground(window)
  }

  /** Notifies the person that the agent goes on in a hidden window, and how to open that window again. */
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

  /** Returns the title of the notice if an agent in the window already waits for the person. */
  #waitingIn({ siteContentsId: owner }: MainWindow): string | undefined {
    const { approvals, codeBridge, context, kivoBotPc } = this.#application
    if (owner === undefined) return undefined
    const { activity } = codeBridge
    const place = activity.placesFor(owner).find(({ state }) => state !== 'working')
    const title = place?.state === 'asking' ? 'code.questionTitle' : 'code.permissionTitle'
    const folder = place?.name ?? (approvals.count(owner) > 0 ? kivoBotPc.waitingFolder : undefined)
    return folder === undefined ? undefined : t(context.lang, title, { folder })
  }

  /** Notifies the person that the close button only hid the window: the first time, and whenever work runs in it. */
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

  /** Removes everything of a page that has ended. Its questions go first, so that the person can't accept them. */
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
