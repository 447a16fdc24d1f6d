/*
 * Runs the relay against real sockets on this computer. `ask` plays the browser: it sends a SOCKS
 * 5 request and then expects an echo through the finished connection. The first test connects
 * directly to an echo server, the second through a small HTTP proxy that echoes by itself. Both
 * also record what the relay asked for, so a wrong address or an extra attempt is noticed.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer as createProxy } from 'node:http'
import { type AddressInfo, connect, createServer } from 'node:net'
import type { Duplex } from 'node:stream'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { startRelay } from './relay.ts'
import type { Route } from './route.ts'

/**
 * Port 0 lets the system choose a free port. `unref` keeps the server from holding the process
 * open after the tests.
 */
const echo = createServer((socket) => socket.pipe(socket))
  .listen(0, '127.0.0.1')
  .unref()
await once(echo, 'listening')
const open = (echo.address() as AddressInfo).port

/** Connects to a host through the relay, says "hello", and returns the relay's status code and the host's answer. */
async function ask(relay: number, host: string, port: number): Promise<string> {
  const socket = connect(relay, '127.0.0.1')
  const name = Buffer.from(host)
  // Four fixed bytes, the name's length, the name, and the port with its high byte first. The
  // second piece below ends the greeting and already starts this request, so the relay must keep
  // the surplus bytes for its next read.
  const target = Buffer.from([5, 1, 0, 3, name.length, ...name, port >> 8, port & 255])
  // TCP may split a request anywhere.
  for (const piece of [Buffer.from([5]), Buffer.from([1, 0, ...target.subarray(0, 7)]), target.subarray(7)]) {
    socket.write(piece)
    await wait(5)
  }
  let heard = Buffer.alloc(0)
  for await (const chunk of socket) {
    heard = Buffer.concat([heard, chunk])
    // The relay sends 2 bytes for the greeting and 10 for the result, 12 in all. Anything beyond
    // that is the echo.
    if (heard.length === 12) socket.write('hello')
    if (heard.length > 12) break
  }
  // Byte 3 is the second byte of the result, its status code. After a refusal nothing follows it,
  // as in "2 ".
  return `${heard[3]} ${heard.subarray(12)}`
}

test('a connection goes to the address that was judged, or nowhere', async () => {
  const judged: string[] = []
  const relay = await startRelay(async (host, port) => {
    judged.push(`${host}:${port}`)
    // The server only listens on the second address.
    return host === 'good.test' ? { addresses: ['::1', '127.0.0.1'], proxies: 'DIRECT' } : undefined
  })
  assert.equal(await ask(relay, 'good.test', open), '0 hello')
  assert.equal(await ask(relay, 'bad.test', open), '2 ')
  // The host is allowed, but neither address accepts port 1, so the status is 4 and not 2.
  assert.equal(await ask(relay, 'good.test', 1), '4 ')
  assert.deepEqual(judged, [`good.test:${open}`, `bad.test:${open}`, 'good.test:1'])

  // A web page could send the relay an HTTP request.
  const web = connect(relay, '127.0.0.1')
  // The first byte is a "G" and not the version 5, so the relay closes the connection without
  // asking the judge.
  web.write('GET / HTTP/1.1\r\n\r\n')
  await once(web, 'close')
})

test('the system’s proxies are asked for the address that was judged, one after the other', async (t) => {
  const asked: string[] = []
  let refused: Duplex | undefined
  const proxy = createProxy().listen(0, '127.0.0.1').unref()
  proxy.on('connect', ({ url = '' }, client) => {
    asked.push(url)
    if (url.startsWith('[')) {
      refused = client
      // The proxy refuses but doesn't hang up. `resume` is needed because `end` only fires on a
      // stream that is being read.
      client.resume().write('HTTP/1.1 502 Bad Gateway\r\n\r\n')
      return
    }
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    // The proxy echoes the data itself and never contacts the target, so the documentation
    // addresses work here.
    client.pipe(client)
  })
  await once(proxy, 'listening')
  t.after(() => proxy.close())
  const working = `PROXY 127.0.0.1:${(proxy.address() as AddressInfo).port}`
  const addresses = ['2001:db8::1', '203.0.113.9']
  const routes: Record<string, Route> = {
    'web.test': { addresses, proxies: `PROXY 127.0.0.1:1; ${working}` },
    'new.test': { addresses: ['2001:db8::1'], proxies: working },
    'near.test': { addresses: ['127.0.0.1'], proxies: 'PROXY 127.0.0.1:1; DIRECT' },
    'socks.test': { addresses: ['127.0.0.1'], proxies: 'SOCKS 127.0.0.1:1' },
  }
  const relay = await startRelay(async (host) => routes[host])
  assert.equal(await ask(relay, 'web.test', 443), '0 hello')
  assert.equal(await ask(relay, 'new.test', 443), '4 ')
  assert.equal(await ask(relay, 'near.test', open), '0 hello')
  // No entry has a supported scheme, so the relay connects directly.
  assert.equal(await ask(relay, 'socks.test', open), '0 hello')
  // For `web.test` the IPv4 address is tried first although it is listed second, and its success
  // ends the search. The IPv6 entry comes from `new.test`.
  assert.deepEqual(asked, ['203.0.113.9:443', '[2001:db8::1]:443'])
  // The proxy keeps the connection open for another request, which never comes.
  assert.ok(refused)
  // The end may already have arrived, and waiting for it then would fail after the five seconds.
  if (!refused.readableEnded) await once(refused, 'end', { signal: AbortSignal.timeout(5000) })
})
