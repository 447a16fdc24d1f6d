/*
 * Holds the link to the service: it opens a socket, answers the challenge with a signature from
 * the saved key, and passes offer frames on once the service says it is ready. A start leads to a
 * connection attempt, then challenge, hello and ready, after which a heartbeat watches for
 * silence. A close ends in one of three ways: the key is forgotten, the client stops, or another
 * attempt is scheduled with a growing attempt count. The current socket is the shared state that
 * ties this together, because events and late signatures from a replaced socket are ignored.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { log } from '../core/log.ts'
import type { LinkedNode, NodeKeyStore } from './kivoBotKeys.ts'
import type { KivoBotOffers } from './kivoBotOffers.ts'
import {
  asksForPatience,
  backoffMs,
  challengeText,
  forgetsKey,
  HANDSHAKE_MS,
  HEARTBEAT_MS,
  helloMessage,
  isFatalClose,
  type NodeFrame,
  type NodeServerState,
  nodeUrl,
  readServerMessage,
  type ServerFrame,
  SILENT_MS,
} from './nodeMessages.ts'

/** A connection to the service. After `close`, `onClose` follows soon, even if the service doesn't answer. */
export interface NodeSocket {
  readonly isOpen: boolean
  send(text: string): void
  close(code: number, reason: string): void
}

export interface SocketListeners {
  onOpen(): void
  onMessage(data: unknown): void
  /** Called once. */
  onClose(code: number | undefined): void
}

export interface NodeClientDeps {
  readonly origin: string
  readonly appVersion: string
  readonly keys: Pick<NodeKeyStore, 'load' | 'sign' | 'clear'>
  readonly offers: Pick<KivoBotOffers, 'onOffer' | 'onCancel' | 'onGo' | 'onReady' | 'onHeard' | 'forget'>
  /** Opens a connection. Throws when it can't even be attempted. */
  openSocket(url: string, listeners: SocketListeners): NodeSocket
  /** Called when the service has accepted a new connection. */
  onReady(): void
  /**
   * Must tolerate repeated calls: unlinking triggers it once through `stop` and again after the
   * key is cleared.
   */
  onChange(): void
  random?(): number
}

export interface LinkStatus {
  readonly state: 'unlinked' | 'pairing' | 'linked'
  readonly nodeId: string | null
  readonly connected: boolean
}

const GOING = { code: 1000, reason: '' }
/** How long to wait before the connection is closed, so that the last message is sent. */
const UNLINK_MS = 150

/** Keeps a paired computer connected to the service, with one connection at a time. */
export class KivoBotNodeClient {
  readonly #deps: NodeClientDeps
  #socket: NodeSocket | undefined
  /**
   * True from an accepted `ready` frame until the connection ends, so an open socket alone is not
   * enough for `send`.
   */
  #ready = false
  #stopped = true
  #attempt = 0
  #lastHeard = 0
  /** True while the service wants this computer to wait before it connects again. */
  #mustWait = false
  #reconnect: NodeJS.Timeout | undefined
  #handshake: NodeJS.Timeout | undefined
  #heartbeat: NodeJS.Timeout | undefined
  #server: NodeServerState | undefined
  #status: 'pending' | 'active' | undefined

  constructor(deps: NodeClientDeps) {
    this.#deps = deps
  }

  /**
   * Reads the saved key on each call. A key that was paired with another origin counts as no link,
   * but it stays saved.
   */
  linked(): LinkedNode | undefined {
    const node = this.#deps.keys.load()
    return node?.origin === this.#deps.origin ? node : undefined
  }

  get server(): NodeServerState | undefined {
    return this.#server
  }

