/*
 * Drives a `Guard` through sequences of presses, moves and pauses on a simulated clock, and
 * compares the verdicts. Each test gets its guard from `shown`, whose actions share one time
 * variable, so their order alone decides what came before arming. The tests go from the timing of
 * presses to the way the pointer or focus reached the button, and end with keys that may still
 * belong to a text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import type { ApprovalDetails } from '../../shared/approvals/kinds.ts'
import type { PermissionDetails } from '../../shared/approvals/permission.ts'
import { Guard } from './guard.ts'

const PAGE_ASKS: ApprovalDetails = { kind: 'mode', mode: 'auto', options: [] }
const AGENT_ASKS = { kind: 'permission' } as PermissionDetails

const BUTTON = { left: 100, right: 200, top: 50, bottom: 80 }
/**
 * This point lies exactly on the left and bottom edges, which count as inside.
 */
const ON = { x: 100, y: 80 }
const BESIDE = { x: 99, y: 60 }

/**
 * Every later reading of the clock is greater, so an event stamped with this value began before
 * any arming.
 */
const START = 100_000

/** Shows a question and returns what the person can do. Each action comes a moment after the previous one. */
function shown(details: ApprovalDetails, { wroteMsAgo = -1 } = {}) {
  let time = START
  // The clock advances for each event and also for each reading by the guard, so no two moments
  // are equal. `more` comes last and can replace the time stamp.
  const press = (more = {}) => ({ isTrusted: true, repeat: false, pointerType: 'mouse', timeStamp: ++time, ...more })
  const guard = new Guard(() => ++time)
  if (wroteMsAgo >= 0) guard.wrote(wroteMsAgo)
  guard.show(details)
  // This must follow `show`, which resets the flag.
  guard.seenAll = true
  const act = {
    arm: () => guard.arm(),
    lose: () => guard.disarm(),
    wait: (ms: number) => {
      time += ms
    },
    down: (more = {}) => guard.pointerDown(press(more)),
    touch: () => guard.pointerDown(press({ pointerType: 'touch' })),
    script: () => guard.pointerDown(press({ isTrusted: false })),
    // All places go in as one batch, as when the browser merges several pointer moves into one
    // event.
    move: (...places: (typeof ON)[]) => guard.pointerMove(places, BUTTON),
    key: (key: string, more = {}) => guard.keyDown({ key, ...press(more) }),
    reach: () => guard.reached(),
  }
  return { guard, ...act }
}

test('only a press that begins after arming accepts, once all was in sight', () => {
  const { guard, arm, lose, down, script, key } = shown(AGENT_ASKS)
  const [clicks, types] = [() => guard.press(true, false), () => guard.press(true, true)]
  down()
  key('Enter')
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'])
  arm()
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'], 'held since before')
  // Arrives after arming but carries an older time stamp. The guard goes by the stamp, so the
  // press counts as begun too early.
  down({ timeStamp: START })
  assert.deepEqual([key('Escape', { timeStamp: START }), key('Escape')], [false, true])
  key('Enter', { timeStamp: START })
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'], 'from before, but a busy page gets them late')
  key('Enter', { repeat: true })
  script()
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'], 'held or made by a script')
  key(' ')
  down()
  assert.deepEqual([clicks(), types()], ['answer', 'answer'])
  guard.seenAll = false
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'])
  guard.seenAll = true
  // Arming again sets a later start, so the presses that were accepted a moment ago are now too
  // old.
  lose()
  arm()
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'], 'armed again')
})

test('a click refuses at any time, a key only once the question could be read', () => {
  const { guard, arm, key } = shown(AGENT_ASKS)
  key('Enter')
  assert.deepEqual([guard.press(false, false), guard.press(false, true)], ['answer', 'ignore'])
  arm()
  // The Enter from before arming stays too old. Arming doesn't make it valid afterwards.
  assert.equal(guard.press(false, true), 'ignore')
  key('Enter')
  assert.equal(guard.press(false, true), 'answer')
})

