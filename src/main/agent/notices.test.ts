import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { AgentNotices, type AgentNoticesDeps } from './notices.ts'

const PAGE = 7
const place = { folder: '/home/me/shop', folderId: 'f_1', sessionId: 's_1' }
const turn = { ...place, connId: 'c_1', cancelled: false }

function desk(deps: Partial<AgentNoticesDeps> = {}) {
  const desk = { time: 0, shown: [] as string[], clicks: [] as (() => void)[], flashes: 0, opened: '' }
  const notices = new AgentNotices({
    lang: 'en',
    wants: () => true,
    notice: ({ title, body, onClick }) => {
      // Names stay on one line.
      const text = `${title}: ${body}`.replaceAll('\u00A0', ' ')
      desk.shown.push(text)
      desk.clicks.push(onClick)
      return () => desk.shown.splice(desk.shown.indexOf(text), 1)
    },
    flash: () => desk.flashes++,
    openPlace: (...where) => {
      desk.opened = where.join(' ')
    },
    isBusy: () => false,
    siteShowed: () => false,
    holdSite: () => {},
    now: () => desk.time,
    doneDelayMs: 1,
    ...deps,
  })
  return { desk, notices }
}

test('a permission is announced with what it is about, at most every 20 seconds', () => {
  const { desk: seen, notices } = desk()
  const ask = (title: string, kind: string) =>
    notices.permission(PAGE, { ...place, params: { toolCall: { title, kind } } })
  ask('npm test', 'execute')
  seen.time = 19_999
  ask('npm test', 'edit')
  seen.time = 20_000
  ask('kivoai_gmail_send_message', 'other')
  assert.deepEqual(seen.shown, [
    'Kivo is waiting for your permission · shop: Run a command. Open Kivo Desktop to answer.',
    'Kivo is waiting for your permission · shop: Send with Gmail. Open Kivo Desktop to answer.',
  ])
  seen.clicks[0]?.()
  assert.equal(seen.opened, '7 f_1 s_1')
})

test('the notice of a question goes with the last question, and the next one is news again', () => {
  const { desk: seen, notices } = desk()
  notices.question(PAGE, place)
  notices.question(PAGE, place)
  assert.equal(seen.shown.length, 1)
  assert.equal(seen.flashes, 2)
  seen.time = 20_000
  notices.question(PAGE, place)
  assert.equal(seen.shown.length, 1, 'the new notice takes the place of the old one')
  notices.questionsSettled(PAGE)
  assert.deepEqual(seen.shown, [])
  notices.question(PAGE, place)
  assert.deepEqual(seen.shown, ['Kivo has a question · shop: Open Kivo Desktop to answer.'])
})

test('the end of a turn is told once nothing follows it, and once only', async () => {
  const after = async (deps: Partial<AgentNoticesDeps>, end = turn) => {
    const { desk: seen, notices } = desk(deps)
    notices.turnEnded(PAGE, end)
    await wait(20)
    return seen.shown.length
  }
  let held = ''
  const holdSite = (owner: number, title: RegExp, ms: number) => {
    held = `${owner} ${title.test('Kivo is done')} ${ms}`
  }
  assert.equal(await after({ holdSite }), 1)
  assert.equal(held, '7 true 30000')
  assert.equal(await after({}, { ...turn, cancelled: true }), 0)
  assert.equal(await after({ isBusy: () => true }), 0)
  assert.equal(await after({ wants: () => false }), 0)
  assert.equal(await after({ siteShowed: () => true }), 0)
})
