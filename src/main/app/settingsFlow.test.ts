/*
 * Drives SettingsFlow through changeFromPage with a fake application. Its services write what they
 * are told into one list, so a test can compare the effects and their order. Questions are
 * answered from a prepared queue, and a mutable object stands for the page: whether it shows the
 * settings, its last gesture and input, and its open questions.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DesktopPatch } from '../../shared/core/desktopSettings.ts'
import { defaultSettings, type Settings } from '../../shared/core/settings.ts'
import type { Application } from '../application.ts'
import { SettingsFlow } from './settingsFlow.ts'

/** Creates a settings flow for page 1, which shows the settings page. */
function desk(answers: boolean[] = []) {
  let record = defaultSettings()
  const seen: string[] = []
  const page = { shown: true, gestureAt: 0, inputAt: 0, questions: 0 }
  const flow = new SettingsFlow({
    updater: { setEnabled: () => {} },
    approvals: {
      count: () => page.questions,
      setting: async ({ setting }: { setting: string }) => {
        seen.push(`ask ${setting}`)
        // An empty queue answers no, so a question that a test didn't plan can't let a change
        // through.
        return answers.shift() ?? false
      },
    },
    badge: { refresh: () => seen.push('badge') },
    context: {
      lang: 'en',
      settings: {
        get: () => record,
        set: (key: keyof Settings, value: never) => {
          record = { ...record, [key]: value }
        },
      },
    },
    explorerEntries: { value: null },
    folderTrust: { list: () => [] },
    gestures: { lastAt: () => page.gestureAt, lastInputAt: () => page.inputAt },
    menus: { refresh: () => {} },
    onboarding: { push: () => {} },
    loginItem: { set: (on: boolean) => seen.push(`login ${on}`) },
    openers: { availableEditors: () => [] },
    pages: { isInMainWindow: (id: number) => id === 1, showsSettings: () => page.shown },
    platform: {
      send: (id: number, channel: string, told: object) => seen.push(`${id} ${channel} ${JSON.stringify(told)}`),
    },
    quickWindow: {},
    shortcuts: { taken: [], change: () => seen.push('shortcuts') },
    windows: { all: [{ siteContentsId: 1 }] },
  } as unknown as Application)
  const change = async (patch: DesktopPatch, from = 1) => {
    // Each request comes with a fresh gesture, so these tests don't cover a request without one.
    page.gestureAt = Date.now()
    return flow.changeFromPage(patch, from)
  }
  return { change, seen, page, now: () => record }
}

test('a plain change takes effect at once, from any page of the site', async () => {
  const { change, seen } = desk()
  assert.equal((await change({ notifications: false, badge: false }, 7)).notifications, false)
  // Page 7 made the change, but the message goes to page 1, the only one in the list of windows.
  assert.deepEqual(seen, ['1 kivoai:settings {"notifications":false}', 'badge'])
})

test('what weakens the application needs a yes, and a no changes nothing for a while', async () => {
  const { change, seen, page, now } = desk([true, false])
  await change({ openAtLogin: true })
  assert.deepEqual(seen.splice(0), ['ask openAtLogin', 'login true'])
  // Lets the clock move on, so that the next change has a later gesture than the one before.
  await new Promise((resolve) => setTimeout(resolve, 2))
  await assert.rejects(change({ autoUpdate: false }), { code: 'refused', message: 'Change cancelled.' })
  assert.equal(now().autoUpdate, true)
  await new Promise((resolve) => setTimeout(resolve, 2))
  await assert.rejects(change({ autoUpdate: false }), { message: /^You refused this change a moment ago/ })

  // Object.assign changes the same page in each round, so the third row has to set questions back
  // to 0 before it tests a page that no longer shows the settings.
  for (const [patch, set, code] of [
    [{ autoUpdate: false, kivoCliAutoUpdate: false }, {}, 'invalid'],
    [{ kivoCliAutoUpdate: false }, { questions: 1 }, 'busy'],
    [{ kivoCliAutoUpdate: false }, { questions: 0, shown: false }, 'refused'],
  ] as const) {
    Object.assign(page, set)
    await assert.rejects(change(patch), { code })
  }
  await assert.rejects(change({ kivoCliAutoUpdate: false }, 7), { code: 'refused' })
  // The list was emptied after the first yes, so this proves that the later refusals came without
  // another question.
  assert.deepEqual(seen, ['ask autoUpdate'])
})

test('nobody is asked while they type', async (t) => {
  const { change, page, seen } = desk([true])
  // Only Date is mocked. Real timers keep running, so the flow goes on polling while the test
  // decides how old the last input is.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  page.inputAt = Date.now()
  const done = change({ autoUpdate: false })
  // Longer than one polling step of 150 ms, so the flow has had time to look again and still
  // hasn't asked.
  await new Promise((resolve) => setTimeout(resolve, 200))
  assert.deepEqual(seen, [])
  t.mock.timers.tick(2000)
  await done
  assert.deepEqual(seen, ['ask autoUpdate'])
})
