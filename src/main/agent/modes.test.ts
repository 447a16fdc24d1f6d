/*
 * Checks how a page's requests for a freer permission mode, a kept mode or a lower blur level
 * depend on the person's consent. `person` plays the approval view: it takes answers from a queue
 * and logs the questions, so a test can tell a no to a question from a refusal made without
 * asking. `open` and `setMode` drive a session, and `outcome` reduces the response to the
 * resulting mode or the refusal.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Conn, Desk, type DeskDeps, puppet } from './fixture.ts'

const OPTION = 'permission_mode'

/** The members that every question has. */
const ALWAYS = ['owner', 'connId', 'folder', 'timeoutMs']

/** Returns a person who answers questions about settings, and records every question with its members. */
function person(answers: (boolean | (() => boolean))[] = []) {
  const asked: string[] = []
  const answer = (kind: string) => async (question: object) => {
    // Falsy members are left out too: a question with `kept: false` or an undefined `from` is
    // logged without them.
    const said = Object.entries(question).filter(([name, value]) => value && !ALWAYS.includes(name))
    asked.push([kind, ...said.map((entry) => entry.join(':'))].join(' '))
    // An empty queue gives undefined, which counts as a no, so `person()` without answers refuses.
    const next = answers.shift()
    return typeof next === 'function' ? next() : next === true
  }
  const deps = { approvals: { mode: answer('mode'), keep: answer('keep'), blur: answer('blur') } }
  // `splice(0)` empties the log, so a check covers the questions since the previous call.
  return { deps, answers, takeAsked: () => asked.splice(0) }
}

const setMode = (page: Conn, sessionId: string, value: string) =>
  page.ask('session/set_config_option', { sessionId, configId: OPTION, value })

/** Returns the mode that the agent has after its response, or why the mode was not changed. */
const outcome = ({ result, error }: Awaited<ReturnType<Conn['ask']>>) =>
  result ? result.configOptions[0].currentValue : (error.data?.reason ?? error.code)

async function open(deps: DeskDeps, owner = 1, desk = new Desk(deps)) {
  const page = await desk.open(owner, desk.folder('shop').folderId)
  return { desk, page, session: await page.session() }
}

test('the agent does more on its own only after a yes, and less at once', async (t) => {
  const { deps, answers, takeAsked } = person([true, false])
  const { desk, page, session } = await open(deps)
  t.after(() => desk.close())
  assert.equal(outcome(await setMode(page, session, 'auto')), 'auto')
  assert.deepEqual(takeAsked(), ['mode mode:auto from:ask'])
  // From auto to edits and on to ask the agent gets more careful, so neither step uses an answer,
  // and the queued `false` is still there for the next rise.
  assert.equal(outcome(await setMode(page, session, 'edits')), 'edits')
  assert.equal(outcome(await setMode(page, session, 'ask')), 'ask')
  assert.deepEqual(takeAsked(), [])
  assert.equal(outcome(await setMode(page, session, 'edits')), 'declined')
  // The lock is checked before the cooldown and before any question, so nothing is logged. The
  // value `free` gets the same refusal.
  assert.equal(outcome(await setMode(page, session, 'unrestricted')), 'unrestricted_locked')
  assert.equal(outcome(await setMode(page, session, 'free')), 'unrestricted_locked')
  assert.deepEqual(takeAsked(), ['mode mode:edits from:ask'])

  answers.push(true, true, true)
  await setMode(page, session, 'auto')
  assert.deepEqual((await page.ask('_kivo/permission/keep', { sessionId: session, keep: true })).result, { keep: true })
  await setMode(page, session, 'ask')
  await setMode(page, session, 'auto')
  assert.deepEqual(takeAsked(), ['mode mode:auto from:ask', 'keep mode:auto', 'mode mode:auto from:ask'])
})

test('the unrestricted mode takes the unlock, and a refusal holds for the whole folder for a while', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  let unlocked = true
  const yesWhileItIsLocked = () => {
    unlocked = false
    return true
  }
  const { deps, takeAsked } = person([true, false, true, yesWhileItIsLocked])
  const { desk, page, session } = await open({ ...deps, unrestrictedUnlocked: () => unlocked })
  t.after(() => desk.close())
  assert.equal(outcome(await setMode(page, session, 'unrestricted')), 'unrestricted', 'the agent had its proof')
  await setMode(page, session, 'ask')
  assert.equal(outcome(await setMode(page, session, 'unrestricted')), 'declined')

  const other = await open({}, 2, desk)
  // The refusal is stored under the folder's id, so it also stops owner 2. After 29,999 ms the
  // wait of 30,000 still holds, and one more millisecond ends it.
  t.mock.timers.tick(29_999)
  assert.equal(outcome(await setMode(other.page, other.session, 'unrestricted')), -32001)
  assert.equal(takeAsked().length, 2)
  t.mock.timers.tick(1)
  assert.equal(outcome(await setMode(other.page, other.session, 'unrestricted')), 'unrestricted')
  // The person says yes, but the unlock is gone by then. The lock is checked again after the
  // answer, so the yes alone doesn't set the mode.
  assert.equal(
    outcome(await setMode(page, session, 'unrestricted')),
    'unrestricted_locked',
    'locked while it was asked',
  )
})

