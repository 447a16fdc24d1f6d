/*
 * Checks the placing of windows with tables of cases, using plain rectangles as screens, so no
 * display is needed. Each row's name is the message of its failed assertion.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cascadedFrom, placeWindow } from './windowPlace.ts'

const screen = { x: 0, y: 0, width: 1920, height: 1040 }
/**
 * Adjoins the first screen on the right and is less high.
 */
const second = { x: 1920, y: 0, width: 1280, height: 700 }
const saved = { x: 100, y: 50, width: 800, height: 600, maximized: false }

// The limits are exact. At x 1720, 200 of 800 pixels are visible, just a quarter; 1721 leaves 199.
// At y -29, 3 rows of the grab strip remain, 2400 pixels of the 1920 needed; -30 leaves 1600.
test('a window opens where it was, or centred when it could not be found or moved there', () => {
  for (const [name, window, screens, place] of [
    ['first start', null, [screen], { width: 1200, height: 820, maximized: false }],
    ['first start on a small screen', null, [{ ...screen, width: 1000, height: 700 }], { width: 1000, height: 700 }],
    ['a screen smaller than any window', null, [{ ...screen, width: 300, height: 300 }], { width: 420, height: 520 }],
    ['no screen known', saved, [], { width: 800, height: 600 }],
    ['as it was', saved, [second, screen], saved],
    ['maximised', { ...saved, maximized: true }, [screen], { ...saved, maximized: true }],
    ['without a place', { width: 800.4, height: 600, maximized: false }, [screen], { width: 800, height: 600 }],
    [
      'larger than the largest screen',
      { ...saved, x: 0, y: 0, width: 5000 },
      [second, screen],
      { x: 0, y: 0, width: 1920, height: 600 },
    ],
    ['a quarter to be seen', { ...saved, x: 1720 }, [screen], { ...saved, x: 1720 }],
    ['less than a quarter', { ...saved, x: 1721 }, [screen], { width: 800, height: 600 }],
    ['the top above the screen', { ...saved, y: -30 }, [screen], { width: 800, height: 600 }],
    ['enough of the top left to hold', { ...saved, y: -29 }, [screen], { ...saved, y: -29 }],
    ['on a screen that is gone', { ...saved, x: 2000 }, [screen], { width: 800, height: 600 }],
  ] as const) {
    // The strict comparison also fails if a place has an `x` or `y` that its row doesn't list.
    assert.deepEqual(placeWindow(window, screens), { maximized: false, ...place }, name)
  }
})

// For example, 420 + 32 + 600 is 1052, below the screen's end at 1040, so `y` becomes 0.
test('a further window opens a little below the one it came from, and stays on its screen', () => {
  for (const [name, from, place] of [
    ['beside it', saved, { x: 132, y: 82 }],
    ['at the bottom', { ...saved, y: 420 }, { x: 132, y: 0 }],
    ['at the right', { ...saved, x: 1100 }, { x: 0, y: 82 }],
    ['on the second screen', { ...saved, x: 2380, y: 90 }, { x: 1920, y: 0 }],
    ['as large as the screen', screen, { x: 0, y: 0, width: 1920, height: 1040 }],
  ] as const) {
    const screens = [screen, second]
    assert.deepEqual(placeWindow(cascadedFrom(from, screens), screens), { ...saved, ...place }, name)
  }
  // Without screens there is no edge to check, so only the offset applies.
  assert.deepEqual(cascadedFrom(saved, []), { ...saved, x: 132, y: 82 })
})
