import type { CodeExitInfo, FolderView, RpcId } from '../agent/codeBridge.ts'
import type { IntakeRefusal } from '../app/attachments.ts'
import type { AuthOutcome, CODE_IPC, DESKTOP_IPC, SITE } from '../channels.ts'
import type { DesktopPatch, DesktopSettingsView, SetupStep } from '../core/desktopSettings.ts'
import type { JsonRecord } from '../core/json.ts'
import type { QuietHours } from '../core/settingsGuard.ts'
import type { CODE_PANELS_IPC } from '../panels/channels.ts'
import type { PREVIEW_IPC } from '../previews/channels.ts'
import type { PickResult } from '../previews/pick.ts'
import type { PreviewEvent } from '../previews/preview.ts'
import type { EditorName, TerminalKind } from '../system/openers.ts'
import type { TitleAction } from '../windows/titleBar.ts'
import type { CaptureOptions, KivoBotState, QuickOpenRequest, Rect } from './desktop.ts'
import type { RUNTIME_NAME } from './siteBridge.ts'

/** The types of `KivoAI`, the object that the site's pages get, and of the main process's replies. */

/** What a page knows about the installed agent and its account. */
export type CodeStatus =
  | { installed: false; signedIn: false }
  | { installed: true; signedIn: false; updateRequired: false }
  | {
      installed: true
      version: string
      updateRequired: boolean
      signedIn: boolean
      account?: string
      accountId?: string
      cliStatus?: string
    }

/** A connection to an agent. `trusted` is false while the folder waits for the person's trust and no agent runs. */
interface StartedConnection {
  connId: string
  trusted?: false
}

export interface CapturedImage {
  readonly name: string
  readonly type: 'image/png'
  readonly dataBase64: string
  readonly width: number
  readonly height: number
}
/** An image without its size. */
export type PictureFile = Pick<CapturedImage, 'name' | 'type' | 'dataBase64'>
interface CapturedText {
  readonly name: string
  readonly type: 'text/plain'
  readonly text: string
}
export type CaptureAttachment = CapturedImage | CapturedText

/** A file that is attached to a message. */
export interface AttachedFile {
  readonly name: string
  readonly type: string
  readonly dataBase64: string
  readonly size: number
}

/** The content that waits for the quick window's page. */
export interface QuickPending {
  /** Set when the system handed the content over. */
  readonly source?: 'files' | 'clipboard'
  readonly files?: readonly AttachedFile[]
  /** Copied text that becomes an attachment. */
  readonly attachText?: string
  /** The reasons why files were refused, each one once. */
  readonly refused?: readonly IntakeRefusal[]
  /** Text for the input field. */
  readonly text?: string
  readonly dictate?: boolean
  readonly capture?: PictureFile
  readonly captureText?: Pick<CapturedText, 'name' | 'text'>
}

interface AppInfo {
  appVersion: string
  platform: 'windows' | 'macos' | 'linux'
  [RUNTIME_NAME]: string
  /** The version of an update that was already announced to the person. */
  updateReady: string | null
}

interface UpdateStatus {
  status: 'up_to_date' | 'available' | 'downloading' | 'ready' | 'unavailable'
  version?: string
  message: string
}

/** The value in the reply to each request, by channel. `undefined` means that the page gets no value. */
export interface Answers {
  /** The only reply that is not wrapped in a `BridgeReply`. */
  [SITE.authSession]: AuthOutcome

  [CODE_IPC.status]: CodeStatus
  [CODE_IPC.signIn]: { signedIn: boolean }
  [CODE_IPC.signOut]: { signedIn: boolean }
  [CODE_IPC.pickFolder]: FolderView | null
  [CODE_IPC.recentFolders]: FolderView[]
  [CODE_IPC.forgetFolder]: undefined
  [CODE_IPC.copyFolderPath]: undefined
  [CODE_IPC.relocateFolder]: FolderView | null
  [CODE_IPC.revealFolder]: undefined
  [CODE_IPC.openInEditor]: { opened: EditorName | 'files' }
  [CODE_IPC.openTerminal]: { opened: TerminalKind }
  [CODE_IPC.start]: StartedConnection
  [CODE_IPC.stop]: undefined
  [CODE_IPC.requestTrust]: { trusted: boolean }
  [CODE_IPC.openDocument]: undefined
  [CODE_IPC.openInstructions]: undefined
  [CODE_IPC.revealTrash]: undefined
  [CODE_IPC.remoteShare]: undefined
  [CODE_IPC.remoteStop]: undefined

  [PREVIEW_IPC.show]: { previewId: string }
  [PREVIEW_IPC.navigate]: undefined
  [PREVIEW_IPC.reload]: undefined
  [PREVIEW_IPC.back]: undefined
  [PREVIEW_IPC.setDevice]: undefined
  [PREVIEW_IPC.capture]: PictureFile | null
  [PREVIEW_IPC.openExternal]: undefined
  [PREVIEW_IPC.hide]: undefined
  [PREVIEW_IPC.pick]: PickResult | null
  [PREVIEW_IPC.pickCancel]: undefined

