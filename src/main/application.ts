import type { Session } from 'electron'

import { QuietHoursBoard } from '../shared/core/settingsGuard.ts'
import type { Site } from '../shared/site/site.ts'
import type { Lang } from '../shared/texts/language.ts'
import { CodeBridge } from './agent/codeBridge.ts'
import type { LauncherCommand } from './agent/kivoLauncher.ts'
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
import { appMenu } from './menus/appMenuBar.ts'
import { IconMenu } from './menus/iconMenu.ts'
import { AppTray } from './menus/tray.ts'
import { KivoBotPc } from './node/kivoBot.ts'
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
import type { ExplorerMenu } from './system/explorerMenu.ts'
import { KeepAwake } from './system/keepAwake.ts'
import { readLaunchAtLogin, setLaunchAtLogin } from './system/loginItem.ts'
import { Openers } from './system/openers.ts'
import { type Platform, platform } from './system/platform.ts'
import { FolderTrust } from './trust/folderTrust.ts'
import { TrustedFoldersView } from './trust/trustedFolders.ts'
import { Updater } from './updates/updater.ts'
import { LocalWindow } from './windows/localWindow.ts'
import type { MainWindow } from './windows/mainWindow.ts'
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

/** What is settled before anything is built, and holds as long as the process lives. */
export interface AppContext {
  readonly lang: Lang
  readonly site: Site
  /** Runs from an installed package, not from a developer's folder. */
  readonly installed: boolean
  readonly devtools: boolean
  readonly appVersion: string
  readonly dataFolder: string
  readonly paths: AppPaths
  readonly settings: SettingsStore
  readonly siteSession: Session
  readonly shellSession: Session
}

/**
 * Every component of the application, through which they reach each other. The constructor only builds them; `start()`
 * sets them going. A function that fills a component's dependencies takes at once only what was built before it, and reads
 * everything else when it is called.
 */
export class Application {
  readonly context: AppContext
  readonly platform: Platform = platform
  readonly gestures = new Gestures()
  readonly quietHours = new QuietHoursBoard()
  readonly kivoLogin = new KivoLogin()

  readonly lifecycle: Lifecycle
  readonly pages: SitePages
  readonly badge: Badge
  readonly siteLanguage: SiteLanguage
  readonly devicePermissions: DevicePermissions
  readonly links: Links
  readonly folders: FolderOpening
  readonly windowKeys: WindowKeys
  readonly windowWork: WindowWork
  readonly kivoPlaces: KivoPlaces
  readonly agentSignIn: AgentSignIn
  readonly meetingNotes: MeetingNotes
  readonly moveOffer: MoveOffer
  readonly explorerEntries: ExplorerEntries
  readonly settingsFlow: SettingsFlow
  readonly unrestricted: Unrestricted
  readonly activityPoll: ActivityPoll
  readonly shortcuts: GlobalShortcuts
  readonly dictation: Dictation
  /** What goes to the quick window from elsewhere. */
  readonly quickHandOver: QuickHandOver
  /** Who records, and the light that tells of it. */
  readonly meetings: Meetings
  readonly captureFlow: CaptureFlow
  /** Reads the text of captures on this computer. */
  localOcr: TextReader

  readonly about: About
  readonly menus: Menus

  readonly appMenu = appMenu
  readonly aboutWindow: LocalWindow
  readonly tray: AppTray
  readonly iconMenu: IconMenu
  readonly shortcutSlots = new ShortcutSlots(platform.globalShortcut)
  readonly applyBadge = applyBadge
  readonly stopReload = stopReload
  readonly login = { set: setLaunchAtLogin, read: readLaunchAtLogin }

