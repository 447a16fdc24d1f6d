import type { BaseWindow, ContextMenuParams, Input, Session, WebContents } from 'electron'

import { CODE_STARTS } from '../shared/agent/codeBridge.ts'
import { OPEN_FOLDER_RATE } from '../shared/app/openFolder.ts'
import type { JsonRecord } from '../shared/core/json.ts'
import { QuietHoursBoard } from '../shared/core/settingsGuard.ts'
import type { Site } from '../shared/site/site.ts'
import type { Lang } from '../shared/texts/language.ts'
import type { RecordingLight } from '../shared/windows/localPage.ts'
import { CodeBridge } from './agent/codeBridge.ts'
import { KivoLogin } from './agent/kivoLogin.ts'
import { ApprovalQueue } from './approvals/approvalQueue.ts'
import { Gestures } from './core/gestures.ts'
import { LeaveQuestions } from './core/leaveQuestions.ts'
import type { AppPaths } from './core/paths.ts'
import { RateLimit } from './core/rateLimit.ts'
import type { SettingsStore } from './core/settingsStore.ts'
import { InstallQueue } from './onboarding/installQueue.ts'
import { AuthorizeWindow } from './site/authorizeWindow.ts'
import { AuthSessions } from './site/authSessions.ts'
import { NotificationCenter } from './site/notifications.ts'
import type { ExplorerMenu } from './system/explorerMenu.ts'
import type { FolderTrust } from './trust/folderTrust.ts'
import type { TrustedFoldersView } from './trust/trustedFolders.ts'
import type { MainWindow } from './windows/mainWindow.ts'
import { WindowRegistry } from './windows/registry.ts'
import { approvalQueueDeps } from './wiring/approvalQueue.ts'
import { authorizeWindowDeps } from './wiring/authorizeWindow.ts'
import { authSessionsDeps } from './wiring/authSessions.ts'
import { codeBridgeDeps } from './wiring/codeBridge.ts'
import { createFolderTrust } from './wiring/folderTrust.ts'
import { installQueueDeps } from './wiring/installQueue.ts'
import { leaveQuestionsDeps } from './wiring/leaveQuestions.ts'
import { createMainWindow } from './wiring/mainWindow.ts'
import { notificationCenterDeps } from './wiring/notifications.ts'
import { createTrustedFolders } from './wiring/trustedFolders.ts'

/** What is settled before anything is built, and holds as long as the process lives. */
export interface Basis {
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

/** What the menu of a right click in a page of the site can do besides editing. */
export interface ContextMenuOptions {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  readonly devtools: boolean
  readonly onCodePage: boolean
  openExternal(address: string): void
  askKivo(text: string): void
  addToMessage(text: string): void
  openInNewWindow(path: string): void
}

/**
 * What the parts of the application reach each other through. `start()` fills the members that may be missing, in its own
 * order; closures read them when they are called, never before, and leave out what is missing. The types of components to
 * come are written out here as far as others need them; each gives way to the component's class.
 */
export class Slots {
  readonly basis: Basis
  readonly windows: WindowRegistry<MainWindow>
  readonly leave: LeaveQuestions<MainWindow>
  readonly authorizeWindow: AuthorizeWindow
  readonly gestures = new Gestures()
  /** How often a page may make something open. */
  readonly pageOpens = new RateLimit({ withGesture: 6, withoutGesture: 1, windowMs: 10_000 })
  readonly agentStarts = new RateLimit(CODE_STARTS)
  /** How often a folder may come from outside, whoever sends it. */
  readonly folderOpens = new RateLimit({
    withGesture: OPEN_FOLDER_RATE.max,
    withoutGesture: OPEN_FOLDER_RATE.max,
    windowMs: OPEN_FOLDER_RATE.windowMs,
  })
  readonly quietHours = new QuietHoursBoard()
  readonly kivoLogin = new KivoLogin()
  readonly installQueue: InstallQueue
  readonly notifications: NotificationCenter
  readonly folderTrust: FolderTrust
  readonly authSessions: AuthSessions
  readonly trustedFolders: TrustedFoldersView
  readonly approvals: ApprovalQueue
  readonly codeBridge: CodeBridge & { stopRemotesFor?(owner: number): void }

  /** Set once a quit begins and never cleared: from then on no window hides or minimises instead of closing. */
  quitting = false
  /** The site's number of unread conversations. */
  siteBadge = 0
  /** The person is being told why a folder was not opened. */
  folderNoticeOpen = false
  /** When the person last reloaded each page through the application. */
  readonly reloadedAt = new Map<number, number>()
  /** The questions about the microphone and the camera that are open, by the devices they are about. */
  readonly permissionAsks = new Map<string, Promise<boolean>>()

  /** Only where the Windows Explorer can have entries of this application. */
  explorerMenu?: ExplorerMenu

  tray?: { readonly available: boolean; rebuild(): void; setBadge(count: number): void; destroy(): void }
  menus?: {
    refresh(): void
    popup(window: MainWindow, x: number, y: number): void
    showContextMenu(contents: WebContents, params: ContextMenuParams, options: ContextMenuOptions): void
  }
  shortcuts?: { sync(): void; release(): void }
  updater?: { readonly readyVersion: string | undefined; readonly installsOnQuit: boolean; install(): void }
  background?: { readonly updateReady: string | undefined; forget(owner: number): void }
  keepAwake?: { release(): void }
  quickWindow?: {
    readonly window: BaseWindow | undefined
    isQuickSite(id: number): boolean
    isQuickBar(id: number): boolean
    show(pending?: { text?: string }): void
    hide(): void
    reload(): void
    pushBar(): void
    applyTheme(): void
    destroy(): void
  }
  codePanels?: {
    sessionStarted(connId: string): void
    agentMessage(connId: string, message: JsonRecord): void
    pageMessage(connId: string, message: JsonRecord): void
    connEnded(connId: string): void
    liveTerminals(owner: number): number
    closeOwner(owner: number): void
    rearmHost(window: BaseWindow): void
    trustChanged(): void
    applyTheme(): void
    shutdown(): void
  }
  previews?: { closeConn(connId: string): void; closeOwner(owner: number): void; rearmHost(window: BaseWindow): void }
  meetings?: {
    readonly light: RecordingLight | null
    stopRecording(): void
    pageGone(owner: number): void
  }
  kivoBotPc?: { shutdown(): void; killNow(): void }
  dictation?: { onKeyUp(press: Input): void }
  onboarding?: { gestureSeen(gesture: 'palette'): void }

  constructor(basis: Basis) {
    this.basis = basis
    this.windows = new WindowRegistry((start) => createMainWindow(this, start))
    this.leave = new LeaveQuestions(leaveQuestionsDeps(this))
    this.authorizeWindow = new AuthorizeWindow(authorizeWindowDeps(this))
    this.installQueue = new InstallQueue(installQueueDeps(basis))
    this.notifications = new NotificationCenter(notificationCenterDeps(this))
    this.folderTrust = createFolderTrust(basis)
    this.authSessions = new AuthSessions(authSessionsDeps(basis))
    this.trustedFolders = createTrustedFolders(this)
    this.approvals = new ApprovalQueue(approvalQueueDeps(this))
    this.codeBridge = new CodeBridge(codeBridgeDeps(this))
  }
}
