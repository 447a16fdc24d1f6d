/*
 * Checks which outputs the recording light touches on each change of state. The fakes for tray,
 * title strip and badge append to one shared list, so a single joined string proves both the calls
 * and their order. The steps depend on each other, because each starts from the light that the
 * previous one left.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import { MeetingLight, type MeetingLightDeps } from './meetingLight.ts'

test('the light changes everywhere at once, and each place only when it must', () => {
  const seen: string[] = []
  const window = {
    strip: { setRecording: (light: string | null) => seen.push(`title ${light}`) },
    win: {},
  } as unknown as ReturnType<MeetingLightDeps['windows']>[number]
  const light = new MeetingLight({
    lang: 'fr',
    tellTray: (state) => seen.push(`tray ${state}`),
    windows: () => [window],
    badge: { refresh: () => seen.push('badge') },
    showOverlay: (_, description) => description === 'Enregistrement en cours',
  })
  const after = (state: Parameters<MeetingLight['set']>[0]) => {
    seen.length = 0
    light.set(state)
    return seen.join()
  }
  assert.equal(after(null), '')
  assert.equal(light.overlay(window), false, 'the button is free for the badge')
  assert.equal(after('recording'), 'tray recording,title recording,badge')
  assert.equal(after('recording'), '')
  assert.equal(light.overlay(window), true)
  // The light stays on from recording to sound, so the badge isn't refreshed.
  assert.equal(after('sound'), 'tray sound,title sound')
  assert.equal(after(null), 'tray null,title null,badge')
})
