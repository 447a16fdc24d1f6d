import { PanelError, type PanelKind } from '../../shared/panels/contract.ts'
import type { OpenFile } from '../../shared/panels/events.ts'
import type { GitChanges } from '../../shared/panels/git.ts'
import { renamedPath } from '../../shared/panels/tabs.ts'
import type { FolderChange } from './diskChanges.ts'
import { GitService } from './git.ts'
import { folderKey, MAX_OUTBOX, type PanelConn, type PanelHost, type PanelView, pageText } from './host.ts'
import type { Reviews } from './reviews.ts'
import type { PanelTerminals } from './terminalViews.ts'
import { Workspace } from './workspace.ts'

/** How many files can wait while there is no editor. An editor that is starting takes more of them. */
const MAX_PENDING_OPENS = 20
const MAX_NAMED_PATHS = 2000

/** Manages the agent connections that have panels, and the workspaces that connections in the same folder share. */
export class PanelConnections {
  readonly #host: PanelHost
  readonly #reviews: Reviews
  readonly #terminals: PanelTerminals
  readonly #workspaces = new Map<string, Workspace>()

  constructor(host: PanelHost, reviews: Reviews, terminals: PanelTerminals) {
    this.#host = host
    this.#reviews = reviews
    this.#terminals = terminals
  }

  /**
   * Returns the panel record of a connection, created on first use. Throws if the connection has ended or belongs to
   * another page.
   */
  of(owner: number, connId: string): PanelConn {
    const known = this.#host.conns.get(connId)
    // A connection that has crashed is only kept for the next one in its folder. `viewFolder` returns null for it.
    if (known && !known.isLeft) {
      if (known.owner === owner) return known
      throw new PanelError('Session inconnue.')
    }
    const folder = this.#host.deps.agents.viewFolder(owner, connId)
    if (folder === null) {
      throw new PanelError('Session inconnue : démarrez une session de Kivo CLI d’abord.')
    }
    const ws = this.#workspaceOf(folder)
    const conn: PanelConn = {
      connId,
      owner,
      folder,
      ws,
      git: new GitService(folder),
      views: [],
      current: {},
      commitRequestAt: 0,
      pendingOpens: [],
      pendingWriter: null,
      pendingReveal: null,
      pendingTerminals: 0,
      pendingScope: null,
      lastGitKey: '',
      gitTimer: undefined,
      stopWatching: () => {},
      trusted: this.#host.deps.trust.isTrusted(folder),
      personalOpen: false,
      isLeft: false,
    }
    conn.stopWatching = ws.changes.onChange((change) => this.#onChange(conn, change))
    this.#host.conns.set(connId, conn)
    for (const left of this.#leftIn(owner, folder)) this.#takeOver(left, connId)
    this.#reviews.begin(conn)
    return conn
  }

  #leftIn(owner: number, folder: string): PanelConn[] {
    const key = folderKey(folder)
    return this.#host.connsOf(owner).filter((conn) => conn.isLeft && folderKey(conn.folder) === key)
  }

  #takeOver(left: PanelConn, connId: string): void {
    this.#terminals.move(left.connId, connId)
    this.#reviews.changes.move(left.connId, connId)
    this.#end(left)
    // File reads in flight hold the old record. Its new id makes their results count for the new connection.
    left.connId = connId
  }

