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

/** The main window under a Code page. */
export interface PanelWindow {
  /** The platform's window, by which this one is known. */
  readonly win: object
  readonly closed: boolean
  readonly focused: boolean
  /** It is on the screen, if only behind others. */
  readonly shown: boolean
  /** A question to the person lies over the panels. */
  readonly approvalShown: boolean
  /** Where the site stands in the window, and how far it is zoomed; nothing when its page is gone. */
  site(): { readonly area: Rect; readonly zoom: number } | undefined
  /** Calls back whenever the window gets another size or the page another zoom. */
  onLayout(callback: () => void): void
  onFocus(callback: () => void): void
  /** Gives the keyboard back to the page, or to the question over it. */
  focusContent(): void
}

/** What a panel's page tells while it lives. */
export interface PageListeners {
  onInput(input: ViewInput & { readonly y?: number }): void
  /** True keeps the key from the page. */
  onKey(press: KeyPress): boolean
  onBlur(): void
  onCrash(reason: string): void
  /** It shows something else than a page of the panels. */
  onAstray(): void
}

/** The native view of a panel, already laid over the site but not shown. */
export interface PanelPage extends TrackedView {
  readonly gone: boolean
  readonly focused: boolean
  readonly zoom: number
  load(kind: PanelKind, query: Readonly<Record<string, string>>): void
  send(event: PanelViewEvent): void
  setBackground(color: string): void
  setRadius(pixels: number): void
  setZoom(factor: number): void
  /** Hidden without a place. */
  place(bounds: Rect | null): void
  focus(): void
  close(): void
}

/** A process of our own that works beside this one. */
export interface WorkerProcess {
  post(job: object): void
  onMessage(listener: (message: unknown) => void): void
  /** Once, however it ended. */
  onExit(listener: () => void): void
  kill(): void
}

export interface CodePanelsDeps extends WorkspaceDeps {
  readonly lang: Lang
  readonly dataFolder: string
  /** The resources folder of an installation; nothing during development. */
  readonly resourcesPath: string | undefined
  readonly appPath?: string
  readonly appVersion: string
  /** Pages tell a test how far they are. */
  readonly testHooks: boolean
  /** The file of the person's own instructions, as the agent would read it now. */
  personalInstructions(): string
  windowOfSite(owner: number): PanelWindow | undefined
  createPage(window: PanelWindow, kind: PanelKind, background: string, listeners: PageListeners): PanelPage
  /** Follows a site page: whether it still shows the Code page, and its end. False when it is gone already. */
  watchSite(owner: number, listeners: { onLeftCode(): void; onGone(): void }): boolean
  readonly agents: Pick<OpenConnections, 'viewFolder' | 'cliOf'>
  /** The agents that do not run, since nobody trusts their folder yet. */
  readonly waiting: Pick<WaitingConnections, 'requestTrust'>
  readonly folderChanges: Pick<FolderChanges, 'addFolder'>
  readonly trust: Pick<FolderTrust, 'isTrusted'>
  trustWorktree(folder: string): void
  /** Those of the site's pages; the panels have their own. */
  readonly gestures: Pick<Gestures, 'lastKeyAt'>
  /** They lie in the same windows: a panel that hides, moves or closes may have covered one. */
  readonly previews: Pick<PreviewManager, 'rearmHost'>
  sendToSite(owner: number, channel: string, payload: unknown): void
  colors(): Palette
  /** Whether the system reports a screen reader. */
  screenReader(): boolean
  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  readonly platform: Pick<Platform, 'openExternal'>
  /** Starts a process for one search, or throws. */
  startSearch(): WorkerProcess
  /** Starts the process that counts changed lines, or throws. */
  startReview(): WorkerProcess
}

