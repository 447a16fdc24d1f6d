import assert from 'node:assert/strict'
import { generateKeyPairSync } from 'node:crypto'
import { globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { newSigner } from '../src/main/onboarding/fixture.ts'
import { build } from './build.ts'
import { checkForPeople, compileKeys, type KeyTables, releaseKeys } from './releaseKeys.ts'

const kivoCli = (...owners: string[]) => ({
  keys: owners.map((name) => {
    const { owner, pem } = newSigner(name)
    return { owner, pem }
  }),
})

const encoded = (publicKey = generateKeyPairSync('ed25519').publicKey) =>
  publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
const updates = (...ids: string[]) => ({ keys: Object.fromEntries(ids.map((id) => [id, encoded()])) })

test('no release trusts the keys of a test, and no test those of somebody else', async () => {
  checkForPeople(releaseKeys)
  checkForPeople({ kivoCli: kivoCli('ada', 'bob'), updates: updates('k1', 'k2') })
  const refused: [Partial<KeyTables>, RegExp][] = [
    [{ kivoCli: kivoCli('ada', 'Test-1') }, /Test-1 signs for tests only/],
    [{ updates: updates('k1', 'test-1') }, /test-1 signs for tests only/],
    [{ kivoCli: kivoCli('ada', 'ADA') }, /deux clés/],
  ]
  for (const [keys, reason] of refused) {
    assert.throws(() => checkForPeople({ ...releaseKeys, ...keys }), reason)
  }
  await assert.rejects(build({ keys: { updates: updates('test-1') }, release: true }), /test-1 signs for tests only/)
  assert.throws(() => compileKeys({ kivoCli: kivoCli('test-1', 'ada') }), /called test-/)
  assert.throws(() => compileKeys({ updates: updates('k1') }), /called test-/)
})

test('no release carries a key for updates with which none would ever be accepted, or a secret one', () => {
  const secret = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'der' }).toString('base64')
  const other = encoded(generateKeyPairSync('ec', { namedCurve: 'P-256' }).publicKey)
  for (const [id, key] of [
    ['K1', encoded()],
    ['k 1', encoded()],
    ['k1', 'AAAA'],
    ['k1', other],
    ['k1', secret],
  ] as const) {
    const keys = { ...releaseKeys, updates: { keys: { [id]: key } } }
    assert.throws(() => checkForPeople(keys), /no public Ed25519 key/, `${id} ${key}`)
  }
})

test('a test has an application of its own that takes updates from the test', async (t) => {
  const dist = mkdtempSync(join(tmpdir(), 'kivo-keys-'))
  t.after(() => rmSync(dist, { recursive: true, force: true }))
  const table = updates('test-1')
  await build({ dist, keys: { updates: table } })
  const scripts = globSync('main/**/*.js', { cwd: dist }).map((file) => readFileSync(join(dist, file), 'utf8'))
  assert.ok(scripts.some((script) => script.includes(table.keys['test-1'] ?? '?')))
})
