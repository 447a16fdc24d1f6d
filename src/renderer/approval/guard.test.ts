import assert from 'node:assert/strict'
import { test } from 'node:test'

import type { ApprovalDetails } from '../../shared/approvals/kinds.ts'
import { Guard } from './guard.ts'

const options: [] = []
const SITE_ASKS: ApprovalDetails = { kind: 'setting', setting: 'x', title: '', body: '', options }
const PORT: ApprovalDetails = { kind: 'port', address: '', name: '', hidden: false, network: false, options }
const AGENT_ASKS: ApprovalDetails = { kind: 'mode', mode: 'auto', options }

const BUTTON = { left: 100, right: 200, top: 50, bottom: 80 }
const ON = { x: 100, y: 80 }
const BESIDE = { x: 99, y: 60 }

/** A question in view, and what the person does, each thing a moment after the other. */
function shown(details: ApprovalDetails, { seen = true } = {}) {
  let time = 0
  const guard = new Guard(() => ++time)
  guard.show(details, true)
  guard.seenAll = seen
  const act = {
    arm: () => guard.arm(),
    lose: () => guard.disarm(),
    down: () => guard.pointerDown(true),
    script: () => guard.pointerDown(false),
    move: (...places: (typeof ON)[]) => guard.pointerMove(places, BUTTON),
    key: (key: string, more = {}) => guard.keyDown({ key, isTrusted: true, repeat: false, ...more }),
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
  key('Enter', { repeat: true })
  script()
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'], 'held or made by a script')
  key(' ')
  down()
  assert.deepEqual([clicks(), types()], ['answer', 'answer'])
  guard.seenAll = false
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'])
  guard.seenAll = true
  lose()
  arm()
  assert.deepEqual([clicks(), types()], ['ignore', 'ignore'], 'armed again')
})

test('a click refuses at any time, a key only once the question could be read', () => {
  const { guard, arm, key } = shown(AGENT_ASKS, { seen: false })
  key('Enter')
  assert.deepEqual([guard.press(false, false), guard.press(false, true)], ['answer', 'ignore'])
  arm()
  assert.equal(guard.press(false, true), 'ignore')
  key('Enter')
  assert.equal(guard.press(false, true), 'answer')
})

test('to accept what others bring up the person comes to the button after arming', () => {
  const { guard, arm, down, move } = shown(PORT)
  move(BESIDE, ON)
  arm()
  move(ON)
  down()
  assert.equal(guard.press(true, false), 'come first')
  move(ON, BESIDE)
  assert.equal(guard.press(true, false), 'come first')
  move(ON)
  assert.equal(guard.press(true, false), 'answer')
})

test('with the keyboard only Tab leads there, and not in the middle of a text', () => {
  for (const [details, keys, verdict] of [
    [SITE_ASKS, ['Tab'], 'answer'],
    [SITE_ASKS, ['Shift', 'Tab'], 'answer'],
    [SITE_ASKS, [], 'come first'],
    [SITE_ASKS, ['a', 'Tab'], 'come first'],
    [SITE_ASKS, ['End', 'Tab'], 'come first'],
    [SITE_ASKS, ['Alt', 'Control', 'Tab'], 'answer'],
    [PORT, ['a', 'Tab'], 'answer'],
  ] as const) {
    const { guard, arm, key, reach } = shown(details)
    key('Tab')
    arm()
    for (const each of keys) key(each)
    reach()
    key('Enter')
    assert.equal(guard.press(true, true), verdict, `${details.kind} ${keys}`)
  }
  for (const [pressed, verdict] of [
    ['End', 'answer'],
    ['a', 'come first'],
  ] as const) {
    const { guard, arm, key, reach } = shown(SITE_ASKS)
    arm()
    key('Tab')
    guard.keyDown({ key: pressed, isTrusted: true, repeat: false }, true)
    key('Tab')
    reach()
    key('Enter')
    assert.equal(guard.press(true, true), verdict, `${pressed} while the text has the keyboard`)
  }
  const { guard, arm, key, reach } = shown(SITE_ASKS)
  key('a')
  guard.show(SITE_ASKS, false)
  guard.seenAll = true
  arm()
  key('Tab')
  reach()
  key('Enter')
  assert.equal(guard.press(true, true), 'come first', 'drawn again')
})
