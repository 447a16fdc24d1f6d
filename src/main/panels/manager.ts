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
import { type CodePanelsDeps, type PanelConn, PanelHost, type PanelView } from './host.ts'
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

/** Every operation of the contract: one that nobody serves does not compile. */
const OPERATIONS: Required<OperationTable> = {
  ...viewOperations,
  ...fileOperations,
  ...gitOperations,
  ...searchOperations,
  ...reviewOperations,
  ...terminalOperations,
}

/** What the system says of a file, as the panels say it. */
const SYSTEM_FAILURES: Readonly<Partial<Record<string, string>>> = {
  EACCES: 'Accès refusé.',
  EPERM: 'Accès refusé.',
  ENOENT: 'Fichier introuvable.',
  EBUSY: 'Le fichier est utilisé par un autre programme.',
  ENOSPC: 'Le disque est plein.',
  EROFS: 'Ce disque est en lecture seule.',
}

/**
 * The code panels: native views that the Code page lays over itself, each with a page of the application that works on the
 * folder of one agent connection.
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

  // What the Code page asks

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

  /** Moves the keyboard into a view, unless the person types, is elsewhere, or a question waits for them. */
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

  /** Takes the message that the agent wrote, once, and only while somebody waits for it. */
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

  // What the panels' own pages ask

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

  /** What a terminal's page has for a shell. */
  ptyInput(page: number, sent: unknown): void {
    const view = this.#viewWith(page)
    const input = readMembers(sent)
    if (view?.kind === 'terminal' && input) this.#services.terminals.type(view, input.id, input.data)
  }

  // What the application tells

  /** What the Code page says to its agent. */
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

  /** `hasCrashed`: neither the person nor the page wanted it to end, so what the person runs beside the agent goes on. */
  connEnded(connId: string, hasCrashed = false): void {
    this.#services.searches.stopConn(connId)
    const conn = this.#host.conns.get(connId)
    if (!conn) return
    for (const view of [...conn.views]) this.#views.close(view, 'conn_ended')
    if (hasCrashed || conn.isLeft) this.#services.connections.leave(conn)
    else this.#services.connections.close(conn)
  }

  /** The page is over. One that crashed comes back: what the person ran beside it waits for it. */
  closeOwner(owner: number, hasCrashed = false): void {
    this.#views.closeOwner(owner)
    for (const conn of this.#host.connsOf(owner)) {
      if (hasCrashed) conn.isLeft = true
      else if (conn.isLeft) this.#services.connections.close(conn)
    }
  }

  /** What lay over that window's panels is gone. */
  rearmHost(win: object): void {
    this.#views.rearm(win)
  }

  /** Where that window shows panels now. */
  visibleRects(win: object): Rect[] {
    return this.#host.viewsIn(win).flatMap(({ bounds }) => bounds ?? [])
  }

  /** The files with text that was never saved, in the editors of that page or in all. It ends with the application. */
  unsavedFiles(owner?: number): string[] {
    const { unsaved } = this.#services
    if (owner === undefined) return unsaved.files()
    const folders = this.#host.connsOf(owner).map(({ folder }) => folder)
    return unsaved.files(folders, owner)
  }

  lastInputAt(owner: number, siteAt: number | null): number | null {
    return this.#services.input.lastInputAt(owner, siteAt)
  }

  /** How many shells would end with that page. */
  liveTerminals(owner: number): number {
    return this.#services.terminals.live(owner)
  }

  /** How many shells would end with that connection. */
  terminalsOf(connId: string): number {
    return this.#services.terminals.liveIn(connId)
  }

  /** Settles when nothing runs any more of the terminals that were closed. */
  terminalsEnded(): Promise<void> {
    return this.#services.terminals.ended()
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

/** The first of the folder's instruction files that exists; the usual one is made when it is first saved. */
async function folderInstructions({ ws }: PanelConn): Promise<string> {
  for (const name of FOLDER_INSTRUCTIONS) {
    try {
      if ((await stat(ws.resolve(name).abs)).isFile()) return name
    } catch {}
  }
  return FOLDER_INSTRUCTIONS[0]
}
