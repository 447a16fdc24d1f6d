import { isFiniteNumber } from '../../shared/core/payload.ts'
import { isTerminalReport } from '../../shared/panels/readers.ts'
import type { TerminalInfo, TerminalList } from '../../shared/panels/terminal.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { PanelHost, PanelView } from './host.ts'
import { Terminals } from './terminals.ts'

/** A shell's output is paused when a visible view has more than this number of characters to draw. */
const MAX_UNDRAWN = 1024 * 1024
/** A paused shell continues when the view has at most this number of characters to draw. */
const FEW_UNDRAWN = MAX_UNDRAWN / 2
/** A view that draws nothing for this long counts as hidden, even if its window is shown. */
const STALLED_MS = 2000
const LOOK_AGAIN_MS = 100
const CLAIM_HINT_MS = 1500

/** The state of one terminal in one view. */
interface Showing {
  /** How many characters were sent to the view and not drawn yet. */
  undrawn: number
  /** True when the view gets no output until it has drawn most of what it got. It then gets the replay instead. */
  behind: boolean
  /** When the view last drew something, or first had too much to draw. */
  movedAt: number
}

/**
 * Connects the shells with the views that show them. Limits the output to what the views can draw, and accepts typed
 * text only from a view that the person clicked in.
 */
export class PanelTerminals {
  readonly #host: PanelHost
  readonly #terminals: Terminals
  readonly #showings = new WeakMap<PanelView, Map<string, Showing>>()
  /** The paused shells, each with the timer that checks whether it can continue. */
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

  /** Returns the open views that show a terminal. */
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
    // The outbox of a view that isn't ready holds a limited number of events, so all output goes into a single one.
    const at = view.ready ? -1 : view.outbox.findIndex((event) => event.type === 'pty-data' && event.id === id)
    const waiting = view.outbox[at]
    if (waiting?.type === 'pty-data') view.outbox[at] = { ...waiting, data: waiting.data + data }
    else this.#host.toView(view, { type: 'pty-data', id, data })
  }

  /** Pauses a shell while a visible view can't draw its output fast enough. Hidden views don't pause it. */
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

  /** Records that the view has drawn `length` more characters, and continues a paused shell if possible. */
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

  /**
   * Returns the terminals of the view's connection with their latest output. From then on, the view gets new output.
   */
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

  /**
   * Passes text to a shell if the person clicked in the view, or if it is an automatic reply of the terminal emulator.
   */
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

  /** Moves the shells of a connection without views to another connection. */
  move(from: string, to: string): void {
    // A shell may still be paused because of a view that was closed.
    for (const { id } of this.#terminals.list(from)) this.#settle(from, id)
    this.#terminals.move(from, to)
  }

  liveIn(connId: string): number {
    return this.#terminals.list(connId).filter(({ exited }) => !exited).length
  }

  /** Returns how many shells run for a page. */
  live(owner: number): number {
    return this.#host.connsOf(owner).reduce((sum, { connId }) => sum + this.liveIn(connId), 0)
  }

  get running(): boolean {
    return this.#terminals.running
  }

  endAll(): Promise<void> {
    return this.#terminals.endAll()
  }

  killNow(): void {
    this.#terminals.killNow()
  }
}