  readonly windows: WindowRegistry<MainWindow>
  readonly quickWindow: QuickWindow
  readonly leave: LeaveQuestions<MainWindow>
  readonly notifications: NotificationCenter
  readonly folderTrust: FolderTrust
  readonly trustedFolders: TrustedFoldersView
  readonly approvals: ApprovalQueue
  readonly authSessions: AuthSessions
  readonly authorizeWindow: AuthorizeWindow
  readonly sharePicker: SharePicker
  readonly openers: Openers
  readonly codeBridge: CodeBridge
  readonly previews: PreviewManager
  readonly codePanels: CodePanels
  readonly updater: Updater
  readonly kivoBotPc: KivoBotPc<LauncherCommand>
  readonly documents: DocPreviews
  readonly installQueue: InstallQueue
  readonly onboarding: Onboarding
  readonly agentUpdates: KivoCliAutoUpdate<LauncherCommand>
  readonly background: BackgroundWork
  readonly keepAwake: KeepAwake
  /** Only where the Windows Explorer can have entries of this application. */
  readonly explorerMenu: ExplorerMenu | undefined

  constructor(context: AppContext) {
    this.context = context
    this.lifecycle = new Lifecycle(this)
    this.pages = new SitePages(this)
    this.badge = new Badge(this)
    this.siteLanguage = new SiteLanguage(this)
    this.devicePermissions = new DevicePermissions(this)
    this.links = new Links(this)
    this.folders = new FolderOpening(this)
    this.windowKeys = new WindowKeys(this)
    this.windowWork = new WindowWork(this)
    this.kivoPlaces = new KivoPlaces(this)
    this.agentSignIn = new AgentSignIn(this)
    this.meetingNotes = new MeetingNotes(this)
    this.moveOffer = new MoveOffer(this)
    this.explorerEntries = new ExplorerEntries(this)
    this.settingsFlow = new SettingsFlow(this)
    this.unrestricted = new Unrestricted(this)
    this.activityPoll = new ActivityPoll(this)
    this.shortcuts = new GlobalShortcuts(this)
    this.dictation = new Dictation(this)
    this.quickHandOver = new QuickHandOver(this)
    this.meetings = new Meetings(this, meetingLightDeps(this))
    this.captureFlow = new CaptureFlow(captureFlowDeps(this))
    this.localOcr = new LocalOcr(localOcrDeps(this))
    this.about = new About(this)
    this.menus = new Menus(this)

    this.windows = new WindowRegistry((start) => createMainWindow(this, start))
    this.quickWindow = new QuickWindow(quickWindowOptions(this))
    this.leave = new LeaveQuestions(leaveQuestionsDeps(this))
    this.notifications = new NotificationCenter(notificationCenterDeps(this))
    this.folderTrust = new FolderTrust(folderTrustOptions(context))
    this.trustedFolders = new TrustedFoldersView(trustedFoldersDeps(this))
    this.approvals = new ApprovalQueue(approvalQueueDeps(this))
    this.authSessions = new AuthSessions(authSessionsDeps(this))
    this.authorizeWindow = new AuthorizeWindow(authorizeWindowDeps(this))
    this.sharePicker = new SharePicker(sharePickerDeps(this))
    this.openers = new Openers(openersDeps(context, platform))
    this.codeBridge = new CodeBridge(codeBridgeDeps(this))
    this.previews = new PreviewManager(previewManagerDeps(this))
    this.codePanels = new CodePanels(codePanelsDeps(this))
    this.kivoBotPc = new KivoBotPc(kivoBotDeps(this))
    this.updater = new Updater(updaterDeps(this))
    this.documents = new DocPreviews(docPreviewsDeps(this))
    this.installQueue = new InstallQueue(installQueueDeps(context))
    this.onboarding = new Onboarding(onboardingDeps(this))
    this.agentUpdates = new KivoCliAutoUpdate(kivoCliAutoDeps(this))
    this.background = new BackgroundWork(backgroundWorkDeps(this))
    this.keepAwake = new KeepAwake(keepAwakeDeps(this))
    this.explorerMenu = explorerMenu(context)
    this.aboutWindow = new LocalWindow(aboutWindowOptions(this))
    this.tray = new AppTray(trayDeps(this))
    this.iconMenu = new IconMenu(iconMenuDeps(this))
  }
}
