import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { makeRelease, newSigner, writeRelease } from '../src/main/onboarding/fixture.ts'
import { parseManifest } from '../src/main/onboarding/kivoRelease.ts'
import { type ShippedRelease, shipKivoCli } from './shipKivoCli.ts'

test('the application carries exactly the files that were chosen, for each system its own', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-ship-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const [signer, to] = [newSigner(), join(folder, 'shipped')]
  const release = makeRelease(signer, '1.0.0', { 'windows-x64': 'w', 'linux-x64': 'l', 'darwin-x64': 'd' })
  const from = writeRelease(join(folder, 'release'), release)
  const { platforms } = parseManifest(release.manifest)
  const [windows, linux] = [platforms['windows-x64'], platforms['linux-x64']]
  assert.ok(windows && linux)
  const shipped = { version: '1.0.0', systems: { win: { 'windows-x64': windows }, linux: { 'linux-x64': linux } } }
  const ship = (change: Partial<ShippedRelease> = {}, keys = [signer.pem]) =>
    shipKivoCli(from, to, { ...shipped, ...change }, keys)

  assert.throws(() => ship({}, []), /pas authentique/)
  assert.throws(() => ship({ version: '1.0.1' }), /1\.0\.1 is to be shipped/)
  const other = { linux: { 'linux-x64': { ...linux, sha256: '' } } }
  assert.throws(() => ship({ systems: other }), /linux-x64 is not the build/)
  assert.ok(!existsSync(to))

  ship()
  const signed = ['manifest.json', 'manifest.json.sig']
  assert.deepEqual(readdirSync(join(to, 'win')).sort(), ['kivo-1.0.0-windows-x64.gz', ...signed])
  assert.deepEqual(readdirSync(join(to, 'linux')).sort(), ['kivo-1.0.0-linux-x64.gz', ...signed])
  writeFileSync(join(from, linux.file), 'changed')
  assert.throws(() => ship(), /empreinte du fichier/)
})
