/*
 * Feeds `UpdateReadiness` events by hand and records its announcements and failures in one list,
 * so their order is checked too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { UpdateReadiness } from './updateReadiness.ts'

test('an update is announced once it can be installed', () => {
  const follow = (macOS: boolean) => {
    const told: string[] = []
    const update = new UpdateReadiness(
      macOS,
      (version) => told.push(version),
      (message) => told.push(`failed: ${message}`),
    )
    return { told, update }
  }
  const other = follow(false)
  other.update.updaterDownloaded('2.0')
  other.update.nativeError(new Error('none here'))
  assert.deepEqual(other.told, ['2.0'])

  const { told, update } = follow(true)
  // Version 2.1 replaces the held 2.0. The system's event releases it, 2.2 then passes at once,
  // and the error makes 2.3 wait again.
  update.updaterDownloaded('2.0')
  update.updaterDownloaded('2.1')
  assert.deepEqual(told, [])
  update.nativeDownloaded()
  update.updaterDownloaded('2.2')
  update.nativeError(new Error('signature'))
  update.updaterDownloaded('2.3')
  assert.deepEqual(told, ['2.1', '2.2', 'failed: signature'])
  update.nativeDownloaded()
  assert.deepEqual(told.at(-1), '2.3')
})