  status(): LinkStatus {
    const node = this.linked()
    if (!node) return { state: 'unlinked', nodeId: null, connected: false }
    // Before the service has reported a status, `#status` is undefined and counts as linked. A
    // paired computer that starts offline is therefore shown as linked but not connected.
    const state = this.#status === 'pending' ? 'pairing' : 'linked'
    return { state, nodeId: node.nodeId, connected: this.#ready }
  }

  /** Connects at once, unless there is a connection or the service wants this computer to wait. */
  nudge(): void {
    // Frequent calls must not interrupt an attempt that is in flight.
    if (!this.#socket && !this.#mustWait) this.start()
  }

  start(): void {
    // Returning before `#drop` leaves an existing connection untouched when nothing can replace
    // it.
    if (!this.linked() || !nodeUrl(this.#deps.origin)) return
    this.#drop()
    this.#stopped = false
    this.#attempt = 0
    this.#connect()
  }

  stop(): void {
    this.#stopped = true
    this.#drop()
    this.#deps.onChange()
  }

  /** Closes the connection and ignores its later events. */
  #drop(): void {
    this.#clearTimers()
    const socket = this.#socket
    // Cleared before the close, so that the socket's `onClose` no longer passes `isCurrent` and
    // can't schedule a new attempt.
    this.#socket = undefined
    this.#ready = false
    this.#mustWait = false
    if (socket) closeQuietly(socket, GOING)
  }

  #clearTimers(): void {
    clearTimeout(this.#reconnect)
    clearTimeout(this.#handshake)
    clearInterval(this.#heartbeat)
  }

  /**
   * True means that the socket took the text, not that the service received it. That is why the
   * offers keep a result until they hear an answer.
   */
  send(frame: NodeFrame): boolean {
    const socket = this.#socket
    return this.#ready && socket !== undefined && write(socket, frame)
  }

  /**
   * The frame must go out while the socket is still open, so the key is cleared last. It is
   * cleared even if the frame could not be sent.
   */
  async unlink(): Promise<void> {
    this.send({ t: 'unlink' })
    await wait(UNLINK_MS)
    this.stop()
    this.#forget()
    this.#deps.onChange()
  }

  #forget(): void {
    this.#deps.keys.clear()
    this.#status = undefined
    this.#server = undefined
  }

  #connect(): void {
    const url = nodeUrl(this.#deps.origin)
    // Checked again here because the reconnect timer may fire long after `start`, when the key may
    // be gone.
    if (this.#stopped || !url || !this.linked()) return
    this.#ready = false
    this.#mustWait = false
    let socket: NodeSocket
    const isCurrent = () => this.#socket === socket
    try {
      socket = this.#deps.openSocket(url, {
        onOpen: () => {
          if (!isCurrent()) return
          this.#lastHeard = Date.now()
          this.#deps.onChange()
        },
        onMessage: (data) => {
          if (!isCurrent()) return
          this.#lastHeard = Date.now()
          const frame = readServerMessage(data)
          if (frame) this.#hear(socket, frame)
        },
        onClose: (code) => {
          if (isCurrent()) this.#onClose(code)
        },
      })
    } catch (error) {
      log.warn('PC relié : connexion impossible', error)
      this.#connectLater()
      return
    }
    this.#socket = socket
    // Runs from the opening of the socket until `#onReady`, so it limits the connecting as well as
    // the challenge.
    this.#handshake = setTimeout(() => closeQuietly(socket, { code: 4408, reason: 'handshake' }), HANDSHAKE_MS).unref()
  }

  #hear(socket: NodeSocket, frame: ServerFrame): void {
    const { offers } = this.#deps
    if (!this.#ready) {
      if (frame.t === 'challenge') void this.#answerChallenge(socket, frame.nonce)
      if (frame.t === 'ready') this.#onReady(socket, frame)
      return
    }
    if (frame.t === 'state') {
      this.#server = frame.state
      this.#status = frame.state.node
      this.#deps.onChange()
    }
    if (frame.t === 'pong') offers.onHeard()
    // Offers that arrive while the pairing is pending are dropped. A `state` frame can make the
    // node active without a new connection.
    if (frame.t === 'offer' && this.#status === 'active') offers.onOffer(frame.offer)
    if (frame.t === 'cancel') offers.onCancel(frame.offerId)
    if (frame.t === 'go') offers.onGo(frame.offerId)
  }

  async #answerChallenge(socket: NodeSocket, nonce: string): Promise<void> {
    const { appVersion, keys } = this.#deps
    const node = this.linked()
    if (!node) return
    const sig = await keys.sign(challengeText(node.nodeId, nonce))
    // Signing takes time, and the nonce belongs to the socket that sent it. A signature that comes
    // too late must not reach or close a newer connection.
    if (this.#socket !== socket) return
    if (sig === undefined || !write(socket, helloMessage(node.nodeId, appVersion, sig))) closeQuietly(socket, GOING)
  }

  #onReady(socket: NodeSocket, { nodeId, status }: Extract<ServerFrame, { t: 'ready' }>): void {
    // Also closes the connection if the key was removed during the handshake, since `linked` then
    // returns nothing.
    if (nodeId !== this.linked()?.nodeId) {
      closeQuietly(socket, { code: 4400, reason: 'node' })
      return
    }
    this.#ready = true
    // Reset here and not when the socket opens, so that connections which open but fail the
    // handshake still raise the count.
    this.#attempt = 0
    this.#status = status
    clearTimeout(this.#handshake)
    clearInterval(this.#heartbeat)
    this.#heartbeat = setInterval(() => this.#beat(socket), HEARTBEAT_MS).unref()
    this.#deps.onChange()
    // Comes after `#ready` is set, because `send` would refuse a pending result before that.
    this.#deps.offers.onReady()
    this.#deps.onReady()
  }

  #beat(socket: NodeSocket): void {
    // If the system's clock was set back, the old time would hide a silence.
    this.#lastHeard = Math.min(this.#lastHeard, Date.now())
    // Silence is noticed on a beat, so the close can come up to one heartbeat interval after the
    // limit has passed.
    if (Date.now() - this.#lastHeard > SILENT_MS) closeQuietly(socket, { code: 4408, reason: 'silent' })
    else write(socket, { t: 'ping' })
  }

  #onClose(code: number | undefined): void {
    const { offers } = this.#deps
    this.#clearTimers()
    this.#socket = undefined
    this.#ready = false
    if (forgetsKey(code)) {
      this.#stopped = true
      this.#forget()
      log.info('PC relié : le serveur ne connaît plus ce PC', code)
      offers.forget()
      this.#deps.onChange()
      return
    }
    this.#deps.onChange()
    // A fatal close keeps the key, so a later `start` can connect again. After an ordinary close
    // the offers are kept as well.
    if (this.#stopped || isFatalClose(code)) {
      this.#stopped = true
      offers.forget()
    } else this.#connectLater(code)
  }

  #connectLater(code?: number): void {
    if (this.#stopped) return
    // The count is passed before it is raised: the first retry after a `ready` uses 0, the next
    // one 1.
    const ms = backoffMs(this.#attempt, this.#deps.random?.() ?? Math.random(), code)
    this.#attempt += 1
    // Blocks `nudge` until the next attempt begins, while a call to `start` still goes ahead at
    // once.
    this.#mustWait = asksForPatience(code)
    clearTimeout(this.#reconnect)
    this.#reconnect = setTimeout(() => this.#connect(), ms).unref()
  }
}

function write(socket: NodeSocket, frame: object): boolean {
  // A closing connection drops messages without an error.
  if (!socket.isOpen) return false
  try {
    socket.send(JSON.stringify(frame))
    return true
  } catch {
    return false
  }
}

function closeQuietly(socket: NodeSocket, { code, reason }: typeof GOING): void {
  try {
    socket.close(code, reason)
  } catch {}
}
