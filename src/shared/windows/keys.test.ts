/*
 * Runs tables of key presses and zoom levels through the functions of `keys.ts` and compares each
 * result with the expected one. A row writes its key press as a short text, which `press` expands
 * into the object that `keyAction` takes. The same text goes into the assertion message, so a
 * failure names its row. Rows share no state, so their order doesn't matter.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isLatinLetter, type KeyPress, keyAction, nextZoomLevel, shortcutLetter } from './keys.ts'

/** Parses `Ctrl+Shift+r@KeyR*`: modifiers, typed character, physical key, and a star for a repeated key press. */
function press(text: string): KeyPress {
  const [, modifiers = '', key = '', code = '', star] = /^((?:[A-Z][a-z]+\+)*)(.+?)(?:@(\w+))?(\*)?$/.exec(text) ?? []
  // Without an `@` part the code repeats the key, which suits named keys such as `F5`.
  return {
    type: 'keyDown',
    key,
    code: code || key,
    control: modifiers.includes('Ctrl'),
    alt: modifiers.includes('Alt'),
    shift: modifiers.includes('Shift'),
    meta: modifiers.includes('Meta'),
    isAutoRepeat: star !== undefined,
  }
}

test('each key of the application gives its action', () => {
  // Pairs with and without a star pin down which actions repeat while a key is held: `Ctrl+r`
  // does, `Ctrl+n` doesn't.
  for (const [keys, action] of [
    ['F5', 'reload'],
    ['F5*', 'reload'],
    ['Shift+F5', 'reload-hard'],
    ['Ctrl+F5', 'reload-hard'],
    ['Ctrl+Shift+F5', 'reload-hard'],
    ['Ctrl+Shift+R@KeyR', 'reload-hard'],
    ['Ctrl+r@KeyR*', 'reload'],
    ['F11', 'fullscreen'],
    ['Shift+F11', undefined],
    ['F10', 'menu'],
    ['Shift+F10', undefined],
    ['F12', 'devtools'],
    ['Ctrl+Shift+I@KeyI', 'devtools'],
    ['Alt+ArrowLeft', 'back'],
    ['Alt+ArrowRight', 'forward'],
    ['Alt+ArrowLeft*', undefined],
    ['Alt+Shift+ArrowLeft', undefined],
    ['Alt+F5', undefined],
    ['Ctrl+n@KeyN', 'new-window'],
    ['Ctrl+n@KeyN*', undefined],
    ['Ctrl+Shift+N@KeyN', undefined],
    ['Ctrl+w@KeyW', 'close-window'],
    ['Ctrl+W@KeyW', 'close-window'],
    ['Ctrl+w@KeyW*', undefined],
    ['Ctrl+q@KeyQ', 'quit'],
    ['Ctrl+q@KeyQ*', undefined],
    ['Ctrl+,@Comma', 'settings'],
    ['Ctrl+,@Comma*', undefined],
    ['Ctrl+0@Digit0*', 'zoom-reset'],
    ['Ctrl+Insert@Numpad0', 'zoom-reset'],
    ['Ctrl+Shift+)@Digit0', undefined],
    ['Ctrl+=@Equal', 'zoom-in'],
    ['Ctrl+Shift++@Equal', 'zoom-in'],
    ['Ctrl++@NumpadAdd*', 'zoom-in'],
    ['Ctrl+-@Minus', 'zoom-out'],
    ['Ctrl+Shift+_@Minus', 'zoom-out'],
    ['Ctrl+-@NumpadSubtract*', 'zoom-out'],
    ['Ctrl+c@KeyC', undefined],
    ['w@KeyW', undefined],
    ['Meta+F5', undefined],
    ['Ctrl+Meta+w@KeyW', undefined],
  ] as const) {
    assert.equal(keyAction(press(keys), 'linux', true), action, keys)
    assert.equal(keyAction(press(keys), 'darwin', true), undefined, `${keys} on macOS`)
    // Releasing a key must give nothing, or each shortcut would run twice.
    assert.equal(keyAction({ ...press(keys), type: 'keyUp' }, 'win32', true), undefined, `${keys} released`)
  }
  // `F12` and `Ctrl+Shift+I` take different branches, and each checks the permission itself, so
  // both are tested.
  assert.equal(keyAction(press('F12'), 'win32', false), undefined)
  assert.equal(keyAction(press('Ctrl+Shift+I@KeyI'), 'win32', false), undefined)
})

test('on every layout the letter on the key decides, and typing a character never closes anything', () => {
  // The physical key counts only when the typed character isn't a Latin letter: `ц` on `KeyW`
  // closes the window, but `z` or `é` there does nothing.
  for (const [layout, keys, action] of [
    ['French', 'Ctrl+q@KeyA', 'quit'],
    ['French', 'Ctrl+a@KeyQ', undefined],
    ['French', 'Ctrl+z@KeyW', undefined],
    ['French', 'Ctrl+à@Digit0', 'zoom-reset'],
    ['French', 'Ctrl+,@KeyM', 'settings'],
    ['French AltGr', 'Ctrl+Alt+@@Digit0', undefined],
    ['German AltGr', 'Ctrl+Alt+@@KeyQ', undefined],
    ['Polish AltGr', 'Ctrl+Alt+ń@KeyN', undefined],
    ['AltGr', 'Ctrl+Alt+ArrowLeft', undefined],
    ['Bépo', 'Ctrl+é@KeyW', undefined],
    ['Dvorak', 'Ctrl+,@KeyW', 'settings'],
    ['Russian', 'Ctrl+ц@KeyW', 'close-window'],
    ['Russian', 'Ctrl+й@KeyQ', 'quit'],
    ['Russian', 'Ctrl+с@KeyC', undefined],
    ['Greek', 'Ctrl+ν@KeyN', 'new-window'],
    ['Hebrew', "Ctrl+'@KeyW", 'close-window'],
  ] as const) {
    assert.equal(keyAction(press(keys), 'win32', true), action, `${layout} ${keys}`)
  }
  // `Dead` is longer than one letter, so the physical key decides.
  assert.equal(shortcutLetter('Dead', 'KeyN'), 'n')
  assert.equal(shortcutLetter('1', 'Digit1'), undefined)
  for (const key of ['ª', 'º', 'ab', '', '1', 'я']) assert.equal(isLatinLetter(key), false, key)
})

test('zooming goes to the neighbouring step and stops at the ends', () => {
  // 0.4999999 lies within the tolerance of 0.5 and counts as that step, so zooming in gives 1.
  // `NaN` counts as 0.
  for (const [current, direction, next] of [
    [0, 1, 0.5],
    [0.3, 1, 0.5],
    [0.3, -1, 0],
    [0.5, -1, 0],
    [0.500_000_1, 1, 1],
    [0.499_999_9, 1, 1],
    [3, 1, 3],
    [9, -1, 3],
    [-3, -1, -3],
    [Number.NaN, 1, 0.5],
  ] as const) {
    assert.equal(nextZoomLevel(current, direction), next, `${current} ${direction}`)
  }
})