test('after a refusal a page asks for less at once, and for as much or more only after a click of the person', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  let clicked = true
  const takeGesture = () => {
    const taken = clicked
    clicked = false
    return taken
  }
  const { deps, answers, takeAsked } = person()
  const { desk, page, session } = await open({
    ...deps,
    unrestrictedUnlocked: () => true,
    gestures: { recent: () => true, take: takeGesture },
  })
  t.after(() => desk.close())
  assert.equal(outcome(await setMode(page, session, 'auto')), 'declined')
  // Noting the refusal of auto used up the click. Auto then waits because of its own refusal, and
  // unrestricted waits because a more careful mode was refused.
  for (const mode of ['auto', 'unrestricted']) {
    assert.equal(outcome(await setMode(page, session, mode)), -32001, 'the click was before the refusal')
  }
  assert.deepEqual(takeAsked(), ['mode mode:auto from:ask'])
  assert.equal(outcome(await setMode(page, session, 'edits')), 'declined')
  assert.equal(outcome(await setMode(page, session, 'edits')), -32001)
  assert.deepEqual(takeAsked(), ['mode mode:edits from:ask'])
  clicked = true
  assert.equal(outcome(await setMode(page, session, 'unrestricted')), 'declined')
  // A recent refusal of unrestricted is tested before a click is taken, so this click doesn't end
  // the wait and remains for the edits request below.
  clicked = true
  assert.equal(outcome(await setMode(page, session, 'unrestricted')), -32001)
  answers.push(true)
  assert.equal(outcome(await setMode(page, session, 'edits')), 'edits')
  // The clock stood still during the refusals, so 30,000 ms ends all of them together and auto is
  // asked without a click. The queue is empty, hence the no.
  t.mock.timers.tick(30_000)
  assert.equal(outcome(await setMode(page, session, 'auto')), 'declined')
  assert.equal(takeAsked().length, 3)
})

test('a question that nobody answers changes nothing, and is no refusal', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const late = () => {
    // A whole decision may take 150,000 ms, so this yes comes too late and is treated as no
    // answer.
    t.mock.timers.tick(150_000)
    return true
  }
  const { deps, takeAsked } = person([late, true, late])
  const { desk, page, session } = await open({ ...deps, unrestrictedUnlocked: () => true })
  t.after(() => desk.close())
  assert.equal(outcome(await setMode(page, session, 'unrestricted')), 'timeout')
  // This is asked at once. A refusal would have been noted after the tick and would still block
  // the request now.
  assert.equal(outcome(await setMode(page, session, 'unrestricted')), 'unrestricted')
  const kept = await page.ask('_kivo/permission/keep', { sessionId: session, keep: true })
  assert.equal(kept.error.message, 'Question restée sans réponse : le mode n’est pas gardé.')
  assert.equal(takeAsked().length, 3)
})

test('a folder hides less from the models only after a yes, and one question is open at a time', async (t) => {
  const { deps, answers, takeAsked } = person()
  const { desk, page, session } = await open(deps)
  t.after(() => desk.close())
  const blur = async (level: string | null) => {
    const { result, error } = await page.ask('_kivo/blur/folder', { level })
    return result?.level ?? error.message
  }
  assert.equal(await blur('strict'), 'strict')
  assert.deepEqual(takeAsked(), [])
  assert.equal(await blur('detect'), 'Kivo Blur inchangé : refusé dans l’appli.')
  assert.equal(await blur('off'), 'Kivo Blur inchangé : vous venez de refuser, réessayez dans un instant.')
  assert.deepEqual(takeAsked(), ['blur from:strict to:detect'])

  // Keeps the blur question open until `held` is resolved. Awaiting `first` before that would hang
  // the test.
  const held = Promise.withResolvers<boolean>()
  const asking = new Desk({ approvals: { blur: () => held.promise } })
  t.after(() => asking.close())
  const second = await open({}, 1, asking)
  const first = second.page.ask('_kivo/blur/folder', { level: 'off' })
  assert.equal(outcome(await setMode(second.page, second.session, 'auto')), -32600)
  const keep = await second.page.ask('_kivo/permission/keep', { sessionId: second.session, keep: true })
  assert.equal(keep.error.message, 'Une confirmation attend déjà votre réponse.')
  held.resolve(true)
  assert.equal((await first).result.level, 'off')
  answers.push(true)
  assert.equal(outcome(await setMode(page, session, 'auto')), 'auto')
})

test('a mode is kept only once the agent has taken it, and never by a page’s own word', async (t) => {
  const { deps, takeAsked } = person()
  const desk = new Desk({ ...puppet, ...deps, modeSettleMs: 30 })
  t.after(() => desk.close())
  const page = await desk.open(1, desk.folder('shop').folderId)
  await page.hear({ id: 'x', result: { agentCapabilities: { _meta: { kivo: { codeSettings: 1 } } } } })

  // `appConfirm` comes from the page here and must be gone when the message reaches the agent,
  // while the neighbouring `kept` passes unchanged.
  const params = { sessionId: 's', configId: OPTION, value: 'ask', _meta: { kivo: { appConfirm: 'x', kept: 1 } } }
  const sent = await page.passes({ id: 'mode', method: 'session/set_config_option', params })
  assert.deepEqual(sent.params, { ...params, _meta: { kivo: { kept: 1 } } })
  const keep = () => page.ask('_kivo/permission/keep', { sessionId: 's', keep: true })
  // The agent hasn't answered the request `mode`, so that change still counts as in flight.
  // Keeping waits 30 ms for it, then gives up before it reads the status or asks the person.
  assert.equal((await keep()).error.message, 'Un changement de mode est en cours : réessayez dans un instant.')
  assert.deepEqual(takeAsked(), [])
})