test('what a page asks takes a pointer that came to the button since it appeared, or a finger, or Tab', () => {
  const { guard, arm, lose, down, touch, move, key, reach } = shown(PAGE_ASKS)
  // The pointer is already on the button and was never seen outside it, so neither this move nor
  // the next one counts as coming to it.
  move(ON)
  arm()
  move(ON)
  down()
  assert.equal(guard.press(true, false), 'come first', 'it rested there')
  touch()
  assert.equal(guard.press(true, false), 'answer', 'a finger cannot come')
  key('Enter')
  assert.equal(guard.press(true, true), 'come first', 'the click left the keyboard there')
  key('Tab')
  reach()
  key('Enter')
  assert.equal(guard.press(true, true), 'answer')
  // One batch is enough: the first place is outside and the second is inside.
  move(BESIDE, ON)
  down()
  assert.equal(guard.press(true, false), 'answer')
  // Disarming forgets a focus reached with Tab, but keeps the pointer's entry. Only `show` clears
  // that.
  lose()
  arm()
  down()
  assert.equal(guard.press(true, false), 'answer', 'it came before the calm, but after the question')
  guard.show(PAGE_ASKS)
  guard.seenAll = true
  arm()
  move(ON)
  down()
  assert.equal(guard.press(true, false), 'come first', 'the next question')
})

test('a key of a text answers nothing, after a pause it refuses, and only after Tab or a click it accepts', () => {
  for (const [details, press] of [
    [AGENT_ASKS, 'Enter'],
    [AGENT_ASKS, ' '],
    [PAGE_ASKS, 'Enter'],
    [PAGE_ASKS, ' '],
  ] as const) {
    // Each row has the age of the last typing in milliseconds (-1 for none), the steps before the
    // final key, and the verdicts for accepting and refusing. Numbers among the steps are pauses.
    // After `a` and Tab, for example, Enter gets `come first` on the accepting button, because a
    // key right after Tab may be meant for the question, but it doesn't refuse yet.
    for (const [wroteMsAgo, keys, verdicts] of [
      [-1, ['Tab'], ['answer', 'answer']],
      [-1, ['Tab', 'End', 'Shift', 'Tab'], ['answer', 'answer']],
      [-1, ['a'], ['ignore', 'ignore']],
      [-1, ['a', 'Tab'], ['come first', 'ignore']],
      [-1, ['a', 'Tab', 1000], ['come first', 'answer']],
      [-1, ['a', 'Tab', 1000, 'Tab'], ['answer', 'answer']],
      [-1, ['a', 'Escape', 'Tab'], ['come first', 'ignore']],
      [-1, ['a', 1000], ['come first', 'answer']],
      [-1, ['a', 1000, 'Tab'], ['answer', 'answer']],
      [-1, ['a', 1000, ' ', 'Tab'], ['come first', 'ignore']],
      [-1, ['a', 1000, 'Enter'], ['come first', 'answer']],
      [-1, ['a', 1000, 'Enter', 'Tab'], ['answer', 'answer']],
      [-1, ['a', 'Enter'], ['ignore', 'ignore']],
      [-1, ['a', 'Enter', 'Tab'], ['come first', 'ignore']],
      [-1, ['a', 'Enter', 1000], ['come first', 'answer']],
      [300, [], ['ignore', 'ignore']],
      [300, ['Tab'], ['come first', 'ignore']],
      [300, [1000, 'Tab'], ['answer', 'answer']],
      [300, [1000, 'click', 'Tab'], ['answer', 'answer']],
      [4000, [], ['come first', 'answer']],
      [5500, ['Tab'], ['answer', 'answer']],
    ] as const) {
      // Each verdict needs a fresh guard, because the steps change its state.
      const results = [true, false].map((accepts) => {
        const { guard, arm, wait, down, key, reach } = shown(details, { wroteMsAgo })
        arm()
        for (const each of keys) {
          if (typeof each === 'number') wait(each)
          else if (each === 'click') down()
          else key(each)
          // The focus arrives after the key, as in the page, and `reached` relies on the time of
          // that Tab.
          if (each === 'Tab') reach()
        }
        key(press)
        return guard.press(accepts, true)
      })
      assert.deepEqual(results, verdicts, `${details.kind} ${wroteMsAgo} ${keys}, then “${press}”`)
    }
  }
  // Tab comes before arming here, so it counts as more typing, and the 700 ms after it are too
  // short a pause for Enter to refuse.
  const { guard, arm, wait, key } = shown(AGENT_ASKS, { wroteMsAgo: 1200 })
  key('Tab')
  wait(700)
  arm()
  key('Enter')
  const verdicts = [guard.press(true, true), guard.press(false, true)]
  assert.deepEqual(verdicts, ['come first', 'ignore'], 'Tab completed a command before anyone could read the question')
})
