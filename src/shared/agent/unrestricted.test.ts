/*
 * Checks the outcome of each switch together with the exact steps that ran, in order. `desk` holds
 * the mode in a closure and records the steps, and a table replaces single steps to make them
 * refuse or throw. The last part changes the mode behind the back of a running switch.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ToggleSteps, toggleUnrestricted } from './unrestricted.ts'

/** Builds a switch that records its steps. `answers` replaces some of them. */
function desk(on: boolean, answers: Partial<ToggleSteps> = {}) {
  const done: string[] = []
  let now = on
  const steps: ToggleSteps = {
    get: () => now,
    set: (value) => {
      now = value
      done.push(`set ${value}`)
    },
    ask: async () => true,
    lock: () => done.push('lock'),
    reset: async () => {
      done.push('reset')
      return 'done'
    },
    support: async () => 'ok',
    cleanup: (pending) => done.push(`owed ${pending}`),
    ...answers,
  }
  // Unlocks the mode without recording a step, and returns true so that it can also serve as the
  // person's consent.
  const elsewhere = () => {
    now = true
    return true
  }
  return { steps, done, elsewhere }
}

test('locking takes effect first and whatever happens, unlocking last and only when all went well', async () => {
  const fails = async () => {
    throw new Error('no agent')
  }
  const cases: [boolean, Partial<ToggleSteps>, string, string[]][] = [
    [true, {}, 'locked', ['set false', 'lock', 'reset', 'owed false']],
    [true, { reset: fails }, 'locked_kept', ['set false', 'lock', 'owed true']],
    [true, { reset: async () => 'missing' }, 'locked_kept', ['set false', 'lock', 'owed true']],
    [false, {}, 'unlocked', ['reset', 'owed false', 'set true']],
    [false, { support: async () => 'old', ask: fails }, 'unsupported', []],
    [false, { support: fails }, 'missing', []],
    [false, { ask: async () => false }, 'unchanged', []],
    [false, { ask: fails }, 'unchanged', []],
    [false, { reset: async () => 'failed' }, 'reset_failed', []],
  ]
  for (const [on, answers, outcome, done] of cases) {
    const { steps, done: did } = desk(on, answers)
    // The wanted state is the opposite of the current one, so no row ends at the first comparison.
    // A replaced `reset` records nothing, which is why those rows lack it.
    assert.equal(await toggleUnrestricted(!on, steps), outcome)
    assert.deepEqual(did, done, outcome)
  }
  const { steps, elsewhere, done } = desk(false)
  // The consent arrives, but the mode is already on by then, so nothing is reset or set.
  assert.equal(await toggleUnrestricted(true, { ...steps, ask: async () => elsewhere() }), 'unchanged')
  assert.equal(await toggleUnrestricted(true, steps), 'unchanged')
  assert.deepEqual(done, [], 'unlocked elsewhere meanwhile')
})
