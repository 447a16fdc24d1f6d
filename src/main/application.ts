/*
 * Wires the main process together. Plain values come first, in a context that is made elsewhere
 * and passed to the constructor, and then the components are created as fields of one record. Some
 * components take the whole record and keep it, others get dependencies that a function from
 * `wiring` derives from it. At run time they call each other through the record: a key press, for
 * example, goes from `windowKeys` on to `folders`, `pages` or `menus`. Fields are set from top to
 * bottom, so moving one can make another read undefined while it is built.
 */
import type { Session } from 'electron'

import { QuietHoursBoard } from '../shared/core/settingsGuard.ts'
import type { Site } from '../shared/site/site.ts'
import type { Lang } from '../shared/texts/language.ts'
import { CodeBridge } from './agent/codeBridge.ts'
import { KivoLogin } from './agent/kivoLogin.ts'
import { About } from './app/about.ts'
import { ActivityPoll } from './app/activityPoll.ts'
import { AgentSignIn } from './app/agentSignIn.ts'
import { Badge } from './app/badge.ts'
import { DevicePermissions } from './app/devicePermissions.ts'
import { Dictation } from './app/dictation.ts'
import { ExplorerEntries } from './app/explorerEntries.ts'
import { FolderOpening } from './app/folderOpening.ts'
import { GlobalShortcuts } from './app/globalShortcuts.ts'
import { KivoPlaces } from './app/kivoPlaces.ts'
import { Lifecycle } from './app/lifecycle.ts'
import { Links } from './app/links.ts'
import { MeetingNotes } from './app/meetingNotes.ts'
import { Meetings } from './app/meetings.ts'
import { Menus } from './app/menus.ts'
import { MoveOffer } from './app/moveOffer.ts'
import { QuickHandOver } from './app/quickHandOver.ts'
import { SettingsFlow } from './app/settingsFlow.ts'
import { SiteLanguage } from './app/siteLanguage.ts'
import { SitePages } from './app/sitePages.ts'
import { Unrestricted } from './app/unrestricted.ts'
import { WindowKeys } from './app/windowKeys.ts'
import { WindowWork } from './app/windowWork.ts'
import { ApprovalQueue } from './approvals/approvalQueue.ts'
import { CaptureFlow, type TextReader } from './capture/captureFlow.ts'
import { LocalOcr } from './capture/localOcr.ts'
import { Gestures } from './core/gestures.ts'
import { LeaveQuestions } from './core/leaveQuestions.ts'
import type { AppPaths } from './core/paths.ts'
import type { SettingsStore } from './core/settingsStore.ts'
import { ShortcutSlots } from './core/shortcutSlots.ts'
import { DocPreviews } from './documents/docPreviews.ts'
import { KivoBotPc } from './kivoBot/kivoBot.ts'
import { appMenu } from './menus/appMenuBar.ts'
import { IconMenu } from './menus/iconMenu.ts'
import { AppTray } from './menus/tray.ts'
import { InstallQueue } from './onboarding/installQueue.ts'
import { KivoCliAutoUpdate } from './onboarding/kivoCliAuto.ts'
import { Onboarding } from './onboarding/onboarding.ts'
import { CodePanels } from './panels/manager.ts'
import { PreviewManager } from './previews/manager.ts'
import { AuthorizeWindow } from './site/authorizeWindow.ts'
import { AuthSessions } from './site/authSessions.ts'
import { NotificationCenter } from './site/notifications.ts'
import { SharePicker } from './site/sharePicker.ts'
import { BackgroundWork } from './system/background.ts'
import { applyBadge } from './system/badge.ts'
import { KeepAwake } from './system/keepAwake.ts'
import { followLauncher, readLaunchAtLogin, setLaunchAtLogin } from './system/loginItem.ts'
import { Openers } from './system/openers.ts'
import { type Platform, platform } from './system/platform.ts'
import { FolderTrust } from './trust/folderTrust.ts'
import { TrustedFoldersView } from './trust/trustedFolders.ts'
import { Updater } from './updates/updater.ts'
import { LocalWindow } from './windows/localWindow.ts'
import { QuickWindow } from './windows/quickWindow.ts'
import { WindowRegistry } from './windows/registry.ts'
import { stopReload } from './windows/stopReload.ts'
import { aboutWindowOptions } from './wiring/about.ts'
import { approvalQueueDeps } from './wiring/approvalQueue.ts'
import { authorizeWindowDeps } from './wiring/authorizeWindow.ts'
import { authSessionsDeps } from './wiring/authSessions.ts'
import { backgroundWorkDeps } from './wiring/background.ts'
import { captureFlowDeps } from './wiring/capture.ts'
import { codeBridgeDeps } from './wiring/codeBridge.ts'
import { codePanelsDeps } from './wiring/codePanels.ts'
import { docPreviewsDeps } from './wiring/docPreviews.ts'
import { explorerMenu } from './wiring/explorerMenu.ts'
import { folderTrustOptions } from './wiring/folderTrust.ts'
import { installQueueDeps } from './wiring/installQueue.ts'
import { keepAwakeDeps } from './wiring/keepAwake.ts'
import { kivoBotDeps } from './wiring/kivoBot.ts'
import { kivoCliAutoDeps } from './wiring/kivoCliAuto.ts'
import { leaveQuestionsDeps } from './wiring/leaveQuestions.ts'
import { localOcrDeps } from './wiring/localOcr.ts'
import { createMainWindow } from './wiring/mainWindow.ts'
import { meetingLightDeps } from './wiring/meetings.ts'
import { iconMenuDeps, trayDeps } from './wiring/menus.ts'
import { notificationCenterDeps } from './wiring/notifications.ts'
import { onboardingDeps } from './wiring/onboarding.ts'
import { openersDeps } from './wiring/openers.ts'
import { previewManagerDeps } from './wiring/previews.ts'
import { quickWindowOptions } from './wiring/quickWindow.ts'
import { sharePickerDeps } from './wiring/sharePicker.ts'
import { trustedFoldersDeps } from './wiring/trustedFolders.ts'
import { updaterDeps } from './wiring/updater.ts'

