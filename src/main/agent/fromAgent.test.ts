/*
 * Drives the handling of agent messages from both ends: a puppet agent emits the messages given to
 * `page.hear`, and a test desk records what the application does with them. `start` gives each
 * test an open page and `answers`, which recovers the agent's view from the messages it echoes
 * back. The tests compare that view with the page's events, the pending approvals and the recorded
 * calls, so one request is checked at each party it concerns. Steps within a test share a
 * connection, so their order matters: ids stay in use until a request is settled.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Desk, puppet } from './fixture.ts'

/**
 * Each option's id equals its kind, so a test can name the kind it wants and expect the same
 * string back in the agent's response.
 */
const OPTIONS = ['allow_once', 'allow_always', 'reject_once'].map((kind) => ({ optionId: kind, kind, name: kind }))
const permission = (id: string | number, sessionId: string, toolCall: object = {}) => ({
  jsonrpc: '2.0',
  id,
  method: 'session/request_permission',
  params: { sessionId, toolCall, options: OPTIONS },
})
/**
 * A cancelled outcome is still a response. The agent waits on each request, so refusing to ask the
 * person must also produce an answer.
 */
const CANCELLED = { outcome: { outcome: 'cancelled' } }
const selected = (optionId: string) => ({ outcome: { outcome: 'selected', optionId } })

/** Opens a page with a puppet. `answers` returns the responses that its agent got. */
async function start(deps: ConstructorParameters<typeof Desk>[0] = {}) {
  const desk = new Desk({ ...puppet, ...deps })
  const page = await desk.open(1, desk.folder('shop').folderId)
  // The agent echoes what it receives, so its echoes show what really reached it. Echoed messages
  // with a method are requests or notifications from the page and are dropped, which leaves
  // responses. An error response has no result and is represented by its code, as in `[1,
  // -32601]`.
  const answers = async () => {
    await page.hear()
    const echoed = page.messages.flatMap(({ method, params }) => (method === 'echo' ? [params.message] : []))
    return echoed.filter(({ method }) => !method).map(({ id, result, error }) => [id, result ?? error.code])
  }
  return { desk, page, answers }
}

test('the agent gets one answer to each permission request, whoever comes first', async (t) => {
  const { desk, page, answers } = await start()
  t.after(() => desk.close())
  // Request 2 belongs to another session, so the later cancel of `s1` must leave it alone. The
  // last id is the string '4', not a number, to test how ids are matched.
  await page.hear(...[1, 2, 3, '4'].map((id) => permission(id, id === 2 ? 's2' : 's1')))
  const answer = (id: string | number, optionId: string) =>
    desk.bridge.permissions.answerPermission(page.id, id, optionId, ['allow_once', 'reject_once'])
  // Both answers start before either is awaited. The first claims the request, so the second gets
  // 'gone' and its rejection never reaches the agent.
  const twice = [answer(1, 'allow_once'), answer(1, 'reject_once')]
  assert.deepEqual(await Promise.all(twice), ['answered', 'gone'])
  // `allow_always` was not among the two options offered, so the call reports 'answered' while the
  // agent gets a cancelled outcome instead of a permission nobody was shown.
  assert.equal(await answer(2, 'allow_always'), 'answered')
  // The news names the number 4 and the request was the string '4'. They are compared through
  // `rpcIdKey`, so the request closes anyway, and the later answer to '4' gets 'gone'.
  await page.hear({ method: '_kivo/permission/withdrawn', params: { requestId: 4, by: 'remote', outcome: 'allowed' } })
  page.send({ method: 'session/cancel', params: { sessionId: 's1' } })
  assert.deepEqual(await Promise.all([answer(3, 'allow_once'), answer('4', 'allow_once')]), ['gone', 'gone'])

  assert.deepEqual((await answers()).slice(0, 3), [
    [1, selected('allow_once')],
    [2, CANCELLED],
    [3, CANCELLED],
  ])
  assert.deepEqual(desk.calls.slice(-1), ['remoteAnswered allowed'])
  // Requests 1 and 2 count. Request 3 ended with its session and '4' was answered remotely.
  assert.equal(desk.calls.filter((call) => call === 'permissionAnswered').length, 2, 'by the person')
  assert.deepEqual(
    page.events.map(({ requestId }) => requestId),
    [1, 2, 3],
  )
})

