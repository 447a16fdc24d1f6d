import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ClickSeries } from './clickSeries.ts'

test('a quick click counts for the row that was under the pointer, however late the page gets it', () => {
  const start = performance.now()
  /** Clicks on row `a`, and then on the row that has taken its place. `after` is the time between the two clicks. */
  const isLate = (after: number) => {
    const clicks = new ClickSeries()
    const click = (timeStamp: number) => ({ clientX: 10, clientY: 10, detail: 1, timeStamp }) as MouseEvent
    assert.equal(clicks.isLate(click(start - 5000), 'a'), false)
    return clicks.isLate(click(start - 5000 + after), 'b')
  }
  assert.deepEqual([isLate(300), isLate(900)], [true, false])
})
