/*
 * Acts as the service that links computers and gives them tasks, with all state in memory. Pages
 * use `answer` over HTTP, while a computer holds a WebSocket that `upgrade` opens. A computer is
 * `pending` after pairing and `active` once its code is confirmed; its socket is stored only after
 * it has signed the connection's nonce. `offer` then sends a task, and the computer's replies move
 * the task's state, with `go` sent only if the digest it returns is the stored one.
 */
import { createHash, createPublicKey, randomBytes, randomInt, randomUUID, verify } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { json } from 'node:stream/consumers'
import { type WebSocket, WebSocketServer } from 'ws'

/** The service's side of the tasks for computers. It has its own state and verifies every signature. */

interface Computer {
  id: string
  name: string
  key: string
  status: 'pending' | 'active'
  code: string
  socket?: WebSocket | undefined
}

export interface Task {
  id: string
  title: string
  /** One word. After `failed`, it is followed by the reason. */
  state: string
  text?: string
  files?: string[]
  /**
   * The digest of the true values. The one in `frame` can differ from it if `offer` got a
   * `change`.
   */
  sha256: string
  frame: object
}

/** The bytes before the 32 bytes of an Ed25519 public key in DER format. */
const KEY_PREFIX = Buffer.from('302a300506032b6570032100', 'hex')
/**
 * Without I, O, 0 and 1, which are easy to confuse. Six of these 32 characters give about a
 * billion codes.
 */
const LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const NODE_PATH = '/api/v1/kivo-bot/node'
const EXPIRES_S = 600

/**
 * Joins the parts without separators, so callers must mark where each one ends.
 */
const sha256 = (...parts: (string | Buffer)[]) => {
  const hash = createHash('sha256')
  for (const part of parts) hash.update(part)
  return hash.digest('hex')
}

export class TaskServer {
  readonly computers: Computer[] = []
  readonly tasks: Task[] = []
  paused = false
  /**
   * Listens on no port. The site's HTTP server passes its connections to `upgrade`.
   */
  readonly #sockets = new WebSocketServer({ noServer: true })

  /** Handles a request. Returns false if it is not for this part of the service. */
  async answer(request: IncomingMessage, response: ServerResponse, path: string): Promise<boolean> {
    const routes: Record<string, (body: Record<string, string>) => object | undefined> = {
      '/api/v1/kivo-bot/nodes/pair/start': (body) => this.#pair(body),
      '/api/v1/kivo-bot/watch/snooze': () => this.#pause(),
      '/api/bot/confirm': ({ code = '' }) => this.#confirm(code),
      '/api/bot/tasks': ({ title = '', prompt = '' }) => this.offer(title, prompt),
      '/api/bot/cancel': ({ id = '' }) => this.cancel(id),
      '/api/bot/state': () => ({ computers: this.#shown(), tasks: this.tasks, paused: this.paused }),
    }
    const route = routes[path]
    if (!route) return false
    if (!/(?:^|; )token=[^;]/.test(request.headers.cookie ?? '')) response.writeHead(401).end()
    else {
      const body = request.method === 'POST' ? ((await json(request)) as Record<string, string>) : {}
      // An undefined result becomes a 404, so a route with nothing to report returns `{}`.
      const found = route(body)
      if (found) response.setHeader('Content-Type', 'application/json').end(JSON.stringify(found))
      else response.writeHead(404).end()
    }
    return true
  }

  #shown() {
    return this.computers.map(({ id, name, status, socket }) => ({ id, name, status, online: socket !== undefined }))
  }

  #pair({ public_key: key = '', name = '' }: Record<string, string>) {
    // `isSigned` puts a prefix before these bytes that fits only a key of 32 bytes.
    if (Buffer.from(key, 'base64').length !== 32) return undefined
    const code = Array.from({ length: 6 }, () => LETTERS[randomInt(LETTERS.length)]).join('')
    const computer: Computer = { id: randomUUID(), name, key, status: 'pending', code }
    this.computers.push(computer)
    return { node_id: computer.id, code }
  }

