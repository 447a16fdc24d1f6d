/*
 * Checks remote control from a page's click to the agent's state messages. Each test opens a desk,
 * replaces an approval function to decide or record what the person is asked, and then calls the
 * bridge or feeds it agent messages. The questions asked matter as much as the results: a refused
 * call must not bother the person, and a repeated message must not ask twice. The agent reports
 * its state apart from its replies, so the tests wait for `waiting` before they rely on a shared
 * session.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CODE_IPC } from '../../shared/channels.ts'
import type { CodeBridgeDeps } from './connections.ts'
import { Desk, type DeskDeps, devAgent, puppet } from './fixture.ts'

async function open(deps: DeskDeps = {}, ...words: string[]) {
  const desk = new Desk(deps)
  if (words.length > 0) desk.agent = devAgent(...words)
  const page = await desk.open(1, desk.folder('shop').folderId)
  const share = (sessionId: unknown, gesture = true) => desk.bridge.remote.shareRemote(1, page.id, sessionId, gesture)
  return { desk, page, share }
}

test('a session is shared after a click and a yes, with what the agent says of it', async (t) => {
  const asked: object[] = []
  // The first question is declined and the second accepted. Any later one gets false.
  const answers = [false, true]
  const confirm: CodeBridgeDeps['approvals']['share'] = async ({ session, mode, blur }) => {
    asked.push({ session, mode, blur })
    return answers.shift() ?? false
  }
  const { desk, page, share } = await open({ approvals: { share: confirm } })
  t.after(() => desk.close())
  const session = await page.session()
  // Each call fails at a later check: the gesture, the owner of the connection, the form of the
  // session id, and last the agent's own check. All come before the question, so `asked` stays
  // empty.
  await assert.rejects(share(session, false), { code: 'gesture_required' })
  await assert.rejects(desk.bridge.remote.shareRemote(2, page.id, session, true), { code: 'unknown_session' })
  await assert.rejects(share('../s'), { code: 'unknown_session' })
  await assert.rejects(share('unknown'), { code: 'refused' })
  assert.deepEqual(asked, [])

  // Not awaited on purpose. `shareRemote` sets `conn.asking` before its first wait, so the second
  // call finds it set and is refused as busy.
  const first = share(session)
  await assert.rejects(share(session), { code: 'busy' })
  await assert.rejects(first, { code: 'refused', message: 'Pilotage à distance annulé.' })
  assert.deepEqual(await share(session), { ok: true })
  // The session is already active, so this call succeeds without a question. That is why `asked`
  // holds two entries: the declined one and the accepted one.
  assert.deepEqual(await share(session), { ok: true })
  assert.deepEqual(
    asked,
    [1, 2].map(() => ({ session: null, mode: 'ask', blur: 'secrets' })),
  )

  await desk.until(() => desk.bridge.remote.remotesFor(1)[0]?.state === 'waiting')
  assert.deepEqual(desk.bridge.remote.remotesFor(2), [])
  // Page 2 doesn't own the connection, so its stop resolves without sending anything and the
  // session stays shared.
  await desk.bridge.remote.stopRemote(2, page.id)
  assert.equal(desk.bridge.remote.remotesFor(1).length, 1)
  await desk.bridge.remote.stopRemote(1, page.id)
  assert.equal(desk.bridge.remote.remotesFor(1).length, 0)

  await page.ask('session/set_config_option', { sessionId: session, configId: 'permission_mode', value: 'auto' })
  // The prepared answers are used up, so this share is declined. Only the mode that the question
  // showed counts here.
  await share(session).catch(() => {})
  assert.deepEqual(asked.at(-1), { session: null, mode: 'auto', blur: 'secrets' })
})

test('no session is both shared and in the widest mode, and none is shared by an agent that is too old', async (t) => {
  // Runs while the question about the mode is open. It does nothing until the test replaces it
  // below.
  let whileAsked = () => {}
  const mode = async () => {
    whileAsked()
    return true
  }
  const { desk, page, share } = await open({ unrestrictedUnlocked: () => true, approvals: { mode } })
  t.after(() => desk.close())
  const session = await page.session()
  const setMode = async (value: string, sessionId = session) => {
    const answer = await page.ask('session/set_config_option', { sessionId, configId: 'permission_mode', value })
    return answer.error?.message ?? value
  }
  assert.equal(await setMode('unrestricted'), 'unrestricted')
  await assert.rejects(share(session), /Sans limite ne se pilote pas/)

  await setMode('ask')
  await share(session)
  await desk.until(() => desk.bridge.remote.remotesFor(1)[0]?.state === 'waiting')
  // The rule holds in the other direction too: a shared session can't get the widest mode, but it
  // can still change to `auto`, and other sessions are not affected.
  assert.match(await setMode('unrestricted'), /Sans limite ne se pilote pas/)
  assert.equal(await setMode('auto'), 'auto')
  assert.equal(await setMode('unrestricted', await page.session()), 'unrestricted', 'another session')
  await desk.bridge.remote.stopRemote(1, page.id)
  // The session becomes shared between the question and the yes. A check made only before the
  // question would miss this, so the change must be refused after the answer as well.
  whileAsked = () => {
    const [conn] = desk.bridge.connections.all
    const params = { sessionId: session, state: 'waiting' }
    if (conn) desk.bridge.remote.takeRemoteNews(conn, { method: '_kivo/remote/state', params })
  }
  assert.match(await setMode('unrestricted'), /Sans limite ne se pilote pas/, 'shared while it was asked')
  // The version is compared before the agent is asked anything, so a session id from the other
  // desk is good enough here.
  const old = await open({}, 'version:0.6.9')
  t.after(() => old.desk.close())
  await assert.rejects(old.share(session), { code: 'update_required', message: /0\.7\.0/ })
})

test('the newest page that wants to steer is asked about, and only an open question is answered', async (t) => {
  const questions = new Map<number, PromiseWithResolvers<boolean>>()
  const dropped: number[] = []
  const { desk, page } = await open({
    ...puppet,
    approvals: {
      shareAttach: ({ attach }) => {
        const question = Promise.withResolvers<boolean>()
        questions.set(attach, question)
        // Dropping also resolves the answer with false. The agent must not get that refusal,
        // because `conn.attachAsk` no longer holds the withdrawn question.
        const drop = () => {
          dropped.push(attach)
          question.resolve(false)
        }
        return { answer: question.promise, drop }
      },
    },
  })
  t.after(() => desk.close())
  const confirming = (attach: number) => {
    return { method: '_kivo/remote/state', params: { sessionId: 's', state: 'confirming', attach } }
  }
  /** Returns the answers that the agent got about each remote page. */
  const accepted = async () => {
    await page.hear()
    return page.messages.flatMap(({ method, params }) => {
      // An `echo` wraps a message that the agent received. Only the length of the confirmation key
      // is compared.
      const { attach, ok, _meta } = (method === 'echo' && params.message.params) || {}
      return attach ? [[attach, ok, _meta.kivo.appConfirm.length]] : []
    })
  }
  // Page 3 is asked about, page 4 replaces it, and the repeated 4 changes nothing: two questions,
  // one dropped. The page itself hears none of these messages.
  assert.deepEqual(await page.hear(confirming(3), confirming(4), confirming(4)), [])
  assert.deepEqual([[...questions.keys()], dropped], [[3, 4], [3]])
  questions.get(4)?.resolve(true)
  await desk.turn()
  // `conn.attachAsk` stays set after the answer, so the same number is still recognized.
  await page.hear(confirming(4))
  assert.deepEqual(await accepted(), [[4, true, 64]])
  assert.equal(questions.size, 2, 'told again, not asked again')
  assert.equal(desk.calls.filter((name) => name === 'onAttach').length, 2)

  // A state without `attach` withdraws question 5. The late rejection then has no effect, and the
  // agent still has just the one answer about page 4.
  await page.hear(confirming(5), { method: '_kivo/remote/state', params: { state: 'reconnecting' } })
  questions.get(5)?.reject(new Error('no window'))
  assert.equal((await accepted()).length, 1)
  const told = desk.pushed.filter(({ channel }) => channel === CODE_IPC.remote).map(({ payload }) => payload.remote)
  assert.deepEqual(told.at(-1), { connId: page.id, sessionId: null, state: 'reconnecting', remoteAnswers: 0 })
  assert.equal('attach' in told[0], false)
})
