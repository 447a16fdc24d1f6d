import { folderKey as folderKeyOn } from '../../shared/agent/codeFolders.ts'
import { visible } from '../../shared/approvals/visible.ts'
import { CODE_PANELS_IPC } from '../../shared/panels/channels.ts'
import { GESTURE_WINDOW_MS, type PageAccepts, PanelError, type PanelKind } from '../../shared/panels/contract.ts'
import { DECLARED_EVENTS, type OpenFile, type PanelEvent, type PanelViewEvent } from '../../shared/panels/events.ts'
import type { Rect } from '../../shared/panels/readers.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { KeyPress } from '../../shared/windows/keys.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import type { FolderChanges } from '../agent/folderChanges.ts'
import type { OpenConnections } from '../agent/openConnections.ts'
import type { WaitingConnections } from '../agent/waiting.ts'
import { Gestures, type TrackedView, type ViewInput } from '../core/gestures.ts'
import type { PreviewManager } from '../previews/manager.ts'
import type { Platform } from '../system/platform.ts'
import type { FolderTrust } from '../trust/folderTrust.ts'
import type { GitService } from './git.ts'
import type { Workspace, WorkspaceDeps } from './workspace.ts'

/** The main window that shows a Code page. */
export interface PanelWindow {
  /** The platform's window object, which identifies this window. */
  readonly win: object
  readonly closed: boolean
  readonly focused: boolean
  /** True while the window is on the screen, even behind other windows. */
  readonly shown: boolean
  /** True while a question for the person covers the panels. */
  readonly approvalShown: boolean
  /** Returns the page's area in the window and its zoom factor, or undefined if the page is closed. */
  site(): { readonly area: Rect; readonly zoom: number } | undefined
  /** Calls the callback whenever the size of the window or the zoom of the page changes. */
  onLayout(callback: () => void): void
  onFocus(callback: () => void): void
  /** Moves the focus to the page, or to the question that covers it. */
  focusContent(): void
}

/** The events of a panel's page. */
export interface PageListeners {
  onInput(input: ViewInput & { readonly y?: number }): void
  /** Returns true if the panel's page must not get the key. */
  onKey(press: KeyPress): boolean
  onBlur(): void
  onCrash(reason: string): void
  /** Called when the view has loaded a document that isn't a panel page. */
  onAstray(): void
}

/** The native view of a panel above the site's page. It stays hidden until `place` gives it bounds. */
export interface PanelPage extends TrackedView {
  readonly gone: boolean
  readonly focused: boolean
  readonly zoom: number
  load(kind: PanelKind, query: Readonly<Record<string, string>>): void
  send(event: PanelViewEvent): void
  setBackground(color: string): void
  setRadius(pixels: number): void
  setZoom(factor: number): void
  /** Moves and shows the view, or hides it if `bounds` is null. */
  place(bounds: Rect | null): void
  focus(): void
  close(): void
}

/** A worker process of the application. */
export interface WorkerProcess {
  post(job: object): void
  onMessage(listener: (message: unknown) => void): void
  /** Calls the listener once, when the process exits for any reason. */
  onExit(listener: () => void): void
  kill(): void
}

export interface CodePanelsDeps extends WorkspaceDeps {
  readonly lang: Lang
  readonly dataFolder: string
  /** The resources folder of an installed application; undefined during development. */
  readonly resourcesPath: string | undefined
  readonly appPath?: string
  readonly appVersion: string
  /** True when the panel pages report their progress to a test. */
  readonly testHooks: boolean
  /** Returns the path of the file from which the agent reads the person's own instructions. */
  personalInstructions(): string
  windowOfSite(owner: number): PanelWindow | undefined
  createPage(window: PanelWindow, kind: PanelKind, background: string, listeners: PageListeners): PanelPage
  /** Reports when a site page leaves the Code page and when it is closed. Returns false if it is closed already. */
  watchSite(owner: number, listeners: { onLeftCode(): void; onGone(): void }): boolean
  readonly agents: Pick<OpenConnections, 'viewFolder' | 'cliOf'>
  /** The connections whose agents start only when the person trusts the folder. */
  readonly waiting: Pick<WaitingConnections, 'requestTrust'>
  readonly folderChanges: Pick<FolderChanges, 'addFolder'>
  readonly trust: Pick<FolderTrust, 'isTrusted'>
  trustWorktree(folder: string): void
  /** The person's input in the site's pages. `PanelHost.gestures` has the input in the panels. */
  readonly gestures: Pick<Gestures, 'lastKeyAt'>
  /**
   * The previews in the same windows. They ignore clicks for a moment after a panel above them hides, moves or closes.
   */
  readonly previews: Pick<PreviewManager, 'rearmHost'>
  sendToSite(owner: number, channel: string, payload: unknown): void
  colors(): Palette
  /** Returns true when the system reports a screen reader. */
  screenReader(): boolean
  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  readonly platform: Pick<Platform, 'openExternal'>
  /** Starts a worker process for one search. Throws if that fails. */
  startSearch(): WorkerProcess
  /** Starts the worker process that counts changed lines. Throws if that fails. */
  startReview(): WorkerProcess
}

/** A confirmation that a view requested and the person has not given yet. */
interface PendingConfirm {
  readonly key: string
  readonly askedAt: number
}

