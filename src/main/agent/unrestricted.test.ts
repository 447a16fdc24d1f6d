/*
 * Checks that locking the unrestricted mode ends the agents started while it was unlocked, and
 * that a reset still owed is made up for before a capable agent starts. Both tests steer the desk
 * through a local flag that its callbacks read anew at each call.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Desk, devAgent } from './fixture.ts'

const mode = (sessionId: string, value: string) => ({ sessionId, configId: 'permission_mode', value })

test('locking ends the agents that may use the mode, and no other', async (t) => {
  let unlocked = false
  const desk = new Desk({ unrestrictedUnlocked: () => unlocked })
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  // Started while the mode is locked, so this agent must outlive the lock.
  const before = await desk.open(1, folderId)
  await before.session()
  unlocked = true
  const busy = await desk.open(2, folderId)
  const session = await busy.session()
  // The turn is left unawaited: it hangs on an approval, which makes this connection busy when the
  // lock comes.
  const turn = busy.say(session, 'lance ls')
  await desk.until(() => desk.approvals.length)
  const idle = await desk.open(3, folderId)
  assert.equal(desk.bridge.unrestricted.lockUnrestricted(), 2)
  assert.deepEqual(desk.approvals, [])
  assert.deepEqual(
    busy.events.map(({ outcome }) => outcome),
    [{ outcome: 'cancelled' }],
  )
  assert.equal((await turn).result.stopReason, 'cancelled')
  for (const page of [busy, idle]) {
    const { reason, message } = await page.exit()
    assert.equal(reason, 'exited')
    assert.match(message, /^Session fermée : le mode Sans limite vient d’être bloqué/)
  }
  // The flag still says unlocked, but the two agents are no longer live and are not counted again.
  assert.equal(desk.bridge.unrestricted.lockUnrestricted(), 0)
  assert.ok((await before.ask('session/list')).result)
})

test('what no agent could turn back at the lock is turned back before the next one starts', async (t) => {
  let owed = true
  const desk = new Desk({
    // The mode counts as unlocked once the reset is done, so a launch that did not wait for it
    // would start without the mode.
    unrestrictedUnlocked: () => !owed,
    unrestrictedCleanup: {
      pending: () => owed,
      done: () => {
        owed = false
      },
    },
  })
  t.after(() => desk.close())
  const { folderId } = desk.folder('shop')
  for (const [agent, support] of [
    [null, 'missing'],
    [devAgent('version:0.6.6'), 'old'],
  ] as const) {
    desk.agent = agent
    assert.deepEqual(
      [await desk.bridge.unrestricted.unrestrictedSupport(), await desk.bridge.unrestricted.resetKeptUnrestricted()],
      [support, support],
    )
  }
  await desk.open(1, folderId)
  assert.equal(owed, true, 'too old to do it')
  desk.agent = devAgent()
  // Two starts at once share the reset in flight, and both wait for it.
  const [page] = await Promise.all([desk.open(2, folderId), desk.open(3, folderId)])
  assert.equal(owed, false)
  const session = await page.session()
  const answer = await page.ask('session/set_config_option', mode(session, 'unrestricted'))
  assert.ok(answer.result, 'nothing is owed any more when the agent starts')
})
