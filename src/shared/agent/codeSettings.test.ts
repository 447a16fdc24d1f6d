/*
 * Checks the rules for permission modes and blur levels, and the parsing of the messages that
 * carry them. The comparisons of modes and levels run over tables, where each row is one situation
 * and its verdict. The parsers are fed valid and garbled messages: requests with a bad field give
 * undefined, while a garbled permission status falls back to careful values field by field.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { JsonRecord } from '../core/json.ts'
import {
  announcesCodeSettings,
  type BlurLevel,
  blurFloor,
  blurLowers,
  isModeDescent,
  readAutonomy,
  readBlurFolderRequest,
  readBlurStatus,
  readKeepRequest,
  readModeChange,
  readPermissionStatus,
  withAppConfirm,
  withConfirmedMode,
  withoutAppConfirm,
} from './codeSettings.ts'

test('a mode is a descent only below what the agent has and what was last let through', () => {
  // Each row holds the wanted mode, the agent's mode, the mode last let through, and the verdict.
  // From unrestricted to auto is a descent, but not once edits was let through, since auto isn't
  // below edits. Without a known agent mode there is no descent.
  for (const [target, now, sent, expected] of [
    ['auto', 'unrestricted', undefined, true],
    ['auto', 'unrestricted', 'unrestricted', true],
    ['auto', 'unrestricted', 'edits', false],
    ['auto', 'auto', undefined, false],
    ['edits', undefined, 'auto', false],
    ['edits', 'ask', 'auto', false],
  ] as const) {
    assert.equal(isModeDescent(target, now, sent), expected, `${now}, ${sent} → ${target}`)
  }
})

test('the marks of the application are its own to set, and all else of a message stays', () => {
  // The message arrives with both marks already set, one of them to null, next to neighbours at
  // two depths that must survive the removal.
  const params = { sessionId: 's', _meta: { other: 1, kivo: { appConfirm: null, confirmedMode: 'auto', kept: 2 } } }
  const message = { jsonrpc: '2.0', id: 1, method: 'x', params }
  const clean = withoutAppConfirm(message)
  assert.deepEqual(clean, { ...message, params: { sessionId: 's', _meta: { other: 1, kivo: { kept: 2 } } } })
  // With no mark to remove, the very same object comes back, not an equal copy.
  assert.equal(withoutAppConfirm(clean), clean)

  const confirmed = withConfirmedMode(withAppConfirm(clean, 'key'), 'edits')
  const kivo = { kept: 2, appConfirm: 'key', confirmedMode: 'edits' }
  assert.deepEqual(confirmed.params, { sessionId: 's', _meta: { other: 1, kivo } })
  // A message without params gets the whole nesting created for the mark.
  assert.deepEqual(withAppConfirm({ method: 'x' }, 'key').params, { _meta: { kivo: { appConfirm: 'key' } } })
})

test('a level protects less when it is weaker than what holds or what the folder has on record', () => {
  const status = (level: string, folder: string | null, standard: string) =>
    readBlurStatus({ result: { level, folder: { level: folder, default: standard } } })
  // The floor is the stronger of the level in force and the folder's own record: with secrets in
  // force and strict on record it is strict, so redact lowers it. A wanted null is judged by the
  // folder's default: against a floor of redact, a default of secrets lowers the protection.
  for (const [level, folder, standard, floor, wanted, lowers] of [
    ['redact', null, 'secrets', 'redact', 'strict', false],
    ['strict', 'strict', 'secrets', 'strict', 'detect', true],
    ['secrets', 'strict', 'secrets', 'strict', 'redact', true],
    ['off', null, 'detect', 'off', 'off', false],
    ['redact', 'redact', 'secrets', 'redact', null, true],
    ['secrets', 'off', 'secrets', 'secrets', null, false],
  ] as const) {
    const read = status(level, folder, standard)
    assert.ok(read)
    assert.equal(blurFloor(read), floor)
    assert.equal(blurLowers(wanted, read), lowers, `${floor} → ${wanted}`)
  }
  assert.equal(status('secrets', 'secrets', 'loud'), undefined)
  // Plain objects inherit a member of this name, so looking a level up in an object without an
  // own-key check would accept it.
  assert.equal(status('toString' as BlurLevel, null, 'secrets'), undefined)
  assert.equal(readBlurStatus({ error: {} }), undefined)
})

test('requests are read whole or not at all', () => {
  // The case's params are spread last, so a case can replace the configId, as the one with "model"
  // does.
  const change = (params: JsonRecord) =>
    readModeChange({ method: 'session/set_config_option', params: { configId: 'permission_mode', ...params } })
  assert.deepEqual(change({ sessionId: 's_1', value: 'auto' }), { sessionId: 's_1', mode: 'auto' })
  assert.equal(change({ sessionId: 's 1', value: 'auto' }), undefined)
  assert.equal(change({ sessionId: 's_1', value: 'free' }), undefined)
  assert.equal(change({ sessionId: 's_1', value: 'auto', configId: 'model' }), undefined)

  const keep = (params: JsonRecord) => readKeepRequest({ method: '_kivo/permission/keep', params })
  assert.deepEqual(keep({ sessionId: 's_1', keep: false }), { sessionId: 's_1', keep: false })
  assert.equal(keep({ sessionId: 's_1', keep: 'yes' }), undefined)

  const blur = (params: JsonRecord) => readBlurFolderRequest({ method: '_kivo/blur/folder', params })
  assert.deepEqual(blur({ level: null }), { level: null })
  assert.deepEqual(blur({ level: 'strict' }), { level: 'strict' })
  // A null level is a valid request, so leaving the level out must not be read as null.
  assert.equal(blur({}), undefined)
})

test('what an agent leaves out or garbles counts as the careful answer', () => {
  // Each garbled field falls back on its own: the unknown mode to ask, the text in keep to false,
  // the number in keptMode to null. No reply at all gives undefined, not these defaults.
  assert.deepEqual(readPermissionStatus({ result: { mode: 'free', keep: 'yes', keptMode: 1, autonomous: 'denied' } }), {
    mode: 'ask',
    keep: false,
    keptMode: null,
    autonomous: 'denied',
  })
  assert.equal(readPermissionStatus(null), undefined)

  const says = (codeSettings: unknown) =>
    announcesCodeSettings({ result: { agentCapabilities: { _meta: { kivo: { codeSettings } } } } })
  // Only whole numbers from 1 up count as an announcement; true and the text "1" don't.
  assert.deepEqual([1, 2, 0, 1.5, true, '1', undefined].map(says), [true, true, false, false, false, false, false])

  const option = (autonomous: string) => [{ id: 'model' }, { id: 'permission_mode', _meta: { kivo: { autonomous } } }]
  // Any unclear word is read as denied, whether the options come in a reply or in an update.
  // Options without a permission_mode entry say nothing about autonomy, which gives undefined
  // instead.
  assert.equal(readAutonomy({ result: { configOptions: option('unknown') } }), 'denied')
  assert.equal(readAutonomy({ params: { update: { configOptions: option('yes') } } }), 'allowed')
  assert.equal(readAutonomy({ params: { update: { configOptions: [{ id: 'model' }] } } }), undefined)
})
