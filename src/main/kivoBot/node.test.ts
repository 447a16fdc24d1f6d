/*
 * Exercises the computer's side of the link, from plain functions up to a real connection. The
 * first tests call the message, address, digest and key functions directly. The two link tests
 * drive a client through `testLink`, which replaces timers, clock, keys and sockets: the test
 * speaks for the service with `say`, lets time go by with `pass`, and reads the effects in
 * `sockets` and `seen`. The last test opens WebSocket connections to a local server and checks the
 * code with which a closed one ends.
 */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { type TestContext, test } from 'node:test'
import { newFolder } from '../core/testFolder.ts'
import { accountHash, NodeKeyStore, offerHash } from './kivoBotKeys.ts'
import { KivoBotNodeClient, type NodeSocket, type SocketListeners } from './kivoBotNode.ts'
import {
  backoffMs,
  capResult,
  cleanComputerName,
  type NodeOffer,
  nodeUrl,
  pairStartUrl,
  readServerMessage,
} from './nodeMessages.ts'
import { follow } from './nodeSocket.ts'

const ID = '0b0e7c2a-1111-4222-8333-944445555666'
const read = (frame: object) => readServerMessage(JSON.stringify(frame))

test('a message of the service reads whole or not at all', () => {
  const offer = {
    ...{ t: 'offer', offer_id: ID, title: 'é'.repeat(120), prompt: 'p', origin: 'fil', mode: 'ask', expires_at: 1.5 },
    ...{ sha256: 'a'.repeat(64), workspace_id: 'w', account: 'b'.repeat(64) },
  }
  assert.equal(read(offer)?.t, 'offer')
  for (const change of [
    { title: '   ' },
    { title: 'é'.repeat(121) },
    { prompt: '' },
    { offer_id: ID.toUpperCase() },
    { expires_at: '5' },
    { workspace_id: '' },
    { sha256: 'A'.repeat(64) },
    { mode: 'free' },
  ]) {
    assert.equal(read({ ...offer, ...change }), undefined, JSON.stringify(change))
  }
  // 𝄞 takes two UTF-16 units but is one code point: 128 of them have a length of 256 and still
  // pass.
  const nonces = ['n'.repeat(15), 'n'.repeat(16), '𝄞'.repeat(128), '𝄞'.repeat(129)]
  assert.deepEqual(
    nonces.map((nonce) => read({ t: 'challenge', nonce }) !== undefined),
    [false, true, true, false],
  )
  const state = { t: 'state', node: 'active', bot: 'asleep', offers: 3.7, unread: '7', watch: { next_at: 12 } }
  assert.deepEqual(read(state), {
    t: 'state',
    state: { node: 'active', bot: null, offers: 3, unread: 0, nextAt: 12 },
  })
  // Objects inherit `constructor`, so a plain lookup in the table of readers would find a function
  // for this type.
  assert.equal(read({ t: 'constructor' }), undefined)
  // The text has 12 + 65,525 = 65,537 characters, one above the limit. Trailing spaces are valid
  // JSON, so only the length can cause the refusal.
  assert.equal(readServerMessage(`{"t":"pong"}${' '.repeat(65_525)}`), undefined)
})

test('addresses, names and waiting times', () => {
  const cases: [string, string | undefined][] = [
    ['https://kivo.example', 'wss://kivo.example/api/v1/kivo-bot/node'],
    ['http://localhost:3000', 'ws://localhost:3000/api/v1/kivo-bot/node'],
    ['http://192.168.1.4', undefined],
    ['https://kivo.example/x', undefined],
    ['https://a@kivo.example', undefined],
    ['', undefined],
  ]
  for (const [origin, url] of cases) assert.equal(nodeUrl(origin), url)
  assert.equal(pairStartUrl('http://[::1]:8'), 'http://[::1]:8/api/v1/kivo-bot/nodes/pair/start')
  assert.deepEqual(
    [
      cleanComputerName(7),
      cleanComputerName('\0\u200b'),
      cleanComputerName(' Le PC\n\tde  Marie '),
      cleanComputerName('a'.repeat(100)).length,
    ],
    ['Mon PC', 'Mon PC', 'Le PC de Marie', 64],
  )
  assert.deepEqual(capResult('é'.repeat(9000), ['a/b/x.txt', 'c\\x.txt', '']), {
    text: 'é'.repeat(8000),
    files: ['x.txt'],
  })
  // With attempt 0 and random 0 the wait is half of 1000 ms. Attempt 10 stops at the cap of 60 s.
  // In the third case 1000 × 0.65 gives 650 ms, which code 4409 raises to 30 s.
  assert.deepEqual([backoffMs(0, 0), backoffMs(10, 1), backoffMs(0, 0.3, 4409)], [500, 60_000, 30_000])
})