test('a stopped turn asks the person for nothing more, and the next turn asks again', async (t) => {
  const { desk, page, answers } = await start()
  t.after(() => desk.close())
  const begin = (id: string, sessionId: string) =>
    page.send({ id, method: 'session/prompt', params: { sessionId, prompt: [] } })
  const asked = () => desk.approvals.map(({ requestId }) => requestId)
  begin('first', 's1')
  begin('other', 's2')
  page.send({ method: 'session/cancel', params: { sessionId: 's1' } })
  // The agent sends these requests before it has read that the person stopped the turn.
  const form = { id: 'form', method: 'elicitation/create', params: { mode: 'form', sessionId: 's1' } }
  // The only open turn of `s1` is stopped, so request 1 is cancelled at once and the form is not
  // counted as a question. Request 2 belongs to `s2`, whose turn still runs.
  await page.hear(permission(1, 's1'), form, permission(2, 's2'))
  assert.deepEqual(asked(), [2])
  assert.deepEqual(await answers(), [[1, CANCELLED]])
  assert.deepEqual(desk.calls, ['onFoldersChanged', 'permission'], 'one notice')
  assert.equal(desk.bridge.activity.questionsFor(1), 0)

  begin('next', 's1')
  // Request 3 arrives while the stopped turn 'first' is still open beside 'next'. A session counts
  // as stopped only if all its open turns are, so the person is asked. The response to 'first'
  // then removes that turn, and request 4 is asked too.
  await page.hear(permission(3, 's1'), { id: 'first', result: { stopReason: 'cancelled' } }, permission(4, 's1'))
  assert.deepEqual(asked(), [2, 3, 4])
})

test('the page sees a request before an answer that came at once', async (t) => {
  // This listener answers synchronously, inside the call that announces the request. That call
  // runs before the request is sent to the page, so an event emitted immediately would reach the
  // page ahead of the request it refers to.
  const { desk, page } = await start({
    approvals: { permission: (_, answer) => void answer('', []) },
  })
  t.after(() => desk.close())
  await page.hear(permission(1, 's1'))
  await desk.until(() => page.events.length)
  const told = desk.pushed.filter(({ payload }) => payload.message?.id === 1 || payload.event)
  assert.deepEqual(
    told.map(({ payload }) => payload.event?.type ?? 'request'),
    ['request', 'answered'],
  )
  assert.ok(!desk.calls.includes('permissionAnswered'), 'the person was not asked')
})

