import { type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { readMembers } from '../../shared/core/payload.ts'
import {
  COMMIT_MESSAGE_WINDOW_MS,
  ConfirmNeeded,
  FOLDER_INSTRUCTIONS,
  PanelError,
  PERSONAL_INSTRUCTIONS,
} from '../../shared/panels/contract.ts'
import type { PanelReply } from '../../shared/panels/events.ts'
import { type MountRequest, type OpenFileOptions, type Rect, readCommitMessage } from '../../shared/panels/readers.ts'
import { log } from '../core/log.ts'
import { stat } from '../core/personFiles.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { PanelConnections } from './connections.ts'
import { fileOperations } from './fileOperations.ts'
import { gitOperations } from './gitOperations.ts'
import { type CodePanelsDeps, folderKey, type PanelConn, PanelHost, type PanelView } from './host.ts'
import { PanelInput } from './input.ts'
import { type OperationTable, type PanelServices, runOperation } from './operations.ts'
import { reviewOperations } from './reviewOperations.ts'
import { Reviews } from './reviews.ts'
import { Searches, searchOperations } from './searches.ts'
import { terminalOperations } from './terminalOperations.ts'
import { PanelTerminals } from './terminalViews.ts'
import { UnsavedTexts } from './unsavedTexts.ts'
import { viewOperations } from './viewOperations.ts'
import { ViewStates } from './viewState.ts'
import { PanelViews } from './views.ts'

/** The handlers of all panel operations. Their type makes the compiler report a missing one. */
const OPERATIONS: Required<OperationTable> = {
  ...viewOperations,
  ...fileOperations,
  ...gitOperations,
  ...searchOperations,
  ...reviewOperations,
  ...terminalOperations,
}

/** The messages that the panels show for errors of the file system. */
const SYSTEM_FAILURES: Readonly<Partial<Record<string, string>>> = {
  EACCES: 'Accès refusé.',
  EPERM: 'Accès refusé.',
  ENOENT: 'Fichier introuvable.',
  EBUSY: 'Le fichier est utilisé par un autre programme.',
  ENOSPC: 'Le disque est plein.',
  EROFS: 'Ce disque est en lecture seule.',
}

/**
 * Manages the code panels: native views above the Code page. Each of them loads a page of the application and works in
 * the folder of one agent connection.
 */
export class CodePanels {
  readonly #host: PanelHost
  readonly #services: PanelServices
  readonly #views: PanelViews

  constructor(deps: CodePanelsDeps) {
    const host = new PanelHost(deps)
    const input = new PanelInput(host)
    const reviews = new Reviews(host)
    const terminals = new PanelTerminals(host)
    const connections = new PanelConnections(host, reviews, terminals)
    this.#host = host
    this.#services = {
      host,
      input,
      connections,
      states: new ViewStates(deps.dataFolder),
      unsaved: new UnsavedTexts(),
      searches: new Searches(host),
      reviews,
      terminals,
    }
    this.#views = new PanelViews(host, input, connections)
  }

  // Requests of the Code page

  mount(owner: number, request: MountRequest): { panelId: string } {
    const takesReviews = () => this.#host.accepts.get(owner)?.has('review') === true
    const tookReviews = takesReviews()
    const view = this.#views.mount(owner, request)
    const conn = this.#host.connOf(view)
    const isFirst = conn.views.length === 1
    const news = takesReviews() !== tookReviews ? this.#host.connsOf(owner) : isFirst ? [conn] : []
    for (const { connId } of news) this.#services.reviews.schedule(connId, true)
    return { panelId: view.id }
  }

  #viewOf(owner: number, panelId: string): PanelView | undefined {
    const view = this.#host.views.get(panelId)
    return view?.owner === owner ? view : undefined
  }

  setBounds(owner: number, panelId: string, bounds: Rect, radius: number): void {
    const view = this.#viewOf(owner, panelId)
    if (view) this.#views.setBounds(view, bounds, radius)
  }

  /**
   * Moves the focus into a view, unless the person types, uses another window or has a question to answer. Terminals
   * never get the focus this way.
   */
  focus(owner: number, panelId: string): void {
    const view = this.#viewOf(owner, panelId)
    if (!view?.bounds || view.kind === 'terminal') return
    if (!view.window.focused || view.window.approvalShown || this.#services.input.isTyping(owner)) return
    view.pageFocusAt = steadyNow()
    this.#host.toView(view, { type: 'page-focus' })
    view.page.focus()
  }

  unmount(owner: number, panelId: string): void {
    const view = this.#viewOf(owner, panelId)
    if (view) this.#views.close(view, 'page')
  }

  openFile(owner: number, connId: string, path: string, options: OpenFileOptions): void {
    const conn = this.#services.connections.of(owner, connId)
    const file = conn.ws.rel(path)
    if (file === '') throw new PanelError('Ce n’est pas un fichier.')
    this.#services.connections.openInEditor(conn, { path: file, ...options })
  }

  reveal(owner: number, connId: string, path: string): void {
    const conn = this.#services.connections.of(owner, connId)
    this.#services.connections.revealInExplorer(conn, conn.ws.rel(path))
  }

  newTerminal(owner: number, connId: string): { panelId: string } {
    const conn = this.#services.connections.of(owner, connId)
    const terminal = conn.current.terminal
    if (terminal) {
      this.#host.toView(terminal, { type: 'term-new' })
      return { panelId: terminal.id }
    }
    const nowhere = { x: 0, y: 0, width: 0, height: 0 }
    const panel = this.mount(owner, { connId, kind: 'terminal', bounds: nowhere, radius: 0 })
    conn.pendingTerminals += 1
    return panel
  }

  /** Shows a commit message that the agent wrote, if a git view has requested one and has not got it yet. */
  setCommitMessage(owner: number, connId: string, sent: unknown): void {
    const conn = this.#host.conns.get(connId)
    if (conn?.owner !== owner || steadyNow() - conn.commitRequestAt >= COMMIT_MESSAGE_WINDOW_MS) return
    const text = readCommitMessage(sent)
    if (!text) return
    conn.commitRequestAt = 0
    this.#host.toKinds(connId, ['git'], { type: 'commit-message', text })
  }

  /** Opens the instructions that the agent reads: the person's own, or those of the folder. */
  async openInstructions(owner: number, connId: string, scope: unknown): Promise<void> {
    const conn = this.#services.connections.of(owner, connId)
    if (scope === 'personal') conn.personalOpen = true
    const path = scope === 'personal' ? PERSONAL_INSTRUCTIONS : await folderInstructions(conn)
    this.#services.connections.openInEditor(conn, { path, create: true })
  }

  // Requests of the panels' pages

  #viewWith(page: number): PanelView | undefined {
    for (const view of this.#host.views.values()) if (view.page.id === page) return view
    return undefined
  }

  async call(page: number, request: unknown): Promise<PanelReply> {
    const { op, args } = recordOf(request)
    const left = this.#host.leaving.get(page)
    const view = left?.view ?? this.#viewWith(page)
    if (!view || (left && op !== 'setState')) return { ok: false, message: 'Demande refusée.' }
    try {
      if (left) return { ok: true, value: this.#services.unsaved.keep(left.folder, view, recordOf(args).state) }
      return { ok: true, value: await runOperation(this.#services, OPERATIONS, view, { op, args }) }
    } catch (error) {
      if (error instanceof ConfirmNeeded) return { ok: false, confirm: error.confirm, message: error.message }
      if (error instanceof PanelError) return { ok: false, message: error.message }
      const { code, message } = error as NodeJS.ErrnoException
      log.warn('panneaux : demande d’une vue en échec', view.kind, op, code ?? message)
      return { ok: false, message: SYSTEM_FAILURES[code ?? ''] ?? 'Une erreur est survenue.' }
    }
  }

  /** Passes input from a terminal's page to its shell. */
  ptyInput(page: number, sent: unknown): void {
    const view = this.#viewWith(page)
    const input = readMembers(sent)
    if (view?.kind === 'terminal' && input) this.#services.terminals.type(view, input.id, input.data)
  }

  // Events of the application

  /** Reads a message from the Code page to its agent, because it shows when the agent works and what it may change. */
  pageMessage(connId: string, message: JsonRecord): void {
    this.#services.reviews.changes.pageMessage(connId, message)
  }

  agentMessage(connId: string, message: JsonRecord): void {
    this.#services.reviews.changes.agentMessage(connId, message)
  }

  sessionStarted(connId: string): void {
    this.#services.connections.resume(connId)
    this.#host.toKinds(connId, ['git'], { type: 'git-changed' })
  }

  /**
   * Closes the panels of a connection that has ended. If `hasCrashed` is true, the agent ended by itself, and the
   * person's terminals keep running.
   */
  connEnded(connId: string, hasCrashed = false): void {
    this.#services.searches.stopConn(connId)
    const conn = this.#host.conns.get(connId)
    if (!conn) return
    for (const view of [...conn.views]) this.#views.close(view, 'conn_ended')
    if (hasCrashed || conn.isLeft) this.#services.connections.leave(conn)
    else this.#services.connections.close(conn)
  }

  /**
   * Closes the panels of a page that was closed or reloaded, or has crashed. A crashed page comes back, so its
   * terminals and the files to review are kept.
   */
  closeOwner(owner: number, hasCrashed = false): void {
    this.#views.closeOwner(owner)
    for (const conn of this.#host.connsOf(owner)) {
      if (hasCrashed) conn.isLeft = true
      else if (conn.isLeft) this.#services.connections.close(conn)
    }
  }

  /** Takes what the person had open in a folder, unsaved texts included, along to its new place. */
  folderMoved(from: string, to: string): void {
    const { states, unsaved } = this.#services
    states.folderMoved(from, to)
    unsaved.folderMoved(from, to)
    for (const [page, left] of this.#host.leaving) {
      if (folderKey(left.folder) === folderKey(from)) this.#host.leaving.set(page, { ...left, folder: to })
    }
  }

  /** Makes the panels of a window ignore clicks for a moment, because something that covered them has disappeared. */
  rearmHost(win: object): void {
    this.#views.rearm(win)
  }

  /** Returns where the window currently shows panels. */
  visibleRects(win: object): Rect[] {
    return this.#host.viewsIn(win).flatMap(({ bounds }) => bounds ?? [])
  }

  /**
   * Returns the files with unsaved text, which is lost when the application quits. With `owner`, only those that are
   * open in the editors of that page.
   */
  unsavedFiles(owner?: number): string[] {
    const { unsaved } = this.#services
    if (owner === undefined) return unsaved.files()
    const folders = this.#host.connsOf(owner).map(({ folder }) => folder)
    return unsaved.files(folders, owner)
  }

  lastInputAt(owner: number, siteAt: number | null): number | null {
    return this.#services.input.lastInputAt(owner, siteAt)
  }

  /** Returns how many shells would end with the page. */
  liveTerminals(owner: number): number {
    return this.#services.terminals.live(owner)
  }

  /** Returns how many shells run in the folder, for all pages. */
  terminalsIn(folder: string): number {
    const conns = [...this.#host.conns.values()].filter((conn) => folderKey(conn.folder) === folderKey(folder))
    return conns.reduce((sum, { connId }) => sum + this.#services.terminals.liveIn(connId), 0)
  }

  /** True while a shell runs, or while processes of a closed terminal still end. */
  get hasTerminals(): boolean {
    return this.#services.terminals.running
  }

  /** Closes all terminals. Resolves when their processes have ended or were killed. */
  endTerminals(): Promise<void> {
    return this.#services.terminals.endAll()
  }

  trustChanged(): void {
    for (const conn of [...this.#host.conns.values()]) this.#services.connections.recheckTrust(conn)
  }

  applyTheme(): void {
    this.#views.applyTheme()
  }

  screenReaderChanged(): void {
    const on = this.#host.deps.screenReader()
    for (const view of this.#host.views.values()) this.#host.toView(view, { type: 'screen-reader', on })
  }

  shutdown(): void {
    this.#services.states.save()
    this.#services.searches.stopAll()
    this.#services.reviews.stop()
    this.#services.terminals.killNow()
    this.#services.connections.shutdown()
  }
}

/**
 * Returns the first of the folder's instructions files that exists, or the default one, which the first save creates.
 */
async function folderInstructions({ ws }: PanelConn): Promise<string> {
  for (const name of FOLDER_INSTRUCTIONS) {
    try {
      if ((await stat(ws.resolve(name).abs)).isFile()) return name
    } catch {}
  }
  return FOLDER_INSTRUCTIONS[0]
}
