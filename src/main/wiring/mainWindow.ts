import { hasWork } from '../../shared/core/leave.ts'
import { appPath } from '../../shared/site/urls.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Slots } from '../slots.ts'
import { MainWindow } from '../windows/mainWindow.ts'
import type { WindowStart } from '../windows/registry.ts'
import { keepKeyboardInContent } from '../windows/titleKeyboard.ts'
import { showMain } from './actions.ts'
import { tellOfBackground, workOf } from './leaveQuestions.ts'
import { windowKey } from './windowKeys.ts'

/** A window whose start screen does not get ready is shown all the same. */
const SHOW_ANYWAY_MS = 1500

const isMac = process.platform === 'darwin'

/** Drops all that belongs to a page of the site that is over. Its questions go first: nobody may still say yes to them. */
function forgetPage(slots: Slots, owner: number): void {
  slots.approvals.dropOwner(owner)
  slots.previews?.closeOwner(owner)
  slots.codePanels?.closeOwner(owner)
  slots.codeBridge.stopOwner(owner)
  slots.background?.forget(owner)
  slots.meetings?.pageGone(owner)
}

function onHiddenByClose(slots: Slots, window: MainWindow): void {
  const { lang, settings } = slots.basis
  window.site.setVisible(false)
  if (workOf(slots, window).kivo > 0 && settings.get().notifications) {
    tellOfBackground(slots, window)
    return
  }
  if (isMac || settings.get().trayHintShown) return
  settings.set('trayHintShown', true, { quiet: true })
  slots.notifications.notice({
    title: t(lang, 'notify.trayHint'),
    body: t(lang, 'notify.trayHintBody'),
    onClick: () => showMain(slots),
  })
}

/** A main window with everything that the application decides for it. */
export function createMainWindow(slots: Slots, start: WindowStart): MainWindow {
  const { basis, windows, gestures, leave } = slots
  const { settings } = basis
  const window: MainWindow = new MainWindow({
    ...basis,
    primary: start.primary,
    cascadeFrom: start.cascadeFrom,
    initialPath: appPath(start.path, basis.site.origin) ?? '/',
    preludeUrl: start.prelude,
    hiddenStart: start.hidden,
    hideOnClose: () =>
      !slots.quitting &&
      windows.all.length <= 1 &&
      (isMac || (settings.get().closeToTray && slots.tray?.available === true)),
    minimizeOnClose: () => !slots.quitting && !isMac && (slots.meetings?.light ?? null) !== null,
    beforeClose: () => !hasWork(workOf(slots, window)) || leave.confirmClose(window),
    beforeLeavePage: () => leave.confirmLeave('history', window),
    onHiddenByClose: () => onHiddenByClose(slots, window),
    onApprovalRearm: () => {
      if (window.siteContentsId !== undefined) slots.approvals.rearm(window.siteContentsId)
    },
    onApprovalHidden: () => {
      slots.codePanels?.rearmHost(window.win)
      slots.previews?.rearmHost(window.win)
    },
    onTrustedView: (contents) => gestures.attach(contents),
    onSitePageGone: (owner) => forgetPage(slots, owner),
    onFocus: () => {
      windows.lastFocused = window
      slots.shortcuts?.sync()
    },
    onClosed: () => {
      windows.remove(window)
      slots.menus?.refresh()
    },
  })
  follow(slots, window)
  return window
}

/** What the application does with a window beside what the window asks of it. */
function follow(slots: Slots, window: MainWindow): void {
  const { win, site, title } = window
  const light = slots.meetings?.light
  if (light) window.setRecording(light)
  const update = slots.background ? slots.background.updateReady : slots.updater?.readyVersion
  if (update) window.setUpdateReady(update)

  slots.gestures.attach(title.webContents)
  keepKeyboardInContent(window, slots.basis.devtools, (action) => windowKey(slots, window, action))

  // A window that its close button hides has its site turned off.
  win.on('show', () => site.setVisible(true))
  const syncShortcuts = () => slots.shortcuts?.sync()
  win.on('blur', syncShortcuts)
  site.webContents.on('did-navigate', syncShortcuts)
  site.webContents.on('did-navigate-in-page', syncShortcuts)
  // Windows ends the application right after this, without any other event of a quit.
  win.on('session-end', () => {
    slots.basis.settings.flush()
    slots.folderTrust.flush()
    slots.codeBridge.killNow()
    slots.kivoBotPc?.killNow()
  })
  setTimeout(() => window.showByItself(), SHOW_ANYWAY_MS)
}