/** What is decided before the components are built, and stays the same as long as the process runs. */
export interface AppContext {
  readonly lang: Lang
  readonly site: Site
  /** True when the application runs from an installed package, not from a developer's folder. */
  readonly installed: boolean
  readonly devtools: boolean
  /**
   * Also shown as the current version when a check finds no newer one.
   */
  readonly appVersion: string
  readonly dataFolder: string
  readonly paths: AppPaths
  /**
   * The store stays the same object, but its values change while the process runs: `windowWork`
   * sets `trayHintShown` through it. Read a setting when it is needed, rather than once at the
   * start.
   */
  readonly settings: SettingsStore
  readonly siteSession: Session
  readonly shellSession: Session
}

/** What a component may read while it is being built. */
class Settled {
  readonly context: AppContext

  /**
   * A base constructor finishes before the fields of the derived class are set. The context is
   * therefore complete when the first field of `Application` is built, and calls such as
   * `folderTrustOptions(this.context)` can read it at once.
   */
  constructor(context: AppContext) {
    this.context = context
  }
}

/**
 * All components of the application, which reach each other through this record. They are built in the order of these
 * members, and `start()` starts them. A function that builds a component's dependencies may read only the members above
 * it. It must read all others later, when a dependency is called.
 */
export class Application extends Settled {
  /**
   * The same object as the import, which `shortcutSlots` and `openers` below use directly.
   * Components reach it through the record, as `WindowKeys.inViewer` does to find the window
   * around a page.
   */
  readonly platform: Platform = platform
  /**
   * The approval queue accepts an answer only after a gesture that the `Gestures` object given to
   * it has seen. The views must therefore be attached to that same instance.
   */
  readonly gestures = new Gestures()
  readonly quietHours = new QuietHoursBoard()
  readonly kivoLogin = new KivoLogin()
  readonly appMenu = appMenu
  readonly shortcutSlots = new ShortcutSlots(platform.globalShortcut)
  readonly applyBadge = applyBadge
  readonly stopReload = stopReload
  readonly loginItem = { set: setLaunchAtLogin, read: readLaunchAtLogin, followLauncher }

