/*
 * Checks which window the registry picks as current and as primary while windows open, gain focus
 * and close. Plain objects stand in for windows, and the ids count from 1 in each new registry, so
 * a test can name a window by its opening order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MAX_WINDOWS, WindowRegistry, type WindowStart } from './registry.ts'

/** Creates a registry whose windows record their start options. The n-th window has the owner id n. */
function registry() {
  let opened = 0
  return new WindowRegistry((start: WindowStart) => {
    const id = ++opened
    const window = {
      id,
      start,
      isPrimary: start.primary,
      bounds: { x: id, y: 0, width: 800, height: 600 },
      isWindowSite: (owner: number) => owner === id,
      setPrimary(on: boolean) {
        // Changes the same object that the registry holds, so a later read of `isPrimary` sees the
        // handover.
        window.isPrimary = on
      },
    }
    return window
  })
}

test('the current window is the last focused one, then the one that has been open longest', () => {
  const windows = registry()
  assert.equal(windows.current(), undefined)
  const [first, second, third] = [windows.open(), windows.open('/code'), windows.open()]
  assert.equal(windows.current(), third)
  windows.lastFocused = second
  assert.deepEqual(windows.open().start.cascadeFrom, second.bounds)
  // The `open` above made the fourth window the last focused one, so the second must be set again
  // before its removal can test the fallback to the oldest.
  windows.lastFocused = second
  windows.remove(second)
  assert.equal(windows.current(), first)
  assert.equal(windows.windowOf(3), third)
  assert.equal(windows.windowOf(2), undefined)
})

test('one window keeps its place: the first, and after it the one that has been open longest', () => {
  const windows = registry()
  const [first, second, third] = [windows.open(), windows.open(), windows.open()]
  const primary = () => windows.all.filter((window) => window.isPrimary)
  assert.deepEqual(primary(), [first])
  windows.remove(third)
  assert.deepEqual(primary(), [first])
  windows.remove(first)
  assert.deepEqual(primary(), [second])
  windows.remove(second)
  // The list is empty here, so there is no window to cascade from and the new one becomes primary.
  assert.equal(windows.open().start.cascadeFrom, undefined)
  assert.equal(primary().length, 1)
})

test('no window is made beyond the most there may be', () => {
  const windows = registry()
  while (!windows.isFull) windows.open()
  // The refused call returns the tenth window, which became the last focused one when it opened.
  assert.equal(windows.open('/code'), windows.current())
  assert.equal(windows.all.length, MAX_WINDOWS)
})
