import { isFiniteNumber } from '../../shared/core/payload.ts'
import { isTerminalReport } from '../../shared/panels/readers.ts'
import type { TerminalInfo, TerminalList } from '../../shared/panels/terminal.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { PanelHost, PanelView } from './host.ts'
import { Terminals } from './terminals.ts'

/** A shell waits while more characters than that are on their way to the eyes of the person. */
const MAX_UNDRAWN = 1024 * 1024
/** And goes on at so many. */
const FEW_UNDRAWN = MAX_UNDRAWN / 2
/** A view that draws nothing for so long is not looked at, whatever the window says. */
const STALLED_MS = 2000
const LOOK_AGAIN_MS = 100
const CLAIM_HINT_MS = 1500

/** How far a view is with one terminal. */
interface Showing {
  /** Sent and not yet drawn, in characters. */
  undrawn: number
  /** It gets nothing more until it has caught up; then it starts again from the replay. */
  behind: boolean
  /** When it last drew something, or began to have too much to draw. */
  movedAt: number
}

/** What links the shells to the views that show them: who sees what, how fast it may come, and who may type. */
export class PanelTerminals {
  readonly #host: PanelHost
  readonly #terminals: Terminals
  readonly #showings = new WeakMap<PanelView, Map<string, Showing>>()
  /** The shells that wait, each with the timer that looks whether they still must. */
  readonly #held = new Map<string, NodeJS.Timeout>()

  constructor(host: PanelHost) {
    const { resourcesPath, appPath, appVersion } = host.deps
    this.#host = host
    this.#terminals = new Terminals({
      resourcesPath,
      ...(appPath !== undefined && { appPath }),
      appVersion,
      onData: (connId, id, data) => {
        for (const [view, showing] of this.#viewsOf(connId, id)) this.#send(view, showing, id, data)
        this.#settle(connId, id)
      },
      onExit: (connId, id, code) => {
        for (const [view] of this.#viewsOf(connId, id)) host.toView(view, { type: 'pty-exit', id, code })
      },
    })
  }

  /** The open views that show a terminal. */
  #viewsOf(connId: string, id: string): [PanelView, Showing][] {
    return (this.#host.conns.get(connId)?.views ?? []).flatMap((view) => {
      const showing = this.#showings.get(view)?.get(id)
      return showing ? [[view, showing]] : []
    })
  }

  #show(view: PanelView, id: string, undrawn: number): void {
    const showings = this.#showings.get(view) ?? new Map<string, Showing>()
    this.#showings.set(view, showings.set(id, { undrawn, behind: false, movedAt: steadyNow() }))
  }

  #send(view: PanelView, showing: Showing, id: string, data: string): void {
    if (showing.behind) return
    if (showing.undrawn <= MAX_UNDRAWN) showing.movedAt = steadyNow()
    showing.undrawn += data.length
    // Only so many events wait for a page that is not ready yet, but one can hold much.
    const at = view.ready ? -1 : view.outbox.findIndex((event) => event.type === 'pty-data' && event.id === id)
    const waiting = view.outbox[at]
    if (waiting?.type === 'pty-data') view.outbox[at] = { ...waiting, data: waiting.data + data }
    else this.#host.toView(view, { type: 'pty-data', id, data })
  }

  /** Has the shell wait for those who look at it, and for nobody else. */
  #settle(connId: string, id: string): void {
    const timer = this.#held.get(id)
    const limit = timer ? FEW_UNDRAWN : MAX_UNDRAWN
    let isFull = false
    for (const [view, showing] of this.#viewsOf(connId, id)) {
      if (showing.behind || showing.undrawn <= limit) continue
      const isSeen = view.bounds !== null && view.window.shown
      if (isSeen && steadyNow() - showing.movedAt < STALLED_MS) isFull = true
      else if (showing.undrawn > MAX_UNDRAWN) showing.behind = true
    }
    const waits = isFull && this.#terminals.isRunning(connId, id)
    if (waits === (timer !== undefined)) return
    this.#terminals.hold(connId, id, waits)
    clearInterval(timer)
    if (waits)
      this.#held.set(
        id,
        setInterval(() => this.#settle(connId, id), LOOK_AGAIN_MS),
      )
    else this.#held.delete(id)
  }

  /** The page has drawn so many more characters. */
  onDrawn(view: PanelView, id: unknown, length: unknown): void {
    const showing = typeof id === 'string' ? this.#showings.get(view)?.get(id) : undefined
    if (typeof id !== 'string' || !showing || !isFiniteNumber(length) || length <= 0) return
    showing.undrawn = Math.max(0, showing.undrawn - length)
    showing.movedAt = steadyNow()
    if (showing.behind && showing.undrawn <= FEW_UNDRAWN) {
      const data = this.#terminals.replay(view.connId, id)
      showing.undrawn += data.length
      showing.behind = false
      this.#host.toView(view, { type: 'pty-replay', id, data })
    }
    this.#settle(view.connId, id)
  }

  /** All terminals of the view's connection, as they are now: from here on it gets what comes after that. */
  list(view: PanelView): Omit<TerminalList, 'trusted'> {
    const availability = this.#terminals.available()
    this.#showings.delete(view)
    const terminals = this.#terminals.listWithReplay(view.connId)
    for (const { id, replay } of terminals) this.#show(view, id, replay.length)
    return { available: availability.ok, message: availability.ok ? '' : availability.message, terminals }
  }

  create(view: PanelView, folder: string, cols: unknown, rows: unknown): TerminalInfo {
    const terminal = this.#terminals.create(view.connId, folder, cols, rows)
    this.#show(view, terminal.id, 0)
    return terminal
  }

  /** Takes what is typed where the person clicked, and what the emulator answers by itself. */
  type(view: PanelView, id: unknown, data: unknown): void {
    const isTyped = view.keyClaim && view.bounds !== null
    if (isTyped || isTerminalReport(data)) {
      this.#terminals.write(view.connId, id, data)
      return
    }
    if (steadyNow() - view.claimHintAt <= CLAIM_HINT_MS) return
    view.claimHintAt = steadyNow()
    this.#host.toView(view, { type: 'claim-needed' })
  }

  resize(view: PanelView, id: unknown, cols: unknown, rows: unknown): void {
    this.#terminals.resize(view.connId, id, cols, rows)
  }

  close(view: PanelView, id: unknown): void {
    this.#terminals.close(view.connId, id)
    if (typeof id === 'string') this.#settle(view.connId, id)
  }

  closeConn(connId: string): void {
    this.#terminals.closeConn(connId)
  }

  /** Gives the shells of a connection without views to another one. */
  move(from: string, to: string): void {
    // A shell may still wait for a view that is gone.
    for (const { id } of this.#terminals.list(from)) this.#settle(from, id)
    this.#terminals.move(from, to)
  }

  liveIn(connId: string): number {
    return this.#terminals.list(connId).filter(({ exited }) => !exited).length
  }

  /** How many shells run for a page. */
  live(owner: number): number {
    return this.#host.connsOf(owner).reduce((sum, { connId }) => sum + this.liveIn(connId), 0)
  }

  ended(): Promise<void> {
    return this.#terminals.ended()
  }

  killNow(): void {
    this.#terminals.killNow()
  }
}