test('a connector is allowed only once the page has recorded the consent', async (t) => {
  const { desk, page, answers } = await start({ recordTimeoutMs: 150 })
  t.after(() => desk.close())
  const mail = { title: ' kivoai_gmail_send_email ', rawInput: { to: 'a@b.example' } }
  // Each row holds the request id, the option chosen, what the page reports about recording the
  // consent (undefined means no report), the result for the caller and the outcome for the agent.
  // Row 3 gets no report and fails once the 150 ms limit passes; row 4 needs none, because a
  // rejection grants nothing.
  const cases: [number, string, unknown, string, unknown][] = [
    [1, 'allow_always', true, 'answered', selected('allow_always')],
    [2, 'allow_once', false, 'record_failed', CANCELLED],
    [3, 'allow_once', undefined, 'record_failed', CANCELLED],
    [4, 'reject_once', undefined, 'answered', selected('reject_once')],
  ]
  for (const [id, optionId, recorded, result] of cases) {
    await page.hear(permission(id, 's1', mail))
    // The promise must not be awaited yet: for an allowed connector it settles only after the
    // report below or the time limit.
    const answer = page.decide(optionId)
    await desk.turn()
    // A report counts only with the exact id and from the owning page. The string form of a
    // numeric id and a report from page 2 are both turned down, and neither uses up the pending
    // record.
    assert.equal(desk.bridge.permissions.connectorRecorded(1, page.id, String(id), true), false)
    assert.equal(desk.bridge.permissions.connectorRecorded(2, page.id, id, true), false)
    if (recorded !== undefined) assert.ok(desk.bridge.permissions.connectorRecorded(1, page.id, id, recorded))
    assert.equal(await answer, result, String(id))
  }
  // The arguments are an array instead of a record, so there is nothing valid to record. The agent
  // gets a cancelled outcome even though the person allowed the request, and the page is not asked
  // to record it.
  await page.hear(permission(5, 's1', { ...mail, rawInput: [] }))
  assert.equal(await page.decide('allow_once'), 'answered')
  assert.deepEqual(await answers(), [...cases.map(([id, , , , outcome]) => [id, outcome]), [5, CANCELLED]])

  const asked = page.events.filter(({ type }) => type === 'record-connector')
  assert.deepEqual(
    asked.map(({ requestId }) => requestId),
    [1, 2, 3],
  )
  assert.deepEqual([asked[0]?.tool, asked[0]?.arguments], ['kivoai_gmail_send_email', { to: 'a@b.example' }])
})

test('what the person allows is what they were asked, whatever the agent asks under the same id', async (t) => {
  const { desk, page, answers } = await start()
  t.after(() => desk.close())
  const mail = (to: string) => permission(1, 's1', { title: 'kivoai_gmail_send_email', rawInput: { to } })
  // The second request reuses id 1 with another recipient while the first is pending. It is
  // dropped without a response, because a response under id 1 would settle the first one too.
  await page.hear(mail('a@b.example'), mail('everybody@b.example'))
  const answered = desk.bridge.permissions.answerPermission(page.id, 1, 'allow_once', ['allow_once'])
  await desk.until(() => page.events.length)
  assert.deepEqual(page.events[0]?.arguments, { to: 'a@b.example' })
  assert.equal(desk.bridge.permissions.connectorRecorded(1, page.id, 1, true), true)
  assert.equal(await answered, 'answered')
  assert.deepEqual(await answers(), [[1, selected('allow_once')]])
})

test('an agent reaches neither files nor terminals through the page, and its other messages arrive unchanged', async (t) => {
  const { desk, page, answers } = await start()
  t.after(() => desk.close())
  const passing = [
    { id: 'a', method: 'x/ask', params: [1] },
    { method: '_kivo/background/update', params: { commandId: 'b1', status: 'running' } },
    { id: 'nobody', result: null },
  ]
  // File and terminal requests get a "method not found" error, and the two remote messages are
  // consumed by the application. None of these four may appear on the page.
  const heard = await page.hear(
    { id: 1, method: 'fs/read_text_file', params: { path: '/etc/passwd' } },
    { id: 2, method: 'terminal/create' },
    { method: '_kivo/remote/state', params: { state: 'waiting' } },
    { method: '_kivo/remote/other' },
    ...passing,
  )
  assert.deepEqual(
    heard.filter(({ method }) => method !== 'echo'),
    passing,
  )
  assert.deepEqual((await answers()).slice(0, 2), [
    [1, -32601],
    [2, -32601],
  ])
  assert.ok(desk.calls.includes('onWorkChange'))
})

test('more permission requests than can wait are answered at once', async (t) => {
  const { desk, page, answers } = await start()
  t.after(() => desk.close())
  // The ids run from 0 to 100. The first hundred fill the limit, so only id 100 is refused with an
  // immediate cancelled outcome.
  const requests = Array.from({ length: 101 }, (_, id) => permission(id, 's1'))
  const heard = await page.hear(...requests)
  assert.deepEqual([heard.filter(({ method }) => method !== 'echo').length, desk.approvals.length], [100, 100])
  assert.deepEqual(await answers(), [[100, CANCELLED]])
})

