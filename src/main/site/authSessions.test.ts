import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { AUTH_SESSION_TIMEOUT_MS } from '../../shared/config.ts'
import { AuthSessions } from './authSessions.ts'

const PROVIDER = 'https://accounts.example/login'
const RETURN = 'kivoai://app-relay?code=1'

function setUp(t: TestContext, browse: (url: string) => Promise<void> = async () => {}) {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const opened: string[] = []
  const sessions = new AuthSessions({
    allowedOrigins: ['https://site.example'],
    platform: {
      openBrowser: (url) => {
        opened.push(url)
        return browse(url)
      },
    },
  })
  return { sessions, opened }
}

test('the page gets the return link, and only one answer', async (t) => {
  const { sessions, opened } = setUp(t)
  const answer = sessions.open(PROVIDER)
  assert.ok(sessions.waiting)
  assert.deepEqual(opened, [])
  for (const link of ['kivoai://app-relay/x', 'kivoai://new', 7]) assert.equal(sessions.deliver(link), false)
  assert.ok(sessions.deliver(` ${RETURN} `))
  assert.deepEqual(await answer, { outcome: 'return', url: RETURN })
  assert.deepEqual(opened, [PROVIDER])
  assert.equal(sessions.deliver(RETURN), false)
})

test('a refused address leaves the waiting page alone, an accepted one takes its place', async (t) => {
  const { sessions, opened } = setUp(t)
  const first = sessions.open(PROVIDER)
  for (const url of [
    'https://site.example/',
    'https://id.site.example/',
    'http://accounts.example/',
    { url: PROVIDER },
  ]) {
    assert.deepEqual(await sessions.open(url), { outcome: 'error' })
  }
  assert.deepEqual(opened, [PROVIDER])
  const second = sessions.open(`${PROVIDER}?2`)
  assert.deepEqual(await first, { outcome: 'closed' })
  assert.ok(sessions.deliver(RETURN))
  assert.deepEqual(await second, { outcome: 'return', url: RETURN })
})

test('a sign-in ends after its time, and an older one takes no newer one with it', async (t) => {
  const { sessions } = setUp(t)
  void sessions.open(PROVIDER)
  t.mock.timers.tick(AUTH_SESSION_TIMEOUT_MS - 1)
  const second = sessions.open(PROVIDER)
  t.mock.timers.tick(AUTH_SESSION_TIMEOUT_MS - 1)
  assert.ok(sessions.waiting)
  t.mock.timers.tick(1)
  assert.deepEqual(await second, { outcome: 'closed' })
  assert.equal(sessions.deliver(RETURN), false)
})

test('a browser that cannot be opened ends its own sign-in alone', async (t) => {
  const failures: (() => void)[] = []
  const { sessions } = setUp(t, (url) => {
    if (url.endsWith('?now')) throw new Error('no browser')
    return new Promise((_, reject) => failures.push(() => reject(new Error('no browser'))))
  })
  assert.deepEqual(await sessions.open(`${PROVIDER}?now`), { outcome: 'error' })

  const first = sessions.open(PROVIDER)
  await turn()
  sessions.cancel()
  sessions.cancel()
  assert.deepEqual(await first, { outcome: 'closed' })
  const second = sessions.open(PROVIDER)
  await turn()
  for (const fail of failures.slice(0, 1)) fail()
  await turn()
  assert.ok(sessions.waiting)
  for (const fail of failures.slice(1)) fail()
  assert.deepEqual(await second, { outcome: 'error' })
})
