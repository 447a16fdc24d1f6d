/*
 * Follows a page's task report from validation by readActivity, through the merge with other
 * pages' lists in an ActivityBoard, to the tray text, progress bar, finish notice and update
 * timing built on it. Times are passed in as plain numbers, so nothing here waits for a real
 * clock. The board keeps state between calls, so the order of updates and forgets within a test
 * decides what each later call returns.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  ActivityBoard,
  type ActivityItem,
  type ActivityKind,
  activityLine,
  activityProgress,
  readActivity,
  shouldNotifyFinish,
  updateAnnounceDue,
} from './activity.ts'

const MINUTE_MS = 60_000
const work = (id: string, kind: ActivityKind = 'answer'): ActivityItem => ({ id, kind })

test('a report reads as a whole or not at all', () => {
  // Twenty entries is the longest list accepted, so one more valid entry is enough to have the
  // first bad list below refused.
  const twenty = Array.from({ length: 20 }, (_, at) => work(`c${at}`))
  assert.deepEqual(readActivity([]), [])
  // A repeated id keeps its first entry: 'a' stays a call and the later answer is dropped.
  assert.deepEqual(readActivity([work('a', 'call'), work('b'), work('a')]), [work('a', 'call'), work('b')])
  assert.deepEqual(readActivity(twenty), twenty)
  for (const bad of [
    [...twenty, work('a')],
    [work('a'), { ...work('b'), title: 'Secret' }],
    [{ id: 'a', kind: 'dance' }],
    [{ id: 'a' }],
    [work('x'.repeat(65))],
    [work('../settings')],
    [['a', 'answer']],
    [null],
    { 0: work('a'), length: 1 },
    undefined,
  ]) {
    assert.equal(readActivity(bad), undefined, JSON.stringify(bad))
  }
})

test('a work lives as long as some page follows it, and is what the page that knows more says', () => {
  const board = new ActivityBoard()
  board.update(1, [work('a')], 1000)
  board.update(2, [work('a', 'research'), work('b', 'video')], 2000)
  board.update(3, [work('a', 'image')], 2000)
  // Three pages report 'a' with different kinds. The first kind other than answer wins, in the
  // order in which the pages first reported, so research from page 2 beats image from page 3.
  assert.deepEqual(board.summary(), { answers: 0, research: 1, media: 1, call: false, total: 2 })
  assert.equal(board.oldestStart, 1000)

  // The known kind stays, even when the only page left reports an answer.
  board.forget(3, 2500)
  // Only 'b' has ended, after 3000 - 2000 = 1000 ms, because page 1 still lists 'a'.
  assert.deepEqual(board.update(2, [], 3000), [{ id: 'b', kind: 'video', durationMs: 1000 }])
  assert.equal(board.summary().research, 1)
  // A clock that was set back doesn't lead to a negative duration.
  assert.deepEqual(board.update(1, [work('c')], 500), [{ id: 'a', kind: 'research', durationMs: 0 }])

  board.forget(1, 9000)
  assert.equal(board.busy, false)
  assert.equal(board.oldestStart, undefined)
  // Forgetting page 1 already took 'c' off the board and discarded the finished list, so this
  // update has nothing left to return.
  assert.deepEqual(board.update(2, [], 9000), [], 'nobody said that the work of a page that is gone was done')
})

test('the tray names what the person would least like to lose', () => {
  const board = new ActivityBoard()
  const works: ActivityItem[] = []
  for (const [next, line] of [
    [work('a'), 'Kivo is writing an answer'],
    [work('b'), 'Kivo is writing 2 answers'],
    [work('c', 'video'), 'Creating'],
    [work('d', 'research'), 'Deep research in progress'],
    [work('e', 'call'), 'Call in progress'],
  ] as const) {
    // The list keeps its earlier tasks, so each new kind has to outrank those before it: media
    // over answers, research over media, a call over research.
    works.push(next)
    board.update(1, works, 0)
    assert.equal(activityLine('en', board.summary()), line)
  }
  board.update(1, [], 0)
  assert.equal(activityLine('en', board.summary()), null)
})

test('the bar grows ever more slowly; on Windows it has no end', () => {
  for (const [elapsedMs, value] of [
    [-1000, 0.05],
    [0, 0.05],
    [30_000, 0.29],
    [MINUTE_MS, 0.46],
    [3 * MINUTE_MS, 0.78],
    [5 * MINUTE_MS, 0.87],
    [600 * MINUTE_MS, 0.9],
  ] as const) {
    // After 30 s the value is 0.05 + 0.85 * (1 - e^(-1/3)), about 0.291, which rounds to 0.29. A
    // start in the future counts as no time elapsed.
    assert.deepEqual(activityProgress(true, 5000, 5000 + elapsedMs, 'linux'), { value, mode: 'normal' }, `${elapsedMs}`)
  }
  assert.deepEqual(activityProgress(true, 5000, 90_000, 'win32'), { value: 1, mode: 'indeterminate' })
  assert.deepEqual(activityProgress(false, undefined, 0, 'win32'), { value: -1, mode: 'none' })
})

test('only the end of a long work is news, and only to somebody who looks elsewhere', () => {
  for (const [kind, durationMs, isNews] of [
    ['answer', 14_999, false],
    ['answer', 15_000, true],
    ['research', 4999, false],
    ['research', 6000, true],
    ['call', 60 * MINUTE_MS, false],
  ] as const) {
    // A call's threshold is infinite, so even an hour is not enough.
    assert.equal(shouldNotifyFinish({ id: 'a', kind, durationMs }, false), isNews, `${kind} ${durationMs}`)
    assert.equal(shouldNotifyFinish({ id: 'a', kind, durationMs }, true), false)
  }
})

test('an update waits for twenty quiet seconds, but no longer than two hours', () => {
  const ready = { readyAt: 100_000, lastBusyAt: 0, busy: false }
  for (const [wait, now, due] of [
    [ready, 119_999, false],
    [ready, 120_000, true],
    [{ ...ready, lastBusyAt: 110_000 }, 129_999, false],
    [{ ...ready, lastBusyAt: 110_000 }, 130_000, true],
    [{ ...ready, busy: true }, 100_000 + 119 * MINUTE_MS, false],
    [{ ...ready, busy: true }, 100_000 + 120 * MINUTE_MS, true],
  ] as const) {
    // The quiet time counts from the later of readyAt and lastBusyAt: 110,000 + 20,000 = 130,000.
    // The two-hour limit counts from readyAt alone and applies even while a task is running.
    assert.equal(updateAnnounceDue(wait, now), due, `${JSON.stringify(wait)} at ${now}`)
  }
})