test('what the agent takes back neither stays before the person nor leaves the agent waiting', async (t) => {
  const { desk, page, answers } = await start()
  t.after(() => desk.close())
  const cancel = (requestId: string | number) => ({ method: '$/cancel_request', params: { requestId } })
  const form = { mode: 'form', sessionId: 's1' }
  await page.hear(permission(1, 's1'), permission(2, 's1'), { id: 'q', method: 'elicitation/create', params: form })
  // A withdrawn permission gets a cancelled outcome and a withdrawn form gets the error -32800.
  // The unknown id matches nothing and produces no response.
  await page.hear(cancel(1), cancel('q'), cancel('unknown'))
  assert.deepEqual(
    desk.approvals.map(({ requestId }) => requestId),
    [2],
  )
  assert.equal(await desk.bridge.permissions.answerPermission(page.id, 1, 'allow_once', ['allow_once']), 'gone')
  // The agent already has its error for 'q', so a late reply from the page is refused; otherwise
  // one request would get two responses.
  assert.equal(page.send({ id: 'q', result: { action: 'accept' } }), false)
  // Without a remote answer in the params, this is a plain withdrawal: the agent still needs a
  // response, unlike in the first test, where it already had one.
  await page.hear({ method: '_kivo/permission/withdrawn', params: { requestId: 2 } })
  assert.deepEqual(await answers(), [
    [1, CANCELLED],
    ['q', -32800],
    [2, CANCELLED],
  ])
  assert.deepEqual([desk.approvals, desk.bridge.activity.workingFor(1)], [[], 0])
})

test('a listener that fails costs nobody a message', async (t) => {
  const fail = () => {
    throw new Error('a panel that is gone')
  }
  const { desk, page } = await start({
    onAgentMessage: fail,
    notices: { permission: fail },
    onConnEnd: fail,
    approvals: { permission: fail },
  })
  t.after(() => desk.close())
  const heard = await page.hear({ method: 'x/one' }, permission(1, 's1'), { method: 'x/two' })
  assert.deepEqual(
    heard.map(({ method }) => method),
    ['x/one', 'x/two'],
  )
  // The page must still learn of the exit, exactly once, although `onConnEnd` throws.
  await desk.bridge.stop(1, page.id)
  assert.equal(page.exits.length, 1)
})

test('thousands of messages arrive in order and whole both ways while the process stays free', async (t) => {
  const { desk, page } = await start()
  t.after(() => desk.close())
  const COUNT = 20_000
  // Measures processor time and compares shares of it, so that neither other programs nor a slow machine matter.
  const spent = () => {
    const { user, system } = process.cpuUsage()
    return user + system
  }
  const begun = spent()
  let longest = 0
  let last = begun
  // The timer can fire only when the event loop is free, so the processor time spent between two
  // ticks measures how long the process was held.
  const watch = setInterval(() => {
    longest = Math.max(longest, spent() - last)
    last = spent()
  }, 1)
  // The characters take two and four bytes in UTF-8, so chunk boundaries can fall inside one.
  // Decoding chunks separately would damage the text, which the comparison below would reveal.
  const text = 'é😀'.repeat(200)
  for (let at = 0; at < COUNT; at += 100) {
    for (let n = at; n < at + 100; n++) page.send({ method: 'x/stream', params: { n, text } })
    // Yields after each batch of 100, so that input, output and the timer get their turn during
    // sending.
    await new Promise(setImmediate)
  }
  await desk.until(() => desk.pushed.length >= COUNT)
  clearInterval(watch)
  const sent = page.messages.map(({ params }) => params.message.params)
  assert.ok(sent.every((params, at) => params.n === at && params.text === text))
  const share = longest / (spent() - begun)
  // If the whole run used 2 seconds of processor time, no single stretch could reach 0.4 seconds.
  assert.ok(share < 0.2, `held for ${share} of the work`)
})