/** A confirmation that was asked of a view and not yet given. */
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
  /** Where the page wants it, in pixels of the page. */
  rect: Rect | null
  /** Hidden since the page left the Code page without a reload. */
  parked: boolean
  ready: boolean
  /** What waits until the page is ready. */
  outbox: PanelViewEvent[]
  closed: boolean
  /** Where it is shown in the window; null while it is hidden. */
  bounds: Rect | null
  /** Where it would be shown if nothing covered it. */
  want: Rect | null
  radius: number
  shownRadius: number
  /** Views that were placed later win where two overlap. */
  placedAt: number
  /** When it last appeared, moved or was uncovered. */
  shownAt: number
  droppedAt: number | null
  /** The person clicked into it, and the keyboard has not left since. */
  keyClaim: boolean
  lastClickAt: number
  pageFocusAt: number
  usedGestureAt: number
  confirm: PendingConfirm | null
  claimHintAt: number
}

/** What the panels of one agent connection share. */
export interface PanelConn {
  connId: string
  readonly owner: number
  readonly folder: string
  readonly ws: Workspace
  readonly git: GitService
  /** Its open views, in the order in which they were made. */
  readonly views: PanelView[]
  /** The view of a kind that gets what concerns one of them. */
  readonly current: Partial<Record<PanelKind, PanelView>>
  /** When a git view last asked for a commit message; 0 without an open request. */
  commitRequestAt: number
  pendingOpens: OpenFile[]
  /** In this view the person made the last file that waits for an editor. */
  pendingWriter: PanelView | null
  pendingReveal: string | null
  pendingTerminals: number
  pendingScope: string | null
  lastGitKey: string
  gitTimer: NodeJS.Timeout | undefined
  stopWatching: () => void
  trusted: boolean
  /** The Code page opened the person's own instructions here. */
  personalOpen: boolean
  /**
   * Its agent or its page crashed. The person's shells and the files to review stay here until the page opens the folder
   * again.
   */
  isLeft: boolean
}

const MAX_OUTBOX = 500
const GIT_REFRESH_MS = 400

/** Two spellings of one folder have one key. */
export function folderKey(folder: string): string {
  return folderKeyOn(folder, process.platform)
}

/** What all parts of the panel host share, and how they reach the pages. */
export class PanelHost {
  readonly deps: CodePanelsDeps
  readonly views = new Map<string, PanelView>()
  readonly conns = new Map<string, PanelConn>()
  /** Editors that are closed and may still say what was typed last, by their page. */
  readonly leaving = new Map<number, { readonly view: PanelView; readonly folder: string }>()
  /** What each Code page said that it understands. */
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

  /** Tells the editors of every connection that works on this folder: two windows may show the same file. */
  toEditorsOf(ws: Workspace, event: PanelViewEvent): void {
    for (const conn of this.conns.values()) if (conn.ws === ws) this.toKinds(conn.connId, ['editor'], event)
  }

  /** Tells the Code page of a connection. What only newer pages understand reaches those alone that said so. */
  toPage({ connId, owner }: { connId: string; owner: number }, event: PageEvent): void {
    const declared = DECLARED_EVENTS[event.type]
    if (declared && !this.accepts.get(owner)?.has(declared)) return
    this.deps.sendToSite(owner, CODE_PANELS_IPC.event, { ...event, connId })
  }

  /** Has the views that show something of git's read it again, once for whatever happens within a moment. */
  scheduleGit(conn: PanelConn): void {
    conn.gitTimer ??= setTimeout(() => {
      conn.gitTimer = undefined
      for (const kind of ['git', 'explorer', 'editor'] as const)
        this.toKinds(conn.connId, [kind], { type: 'git-changed' })
    }, GIT_REFRESH_MS)
  }
}

/** A `PanelEvent` without its connection, which is known where it is sent. */
type PageEvent = PanelEvent extends infer Event ? (Event extends unknown ? Omit<Event, 'connId'> : never) : never

const MAX_PAGE_TEXT = 256

/** A text from git or the disk, as the Code page gets it. */
export function pageText(text: string): string {
  return visible(text).text.slice(0, MAX_PAGE_TEXT)
}