test('the digest of an offer is the one that the service computes', () => {
  const offer: Omit<NodeOffer, 'sha256' | 'account'> = {
    offerId: '00000000-0000-4000-8000-000000000001',
    title: 'abc',
    prompt: 'é',
    origin: 'task',
    mode: 'ask',
    expiresAt: 1_700_000_000.9,
    workspaceId: 'ws_1',
  }
  // The expected digest is fixed text rather than computed here, so a change to what gets hashed
  // fails even when the code still agrees with itself.
  assert.equal(offerHash(offer), 'b65146103421f22f0d25fcdf0db2e19614ccf10bb615e3686c3df9687d69c3f2')
  const other: typeof offer = {
    offerId: '0f8fad5b-d9cb-469f-a165-70867728950e',
    title: 'Été 1',
    prompt: 'a\nb\n',
    origin: 'fil',
    mode: 'folder',
    expiresAt: 1_800_000_000,
    workspaceId: 'ws:équipe',
  }
  assert.equal(offerHash(other), '2a0cb5232686a4f0af690bfc84cfbe96aa38911f04f65925af69fdb93bb42b87')
  assert.equal(accountHash('u_1'), 'd2e0a068a18b704426d62b3efd7b0be0316cbfe3e689eab77166617cef9d9f44')
})

