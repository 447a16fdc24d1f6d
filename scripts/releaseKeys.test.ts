import assert from 'node:assert/strict'
import { test } from 'node:test'
import { newSigner } from '../src/main/onboarding/fixture.ts'
import { build } from './build.ts'
import { checkForPeople, compileKeys, releaseKeys } from './releaseKeys.ts'

const table = (...owners: string[]) => ({
  keys: owners.map((name) => {
    const { owner, pem } = newSigner(name)
    return { owner, pem }
  }),
})

test('no release trusts the keys of a test, and no test those of somebody else', async () => {
  checkForPeople(releaseKeys)
  checkForPeople(table('ada', 'bob'))
  await assert.rejects(build({ keys: table('ada', 'Test-1'), release: true }), /Test-1 signs for tests only/)
  assert.throws(() => checkForPeople(table('ada', 'ADA')), /deux clés/)
  assert.throws(() => compileKeys(table('test-1', 'ada')), /called test-/)
})
