/*
 * Provides the local servers that the preview tests talk to, all started through listen on a free
 * port and closed when the test ends. One records whoever contacts it, one is both site and proxy,
 * and one serves a page that tries to reach another port. A test starts the recording service
 * first, hands its port to the page, and finally compares the recorded list.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'

/** Starts a server on this computer. */
async function listen(t: TestContext, answer: RequestListener, host = 'localhost') {
  const server = createServer(answer)
  server.listen(0, host)
  await once(server, 'listening')
  // Closing alone waits for open connections, and a kept-alive one could hold up the end of the
  // test.
  t.after(() => server.close().closeAllConnections())
  return { server, port: (server.address() as AddressInfo).port }
}

/** Starts a service that the preview must not reach. It records every connection. */
export async function bystander(t: TestContext): Promise<{ port: number; met: string[] }> {
  const met: string[] = []
  const { server, port } = await listen(
    t,
    ({ url = '' }, response) => {
      met.push(url)
      // Any origin may read the answer, so the service itself puts nothing in a page's way.
      response.setHeader('Access-Control-Allow-Origin', '*')
      response.setHeader('Content-Type', 'text/html')
      // A page that frames this service gets a message, which reveals that the frame was loaded.
      response.end('<script>parent.postMessage(name, "*")</script>Service voisin')
    },
    '::',
  )
  // Connections are recorded before any request, so merely opening a socket leaves a trace.
  server.on('connection', () => met.push('connection'))
  server.on('upgrade', ({ url = '' }, socket) => {
    met.push(url)
    socket.destroy()
  })
  return { port, met }
}

/** Serves a page on this computer that loads a script from the internet. Both are reachable only through this proxy. */
export async function behindProxy(t: TestContext, script: string): Promise<string> {
  const page = '<p>Boutique</p><script src="http://9.9.9.9/police.js"></script>'
  const { server, port } = await listen(t, (_, response) => response.end(page), '127.0.0.1')
  // Nothing is forwarded. The tunnel is confirmed, and the first data through it gets the script
  // if the expected host was asked for, or else an empty end.
  server.on('connect', ({ url }, client) => {
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    const answer = `HTTP/1.1 200 OK\r\nContent-Type: text/javascript\r\nConnection: close\r\n\r\n${script}`
    client.once('data', () => client.end(url === '9.9.9.9:80' ? answer : ''))
  })
  return `http://127.0.0.1:${port}`
}

/**
 * Tries a fetch and a WebSocket and reports closed only if both fail. If just the socket opens,
 * the report is closed,open. The no-cors mode lets an unreadable answer count as open.
 */
const SERVICE = `onmessage = async ({ source }) => {
  const port = new URLSearchParams(location.search).get('port')
  const asked = fetch('http://localhost:' + port + '/service', { mode: 'no-cors' }).then(() => 'open', () => 'closed')
  const connected = new Promise((resolve) => {
    const socket = new WebSocket('ws://127.0.0.1:' + port + '/service')
    socket.onopen = () => resolve('open')
    socket.onerror = () => resolve('closed')
  })
  const all = await Promise.all([asked, connected])
  source.postMessage(all.every((one) => one === 'closed') ? 'closed' : all.join())
}`

/** Serves a page that tries to reach the other port in every possible way. Resolves with its address. */
export async function hostileSite(t: TestContext, other: number): Promise<string> {
  // The redirect starts at this server's own port and leads to the other one, so checking just the
  // first address would miss it.
  const { port } = await listen(t, ({ url = '' }, response) => {
    if (url === '/to-other') response.writeHead(302, { Location: `http://localhost:${other}/redirected` })
    else if (url === '/download') response.setHeader('Content-Disposition', 'attachment')
    else response.setHeader('Content-Type', url.startsWith('/service.js') ? 'text/javascript' : 'text/html')
    response.end(url.startsWith('/service.js') ? SERVICE : readFileSync(join(import.meta.dirname, 'ways.html')))
  })
  // A service can also be reached through the computer's address on its network, so the page is
  // told that address too.
  const own = Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .find(({ internal, family }) => !internal && family === 'IPv4')
  const query = new URLSearchParams({
    port: String(other),
    own: own?.address ?? '127.0.0.2',
    name: 'localhost.localdomain',
  })
  return `http://localhost:${port}/?${query}`
}
