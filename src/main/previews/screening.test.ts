/*
 * Runs the screening rules against a small invented network: a table of names, one address of this
 * computer, scripted answers and a clock that moves only when told. The first three tests each
 * build a fresh set with `screen`, send requests through `refuses` or `reach`, and read the
 * effects from `asked`, `told` and `state`. Decisions pile up inside one `Screening`, so the order
 * of the lines in a test matters. The last test covers `quietPage` alone, with real time.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import type { PreviewEvent } from '../../shared/previews/preview.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { Preview } from './preview.ts'
import { quietPage } from './quiet.ts'
import { type PortQuestion, Screening } from './screening.ts'

/**
 * `refuses` answers before the person is asked, and the question runs on as a chain of promises.
 * One turn of the event loop lets that chain end, so that the answer, the grant and the reload can
 * be checked.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve))

function screen(t: { after(end: () => void): void }) {
  // Only `Date` is replaced. `setImmediate` must stay real, or `settle` would never resolve.
  mock.timers.enable({ apis: ['Date'], now: 1_000_000 })
  t.after(() => mock.timers.reset())
  const page = { id: 7, address: 'http://localhost:5173/' }
  const preview = { folder: '/work/shop', owner: 1, connId: 'c', page, consoleCount: 0, refused: new Set() }
  const asked: PortQuestion[] = []
  const told: PreviewEvent[] = []
  const state = { answer: false as boolean | undefined, reloads: 0 }
  const names: Record<string, string[]> = {
    'api.test': ['192.168.1.20'],
    'mixed.test': ['8.8.8.8', '10.0.0.1'],
    'mine.test': ['203.0.113.7'],
    'web.test': ['8.8.8.8'],
  }
  const screening = new Screening({
    lang: 'en',
    // A name that is not in the table rejects, which the screening treats as a name without
    // addresses.
    resolve: async (name) => names[name] ?? Promise.reject(new Error('unknown')),
    resolveProxy: async (url) => `PROXY for ${url}`,
    localAddresses: () => ['203.0.113.7'],
    askPort: async (question) => {
      asked.push(question)
      return state.answer
    },
    previewWith: (id) => (id === page.id ? (preview as unknown as Preview) : undefined),
    isSeen: () => true,
    tell: (_, event) => told.push(event),
    reload: () => {
      state.reloads += 1
    },
  })
  const refuses = async (url: string, isFrame = false, id: number | undefined = page.id) => {
    const refused = await screening.refuses({ url, page: id, isFrame })
    await settle()
    return refused
  }
  return { screening, refuses, names, page, asked, told, state, pass: (ms: number) => mock.timers.tick(ms) }
}

test('names are judged by all the addresses that they have now', async (t) => {
  const { screening, refuses, names, told } = screen(t)
  for (const [url, refused] of [
    ['https://web.test/', false],
    ['http://api.test/', true],
    ['http://mixed.test/', true],
    ['http://mine.test:5173/', true],
    ['http://nobody.test/', true],
    ['data:text/plain,a', false],
  ] as const) {
    assert.equal(await refuses(url), refused, url)
  }
  // One console message for each refused origin: api, mixed, mine and nobody. The two allowed
  // addresses give none.
  assert.equal(told.length, 4)
  screening.open('/work/shop', 'http://localhost:5173')
  assert.equal(await refuses('http://mine.test:5173/'), false)

  // The name may resolve to another address between the filter's check and the connection.
  assert.deepEqual(await screening.reach('web.test', 443), {
    addresses: ['8.8.8.8'],
    proxies: 'PROXY for https://web.test:443/',
  })
  // The same call as above now finds this computer, where port 443 was not opened, so there is no
  // route.
  names['web.test'] = ['127.0.0.1']
  assert.equal(await screening.reach('web.test', 443), undefined)
  assert.deepEqual(await screening.reach('localhost', 5173), { addresses: ['::1', '127.0.0.1'], proxies: 'DIRECT' })
  assert.equal(await screening.reach('::1', 5174), undefined)
})

test('a service of the network is open to requests after a yes, and to frames never', async (t) => {
  const { screening, refuses, asked, state } = screen(t)
  state.answer = true
  // The request that leads to the question is refused even though the answer is yes. The grant
  // counts from the next request on, which is why the page is reloaded once.
  assert.equal(await refuses('https://api.test/'), true)
  assert.deepEqual([asked[0]?.kind, asked[0]?.address, state.reloads], ['private', 'https://api.test:443', 1])
  assert.equal(await refuses('https://api.test/prices'), false)
  assert.deepEqual(await screening.reach('api.test', 443), { addresses: ['192.168.1.20'], proxies: 'DIRECT' })
  assert.equal(await refuses('https://api.test/', true), true)
  assert.equal(await refuses('http://api.test/'), true)
  assert.equal(await refuses('https://api.test/', false, undefined), false)
  assert.equal(asked.length, 1)
})

test('the person is asked seldom, and not again after a no', async (t) => {
  const { refuses, asked, state, pass } = screen(t)
  const ports = async (...numbers: number[]) => {
    for (const port of numbers) await refuses(`http://localhost:${port}/`)
    // Emptying the array means that each result lists only the questions of its own call.
    return asked.splice(0).map(({ address }) => address.replace('localhost:', ''))
  }
  // Port 2 comes less than 3000 ms after the answer for port 1, so it is skipped without being
  // counted.
  assert.deepEqual(await ports(1, 2), ['1'])
  pass(3000)
  assert.deepEqual(await ports(1, 2), ['2'])
  // A question that was not shown doesn't count.
  state.answer = undefined
  pass(3000)
  // Neither the gap nor the count applies here: an unshown question leaves the time of the last
  // answer alone and gives its count back.
  assert.deepEqual(await ports(3, 4, 3), ['3', '4', '3'])
  state.answer = false
  // Ports 1 and 2 used two of the five questions, and these three use the rest. The clock moves on
  // after each, so port 6 fails because of the count and not the gap.
  for (const port of [3, 4, 5]) {
    assert.deepEqual(await ports(port), [String(port)])
    pass(3000)
  }
  assert.deepEqual(await ports(6), [])
})

test('a question waits until the hands rest, as long as its page is there', async () => {
  // The last key was 1300 ms ago and 1500 ms of rest are needed, so this waits about 200 ms.
  const typedAt = steadyNow() - 1300
  assert.equal(
    await quietPage(
      () => typedAt,
      () => true,
    ),
    true,
  )
  assert.ok(steadyNow() - typedAt >= 1500)
  assert.equal(await quietPage(steadyNow, () => false), false)
  assert.equal(
    await quietPage(
      () => undefined,
      () => false,
    ),
    true,
  )
})
