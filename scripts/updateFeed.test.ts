import assert from 'node:assert/strict'
import { generateKeyPairSync } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { checkUpdateSignature } from '../src/shared/updates/updateSignature.ts'
import { feedSigner, signFeed } from './updateFeed.ts'

const newKey = () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  return {
    encoded: publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
    pem: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
  }
}

test('the application accepts the lists of releases that were signed, and no key that it lacks signs any', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-feed-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const [old, current, stranger] = [newKey(), newKey(), newKey()]
  const keys = { k1: old.encoded, k2: current.encoded }
  const pem = join(folder, 'key.pem')
  writeFileSync(pem, current.pem)
  for (const name of ['latest.yml', 'latest-mac.yml'])
    writeFileSync(join(folder, name), `version: 1.0.0 # ${name} é\r\n`)

  for (const given of [pem, current.pem]) {
    signFeed(folder, feedSigner(given, keys))
    for (const name of ['latest.yml', 'latest-mac.yml']) {
      const [list, line] = [readFileSync(join(folder, name)), readFileSync(join(folder, `${name}.sig`), 'utf8')]
      assert.deepEqual(checkUpdateSignature(list, line, keys), { ok: true, keyId: 'k2' })
      rmSync(join(folder, `${name}.sig`))
    }
  }
  assert.equal(readdirSync(folder).length, 3)
  assert.throws(() => feedSigner(stranger.pem, keys), /lacks the public half/)
})

test('a key that cannot be read is not repeated in the error', () => {
  const secret = newKey().pem.split('\n')[1] ?? ''
  for (const given of [secret, `-----BEGIN PRIVATE KEY-----\n${secret}`]) {
    assert.throws(
      () => feedSigner(given, {}),
      (error: Error) => !`${error.stack}${error.cause}`.includes(secret) && /neither a private key/.test(error.message),
    )
  }
})
