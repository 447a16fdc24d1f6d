/*
 * Runs mayRecordScreen against a hand-made platform and checks both its answer and the calls it
 * makes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Application } from '../application.ts'
import { mayRecordScreen } from './screenAccess.ts'

test('without access to the screen the person is led to the setting, if they want to', async () => {
  // Button 0 opens the setting but still gives false, because access isn't granted by opening it.
  for (const [sees, button, may, asked] of [
    [true, undefined, true, ''],
    [false, 0, false, 'asked,x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'],
    [false, 1, false, 'asked'],
  ] as const) {
    // Both kinds of call go into one list, so the comparison also covers their order.
    const addresses: string[] = []
    const platform = {
      seesScreen: () => sees,
      askForScreen: async () => void addresses.push('asked'),
      showQuestion: async () => button ?? assert.fail('nothing is asked'),
      openBrowser: async (address: string) => void addresses.push(address),
    }
    const application = { context: { lang: 'fr' }, platform } as unknown as Application
    assert.equal(await mayRecordScreen(application, undefined), may)
    assert.equal(addresses.join(), asked)
  }
})
