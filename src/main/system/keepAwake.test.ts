/*
 * Drives `KeepAwake` through changing work with a fake blocker and a mocked clock. `heldWith`
 * changes the shared `input`, refreshes, and checks that `active` agrees with the blocks that the
 * fake really holds. The steps build on each other, so their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { KeepAwake } from './keepAwake.ts'

test('the computer stays awake exactly as long as there is a reason, and a system that refuses is left alone', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000 })
  const started = new Set<number>()
  const input = { enabled: true, codeWorking: 0, recording: false, kivoBot: false }
  let [asked, refuses, unreadable] = [0, false, false]
  const keepAwake = new KeepAwake({
    blocker: {
      start(kind) {
        assert.equal(kind, 'prevent-app-suspension')
        asked += 1
        if (refuses) throw new Error('No power management')
        started.add(asked)
        return asked
      },
      isStarted: (id) => started.has(id),
      stop: (id) => started.delete(id),
    },
    input: () => {
      if (unreadable) throw new Error('Not now')
      return input
    },
  })
  const heldWith = (changes: Partial<typeof input>) => {
    Object.assign(input, changes)
    keepAwake.refresh()
    assert.equal(started.size, keepAwake.active ? 1 : 0)
    return keepAwake.active
  }

  assert.equal(heldWith({}), false)
  assert.equal(heldWith({ codeWorking: 2 }), true)
  assert.equal(heldWith({ codeWorking: 0, recording: true }), true)
  assert.equal(asked, 1, 'another reason needs no other blocker')
  assert.equal(heldWith({ enabled: false }), false)
  assert.equal(heldWith({ enabled: true }), true)
  unreadable = true
  // Input that can't be read counts as no reason, so the block held until now is released.
  assert.equal(heldWith({}), false)
  unreadable = false

  refuses = true
  asked = 0
  // The first round is refused and sets the next attempt 60,000 ms ahead. The last round runs at
  // 84 × 700 = 58,800 ms, still too early, so `asked` stays at 1. After the loop and one more tick
  // it is 60,200 ms, and the next refresh asks again.
  for (let at = 0; at < 85; at++) {
    assert.equal(heldWith({}), false)
    t.mock.timers.tick(700)
  }
  assert.equal(asked, 1)
  refuses = false
  t.mock.timers.tick(700)
  assert.equal(heldWith({}), true)
  keepAwake.release()
  assert.equal(started.size, 0)
})
