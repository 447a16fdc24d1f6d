/*
 * Turns the requests of the shell's pages into calls on the application's parts. Parts that may be
 * absent are read from the slots at the time of the call, and a request for an absent one does
 * nothing.
 */
import { webContents } from 'electron'

import { SITE } from '../../shared/channels.ts'
import type { ShellRoutesDeps } from '../routes/shell.ts'
import type { Slots } from '../slots.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { installUpdate } from './actions.ts'
import { showKivoPlaces } from './kivoPlaces.ts'

export function shellRoutesDeps(slots: Slots): ShellRoutesDeps<MainWindow> {
  const { gestures, windows } = slots
  return {
    windows: () => windows.all,
    otherPageReady: (id) => {
      if (slots.quickWindow?.isQuickBar(id)) slots.quickWindow.pushBar()
    },
    openMenu: (window, { x, y }) => slots.menus?.popup(window, x, y),
    installUpdate: () => void installUpdate(slots),
    answerApproval: (view, key, optionId) => slots.approvals.answer(view, key, optionId),
    trustedFoldersAction: (page, action) => slots.trustedFolders.action(page, action),
    stopRecording: () => slots.meetings?.stopRecording(),
    stopRemotes: (owner) => slots.codeBridge.stopRemotesFor?.(owner),
    showKivoPlaces: (window, anchor) => showKivoPlaces(slots, window, anchor),
    recentGesture: (view) => gestures.recent(view),
    // Records the activation in all three forms that the gestures keep, so that checks of either a
    // gesture or the last input can see it.
    markActivation: (owner) => {
      gestures.mark(owner)
      gestures.markActivation(owner)
      gestures.markInput(owner)
    },
    // An id whose page is gone finds no contents, and the action is dropped.
    sendTitleAction: (owner, action) => webContents.fromId(owner)?.send(SITE.titleAction, action),
  }
}
