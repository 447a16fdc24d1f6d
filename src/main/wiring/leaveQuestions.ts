import { type LeaveWork, NO_WORK } from '../../shared/core/leave.ts'
import { t } from '../../shared/texts/messages.ts'
import type { LeaveQuestionsDeps } from '../core/leaveQuestions.ts'
import type { Slots } from '../slots.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { showQuestion } from './native.ts'

/** What would stop with the page of that window. */
export function workOf({ codeBridge, codePanels }: Slots, { siteContentsId: owner }: MainWindow): LeaveWork {
  if (owner === undefined) return NO_WORK
  return { kivo: codeBridge.workingFor(owner), terminals: codePanels?.liveTerminals(owner) ?? 0 }
}

/** Tells that the agent goes on in a window that was just hidden, and how to find it again. */
export function tellOfBackground({ basis: { lang }, notifications }: Slots, window: MainWindow): void {
  notifications.notice({
    title: t(lang, 'notify.backgroundTitle'),
    body: t(lang, process.platform === 'darwin' ? 'notify.backgroundBodyMac' : 'notify.backgroundBody'),
    onClick: () => window.showAndFocus(),
  })
}

export function leaveQuestionsDeps(slots: Slots): LeaveQuestionsDeps<MainWindow> {
  return {
    lang: slots.basis.lang,
    windows: () => slots.windows.all,
    workOf: (window) => workOf(slots, window),
    installsOnQuit: () => slots.updater?.installsOnQuit ?? false,
    canLiveInBackground: () => process.platform === 'darwin' || slots.tray?.available === true,
    toBackground: (window) => {
      window.site.setVisible(false)
      window.hide()
      tellOfBackground(slots, window)
    },
    ask: (window, question) => {
      const parent = window?.siteContentsId === undefined ? slots.windows.current() : window
      return showQuestion(parent?.win, question)
    },
  }
}
