/*
 * Gives the questions asked before leaving what they need to know: the work in a window or in the
 * whole application, and whether closing a window ends the application.
 */
import type { Application } from '../application.ts'
import type { LeaveQuestionsDeps } from '../core/leaveQuestions.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

export function leaveQuestionsDeps(application: Application): LeaveQuestionsDeps<MainWindow> {
  const { context, platform, windows, windowWork } = application
  return {
    lang: context.lang,
    windows: () => windows.all,
    workOf: (window) => windowWork.of(window),
    ofApplication: () => windowWork.ofApplication(),
    // True only for the last main window, outside macOS, with the quick window hidden.
    endsApplication: (window) =>
      process.platform !== 'darwin' &&
      !application.quickWindow.visible &&
      windows.all.every((other) => other === window),
    installsOnQuit: () => application.updater.installsOnQuit,
    canLiveInBackground: () => process.platform === 'darwin' || application.tray.available === true,
    toBackground: (window) => windowWork.toBackground(window),
    ask: (window, question) => {
      // A window without a page can't carry the question, so the current one does.
      const parent = window?.siteContentsId === undefined ? windows.current() : window
      return platform.showQuestion(parent?.win, question)
    },
  }
}
