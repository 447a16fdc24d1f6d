/*
 * Feeds handmade protocol messages to the activity readers and checks what they extract, with
 * malformed values mixed in that have to be dropped or refused. The later tests cover the decision
 * to keep the computer awake, with the time passed in as a number, so no clock is involved. Only
 * the background test carries state from one call to the next, in a set, so the order of its
 * assertions matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { JsonRecord } from '../core/json.ts'
import {
  connHoldsAwake,
  keepAwakeReasons,
  letsRun,
  promptRequestId,
  responseId,
  toolQuestion,
  toolTouch,
  trackBackground,
} from './codeActivity.ts'

test('background commands are followed up to a bound', () => {
  const running = new Set<string>()
  const track = (commandId: string, status: string, more: JsonRecord = {}) =>
    trackBackground(running, { method: '_kivo/background/update', params: { commandId, status }, ...more })
  // The mere presence of `id` makes the message a request, even when it is null. Nothing is added,
  // which leaves room for exactly 64 commands in the loop.
  assert.equal(track('a', 'running', { id: null }), false, 'a request')
  for (let at = 0; at < 64; at++) assert.equal(track(`c${at}`, 'running'), true)
  // The set is full at 64, so `c64` is turned away. The next two calls return false because they
  // change nothing: `c0` is already in and `never` was not.
  assert.equal(track('c64', 'running'), false)
  assert.equal(track('c0', 'running'), false)
  assert.equal(track('never', 'done'), false)
  // Any status other than `running` ends a command, so 64 becomes 63.
  assert.equal(track('c0', 'failed'), true)
  assert.equal(running.size, 63)
})

test('a tool message tells which files it touches, and whether it writes', () => {
  const touch = (update: JsonRecord) =>
    toolTouch({
      method: 'session/update',
      params: { update: { sessionUpdate: 'tool_call', toolCallId: 't', ...update } },
    })
  // The path 7 is no string and the second `/a` is a duplicate, so both drop out. Of the content
  // only the diff counts, which adds `/c` after the locations but not `/d`.
  const locations = [{ path: '/a' }, { path: 7 }, { path: '/b' }, { path: '/a' }]
  const content = [
    { type: 'diff', path: '/c' },
    { type: 'content', path: '/d' },
  ]
  // The diff outweighs the kind `read`, so the call counts as writing.
  assert.deepEqual(touch({ kind: 'read', locations, content, status: 'completed' }), {
    toolCallId: 't',
    paths: ['/a', '/b', '/c'],
    writes: true,
    status: 'completed',
  })
  assert.equal(touch({ kind: 'move' })?.writes, true)
  assert.equal(touch({ kind: 'read', status: 'lost' })?.writes, false)
  // With neither a kind nor a diff the answer is unknown, which is null and not false.
  assert.equal(touch({})?.writes, null)
  assert.equal(touch({ locations: Array.from({ length: 51 }, (_, at) => ({ path: `/${at}` })) })?.paths.length, 50)
  assert.equal(touch({ toolCallId: '' }), null)
  assert.equal(touch({ sessionUpdate: 'plan' }), null)
})

test('only an option that allows a tool call lets it run', () => {
  const options = [
    { optionId: 'y', kind: 'allow_once' },
    { optionId: 'n', kind: 'reject_once' },
  ]
  // The id 0 is falsy but valid, so a plain truth check on ids would fail here.
  const ask = (params: JsonRecord) => toolQuestion({ method: 'session/request_permission', id: 0, params })
  const question = ask({ toolCall: { toolCallId: 't', locations: [{ path: '/a' }] }, options })
  assert.ok(question)
  assert.deepEqual([question.requestId, question.call.paths], [0, ['/a']])
  for (const [outcome, lets] of [
    [{ outcome: 'selected', optionId: 'y' }, true],
    [{ outcome: 'selected', optionId: 'n' }, false],
    [{ outcome: 'cancelled' }, false],
  ] as const) {
    assert.equal(letsRun(question, { id: 0, result: { outcome } }), lets, JSON.stringify(outcome))
  }
  assert.equal(ask({ options }), null)
})

test('turns open with a request and close with its answer', () => {
  assert.equal(promptRequestId({ method: 'session/prompt', id: 0 }), 0)
  assert.equal(promptRequestId({ method: 'session/new', id: 0 }), null)
  // A null result is still an answer, because the key counts and not its value.
  assert.equal(responseId({ id: 'a', result: null }), 'a')
  assert.equal(responseId({ id: 'a', method: 'x', result: null }), null)
  assert.equal(responseId({ id: 'a' }), null)
})

test('the computer stays awake for work, and for half an hour while the person is awaited', () => {
  const minutes = 60_000
  assert.equal(connHoldsAwake({ computing: true, waitingSince: null }, 99 * minutes), true)
  // The limit is exclusive: 1,799,999 ms still holds, 1,800,000 ms no longer does. A
  // `waitingSince` of 0 is a real time; only null means that nobody is awaited.
  assert.equal(connHoldsAwake({ computing: false, waitingSince: 0 }, 30 * minutes - 1), true)
  assert.equal(connHoldsAwake({ computing: false, waitingSince: 0 }, 30 * minutes), false)
  assert.equal(connHoldsAwake({ computing: false, waitingSince: null }, 0), false)

  const all = { enabled: true, codeWorking: 2, recording: true, kivoBot: true }
  assert.deepEqual(keepAwakeReasons(all), ['code', 'meeting', 'kivobot'])
  // A count that is not a number drops only its own reason and leaves the others standing.
  assert.deepEqual(keepAwakeReasons({ ...all, codeWorking: Number.NaN, recording: false }), ['kivobot'])
  assert.deepEqual(keepAwakeReasons({ ...all, enabled: false }), [])
})