  [CODE_PANELS_IPC.mount]: { panelId: string }
  [CODE_PANELS_IPC.openFile]: undefined
  [CODE_PANELS_IPC.reveal]: undefined
  [CODE_PANELS_IPC.newTerminal]: { panelId: string }

  [DESKTOP_IPC.capture]: CaptureAttachment | null
  [DESKTOP_IPC.meetingSystemAudio]: { ok: true }
  [DESKTOP_IPC.meetingSetRecording]: undefined
  [DESKTOP_IPC.quickOpen]: undefined
  [DESKTOP_IPC.quickHide]: undefined
  [DESKTOP_IPC.quickContinue]: undefined
  [DESKTOP_IPC.quickTakePending]: QuickPending | null
  [DESKTOP_IPC.openWindow]: undefined
  [DESKTOP_IPC.settingsGet]: DesktopSettingsView
  [DESKTOP_IPC.settingsSet]: DesktopSettingsView
  [DESKTOP_IPC.checkUpdates]: UpdateStatus
  [DESKTOP_IPC.installUpdate]: undefined
  [DESKTOP_IPC.info]: AppInfo
  [DESKTOP_IPC.trustedOpen]: undefined
  [DESKTOP_IPC.openSetup]: undefined
  [DESKTOP_IPC.setQuietHours]: undefined
  [DESKTOP_IPC.setActivity]: undefined
  [DESKTOP_IPC.setPinned]: undefined
  [DESKTOP_IPC.kivoBotSetState]: undefined
  [DESKTOP_IPC.kivoBotPcStatus]: {
    state: 'unlinked' | 'pairing' | 'linked'
    nodeId: string | null
    connected: boolean
  }
  [DESKTOP_IPC.kivoBotPcPair]: { started: boolean; nodeId: string | null; error?: string }
  [DESKTOP_IPC.kivoBotPcUnlink]: undefined
}

type Ask<Channel extends keyof Answers, Args extends unknown[] = []> = (...args: Args) => Promise<Answers[Channel]>
/** Registers a listener and returns a function that removes it. */
type Listen<Args extends unknown[]> = (listener: (...args: Args) => void) => () => void

/** The agents on this computer, for the site's Code page. */
export interface CodeApi {
  readonly version: number
  /** The flags from here to `confirmsCodeSettings`: the application asks the person, so the page must not. */
  readonly approvalsInApp: true
  readonly confirmsSessionDelete: true
  readonly announcesQuestions: true
  readonly confirmsCodeSettings: true
  /** The flags from here to `sharesRemote` announce features that the first version of this object didn't have. */
  readonly followsWorkspace: true
  readonly trustsFolders: true
  readonly forgetsFolders: true
  readonly sharesRemote: true

  status: Ask<typeof CODE_IPC.status>
  signIn: Ask<typeof CODE_IPC.signIn>
  signOut: Ask<typeof CODE_IPC.signOut>

  pickFolder: Ask<typeof CODE_IPC.pickFolder>
  recentFolders: Ask<typeof CODE_IPC.recentFolders>
  forgetFolder: Ask<typeof CODE_IPC.forgetFolder, [folderId: string]>
  copyFolderPath: Ask<typeof CODE_IPC.copyFolderPath, [folderId: string]>
  relocateFolder: Ask<typeof CODE_IPC.relocateFolder, [folderId: string]>
  revealFolder: Ask<typeof CODE_IPC.revealFolder, [folderId: string]>
  openInEditor: Ask<typeof CODE_IPC.openInEditor, [folderId: string]>
  openTerminal: Ask<typeof CODE_IPC.openTerminal, [folderId: string]>
  onFoldersChanged: Listen<[]>

  start: Ask<typeof CODE_IPC.start, [folderId: string, options?: { workspaceId?: string; allowUntrusted?: boolean }]>
  stop: Ask<typeof CODE_IPC.stop, [connId: string]>
  requestTrust: Ask<typeof CODE_IPC.requestTrust, [connId: string]>
  send(connId: string, message: object): void
  connectorRecorded(connId: string, requestId: RpcId, ok: boolean): void
  onMessage: Listen<[connId: string, message: JsonRecord]>
  onExit: Listen<[connId: string, info: CodeExitInfo]>
  onApproval: Listen<[connId: string, event: { type: 'answered' | 'record-connector'; requestId: RpcId }]>
  onTrust: Listen<[connId: string, news: { trusted: boolean }]>

  shareRemote: Ask<typeof CODE_IPC.remoteShare, [connId: string, sessionId: string]>
  stopRemote: Ask<typeof CODE_IPC.remoteStop, [connId: string]>
  onRemote: Listen<[connId: string, remote: JsonRecord]>

  openDocument: Ask<typeof CODE_IPC.openDocument, [connId: string, path: string]>
  openInstructions: Ask<typeof CODE_IPC.openInstructions, [connId: string, scope?: 'folder' | 'personal']>
  revealTrash: Ask<typeof CODE_IPC.revealTrash>
  onAddToMessage: Listen<[text: string]>

  readonly preview: PreviewApi
  readonly panels: PanelsApi
}

