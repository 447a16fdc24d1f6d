import { randomBytes } from 'node:crypto'
import { createWriteStream, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { type AddressInfo, isIP } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { buildSync } from 'esbuild'
import { type WebSocket, WebSocketServer } from 'ws'
import { hearLanguages, systemLanguages } from '../system.ts'
import type { DeskHost, DeskPicture } from './model.ts'
import { create, list, look, written } from './paths.ts'
import { isShut } from './surroundings.ts'
import type { FromPage } from './wire.ts'

export interface Desk {
  /** The address for browsers on this machine. It is secret, because it gives all rights of a person at the desk. */
  address: string
  close(): void
}

const page = join(import.meta.dirname, 'page')

const POLICY =
  "default-src 'self'; img-src 'self' data: blob:; style-src 'self' 'unsafe-inline'; frame-ancestors 'none'"

function script(): string {
  const { outputFiles } = buildSync({ entryPoints: [join(page, 'desk.ts')], bundle: true, write: false, format: 'esm' })
  return outputFiles[0]?.text ?? ''
}

/** Returns the desk's page in the language of the person's system. */
function document(): string {
  const language = systemLanguages()[0]?.startsWith('fr') ? 'fr' : 'en'
  return readFileSync(join(page, 'index.html'), 'utf8').replace('lang="en"', `lang="${language}"`)
}

const FILES: Record<string, [type: string, read: () => string]> = {
  '': ['text/html', document],
  'desk.css': ['text/css', () => readFileSync(join(page, 'desk.css'), 'utf8')],
  'desk.js': ['text/javascript', script],
}

/**
 * Accepts only requests to an IP address or `localhost`. Another site could otherwise point its own name to this port
 * and read the answers.
 */
function isLocal(request: IncomingMessage): boolean {
  const host = request.headers.host?.replace(/:\d+$/, '') ?? ''
  return host === 'localhost' || isIP(host) !== 0
}

/**
 * Serves the desk to every browser that has its address, and carries out what the person does there. `before` is the
 * address of a previous instance, which is kept if possible.
 */
export async function serveDesk(host: DeskHost, before?: string): Promise<Desk> {
  const { port, pathname: root } = new URL(before ?? `http://127.0.0.1:0/${randomBytes(24).toString('base64url')}/`)
  let dropped: string | undefined

  function removeDropped(): void {
    if (dropped) rmSync(dropped, { recursive: true, force: true })
  }

  /**
   * Stores a file or an empty folder. `into` is the same for all files of one dropped folder, and `name` includes the
   * path inside that folder.
   */
  async function receive(request: IncomingMessage, query: URLSearchParams): Promise<string> {
    if (!dropped) {
      dropped = mkdtempSync(join(tmpdir(), 'kivo-dropped-'))
      process.once('exit', removeDropped)
    }
    // Every other file gets its own folder, so that files with the same name can keep it.
    const into = /^[\w-]+$/.exec(query.get('into') ?? '')?.[0] ?? randomBytes(6).toString('hex')
    const names = (query.get('name') ?? '').split(/[/\\]/).filter((name) => !/^\.{0,2}$/.test(name))
    const path = join(dropped, into, ...(names.length > 0 ? names : ['file']))
    mkdirSync(query.has('folder') ? path : dirname(path), { recursive: true })
    if (!query.has('folder')) await pipeline(request, createWriteStream(path))
    return path
  }

  /** Answers the requests of the dialogs that choose files and folders. */
  async function answerPath(method: string, query: URLSearchParams): Promise<unknown> {
    const path = written(query.get('path') ?? '', query.get('from') ?? '')
    if (method === 'POST') await create(path)
    const place = await look(path)
    return query.has('list') && place.is === 'folder' ? { ...place, entries: await list(path) } : place
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? '/', 'http://desk')
    const name = url.pathname.startsWith(root) && isLocal(request) ? url.pathname.slice(root.length) : undefined
    const file = name === undefined ? undefined : FILES[name]
    response.setHeader('Content-Security-Policy', POLICY)
    response.setHeader('Referrer-Policy', 'no-referrer')
    response.setHeader('Cache-Control', 'no-store')
    if (name === '') hearLanguages(request.headers['accept-language'])
    if (request.method === 'GET' && file) {
      response.setHeader('Content-Type', `${file[0]}; charset=utf-8`).end(file[1]())
    } else if (request.method === 'POST' && name === 'file') {
      response.end(await receive(request, url.searchParams))
    } else if (name === 'path') {
      response.setHeader('Content-Type', 'application/json')
      response.end(JSON.stringify(await answerPath(request.method ?? '', url.searchParams)))
    } else response.writeHead(404).end()
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => response.writeHead(500).end(String(error)))
  })
  const sockets = new WebSocketServer({ noServer: true })
  server.on('upgrade', (request, socket, head) => {
    if (request.url !== `${root}live` || !isLocal(request)) socket.destroy()
    else sockets.handleUpgrade(request, socket, head, (live) => attend(host, live))
  })
  await new Promise<void>((resolve) => {
    // Another program may have taken the previous port, so a free one is the fallback.
    server.once('error', () => server.listen(0, '127.0.0.1'))
    server.listen(Number(port), '127.0.0.1').once('listening', resolve)
  })
  // The server must not keep the process alive.
  server.unref()
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}${root}`,
    close() {
      for (const live of sockets.clients) live.terminate()
      server.close()
      removeDropped()
    },
  }
}

/** Messages that a page also sends when the person only looks at the desk. */
const UNASKED = ['colours', 'screen', 'point', 'move', 'leave']

/** Returns true when the message means that the person acts in the page. */
function isByHand(message: FromPage): boolean {
  if ('act' in message) return !UNASKED.includes(message.act.act)
  return 'input' in message && !UNASKED.includes(message.input.input)
}

/** Serves one open page: sends every change of the state, and pictures as fast as the page draws them. */
function attend(host: DeskHost, live: WebSocket): void {
  interface Watched {
    stop(): void
    drawing: boolean
    next?: DeskPicture | undefined
  }
  const watched = new Map<number, Watched>()
  let looks = false

  function sendNext(view: Watched): void {
    if (!view.next || view.drawing) return
    const { contents, type, data } = view.next
    const head = Buffer.alloc(5)
    head.writeUInt32BE(contents)
    head[4] = type === 'image/png' ? 1 : 0
    view.next = undefined
    view.drawing = true
    live.send(Buffer.concat([head, data]))
  }

  function watch(contents: number): void {
    const view: Watched = { drawing: false, stop: () => undefined }
    watched.set(contents, view)
    view.stop = host.watch(contents, (picture) => {
      view.next = picture
      sendNext(view)
    })
  }

  function update(): void {
    const state = host.state()
    if (live.readyState === live.OPEN) live.send(JSON.stringify(state))
    const seen = new Set(
      state.windows
        .filter((window) => looks && window.visible && window.state !== 'minimized')
        .flatMap((window) => window.views.filter((view) => view.visible).map((view) => view.contents)),
    )
    for (const [contents, view] of watched) {
      if (seen.has(contents)) continue
      view.stop()
      watched.delete(contents)
    }
    for (const contents of seen) if (!watched.has(contents)) watch(contents)
  }

  const open = (address: string) => live.send(JSON.stringify({ open: address }))
  let leave = () => {}

  const stop = host.onChange(update)
  const forget = host.onCopy((copied) => {
    if (live.readyState === live.OPEN) live.send(JSON.stringify({ copied }))
  })
  live.on('message', (data) => {
    const message = JSON.parse(String(data)) as FromPage
    if (isByHand(message)) leave = host.onOpen(open)
    if ('act' in message) host.act(message.act)
    else if ('input' in message) {
      if (!isShut(host.state(), message.input)) host.input(message.input).catch(() => undefined)
    } else if ('look' in message) {
      looks = message.look
      update()
    } else {
      const view = watched.get(message.drawn)
      if (!view) return
      view.drawing = false
      sendNext(view)
    }
  })
  live.on('close', () => {
    stop()
    forget()
    leave()
    for (const view of watched.values()) view.stop()
  })
  update()
}
