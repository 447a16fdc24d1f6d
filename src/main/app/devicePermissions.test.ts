/*
 * Drives `DevicePermissions` through three rounds of questions with a stubbed application. The
 * rounds share one settings object and one mocked clock, so their order matters: each builds on
 * the permissions that the previous one stored.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultSettings } from '../../shared/core/settings.ts'
import type { Application } from '../application.ts'
import { DevicePermissions } from './devicePermissions.ts'

test('pages that ask for the same devices at once share one question, and only its first button allows', async (t) => {
  t.mock.timers.enable({ apis: ['Date'] })
  const asked: string[] = []
  // One promise for each expected question, in the order of asking. The test settles them itself,
  // so two requests can be pending at the same time.
  const answers = Array.from({ length: 3 }, () => Promise.withResolvers<number>())
  let settings = defaultSettings()
  const permissions = new DevicePermissions({
    context: {
      lang: 'en',
      settings: {
        get: () => settings,
        set: (_: string, sitePermissions: typeof settings.sitePermissions) => {
          settings = { ...settings, sitePermissions }
        },
      },
    },
    gestures: { takePointer: (owner: number) => owner === 3 },
    menus: { refresh: () => {} },
    pages: { windowFor: () => undefined },
    platform: {
      showQuestion: (_: unknown, { message }: { message: string }) => {
        asked.push(message)
        return answers[asked.length - 1]?.promise
      },
    },
  } as unknown as Application)

  // The second request names the same devices in the other order and must still join the first
  // question.
  const both = [permissions.ask(['microphone', 'camera'], 1), permissions.ask(['camera', 'microphone'], 2)]
  answers[0]?.resolve(0)
  assert.deepEqual(await Promise.all(both), [true, true])
  assert.equal(asked.length, 1)
  assert.deepEqual(settings.sitePermissions, { microphone: true, camera: true })

  // Allowing a device replaces one click, for a short time, and only for the page that asked.
  assert.deepEqual(
    [1, 1, 2, 3].map((owner) => permissions.takeShareGesture(owner)),
    [true, false, false, true],
  )

  // The camera is already stored as allowed, yet the answer 1 refuses it and overwrites that,
  // while the microphone keeps its value.
  const camera = permissions.ask(['camera'], 1)
  answers[1]?.resolve(1)
  assert.equal(await camera, false)
  assert.deepEqual(settings.sitePermissions, { microphone: true, camera: false })
  assert.equal(permissions.takeShareGesture(1), false)

  const late = permissions.ask(['microphone'], 1)
  answers[2]?.resolve(0)
  await late
  // The clock moves just past five seconds, after which the permission no longer stands in for a
  // click.
  t.mock.timers.tick(5001)
  assert.equal(permissions.takeShareGesture(1), false)
})
