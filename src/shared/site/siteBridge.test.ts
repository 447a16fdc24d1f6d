import assert from 'node:assert/strict'
import { test } from 'node:test'

import { type BridgeConfig, bridgeArgument, readBridgeConfig } from './siteBridge.ts'

const config: BridgeConfig = {
  allowed: ['https://chat.example', 'http://localhost:5173'],
  os: 'linux',
  appVersion: '1.2.3-été>?ÿ',
  notifications: false,
}

const argument = (value: unknown) => `--kivoai-bridge=${Buffer.from(JSON.stringify(value)).toString('base64url')}`

test('the bridge reads what the view was made with', () => {
  const sent = bridgeArgument({ ...config, surface: 'quick' })
  assert.equal(sent, argument({ ...config, surface: 'quick' }))
  assert.deepEqual(readBridgeConfig(['app', '--other', sent, argument({ allowed: [] })]), config)
})

test('wrong fields fall back, and a wrong configuration is none', () => {
  assert.deepEqual(readBridgeConfig([argument({ allowed: ['https://a.example', 5], os: 1 })]), {
    allowed: ['https://a.example'],
    os: '',
    appVersion: '',
    notifications: true,
  })
  const cases = [[], ['--kivoai-bridge='], ['--kivoai-bridge=a'], ['--kivoai-bridge=_w'], [argument(null)]]
  for (const args of [...cases, [argument({ allowed: 'https://a.example' })]]) {
    assert.equal(readBridgeConfig(args), undefined, String(args))
  }
})