test('a key is kept encrypted only, and a damaged file is nobody', async () => {
  const file = join(newFolder('node'), 'a', 'kivobot-node.json')
  const vault = {
    isThere: true,
    available: async () => vault.isThere,
    encrypt: async (text: string) => Buffer.from(text).reverse(),
    decrypt: async (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
  }
  const keys = new NodeKeyStore(file, vault)
  const pending = keys.generate()
  await keys.save(pending, { nodeId: ID, name: 'PC', origin: 'o' })
  assert.ok(!readFileSync(file, 'utf8').includes(pending.exportPrivate()))
  assert.equal((await keys.sign('a'))?.length, 88)
  vault.isThere = false
  assert.equal(await keys.sign('a'), undefined)
  // The refused save must leave the earlier file as it was, and the name in it can be read
  // although the keychain is gone.
  await assert.rejects(keys.save(keys.generate(), { nodeId: ID, name: 'autre', origin: 'o' }), /keychain_unavailable/)
  assert.equal(keys.load()?.name, 'PC')
  for (const broken of ['{', '{"v":2}', `{"v":1,"nodeId":4,"publicKey":"","privateEnc":""}`]) {
    writeFileSync(file, broken)
    assert.equal(keys.load(), undefined)
  }
})

/** Builds a link to a service that the test plays, on a clock that the test controls. */
function testLink(t: TestContext) {
  t.mock.timers.enable({ apis: ['Date', 'setTimeout', 'setInterval'], now: 1_000_000 })
  const sockets: (SocketListeners & { sent: string[]; closed?: number; say(frame: object): void })[] = []
  const seen: string[] = []
  const clock = { shift: 0 }
  // Changes only the system's clock. The timers go on.
  const { now } = Date
  // `now` was taken after the timers were mocked, so it follows `tick`, and `shift` is added at
  // each call.
  t.mock.method(Date, 'now', () => now() + clock.shift)
  const node = { nodeId: ID, name: 'PC', origin: 'http://localhost:1', publicKey: '' }
  const client = new KivoBotNodeClient({
    origin: node.origin,
    appVersion: '1',
    keys: {
      load: () => (seen.includes('cleared') ? undefined : node),
      sign: async () => 'sig',
      clear: () => seen.push('cleared'),
    },
    // With 0 the wait is the shortest for its step: 500 ms after a first failure.
    random: () => 0,
    openSocket: (_url, listeners): NodeSocket => {
      const socket = {
        ...listeners,
        sent: [] as string[],
        closed: undefined as number | undefined,
        say: (frame: object) => listeners.onMessage(JSON.stringify(frame)),
      }
      sockets.push(socket as (typeof sockets)[number])
      return {
        isOpen: true,
        send: (text) => socket.sent.push(text),
        close: (code) => {
          socket.closed = code
          // The close is reported after `close` has returned, not from inside it, so a test must
          // settle before it looks at the effects.
          queueMicrotask(() => listeners.onClose(code))
        },
      }
    },
    offers: {
      onOffer: () => seen.push('offer'),
      onCancel: () => {},
      onGo: () => {},
      onReady: () => seen.push('ready'),
      onHeard: () => {},
      forget: () => seen.push('forgotten'),
    },
    onReady: () => {},
    onChange: () => {},
  })
  // `setImmediate` is not among the mocked timers, so it really runs, after pending promises such
  // as the one from `sign`.
  const settle = () => new Promise<void>((resolve) => setImmediate(resolve))
  const pass = async (ms: number) => {
    t.mock.timers.tick(ms)
    await settle()
  }
  return { client, clock, sockets, seen, pass, settle, ready: { t: 'ready', node: { id: ID, status: 'active' } } }
}

test('the link comes back after silence and faults, once, and ends where the service says so', async (t) => {
  const { client, sockets, seen, pass, settle, ready } = testLink(t)
  client.start()
  sockets[0]?.say({ t: 'challenge', nonce: 'n'.repeat(20) })
  await settle()
  assert.match(sockets[0]?.sent[0] ?? '', /"t":"hello","v":1,"node_id":".*"sig":"sig"/)
  await pass(15_000)
  assert.equal(sockets[0]?.closed, 4408, 'no word for 15 s')
  await pass(500)
  sockets[1]?.say(ready)
  assert.deepEqual([client.status().connected, seen], [true, ['ready']])

  // The computer slept for ten minutes, and no message arrived since.
  await pass(600_000)
  assert.equal(sockets[1]?.closed, 4408)
  await pass(500)
  assert.equal(sockets.length, 3)
  sockets[1]?.say(ready)
  assert.equal(client.status().connected, false, 'the old connection has no say')

  // The changed id is still a valid UUID, so the message reads well and is refused only because
  // the id is not that of `node`.
  sockets[2]?.say({ t: 'ready', node: { id: ID.replace('0b', '0c'), status: 'active' } })
  await settle()
  await pass(600_000)
  assert.deepEqual([sockets[2]?.closed, sockets.length, seen.at(-1)], [4400, 3, 'forgotten'], 'another computer’s link')

  client.start()
  // Code 4401 means that the service no longer knows the computer: the key is cleared before the
  // offers are forgotten, and ten more minutes bring no fifth socket.
  sockets[3]?.onClose(4401)
  await pass(600_000)
  assert.deepEqual([seen.slice(-2), sockets.length], [['cleared', 'forgotten'], 4])
  assert.equal(client.status().state, 'unlinked')
})

test('who asks for the link hurries it, but cuts off nothing and nobody’s patience', async (t) => {
  const { client, clock, sockets, pass, ready } = testLink(t)
  client.start()
  client.nudge()
  assert.equal(sockets.length, 1, 'one is being made')
  // Code 1006 is neither fatal nor a request for patience, so the nudge may skip the wait.
  sockets[0]?.onClose(1006)
  client.nudge()
  assert.equal(sockets.length, 2, 'no need to wait')
  sockets[1]?.onClose(4409)
  client.nudge()
  await pass(29_000)
  assert.equal(sockets.length, 2, 'the service asked for 30 s')
  await pass(1000)
  sockets[2]?.say(ready)

  // The clock is set back by a day, and the service stops answering.
  clock.shift = -86_400_000
  // Five steps of 25 s make 125 s, beyond the 90 s of `SILENT_MS`. A silence measured on the
  // shifted clock would come out negative and not end the link.
  for (let beat = 0; beat < 5; beat++) await pass(25_000)
  assert.equal(sockets[2]?.closed, 4408)
})

test('a connection that we close ends for our reason, though the other side breaks it or says nothing', async (t) => {
  const server = createServer().listen(0, '127.0.0.1')
  const opened: Duplex[] = []
  t.after(() => {
    for (const socket of opened) socket.destroy()
    server.close()
  })
  server.on('upgrade', ({ headers, url }, socket) => {
    opened.push(socket)
    // The WebSocket standard derives the accept header from the client's key and this fixed
    // identifier. A client fails the connection when the header does not match.
    const key = createHash('sha1').update(`${headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`)
    const head = ['HTTP/1.1 101 Switching Protocols', 'Upgrade: websocket', 'Connection: Upgrade']
    socket.write([...head, `Sec-WebSocket-Accept: ${key.digest('base64')}`, '', ''].join('\r\n'))
    // The first data after the handshake is the client's close message. Here the socket breaks
    // without an answer, whereas on `/silent` it stays open and never replies.
    if (url === '/breaks') socket.on('data', () => socket.destroy())
  })
  await once(server, 'listening')
  const endAt = (path: string) =>
    new Promise((onClose) => {
      const client = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}${path}`)
      const onOpen = () => {
        // Mocked only once the connection is open, so that the handshake runs on real time, and
        // before `close`, so that a timer set there obeys the tick.
        if (path === '/silent') t.mock.timers.enable({ apis: ['setTimeout'] })
        socket.close(4400, 'node')
        if (path === '/silent') t.mock.timers.tick(3000)
      }
      const socket = follow(client, { onOpen, onMessage: () => {}, onClose })
    })
  // The two run one after the other, `/breaks` first, because `/silent` leaves `setTimeout`
  // mocked.
  assert.deepEqual([await endAt('/breaks'), await endAt('/silent')], [4400, 4400])
})
