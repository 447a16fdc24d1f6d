/*
 * Drives fades on a fake window under mocked time, so a tick runs the due interval steps before
 * the next assertion.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Fade } from './quickWindowFade.ts'

test('a window that is called back while it fades out comes back from where it is', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] })
  let opacity = 1
  let hidden = 0
  const window = {
    isDestroyed: () => false,
    getOpacity: () => opacity,
    setOpacity: (now: number) => {
      opacity = now
    },
  }
  const fade = new Fade(window, 'win32')
  fade.to(0, () => hidden++)
  // Three of the seven steps, about 15.7 ms each, have run, so opacity is 16/49, about 0.33.
  t.mock.timers.tick(50)
  assert.ok(opacity > 0 && opacity < 1)
  fade.to(1)
  t.mock.timers.tick(200)
  // The reversal cleared the first timer before its last step, so that fade's callback never ran.
  assert.deepEqual([opacity, hidden], [1, 0])
  fade.to(0, () => hidden++)
  t.mock.timers.tick(200)
  assert.deepEqual([opacity, hidden], [0, 1])

  new Fade(window, 'linux').to(1, () => hidden++)
  assert.deepEqual([opacity, hidden], [0, 2], 'nothing waits where windows are always opaque')
})
