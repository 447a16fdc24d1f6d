import { appPath } from '../../shared/site/urls.ts'
import type { Application } from '../application.ts'
import { MainWindow } from '../windows/mainWindow.ts'
import type { WindowStart } from '../windows/registry.ts'
import { keepKeyboardInContent } from '../windows/titleKeyboard.ts'

/** A window whose start screen does not get ready is shown all the same. */
const SHOW_ANYWAY_MS = 1500

/** Windows makes the taskbar button of a hidden window anew. Until it stands, it takes neither a bar nor a picture. */
const TASKBAR_BUTTON_MS = 500

const isMac = process.platform === 'darwin'

/** A main window with everything that the application decides for it. */
export function createMainWindow(application: Application, start: WindowStart): MainWindow {
  const { context, windows, gestures, leave, lifecycle, windowWork } = application
  const { settings } = context
  const window: MainWindow = new MainWindow({
    ...context,
    primary: start.primary,
    cascadeFrom: start.cascadeFrom,
    initialPath: appPath(start.path, context.site.origin) ?? '/',
    preludeUrl: start.prelude,
    hiddenStart: start.hidden,
    comesQuietly: () => application.quickWindow.focused,
    hideOnClose: () =>
      !lifecycle.quitting &&
      windows.all.length <= 1 &&
      (isMac || (settings.get().closeToTray && application.tray.available)),
    // A page that records, hears or sees must not vanish from the person's eyes.
    minimizeOnClose: () =>
      !lifecycle.quitting &&
      !isMac &&
      (application.meetings.light !== null || application.meetings.mayStillSee(window.siteContentsId)),
    beforeClose: () => !leave.asksAtClose(window) || leave.confirmClose(window),
    beforeLeavePage: () => leave.confirmLeave('history', window),
    onHiddenByClose: () => windowWork.onHidden(window),
    onApprovalRearm: () => {
      if (window.siteContentsId !== undefined) application.approvals.rearm(window.siteContentsId)
      application.onboarding.questionShown()
    },
    onApprovalHidden: () => {
      application.codePanels.rearmHost(window.win)
      application.previews.rearmHost(window.win)
    },
    onTrustedView: (contents) => gestures.attach(contents),
    onSitePageGone: (owner, hasCrashed) => windowWork.forgetPage(owner, hasCrashed),
    onFocus: () => {
      windows.lastFocused = window
      application.shortcuts.sync()
      // Whoever missed the notice of a task, or has notices off, finds it here.
      void application.kivoBotPc.offers.openNext()
    },
    onClosed: () => {
      windows.remove(window)
      application.quickWindow.closeUnseen()
      // A closed settings page no longer keeps the shortcuts at rest, even when no other window takes the keyboard.
      application.shortcuts.sync()
      application.menus.refresh()
    },
  })
  follow(application, window)
  return window
}

/** What the application does with a window beside what the window asks of it. */
function follow(application: Application, window: MainWindow): void {
  const { background, context, gestures, meetings, windowKeys } = application
  const { win, site, title } = window
  if (meetings.light) window.strip.setRecording(meetings.light)
  if (background.announcedUpdate) window.strip.setUpdateReady(background.announcedUpdate)

  gestures.attach(title.webContents)
  keepKeyboardInContent(window, context.devtools, (action) => windowKeys.inMainWindow(window, action))

  // A window that its close button hides has its site turned off.
  win.on('show', () => site.setVisible(true))
  if (process.platform === 'win32')
    win.on('show', () => setTimeout(() => restoreTaskbarButton(application, window), TASKBAR_BUTTON_MS))
  const syncShortcuts = () => application.shortcuts.sync()
  win.on('blur', syncShortcuts)
  site.webContents.on('did-navigate', syncShortcuts)
  site.webContents.on('did-navigate-in-page', syncShortcuts)
  // Windows ends the application right after this, without any other event of a quit.
  win.on('session-end', () => {
    context.settings.flush()
    application.folderTrust.flush()
    application.codeBridge.killNow()
    application.kivoBotPc.killNow()
  })
  setTimeout(() => window.showByItself(), SHOW_ANYWAY_MS)
}

/** Puts back what the window's taskbar button showed before the window was hidden. */
function restoreTaskbarButton({ background, badge }: Application, { win }: MainWindow): void {
  if (win.isDestroyed()) return
  badge.refresh()
  background.restoreBar(win)
}
