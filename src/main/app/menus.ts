/*
 * Gathers the state that menus display and the commands behind their entries into one context
 * object. The state is a snapshot taken when the context is built, so a permanent menu shows old
 * values until it is refreshed. The commands instead look up the current or focused window when
 * clicked, and so stay valid in a menu built earlier. The popup menu builds a new context each
 * time, while the macOS menu gets its context on a refresh.
 */
import { recentMenuOrder } from '../../shared/agent/codeFolders.ts'
import { DESKTOP_SETTINGS_PATH, HELP_URL, WHATS_NEW_URL } from '../../shared/config.ts'
import { CodedError } from '../../shared/core/codedError.ts'
import { t } from '../../shared/texts/messages.ts'
import { localizeMessage } from '../../shared/texts/refusals.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { noticeOptions } from '../core/native.ts'
import type { MenuActions, MenuContext } from '../menus/menuContext.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { checkForUpdates } from './updateOffer.ts'

/** The content and actions of the application's menus. A menu is rebuilt when it opens or when its content changes. */
export class Menus {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  /** The recent folders in which an agent is working. */
  get busyFolders(): string[] {
    const { codeBridge, context } = this.#application
    const folders = context.settings.get().codeFolders.map(({ path }) => path)
    // Keeps the order of the settings, not that of the recent folders menu. An agent working in a
    // folder missing from the settings isn't listed.
    return folders.filter((path) => codeBridge.folderChanges.folderBusy(path))
  }

  context(): MenuContext {
    const { background, context, explorerEntries, updater } = this.#application
    const settings = context.settings.get()
    return {
      lang: context.lang,
      platform: process.platform,
      settings,
      devtools: context.devtools,
      updateReady: background.announcedUpdate,
      updatesAvailable: updater.supported,
      recentFolders: recentMenuOrder(settings.codeFolders).map(({ path }) => path),
      busyFolders: this.busyFolders,
      explorerMenuOn: explorerEntries.value === true,
      actions: this.#actions(),
    }
  }

  #actions(): MenuActions {
    const application = this.#application
    const { about, explorerEntries, folders, lifecycle, pages, platform, settingsFlow, trustedFolders, windows } =
      application
    const { codeBridge, dictation, meetingNotes, meetings, onboarding, quickHandOver, quickWindow } = application
    const current = () => windows.current()
    // The menu on macOS serves every window. Its commands must not act on a main window behind the focused one.
    const beside = () => {
      // Yields the focused window only if it is neither the quick window nor a main window, for
      // example the about window. Undefined also covers the case that nothing has the focus.
      const front = platform.focusedWindow()
      return front === quickWindow.window || windows.all.some(({ win }) => win === front) ? undefined : front
    }
    // Undefined while such another window is in front, which turns zoom, back, forward and similar
    // commands into no-ops.
    const meant = () => (beside() ? undefined : current())
    // Reuses the current main window, and otherwise opens one directly at the path. During a quit
    // it opens none, because a new window would block it.
    const open = (path: string) => {
      const window = current()
      if (window) void window.navigate(path)
      else if (!lifecycle.quitting) windows.open(path).showAndFocus()
    }
    return {
      showMain: () => lifecycle.showAll(),
      newChat: () => open('/'),
      newWindow: () => folders.openWindow(),
      // On macOS this also handles the keys of the quick window.
      reload: () => {
        const window = meant()
        // The quick window must be tested first: while it has the focus, the lookup above still
        // returns the main window behind it.
        if (quickWindow.focused) quickWindow.reload()
        else if (window) void pages.reload(window)
      },
      zoom: (direction) => meant()?.zoom(direction),
      toggleFullscreen: () => meant()?.toggleFullscreen(),
      devtools: () => meant()?.openDevTools(),
      back: () => meant()?.goBack(),
      forward: () => meant()?.goForward(),
      // Tries the quick window, then another focused window, then the current main window. The
      // quick window is hidden instead of closed.
      closeWindow: () => (quickWindow.focused ? quickWindow.hide() : (beside() ?? current()?.win)?.close()),
      quit: () => void lifecycle.quit(),
      about: () => about.open(),
      helpCenter: () => platform.openExternal(HELP_URL),
      whatsNew: () => platform.openExternal(WHATS_NEW_URL),
      shortcuts: () => void about.shortcuts(),
      contact: () => about.contact(),
      allSettings: () => open(DESKTOP_SETTINGS_PATH),
      setSetting: (key, value) => void settingsFlow.applyFromMenu(key, value),
      manageTrusted: () => trustedFolders.open(),
      openFolder: () => this.#opens(folders.choose()),
      openRecentFolder: (path) => this.#opens(folders.open(path)),
      forgetRecentFolder: (path) => void this.#forget(path),
      clearRecentFolders: () => void codeBridge.folderChanges.clearFolders(),
      removeExplorerMenu: () => void explorerEntries.set(false),
      quickWindow: () => quickWindow.show(),
      capture: () => void quickHandOver.capture(),
      meeting: () => meetingNotes.open(),
      clipboard: () => void quickHandOver.clipboard(),
      dictate: () => dictation.start(false),
      stopRecording: () => meetings.stopRecording(),
      stopRemote: () => {
        // Goes through every main window, not just the current one. Windows without a site page
        // have no id to stop remotes for and are skipped.
        for (const { siteContentsId: owner } of windows.all) {
          if (owner !== undefined) codeBridge.remote.stopRemotesFor(owner)
        }
      },
      welcome: () => onboarding.open(),
      checkUpdates: () => void checkForUpdates(application),
      installUpdate: () => void lifecycle.installUpdate(),
    }
  }

  /**
   * Menu clicks don't wait for the promise, so a failure must be caught here or it would become an
   * unhandled rejection.
   */
  #opens(opening: Promise<void>): void {
    opening.catch((error) => log.warn('dossier récent : ouverture en échec', error))
  }

  /** Removes a folder from the list of recent folders, unless the agent works there. */
  async #forget(path: string): Promise<void> {
    const { codeBridge, context, platform, windows } = this.#application
    try {
      codeBridge.folderChanges.forgetEverywhere(path)
    } catch (error) {
      // A coded error is a refusal that can be explained to the person, so its message is
      // translated and shown. Any other error is passed on.
      if (!(error instanceof CodedError)) throw error
      const { lang } = context
      const notice = noticeOptions(localizeMessage(lang, error.message), '', t(lang, 'common.ok'))
      await platform.showQuestion(windows.current()?.win, notice)
    }
  }

  /** Rebuilds the permanent menus. Only macOS has one besides the tray's. */
  refresh(): void {
    const { appMenu, tray } = this.#application
    if (process.platform === 'darwin') appMenu.set(this.context())
    tray.rebuild()
  }

  /** Opens the application's menu at a position in the window. */
  popup(window: MainWindow, x: number, y: number): void {
    // The strip is marked before the menu appears, and the callback given to the menu clears the
    // mark and returns the keyboard to the window.
    window.strip.setMenuOpen(true)
    this.#application.appMenu.popUp(this.context(), window.win, { x, y }, () => {
      window.strip.setMenuOpen(false)
      window.handKeyboardBack()
    })
  }
}
