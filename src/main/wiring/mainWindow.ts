import { appPath } from '../../shared/site/urls.ts'
import type { Application } from '../application.ts'
import { MainWindow } from '../windows/mainWindow.ts'
import type { WindowStart } from '../windows/registry.ts'
import { keepKeyboardInContent } from '../windows/titleKeyboard.ts'

/** How long a window waits for its start screen before it is shown without it. */
const SHOW_ANYWAY_MS = 1500

/**
 * How long Windows needs to create a new taskbar button for a window that was hidden. Until then, the button takes
 * neither a progress bar nor a badge.
 */
const TASKBAR_BUTTON_MS = 500

const isMac = process.platform === 'darwin'

/** Creates a main window with everything that the application decides for it. */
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
    // While a page records or has the computer's sound, the taskbar must go on showing the recording light.
    minimizeOnClose: () => !lifecycle.quitting && !isMac && application.meetings.light !== null,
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
      // The person may have missed the notice about an offered task, or turned notices off.
      void application.kivoBotPc.offers.openNext()
    },
    onClosed: () => {
      windows.remove(window)
      application.quickWindow.closeUnseen()
      // The shortcuts are paused while a settings page is open. They must work again when its window is closed, even if
      // no other window gets the focus.
      application.shortcuts.sync()
      application.menus.refresh()
    },
  })
  follow(application, window)
  return window
}

/** Connects a new window with the components that act on it. */
function follow(application: Application, window: MainWindow): void {
  const { background, context, gestures, meetings, windowKeys } = application
  const { win, site, title } = window
  if (meetings.light) window.strip.setRecording(meetings.light)
  if (background.announcedUpdate) window.strip.setUpdateReady(background.announcedUpdate)

  gestures.attach(title.webContents)
  keepKeyboardInContent(window, context.devtools, (action) => windowKeys.inMainWindow(window, action))

  // The close button also hides the site's view, which comes back with the window.
  win.on('show', () => site.setVisible(true))
  if (process.platform === 'win32')
    win.on('show', () => setTimeout(() => restoreTaskbarButton(application, window), TASKBAR_BUTTON_MS))
  const syncShortcuts = () => application.shortcuts.sync()
  win.on('blur', syncShortcuts)
  site.webContents.on('did-navigate', syncShortcuts)
  site.webContents.on('did-navigate-in-page', syncShortcuts)
  // Windows ends the application right after this event, and no other event of a quit follows.
  win.on('session-end', () => {
    context.settings.flush()
    application.folderTrust.flush()
    application.codeBridge.killNow()
    application.kivoBotPc.killNow()
  })
  setTimeout(() => window.showByItself(), SHOW_ANYWAY_MS)
}

/** Restores what the window's taskbar button showed before the window was hidden. */
function restoreTaskbarButton({ background, badge }: Application, { win }: MainWindow): void {
  if (win.isDestroyed()) return
  badge.refresh()
  background.restoreBar(win)
}
