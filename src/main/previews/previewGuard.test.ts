/*
 * Checks the rules for what a preview may reach, and the messages for failed loads. Tables pair
 * addresses with the expected zone or verdict. The second test takes the path of a request: the
 * address becomes a target, the target gets a zone, and the verdict compares both with what was
 * opened. No network is used, since names simply stay unresolved.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { previewFailure } from './previewFailure.ts'
import {
  addressesZone,
  addressZone,
  canonicalAddress,
  requestTarget,
  requestVerdict,
  serviceQuestion,
  subframeRefused,
  targetZone,
  withOrigin,
} from './previewGuard.ts'

test('every address has its zone', () => {
  // Own addresses must be stored in canonical form. `2001:db8::7` becomes `2001:db8:0:0:0:0:0:7`,
  // which also matches the spelling `2001:DB8:0::7` below.
  const own = new Set(['203.0.113.7', canonicalAddress('2001:db8::7') ?? ''])
  const zones = {
    local: ['127.9.9.9', '0.0.0.0', '::', '::1', '::ffff:127.0.0.1', '::127.0.0.1', '203.0.113.7', '2001:DB8:0::7'],
    private: [
      ...['10.0.0.1', '172.31.0.1', '192.168.1.1', '100.64.0.1', '169.254.1.1', '198.19.255.255', '192.0.0.8'],
      ...['255.255.255.255', '::ffff:192.168.1.10', '2002:c0a8:0101::1', '64:ff9b:1::1', 'fd00::1', 'fe80::1%eth0'],
      ...['fec0::1', '64:ff9b::127.0.0.1'],
    ],
    public: ['8.8.8.8', '172.32.0.1', '192.0.2.1', '224.0.0.1', '64:ff9b::8.8.8.8', '::5', '2606:4700::1111'],
    none: ['a.b.c.d', '1.2.3', '256.1.1.1', '1::2::3', '1:2:3:4:5:6:7::8', '1:2:3', ''],
  }
  for (const [zone, addresses] of Object.entries(zones)) {
    for (const address of addresses) assert.equal(addressZone(address, own) ?? 'none', zone, address)
  }
  // The nearest zone wins, whatever the order: one private address among public ones makes the
  // whole name private.
  assert.equal(addressesZone(['8.8.8.8', '10.0.0.1'], own), 'private')
  assert.equal(addressesZone(['10.0.0.1', '::1'], own), 'local')
  // One unreadable address is enough to keep a name from counting as public.
  assert.equal(addressesZone(['8.8.8.8', 'x'], own), 'unresolved')
  assert.equal(addressesZone([], own), 'unresolved')
})

test('what was opened may be asked, and nothing beside it', () => {
  const own = new Set<string>()
  const services = ['http://192.168.1.2:80']
  const origins = ['http://localhost:3000', 'http://127.0.0.1']
  for (const [address, verdict] of [
    ['http://127.0.0.1:3000/', 'allow'],
    ['ws://app.localhost.:3000/', 'allow'],
    ['http://[::1]/', 'allow'],
    ['https://localhost:3000/', 'local'],
    ['http://localhost:3001/', 'local'],
    ['http://192.168.1.2/', 'allow'],
    ['https://192.168.1.2/', 'private'],
    ['wss://8.8.8.8/', 'allow'],
    ['http://name.test/', 'unresolved'],
  ] as const) {
    const target = requestTarget(address)
    assert.ok(target)
    assert.equal(requestVerdict(target, targetZone(target, own), origins, services), verdict, address)
  }
  assert.equal(requestTarget('data:text/plain,a'), undefined)
  // Frames never get services that are only allowed for requests. Names are checked after they are resolved.
  assert.equal(subframeRefused('http://192.168.1.2/', origins, own), true)
  // False doesn't mean allowed here: the zone of a name is still unknown at this point.
  assert.equal(subframeRefused('http://name.test/', origins, own), false)
  // The ports 0 to 32 make 33 origins, one more than are stored, so only the oldest, port 0, is
  // dropped.
  const many = Array.from({ length: 33 }, (_, port) => `http://localhost:${port}`)
  assert.deepEqual(many.reduce(withOrigin, [] as string[]), many.slice(1))
  // Adding a known origin again moves it to the end, so it is dropped later and never stored
  // twice.
  assert.equal(withOrigin(['a', 'b'], 'a').join(), 'b,a')

  const questionOf = (address: string, kind: 'local' | 'private') => {
    const target = requestTarget(address)
    return target && serviceQuestion(target, kind)
  }
  // The key holds only the port, so a no applies to the port under every local host name. The
  // grant keeps the host.
  assert.deepEqual(questionOf('http://[::1]:8080/', 'local'), {
    ...{ kind: 'local', address: '[::1]:8080', grant: 'http://[::1]:8080', key: 'local:8080' },
  })
  assert.equal(questionOf('http://a.localhost:8080/', 'local'), undefined)
  assert.equal(questionOf('https://localhost:8080/', 'local'), undefined)
  // The default port is filled in, and the scheme is shown only for secure targets.
  assert.equal(questionOf('https://10.0.0.1/', 'private')?.address, 'https://10.0.0.1:443')
})

test('a failed load says why', () => {
  for (const [code, reason] of [
    [-102, 'refused'],
    [-120, 'refused'],
    [-118, 'timeout'],
    [-105, 'unreachable'],
    [-20, 'blocked'],
    [-300, 'other'],
    [undefined, 'crashed'],
  ] as const) {
    assert.equal(previewFailure(code, '', 'en').reason, reason)
  }
  for (const [code, name] of [
    [-102, 'ERR_CONNECTION_REFUSED'],
    [-120, 'ERR_SOCKS_CONNECTION_FAILED'],
  ] as const) {
    const { message, detail } = previewFailure(code, name, 'fr')
    // The proxy error's own name must not appear: code and description are both those of a refused
    // connection.
    assert.equal(detail, 'ERR_CONNECTION_REFUSED (-102)')
    // French needs a no-break space before the question mark, which `frenchSpaces` provides.
    assert.match(message, /lancé\u00a0\?$/)
  }
})