  /**
   * Gives the connection of a starting agent the terminals and file reviews that a crash left in its folder, so that
   * they are available before the page opens a panel.
   */
  resume(connId: string): void {
    for (const { owner, isLeft } of [...this.#host.conns.values()]) {
      const folder = isLeft ? this.#host.deps.agents.viewFolder(owner, connId) : null
      if (folder !== null && this.#leftIn(owner, folder).length > 0) this.of(owner, connId)
    }
  }

  /**
   * Keeps the record of a connection whose agent or page crashed, so that the page can continue later. The caller must
   * close the views first.
   */
  leave(conn: PanelConn): void {
    conn.isLeft = true
    this.#reviews.changes.agentEnded(conn.connId)
  }

  /** Closes the connection's terminals and removes its record. The caller must close the views first. */
  close(conn: PanelConn): void {
    this.#terminals.closeConn(conn.connId)
    this.#end(conn)
  }

  #workspaceOf(folder: string): Workspace {
    const key = folderKey(folder)
    let ws = this.#workspaces.get(key)
    if (!ws) {
      ws = new Workspace(folder, this.#host.deps)
      this.#workspaces.set(key, ws)
    }
    ws.refs += 1
    return ws
  }

  #end(conn: PanelConn): void {
    conn.stopWatching()
    clearTimeout(conn.gitTimer)
    conn.gitTimer = undefined
    this.#host.conns.delete(conn.connId)
    this.#reviews.end(conn.connId)
    conn.ws.refs -= 1
    if (conn.ws.refs > 0) return
    conn.ws.changes.dispose()
    this.#workspaces.delete(folderKey(conn.folder))
  }

  shutdown(): void {
    for (const ws of this.#workspaces.values()) ws.changes.dispose()
  }

  #onChange(conn: PanelConn, change: FolderChange): void {
    const { paths, all, git, trust } = change
    if (paths.size > 0 || all) {
      const named = all ? [] : [...paths].slice(0, MAX_NAMED_PATHS)
      this.#host.toKinds(conn.connId, ['explorer', 'editor'], { type: 'fs-change', paths: named, all })
      this.#reviews.onFolderChange(conn, change)
    }
    if (trust || all) conn.git.forgetRepo()
    // A command in a shell that a crash left may have changed the repository, and that must not end the shell.
    if ((trust || all) && !conn.isLeft) this.recheckTrust(conn)
    if (git) this.#host.scheduleGit(conn)
  }

  recheckTrust(conn: PanelConn): void {
    const trusted = this.#host.deps.trust.isTrusted(conn.folder)
    if (trusted === conn.trusted) return
    conn.trusted = trusted
    if (conn.isLeft) {
      this.close(conn)
      return
    }
    this.#reviews.begin(conn)
    this.#reviews.schedule(conn.connId)
    for (const view of conn.views) this.#host.toView(view, { type: 'trust', trusted })
    if (trusted) this.#host.scheduleGit(conn)
  }

  /** Opens a file in the connection's editor, or queues it until an editor is ready. The last file comes to the front. */
  openInEditor(conn: PanelConn, file: OpenFile): void {
    const editor = conn.current.editor
    if (editor?.ready) this.#host.toView(editor, { type: 'open-file', ...file })
    else if (conn.pendingOpens.length < (editor ? MAX_OUTBOX : MAX_PENDING_OPENS)) conn.pendingOpens.push(file)
    this.#host.toPage(conn, { type: 'opened', path: file.path })
  }

  /**
   * Moves the focus from the view `from` to the editor, unless `from` has lost the focus. Without an editor, the move
   * waits until one is ready.
   */
  writeNext(conn: PanelConn, from: PanelView | null): void {
    const editor = conn.current.editor
    conn.pendingWriter = editor ? null : from
    if (editor?.bounds && from && !from.closed && from.page.focused) editor.page.focus()
  }

  /** Renames the files that are queued for an editor, so that it opens them under their new names. */
  renamed(ws: Workspace, from: string, to: string): void {
    for (const conn of this.#host.conns.values()) {
      if (conn.ws !== ws) continue
      conn.pendingOpens = conn.pendingOpens.map((file) => ({ ...file, path: renamedPath(file.path, from, to) }))
    }
  }

  /** Selects a file in the connection's explorer, or in the next one that is ready. The last file counts. */
  revealInExplorer(conn: PanelConn, path: string): void {
    const explorer = conn.current.explorer
    if (explorer?.ready) this.#host.toView(explorer, { type: 'reveal', path })
    else conn.pendingReveal = path
  }

  /** Sends the branch and the number of changed files to the page, unless both are the same as last time. */
  gitEvent(conn: PanelConn, branch: string, { staged, unstaged, conflicts }: GitChanges): void {
    const changes = new Set([...staged, ...unstaged, ...conflicts].map(({ path }) => path)).size
    const key = `${changes} ${branch}`
    if (key === conn.lastGitKey) return
    conn.lastGitKey = key
    this.#host.toPage(conn, { type: 'git', branch: pageText(branch), changes })
  }

  /** Marks a view as ready, sends it the queued events in their order, and then the requests for a view of its kind. */
  onReady(view: PanelView): void {
    if (view.ready) return
    view.ready = true
    const waiting = view.outbox
    view.outbox = []
    for (const event of waiting) this.#host.toView(view, event)
    const conn = this.#host.connOf(view)
    const deliver: Partial<Record<PanelKind, () => void>> = {
      editor: () => {
        // The person may have gone back to another editor meanwhile. The files still open here, where they don't get in
        // the way of what the person types there. If the other editor is starting too, it opens them.
        const { editor } = conn.current
        if (editor !== view && !editor?.ready) return
        const opens = conn.pendingOpens
        conn.pendingOpens = []
        for (const file of opens) this.#host.toView(view, { type: 'open-file', ...file })
        this.writeNext(conn, conn.pendingWriter)
      },
      explorer: () => {
        if (conn.pendingReveal !== null) this.#host.toView(view, { type: 'reveal', path: conn.pendingReveal })
        conn.pendingReveal = null
      },
      terminal: () => {
        for (; conn.pendingTerminals > 0; conn.pendingTerminals--) this.#host.toView(view, { type: 'term-new' })
      },
    }
    deliver[view.kind]?.()
  }
}