  #confirm(code: string) {
    // The input ` ab2cd3 ` finds the code `AB2CD3`. A code works once, because its computer is no
    // longer pending afterwards.
    const computer = this.computers.find((one) => one.status === 'pending' && one.code === code.trim().toUpperCase())
    if (!computer) return undefined
    computer.status = 'active'
    this.#sayState(computer)
    return { name: computer.name }
  }

  #pause() {
    this.paused = true
    for (const computer of this.computers) this.#sayState(computer)
    return {}
  }

  #sayState(computer: Computer): void {
    const offers = this.tasks.filter(({ state }) => state === 'offered').length
    this.#tell(computer, {
      t: 'state',
      node: computer.status,
      bot: this.paused ? 'paused' : 'active',
      offers,
      unread: 0,
    })
  }

  /**
   * Does nothing if the computer isn't connected. Open offers aren't lost by this, as `#welcome`
   * sends them again, but a cancellation isn't repeated.
   */
  #tell(computer: Computer | undefined, frame: object): void {
    computer?.socket?.send(JSON.stringify(frame))
  }

  #active(): Computer | undefined {
    return this.computers.find(({ status, socket }) => status === 'active' && socket)
  }

  /** Offers a task to the linked computer. `change` replaces fields of the message, to simulate a service that lies. */
  offer(title: string, prompt: string, change: Record<string, unknown> = {}) {
    const id = randomUUID()
    const expires = Math.floor(Date.now() / 1000) + EXPIRES_S
    const [workspace, origin, mode] = ['w_dev', 'fil', 'ask']
    const bytes = (text: string) => Buffer.from(text, 'utf8')
    const [titleBytes, promptBytes] = [bytes(title), bytes(prompt)]
    const head = `kivobot-offer|v2|${id}\n${workspace}\n${origin}\n${mode}\n${expires}\n`
    // The lengths count bytes, so `é` is 2. They mark where the title ends: `ab` and `c` give
    // `2:ab` and `1:c`, but `a` and `bc` give `1:a` and `2:bc`, so the digests differ.
    const digest = sha256(head, `${titleBytes.length}:`, titleBytes, `\n${promptBytes.length}:`, promptBytes)
    const frame = {
      t: 'offer',
      offer_id: id,
      title,
      prompt,
      origin,
      mode,
      expires_at: expires,
      sha256: digest,
      workspace_id: workspace,
      account: sha256('kivobot-account|u_camille'),
      ...change,
    }
    this.tasks.push({ id, title, state: 'offered', sha256: digest, frame })
    this.#tell(this.#active(), frame)
    return { id }
  }

  cancel(id: string) {
    const task = this.tasks.find((one) => one.id === id)
    if (!task) return undefined
    task.state = 'cancelled'
    this.#tell(this.#active(), { t: 'cancel', offer_id: id })
    return {}
  }

  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    if (request.url !== NODE_PATH) socket.destroy()
    else this.#sockets.handleUpgrade(request, socket, head, (opened) => this.#greet(opened))
  }

  #greet(socket: WebSocket): void {
    // New for each connection, so a signature from an earlier one doesn't fit.
    const nonce = randomBytes(24).toString('base64url')
    let computer: Computer | undefined
    // Without a listener, Node.js throws an `error` event as an exception.
    socket.on('error', () => {})
    socket.on('close', () => {
      // If a newer connection has taken over, the late end of this one must not mark the computer
      // as offline.
      if (computer?.socket === socket) computer.socket = undefined
    })
    socket.on('message', (data) => {
      const frame = JSON.parse(String(data)) as Record<string, string> & { files?: string[] }
      if (frame.t === 'hello') {
        computer = this.computers.find(({ id }) => id === frame.node_id)
        if (!computer) socket.close(4401)
        else if (!isSigned(computer, nonce, frame.sig ?? '')) socket.close(4403)
        else this.#welcome(computer, socket)
      } else if (frame.t === 'ping') socket.send('{"t":"pong"}')
      else if (computer) this.#hear(computer, frame)
    })
    socket.send(JSON.stringify({ t: 'challenge', nonce }))
  }

  #welcome(computer: Computer, socket: WebSocket): void {
    // Only the newest connection counts. Storing the new socket at once lets the old one's `close`
    // listener see that it was replaced.
    computer.socket?.close(4409)
    computer.socket = socket
    const { id, name, status } = computer
    this.#tell(computer, { t: 'ready', node: { id, name, status } })
    this.#sayState(computer)
    // Offers from the time without a connection arrive now, and ones still unanswered arrive
    // again. A pending computer gets none.
    if (status === 'active')
      for (const task of this.tasks) if (task.state === 'offered') this.#tell(computer, task.frame)
  }

  #hear(computer: Computer, frame: Record<string, string> & { files?: string[] }): void {
    if (frame.t === 'unlink') {
      this.computers.splice(this.computers.indexOf(computer), 1)
      return
    }
    const task = this.tasks.find(({ id }) => id === frame.offer_id)
    // Cancelling is final: a result that was already on its way changes nothing.
    if (!task || task.state === 'cancelled') return
    if (frame.t === 'accepted') {
      task.state = frame.sha256 === task.sha256 ? 'accepted' : 'broken'
      if (task.state === 'accepted') this.#tell(computer, { t: 'go', offer_id: task.id })
    }
    if (frame.t === 'progress') task.state = frame.state ?? ''
    if (frame.t === 'refused') task.state = 'refused'
    if (frame.t === 'failed') task.state = `failed ${frame.code}`
    if (frame.t === 'result') Object.assign(task, { state: 'done', text: frame.text, files: frame.files })
  }

  /** Closes all connections, as a network error or the end of the server does. */
  drop(code = 1012): void {
    // The service itself keeps running, so computers can connect again.
    for (const client of this.#sockets.clients) client.close(code)
  }

  close(): void {
    for (const client of this.#sockets.clients) client.terminate()
    this.#sockets.close()
  }
}

function isSigned({ id, key }: Computer, nonce: string, signature: string): boolean {
  const publicKey = createPublicKey({
    key: Buffer.concat([KEY_PREFIX, Buffer.from(key, 'base64')]),
    format: 'der',
    type: 'spki',
  })
  // Ed25519 has its own hash, so the algorithm is null. The id and the nonce in the text bind the
  // signature to one computer and one connection.
  return verify(null, Buffer.from(`kivobot-node|v1|${id}|${nonce}`), publicKey, Buffer.from(signature, 'base64'))
}
