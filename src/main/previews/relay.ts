import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'

import { connectTo, type Route } from './route.ts'

/** Returns the route to a host, or undefined if it must not be reached. */
type Judge = (host: string, port: number) => Promise<Route | undefined>

/** The part of SOCKS 5 (RFC 1928) that Chromium uses. */
const VERSION = 5
const WITHOUT_PASSWORD = 0
const CONNECT = 1
const IPV4 = 1
const NAME = 3
const DONE = 0
const NOT_ALLOWED = 2
const UNREACHABLE = 4

function answer(code: number): Buffer {
  return Buffer.from([VERSION, code, 0, IPV4, 0, 0, 0, 0, 0, 0])
}

/** Reads one complete message. Bytes after it stay in the stream. */
async function hear(client: Socket, lengthOf: (bytes: Buffer) => number): Promise<Buffer> {
  let bytes = Buffer.alloc(0)
  while (bytes.length < lengthOf(bytes)) {
    const part: Buffer | null = client.read()
    if (part) bytes = Buffer.concat([bytes, part])
    else if (client.readableEnded || client.destroyed) throw new Error('Gone in the middle of a word')
    else await once(client, 'readable')
    if (bytes.length > 0 && bytes[0] !== VERSION) throw new Error('No request of a browser')
  }
  const length = lengthOf(bytes)
  if (bytes.length > length) client.unshift(bytes.subarray(length))
  return bytes.subarray(0, length)
}

async function readTarget(client: Socket): Promise<{ host: string; port: number }> {
  await hear(client, ([, methods = 1]) => 2 + methods)
  client.write(Buffer.from([VERSION, WITHOUT_PASSWORD]))
  const request = await hear(client, ([, , , , name = 1]) => 7 + name)
  const [, command, , kind] = request
  // Chromium sends IP addresses as names too.
  if (command !== CONNECT || kind !== NAME) throw new Error('No request of a browser')
  return { host: request.toString('latin1', 5, request.length - 2), port: request.readUInt16BE(request.length - 2) }
}

async function relay(client: Socket, judge: Judge): Promise<void> {
  const { host, port } = await readTarget(client)
  const route = await judge(host, port)
  if (!route) {
    client.end(answer(NOT_ALLOWED))
    return
  }
  const gone = new AbortController()
  client.on('close', () => gone.abort())
  const server = await connectTo(route, port, gone.signal).catch(() => undefined)
  if (!server) {
    client.end(answer(UNREACHABLE))
    return
  }
  if (client.destroyed) {
    server.destroy()
    return
  }
  server.on('error', () => client.destroy())
  client.on('close', () => server.destroy())
  client.write(answer(DONE))
  client.pipe(server).pipe(client)
}

/**
 * Starts the proxy for all connections of the previews' session, and resolves to its port. It is needed because the
 * request filter doesn't see sockets of shared and service workers, WebRTC, or connections that Chromium opens in
 * advance.
 */
export async function startRelay(judge: Judge): Promise<number> {
  const server = createServer((client) => {
    client.on('error', () => {})
    relay(client, judge).catch(() => client.destroy())
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  // The server must not keep the process running.
  server.unref()
  return (server.address() as AddressInfo).port
}
