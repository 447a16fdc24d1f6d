/*
 * Checks when the person gets a system notification about an agent, and when a further one is held
 * back or replaced. `desk` builds the notifier on fake outlets: a notice adds its text to `shown`,
 * and removing the notice takes the text out again, so the list holds what the person would still
 * see. Time moves by mocked ticks.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { AgentNotices, type AgentNoticesDeps } from './notices.ts'

const PAGE = 7
const place = { folder: '/home/me/shop', folderId: 'f_1', sessionId: 's_1' }
const turn = { ...place, connId: 'c_1', cancelled: false }

function desk(t: TestContext, deps: Partial<AgentNoticesDeps> = {}) {
  // `Date` drives the gaps between notices and `setTimeout` the delay at the end of a turn, so
  // both are mocked.
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: Date.now() })
  const desk = { shown: [] as string[], clicks: [] as (() => void)[], flashes: 0, opened: '' }
  const notices = new AgentNotices({
    lang: 'en',
    wants: () => true,
    notice: ({ title, body, onClick }) => {
      // The text contains no-break spaces, which keep names on one line.
      const text = `${title}: ${body}`.replaceAll('\u00A0', ' ')
      desk.shown.push(text)
      desk.clicks.push(onClick)
      return () => desk.shown.splice(desk.shown.indexOf(text), 1)
    },
    flash: () => desk.flashes++,
    folderOpening: {
      openPlace: (...where) => {
        desk.opened = where.join(' ')
      },
    },
    isBusy: () => false,
    notifications: { siteShowedRecently: () => false, suppressSite: () => {} },
    ...deps,
  })
  return { desk, notices }
}

test('a permission is announced with what it is about, at most every 20 seconds without an answer', (t) => {
  const { desk: seen, notices } = desk(t)
  const ask = (title: string, kind: string) =>
    notices.permission(PAGE, { ...place, params: { toolCall: { title, kind } } })
  ask('npm test', 'execute')
  // One millisecond short of the gap, the second request is dropped, although its kind differs. A
  // dropped request doesn't restart the gap, so the third is shown 20,000 ms after the first.
  t.mock.timers.tick(19_999)
  ask('npm test', 'edit')
  t.mock.timers.tick(1)
  ask('kivoai_gmail_send_message', 'other')
  assert.deepEqual(seen.shown, [
    'Kivo is waiting for your permission · shop: Run a command. Open Kivo Desktop to answer.',
    'Kivo is waiting for your permission · shop: Send with Gmail. Open Kivo Desktop to answer.',
  ])
  seen.clicks[0]?.()
  assert.equal(seen.opened, '7 f_1 s_1')
  notices.permissionAnswered(PAGE)
  ask('npm test', 'edit')
  assert.equal(seen.shown.length, 3)
})

test('the notice of a question goes with the last question, and the next one is news again', (t) => {
  const { desk: seen, notices } = desk(t)
  notices.question(PAGE, place)
  notices.question(PAGE, place)
  assert.equal(seen.shown.length, 1)
  // The window flashes before the gap is checked, so the second question flashes without a new
  // notice.
  assert.equal(seen.flashes, 2)
  t.mock.timers.tick(20_000)
  notices.question(PAGE, place)
  assert.equal(seen.shown.length, 1, 'the new notice takes the place of the old one')
  notices.questionsSettled(PAGE)
  assert.deepEqual(seen.shown, [])
  notices.question(PAGE, place)
  assert.deepEqual(seen.shown, ['Kivo has a question · shop: Open Kivo Desktop to answer.'])
})

test('the end of a turn is told once nothing follows it, and once only', (t) => {
  const after = (deps: Partial<AgentNoticesDeps>, end = turn) => {
    // Enabling timers that are already mocked throws, and this helper runs several times within
    // one test.
    t.mock.timers.reset()
    const { desk: seen, notices } = desk(t, deps)
    notices.turnEnded(PAGE, end)
    t.mock.timers.tick(1999)
    assert.deepEqual(seen.shown, [], 'something may follow')
    t.mock.timers.tick(1)
    return seen.shown.length
  }
  let held = ''
  const suppressSite = (owner: number, title: RegExp, ms: number) => {
    held = `${owner} ${title.test('Kivo is done')} ${ms}`
  }
  const siteShowedRecently = () => false
  assert.equal(after({ notifications: { siteShowedRecently, suppressSite } }), 1)
  assert.equal(held, '7 true 30000')
  assert.equal(after({}, { ...turn, cancelled: true }), 0)
  // The agent's state is read when the delay ends, not when the turn does, so renewed work drops
  // the notice.
  assert.equal(after({ isBusy: () => true }), 0)
  assert.equal(after({ wants: () => false }), 0)
  assert.equal(after({ notifications: { siteShowedRecently: () => true, suppressSite } }), 0)
})