export interface PanelView {
  readonly id: string
  readonly kind: PanelKind
  readonly connId: string
  readonly owner: number
  readonly window: PanelWindow
  readonly page: PanelPage
  /** The place that the site's page requested, in pixels of that page. */
  rect: Rect | null
  /** True when the view is hidden because the site's page left the Code page without a reload. */
  parked: boolean
  ready: boolean
  /** The events that are queued until the view's page is ready. */
  outbox: PanelViewEvent[]
  closed: boolean
  /** The view's place in the window; null while it is hidden. */
  bounds: Rect | null
  /** The place that the view would have if no other view covered it; null if it must stay hidden. */
  want: Rect | null
  radius: number
  shownRadius: number
  /** The number of the view's last placement. When views overlap, the one that was placed last is shown. */
  placedAt: number
  /** When the view last appeared, moved or was uncovered. */
  shownAt: number
  /** When the view last ignored an input because it came too soon after `shownAt`. */
  droppedAt: number | null
  /** True after the person clicked in the view, until the focus moves elsewhere or the view moves. */
  keyClaim: boolean
  lastClickAt: number
  /** When the site's page last moved the focus into the view. */
  pageFocusAt: number
  /** When an operation last used an input in the view. */
  usedGestureAt: number
  confirm: PendingConfirm | null
  /** When the terminal last told the person to click in it before typing. */
  claimHintAt: number
}

/** The state that the panels of one agent connection share. */
export interface PanelConn {
  connId: string
  readonly owner: number
  readonly folder: string
  readonly ws: Workspace
  readonly git: GitService
  /** The connection's open views, in the order of their creation. */
  readonly views: PanelView[]
  /** For each kind, the view that handles requests for a single view, such as opening a file. */
  readonly current: Partial<Record<PanelKind, PanelView>>
  /** When a git view last requested a commit message; 0 when no request is pending. */
  commitRequestAt: number
  pendingOpens: OpenFile[]
  /** The view in which the person created a file before there was an editor. The next editor takes over its focus. */
  pendingWriter: PanelView | null
  pendingReveal: string | null
  /** How many new terminals the next terminal view must open. */
  pendingTerminals: number
  /** The folder filter for the next search view. */
  pendingScope: string | null
  /** The branch and the number of changed files that the page got last. */
  lastGitKey: string
  gitTimer: NodeJS.Timeout | undefined
  stopWatching: () => void
  trusted: boolean
  /** True after the Code page opened the person's own instructions for this connection. */
  personalOpen: boolean
  /**
   * True after the agent or its page crashed. Terminals and reviews then wait until the page opens the folder again.
   */
  isLeft: boolean
}

export const MAX_OUTBOX = 500
const GIT_REFRESH_MS = 400

/** Returns the same key for all spellings of a folder's path. */
export function folderKey(folder: string): string {
  return folderKeyOn(folder, process.platform)
}

/** The state that all parts of the panel host share, and the methods that send events to the pages. */
export class PanelHost {
  readonly deps: CodePanelsDeps
  readonly views = new Map<string, PanelView>()
  readonly conns = new Map<string, PanelConn>()
  /** The closed editors that may still send their last unsaved text, by the id of their panel page. */
  readonly leaving = new Map<number, { readonly view: PanelView; readonly folder: string }>()
  /** The optional features that each Code page supports, by owner. */
  readonly accepts = new Map<number, ReadonlySet<PageAccepts>>()
  readonly gestures = new Gestures(GESTURE_WINDOW_MS)

  constructor(deps: CodePanelsDeps) {
    this.deps = deps
  }

  viewsOf(owner: number): PanelView[] {
    return [...this.views.values()].filter((view) => view.owner === owner)
  }

  viewsIn(win: object): PanelView[] {
    return [...this.views.values()].filter((view) => view.window.win === win)
  }

  connsOf(owner: number): PanelConn[] {
    return [...this.conns.values()].filter((conn) => conn.owner === owner)
  }

  connOf(view: PanelView): PanelConn {
    const conn = this.conns.get(view.connId)
    if (!conn) throw new PanelError('Session arrêtée.')
    return conn
  }

  toView(view: PanelView, event: PanelViewEvent): void {
    if (view.closed || view.page.gone) return
    if (view.ready) view.page.send(event)
    else if (view.outbox.length < MAX_OUTBOX) view.outbox.push(event)
  }

  toKinds(connId: string, kinds: readonly PanelKind[], event: PanelViewEvent): void {
    for (const view of this.conns.get(connId)?.views ?? []) if (kinds.includes(view.kind)) this.toView(view, event)
  }

  /** Sends an event to all editors of a folder, because connections of two windows may show the same file. */
  toEditorsOf(ws: Workspace, event: PanelViewEvent): void {
    for (const conn of this.conns.values()) if (conn.ws === ws) this.toKinds(conn.connId, ['editor'], event)
  }

  /** Sends an event to the Code page of a connection. Some events only go to pages that declared support for them. */
  toPage({ connId, owner }: { connId: string; owner: number }, event: PageEvent): void {
    const declared = DECLARED_EVENTS[event.type]
    if (declared && !this.accepts.get(owner)?.has(declared)) return
    this.deps.sendToSite(owner, CODE_PANELS_IPC.event, { ...event, connId })
  }

  /** Notifies the views that git's state may have changed. Changes within a short time cause only one event. */
  scheduleGit(conn: PanelConn): void {
    conn.gitTimer ??= setTimeout(() => {
      conn.gitTimer = undefined
      for (const kind of ['git', 'explorer', 'editor'] as const)
        this.toKinds(conn.connId, [kind], { type: 'git-changed' })
    }, GIT_REFRESH_MS)
  }
}

/** A `PanelEvent` without `connId`, which `toPage` adds. */
type PageEvent = PanelEvent extends infer Event ? (Event extends unknown ? Omit<Event, 'connId'> : never) : never

const MAX_PAGE_TEXT = 256

/** Prepares a text from git or the disk for the Code page: shows hidden characters as codes and limits the length. */
export function pageText(text: string): string {
  return visible(text).text.slice(0, MAX_PAGE_TEXT)
}
