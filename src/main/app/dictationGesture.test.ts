/*
 * Checks that repeated reports of a held shortcut collapse into one press, and which key releases
 * end it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DictationGesture, isShortcutKeyUp } from './dictationGesture.ts'

test('a held shortcut is one press, however often the system repeats it', () => {
  const gesture = new DictationGesture()
  // The gaps are 30, 700 - 30 = 670 and 800 ms. Only the last is not below REPEAT_GAP_MS, so 6500
  // is a new press although no release came before it.
  assert.deepEqual(
    [5000, 5030, 5700, 6500].map((now) => gesture.press(now)),
    ['press', 'repeat', 'repeat', 'press'],
  )
  assert.deepEqual([gesture.release(), gesture.release(), gesture.holding], [true, false, false])
  // Just 10 ms after the last report, yet a press, because the release cleared the held state.
  assert.equal(gesture.press(6510), 'press')
})

test('any key of the shortcut ends it when it is let go', () => {
  const SPACE = 'CommandOrControl+Shift+Space'
  for (const [accelerator, key, code, ends] of [
    [SPACE, ' ', 'Space', true],
    [SPACE, 'Shift', 'ShiftLeft', true],
    [SPACE, 'Meta', 'MetaLeft', true],
    [SPACE, 'Alt', 'AltLeft', false],
    [SPACE, 'a', 'KeyA', false],
    // Another keyboard layout has the letter on another key.
    ['Alt+D', 'd', 'KeyE', true],
    ['Alt+1', '&', 'Digit1', true],
    ['Alt+1', '1', 'Numpad1', true],
    ['Alt+F9', 'F9', 'F9', true],
    ['Alt+,', 'é', 'Comma', true],
    [null, ' ', 'Space', false],
  ] as const) {
    assert.equal(isShortcutKeyUp({ type: 'keyUp', key, code }, accelerator), ends, `${accelerator} ${key}`)
    assert.equal(isShortcutKeyUp({ type: 'keyDown', key, code }, accelerator), false)
  }
})
