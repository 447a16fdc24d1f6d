import assert from 'node:assert/strict'
import { test } from 'node:test'
import { OpenWindows } from './openWindows.ts'

test('the current window is the last focused one, then the one that has been open longest', () => {
  const windows = new OpenWindows<{ id: number; isWindowSite(id: number): boolean }>()
  assert.equal(windows.current(), undefined)
  const [first, second, third] = [1, 2, 3].map((id) => ({ id, isWindowSite: (site: number) => site === id * 10 }))
  assert(first && second && third)
  for (const window of [first, second, third]) windows.add(window)
  assert.equal(windows.current(), third)
  windows.lastFocused = second
  assert.equal(windows.current(), second)
  windows.remove(second)
  assert.equal(windows.current(), first)
  assert.deepEqual(windows.all, [first, third])
  assert.equal(windows.windowOf(30), third)
  assert.equal(windows.windowOf(20), undefined)
})