/** The previews that the application shows on top of the Code page. */
export interface PreviewApi {
  show: Ask<typeof PREVIEW_IPC.show, [options: { connId: string; target: unknown; bounds: Rect }]>
  setBounds(previewId: string, bounds: Rect): void
  navigate: Ask<typeof PREVIEW_IPC.navigate, [previewId: string, target: unknown]>
  reload: Ask<typeof PREVIEW_IPC.reload, [previewId: string]>
  back: Ask<typeof PREVIEW_IPC.back, [previewId: string]>
  setDevice: Ask<typeof PREVIEW_IPC.setDevice, [previewId: string, device: string]>
  capture: Ask<typeof PREVIEW_IPC.capture, [previewId: string]>
  openExternal: Ask<typeof PREVIEW_IPC.openExternal, [previewId: string]>
  hide: Ask<typeof PREVIEW_IPC.hide, [previewId: string]>
  pickElement: Ask<typeof PREVIEW_IPC.pick, [previewId: string]>
  cancelPickElement: Ask<typeof PREVIEW_IPC.pickCancel, [previewId: string]>
  onEvent: Listen<[previewId: string, event: PreviewEvent]>
}

type PanelPlace = Rect & { readonly radius?: number }

/** The code panels that the application shows on top of the Code page. */
export interface PanelsApi {
  readonly version: number
  mount: Ask<
    typeof CODE_PANELS_IPC.mount,
    [options: { connId: string; kind: string; bounds: PanelPlace; accepts?: readonly string[] }]
  >
  setBounds(panelId: string, bounds: PanelPlace): void
  focus(panelId: string): void
  unmount(panelId: string): void
  openFile: Ask<
    typeof CODE_PANELS_IPC.openFile,
    [connId: string, path: string, options?: { line?: number; diff?: 'agent' | 'git' }]
  >
  revealInExplorer: Ask<typeof CODE_PANELS_IPC.reveal, [connId: string, path: string]>
  newTerminal: Ask<typeof CODE_PANELS_IPC.newTerminal, [connId: string]>
  setCommitMessage(connId: string, text: string): void
  onEvent: Listen<[event: JsonRecord & { type: string }]>
}

/** The features of the computer and of the application itself. */
export interface DesktopApi {
  readonly version: number
  readonly surface: 'main' | 'quick'
  capture: Ask<typeof DESKTOP_IPC.capture, [options?: Partial<CaptureOptions>]>
  readonly meeting: {
    setRecording: Ask<typeof DESKTOP_IPC.meetingSetRecording, [recording: boolean]>
    /** Exists only on Windows. */
    systemAudio?: Ask<typeof DESKTOP_IPC.meetingSystemAudio>
  }
  readonly quick: {
    open: Ask<typeof DESKTOP_IPC.quickOpen, [options?: Partial<QuickOpenRequest>]>
    hide: Ask<typeof DESKTOP_IPC.quickHide>
    continueInMain: Ask<typeof DESKTOP_IPC.quickContinue, [path: string]>
    takePending: Ask<typeof DESKTOP_IPC.quickTakePending>
  }
  openWindow: Ask<typeof DESKTOP_IPC.openWindow, [path?: string]>
  setBadge(count: number): void
  readonly settings: {
    get: Ask<typeof DESKTOP_IPC.settingsGet>
    set: Ask<typeof DESKTOP_IPC.settingsSet, [patch: DesktopPatch]>
  }
  checkForUpdates: Ask<typeof DESKTOP_IPC.checkUpdates>
  installUpdate: Ask<typeof DESKTOP_IPC.installUpdate>
  info: Ask<typeof DESKTOP_IPC.info>
  manageTrustedFolders: Ask<typeof DESKTOP_IPC.trustedOpen>
  openSetup: Ask<typeof DESKTOP_IPC.openSetup, [step: SetupStep]>
  setQuietHours: Ask<typeof DESKTOP_IPC.setQuietHours, [state: QuietHours]>
  setActivity: Ask<typeof DESKTOP_IPC.setActivity, [list: readonly JsonRecord[]]>
  setPinned: Ask<typeof DESKTOP_IPC.setPinned, [list: readonly JsonRecord[]]>
  readonly kivoBot: {
    setState: Ask<typeof DESKTOP_IPC.kivoBotSetState, [state: KivoBotState]>
    pcStatus: Ask<typeof DESKTOP_IPC.kivoBotPcStatus>
    pcPair: Ask<typeof DESKTOP_IPC.kivoBotPcPair>
    pcUnlink: Ask<typeof DESKTOP_IPC.kivoBotPcUnlink>
  }
  /** Exists only in main windows. */
  readonly titleBar?: {
    readonly version: number
    set(declaration: object | null): void
    onAction: Listen<[action: TitleAction]>
  }
}

export interface KivoAI {
  readonly isNative: true
  readonly platform: 'desktop'
  readonly shell: string
  readonly os: string
  readonly version: string
  readonly appVersion: string
  readonly capabilities: readonly string[]
  openExternal(address: string): void
  openAuthSession: Ask<typeof SITE.authSession, [address: string]>
  setBadge(count: number): void
  appHydrated(): void
  readonly code: CodeApi
  readonly desktop: DesktopApi
}