  /**
   * From here on, constructors receive a record that is still incomplete. They may keep the
   * reference, as `WindowKeys` and `WindowWork` do, and read its members inside their methods. A
   * constructor that read `windows` at this point would get undefined, because that field is set
   * further down.
   */
  readonly lifecycle = new Lifecycle(this)
  readonly pages = new SitePages(this)
  readonly badge = new Badge(this)
  readonly siteLanguage = new SiteLanguage(this)
  readonly devicePermissions = new DevicePermissions(this)
  readonly links = new Links(this)
  readonly folders = new FolderOpening(this)
  readonly windowKeys = new WindowKeys(this)
  /**
   * Uses `approvals`, `codeBridge`, `codePanels`, `kivoBotPc` and other members that are built
   * later, which works because it reads them anew in each call.
   */
  readonly windowWork = new WindowWork(this)
  readonly kivoPlaces = new KivoPlaces(this)
  readonly agentSignIn = new AgentSignIn(this)
  readonly meetingNotes = new MeetingNotes(this)
  readonly moveOffer = new MoveOffer(this)
  readonly explorerEntries = new ExplorerEntries(this)
  readonly settingsFlow = new SettingsFlow(this)
  readonly unrestricted = new Unrestricted(this)
  readonly activityPoll = new ActivityPoll(this)
  readonly shortcuts = new GlobalShortcuts(this)
  readonly dictation = new Dictation(this)
  /** Passes files, captures and the clipboard to the quick window. */
  readonly quickHandOver = new QuickHandOver(this)
  /** The recordings of meetings, and the light that shows them. */
  readonly meetings = new Meetings(this, meetingLightDeps(this))
  /**
   * Built before `localOcr`, so its dependencies can reach that reader only when they are called.
   * That also lets them see a reader that was assigned later, since `localOcr` is the one member
   * here that is not readonly.
   */
  readonly captureFlow = new CaptureFlow(captureFlowDeps(this))
  /** Reads the text of captures on this computer. */
  localOcr: TextReader = new LocalOcr(localOcrDeps(this))
  /**
   * Built long before `aboutWindow`, which is still undefined at this point.
   */
  readonly about = new About(this)
  readonly menus = new Menus(this)
  /**
   * The registry gets a function, so `createMainWindow` runs when a window is wanted and not while
   * this field is set.
   */
  readonly windows = new WindowRegistry((start) => createMainWindow(this, start))
  readonly quickWindow = new QuickWindow(quickWindowOptions(this))
  readonly leave = new LeaveQuestions(leaveQuestionsDeps(this))
  readonly notifications = new NotificationCenter(notificationCenterDeps(this))
  /**
   * Its options come from the context alone, so no other component has to exist before it. The
   * same holds for `installQueue` and `explorerMenu`.
   */
  readonly folderTrust = new FolderTrust(folderTrustOptions(this.context))
  readonly trustedFolders = new TrustedFoldersView(trustedFoldersDeps(this))
  /**
   * Keeps its questions per page. `WindowWork.forgetPage` drops those of an ended page before it
   * closes the page's panels and stops its agents.
   */
  readonly approvals = new ApprovalQueue(approvalQueueDeps(this))
  readonly authSessions = new AuthSessions(authSessionsDeps(this))
  readonly authorizeWindow = new AuthorizeWindow(authorizeWindowDeps(this))
  readonly sharePicker = new SharePicker(sharePickerDeps(this))
  readonly openers = new Openers(openersDeps(this.context, platform))
  /**
   * Its `activity` tells which agents work or wait for a page. `windowWork` decides by it what
   * would be lost with a page and whether a hidden window deserves a notice.
   */
  readonly codeBridge = new CodeBridge(codeBridgeDeps(this))
  readonly previews = new PreviewManager(previewManagerDeps(this))
  readonly codePanels = new CodePanels(codePanelsDeps(this))
  /**
   * Its tasks belong to no window's page, so `windowWork` counts them for the whole application: 1
   * while a task runs, otherwise 0.
   */
  readonly kivoBotPc = new KivoBotPc(kivoBotDeps(this))
  /**
   * `checkForUpdates` uses the result of its check as a key into a table of texts, so a new kind
   * of result needs an entry there too.
   */
  readonly updater = new Updater(updaterDeps(this))
  readonly documents = new DocPreviews(docPreviewsDeps(this))
  readonly installQueue = new InstallQueue(installQueueDeps(this.context))
  readonly onboarding = new Onboarding(onboardingDeps(this))
  readonly agentUpdates = new KivoCliAutoUpdate(kivoCliAutoDeps(this))
  readonly background = new BackgroundWork(backgroundWorkDeps(this))
  readonly keepAwake = new KeepAwake(keepAwakeDeps(this))
  /** Exists only where the Windows Explorer can have entries of this application. */
  readonly explorerMenu = explorerMenu(this.context)
  readonly aboutWindow = new LocalWindow(aboutWindowOptions(this))
  /**
   * Nearly last, so `trayDeps` may read all members above at once. Only `iconMenu` has to wait for
   * a later call.
   */
  readonly tray = new AppTray(trayDeps(this))
  readonly iconMenu = new IconMenu(iconMenuDeps(this))
}
