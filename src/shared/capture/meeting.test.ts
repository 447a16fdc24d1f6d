/*
 * Checks the rules for recording the computer's sound, from the permission and the light to the
 * limits on asking and the painted dot. Times are passed in as plain numbers, so no test waits for
 * a clock. The gate, the board and the policy keep state, so the steps within a test build on each
 * other and their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import {
  ASK_WITHOUT_GESTURE_MS,
  MEETING_ARM_MS,
  MeetingAskPolicy,
  MeetingAudioGate,
  paintDot,
  RecordingBoard,
  readRecording,
} from './meeting.ts'

test('a yes gives the computer’s sound once, and not for long', () => {
  const gate = new MeetingAudioGate()
  gate.arm(1, 0)
  assert.equal(gate.take(2, 0), false)
  // The limit is inclusive: armed at 0, the permission still holds at exactly `MEETING_ARM_MS`.
  // The failed look by page 2 before this did not spend it.
  assert.equal(gate.take(1, MEETING_ARM_MS), true)
  assert.equal(gate.take(1, MEETING_ARM_MS), false)
  gate.arm(1, 0)
  assert.equal(gate.take(1, MEETING_ARM_MS + 1), false)
  assert.equal(gate.take(1, 0), false, 'the late look has spent it')
  gate.arm(1, 0)
  gate.forget(1)
  assert.equal(gate.take(1, 0), false)
})

test('the light stays on as long as a page may hold the sound', () => {
  const board = new RecordingBoard()
  // The argument is evaluated before `board.state` is read, so each pair holds the state after the
  // change.
  const seen = (changed: boolean) => [changed, board.state]
  assert.deepEqual(seen(board.grant(1)), [true, 'sound'])
  assert.deepEqual(seen(board.set(1, true)), [true, 'recording'])
  assert.deepEqual(seen(board.set(2, true)), [false, 'recording'])
  assert.deepEqual(board.senders, [1, 2])
  assert.deepEqual(seen(board.set(2, false)), [false, 'recording'])
  // Page 1 was also granted the sound, so the light falls back to `sound` instead of going out.
  assert.deepEqual(seen(board.set(1, false)), [true, 'sound'])
  assert.equal(board.active, true)
  assert.deepEqual(seen(board.forget(1)), [true, null])
  assert.deepEqual(seen(board.forget(1)), [false, null])
})

test('nobody is asked again and again', () => {
  const policy = new MeetingAskPolicy()
  policy.answered(1, false, 100)
  assert.equal(policy.mayAsk(1, true, 90, 110), false, 'the gesture is older than the refusal')
  assert.equal(policy.mayAsk(1, false, 120, 9000), false)
  assert.equal(policy.mayAsk(1, true, 120, 130), true)

  assert.equal(policy.mayAsk(2, false, null, 0), true)
  assert.equal(policy.mayAsk(2, false, null, 1), false)
  assert.equal(policy.mayAsk(3, false, null, 1), true)
  policy.forget(2)
  // Pages 2 and 3 have used both places of the shared limit, which `forget` leaves alone.
  assert.equal(policy.mayAsk(2, false, null, 2), false, 'a new page has no questions of its own')
  assert.equal(policy.mayAsk(4, true, 2, 2), true)
  // The question asked at 0 has just expired and the one from 1 still counts, so one place is
  // free.
  assert.equal(policy.mayAsk(2, false, null, ASK_WITHOUT_GESTURE_MS), true)
})

test('a page says whether it records in one way only', () => {
  for (const [payload, read] of [
    [{ recording: true }, true],
    [{ recording: false }, false],
    [{}, null],
    [{ recording: 'true' }, null],
    [{ recording: true, more: 1 }, null],
    [true, null],
  ] as const) {
    assert.equal(readRecording(payload), read)
  }
})

test('the dot is red in a white ring, whatever the order of the colours', () => {
  for (const [redFirst, red] of [
    [true, '229,72,77,255'],
    [false, '77,72,229,255'],
  ] as const) {
    const pixels = new Uint8Array(16 * 16 * 4)
    paintDot(pixels, 16, 16, 11.34, 11.34, 4.16, redFirst)
    // The ring starts about 3.12 pixels from the centre. Pixel (11, 11) is 0.23 away and red, (15,
    // 11) is 4.16 away and white, and (2, 2) is never touched.
    const at = (x: number, y: number) => [...pixels.subarray((y * 16 + x) * 4, (y * 16 + x) * 4 + 4)].join()
    assert.deepEqual([at(11, 11), at(15, 11), at(2, 2)], [red, '255,255,255,255', '0,0,0,0'])
  }
})
