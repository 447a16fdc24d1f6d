/*
 * Tests what a release must pass before its executable is used, from the table of keys through
 * signature, manifest and hashes, and then the order of versions and the choice of build. Two
 * signers from the fixture provide the keys, and makeRelease provides signed manifests. Tables of
 * cases spoil a sound value row by row and expect a given refusal. The checks run in a fixed
 * order, so the message also shows which of them stopped the value.
 */
import assert from 'node:assert/strict'
import { generateKeyPairSync } from 'node:crypto'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { makeRelease, newSigner } from './fixture.ts'
import {
  compareKivoVersions,
  KIVO_RELEASE_KEYS,
  parseManifest,
  preferredTargets,
  type ReleaseArtifact,
  readReleaseKeys,
  sha256,
  verifiedBinary,
  verifyManifestSignature,
} from './kivoRelease.ts'

const signer = newSigner('Ada')
const other = newSigner('Bob')
const entry = ({ owner, pem }: { owner: string; pem: string }) => ({ owner, pem })

test('one bad entry spoils the whole table of keys', () => {
  assert.deepEqual(readReleaseKeys({ keys: [entry(other), entry(signer)], note: 1 }), [other.pem, signer.pem])

  // An RSA key has the same PEM frame and can be parsed, so only the check of the key type refuses
  // it. Without the trim, PEM_RX would refuse the last line feed first.
  const rsa = generateKeyPairSync('rsa', { modulusLength: 2048 }).publicKey
  const rsaPem = rsa.export({ type: 'spki', format: 'pem' }).toString().trim()
  // The rows follow the order of the checks. ADA collides with Ada because owners are compared in
  // lower case. The key that lost 20 characters still fits PEM_RX, so it is createPublicKey that
  // refuses it.
  for (const [keys, message] of [
    [undefined, /vide ou absente/],
    [[], /vide ou absente/],
    [[entry(signer), null], /sans login valable/],
    [[entry(signer), { owner: 'a_b', pem: other.pem }], /sans login valable/],
    [[entry(signer), { owner: 'ADA', pem: other.pem }], /deux clés de publication pour ADA/],
    [[entry(signer), { owner: 'x', pem: `${other.pem}\n` }], /de x mal formée/],
    [[{ owner: 'x', pem: signer.pem.replace(/\n.{20}/, '\n') }], /de x illisible/],
    [[{ owner: 'x', pem: rsaPem }], /de x : Ed25519 attendue/],
    [[entry(signer), { owner: 'x', pem: signer.pem }], /en double/],
  ] as const) {
    assert.throws(() => readReleaseKeys({ keys }), { message })
  }
})

test('a build without keys trusts no release', () => {
  const { manifest, signature } = makeRelease(signer, '1.0.0')
  // With an empty list, some() is false without trying a key. An invalid table ends as such a list
  // too, because compiledKeys catches the error.
  assert.equal(verifyManifestSignature(manifest, signature, KIVO_RELEASE_KEYS), false)
})

test('a signature holds for the exact bytes that were signed', () => {
  const { manifest, signature } = makeRelease(signer, '1.0.0')
  // The unreadable entry stands before the right key, to show that it is passed over and doesn't
  // end the search.
  const keys = [other.pem, 'no key', signer.pem]
  const bytes = Buffer.from(signature, 'base64')
  // 86 letters are what 64 bytes take in base64 without padding, so the length gives no reason to
  // refuse this text. Its alphabet does.
  const urlSafe = '-_'.repeat(43)
  for (const [name, text, signed, valid] of [
    ['as written', signature, manifest, true],
    ['between blanks', `\n ${signature.trim()} \r\n`, manifest, true],
    ['a line feed more', signature, Buffer.concat([manifest, Buffer.from('\n')]), false],
    ['63 bytes', bytes.subarray(0, 63).toString('base64'), manifest, false],
    ['65 bytes', Buffer.concat([bytes, Buffer.from('a')]).toString('base64'), manifest, false],
    ['URL-safe letters', urlSafe, manifest, false],
    ['nothing', undefined, manifest, false],
  ] as const) {
    assert.equal(verifyManifestSignature(signed, text, keys), valid, name)
  }
  assert.equal(verifyManifestSignature(manifest, signature, [other.pem]), false)
})

test('a manifest is read whole or refused with its first fault', () => {
  const { manifest } = makeRelease(signer, '1.2.3-rc.1')
  const sound = JSON.parse(manifest.toString())
  const artifact: ReleaseArtifact = sound.platforms['linux-x64']
  const changed = (change: object) => ({ ...sound, platforms: { 'linux-x64': { ...artifact, ...change } } })
  assert.deepEqual(parseManifest(manifest), sound)
  assert.deepEqual(parseManifest(Buffer.from(JSON.stringify({ ...sound, platforms: {} }))).platforms, {})

  assert.throws(() => parseManifest(Buffer.from('{')), { message: 'manifeste illisible' })
  // The first fault decides: '../kivo.gz' with size 0 is told as a bad file, because refusalOf
  // looks at the name before the sizes. JSON.stringify drops an undefined published_at, so that
  // row tests an absent field.
  for (const [value, message] of [
    [null, 'manifeste inconnu'],
    [{ ...sound, schema: '1' }, 'manifeste inconnu'],
    [{ ...sound, name: 'kivo' }, 'manifeste inconnu'],
    [{ ...sound, version: '1.2' }, 'version invalide'],
    [{ ...sound, version: '1.2.3/../..' }, 'version invalide'],
    [{ ...sound, published_at: undefined }, 'manifeste incomplet'],
    [{ ...sound, platforms: [] }, 'plateformes absentes'],
    [{ ...sound, platforms: { linux_x64: artifact } }, 'plateforme invalide'],
    [{ ...sound, platforms: { 'linux-x64': null } }, 'fichier invalide'],
    [changed({ file: '../kivo.gz', size: 0 }), 'fichier invalide'],
    [changed({ sha256: artifact.sha256.toUpperCase() }), 'empreinte invalide'],
    [changed({ binary_sha256: 'ab' }), 'empreinte invalide'],
    [changed({ size: 0 }), 'taille invalide'],
    [changed({ binary_size: 1.5 }), 'taille invalide'],
  ] as const) {
    assert.throws(() => parseManifest(Buffer.from(JSON.stringify(value))), { message }, JSON.stringify(value))
  }
})

test('an executable is taken only when both its forms are as declared', () => {
  const binary = Buffer.from('program '.repeat(100))
  const gz = gzipSync(binary)
  const artifact = {
    file: 'kivo.gz',
    size: gz.length,
    sha256: sha256(gz),
    binary_size: binary.length,
    binary_sha256: sha256(binary),
  }
  assert.deepEqual(verifiedBinary(artifact, gz), binary)
  const noGzip = Buffer.from('no gzip')
  // The program has 800 bytes. Declared as 799, the limit is 800: it unpacks and then fails the
  // size check. Declared as 798, the limit is 799 and gunzipSync itself throws. The largest
  // integer plus one is no valid limit, which ends in the same message.
  for (const [change, bytes, message] of [
    [{}, gz.subarray(1), 'empreinte du fichier kivo.gz invalide'],
    [{ size: gz.length + 1 }, gz, 'empreinte du fichier kivo.gz invalide'],
    [{ size: noGzip.length, sha256: sha256(noGzip) }, noGzip, 'fichier kivo.gz illisible'],
    [{ binary_size: binary.length - 1 }, gz, 'empreinte du binaire kivo.gz invalide'],
    [{ binary_size: binary.length - 2 }, gz, 'fichier kivo.gz illisible'],
    [{ binary_size: Number.MAX_SAFE_INTEGER }, gz, 'fichier kivo.gz illisible'],
    [{ binary_sha256: artifact.sha256 }, gz, 'empreinte du binaire kivo.gz invalide'],
  ] as const) {
    assert.throws(() => verifiedBinary({ ...artifact, ...change }, bytes), { message })
  }
})

test('versions have one order', () => {
  // Numbers are compared as numbers (9 < 10), but pre-releases as text, so rc.10 comes before
  // rc.9. A piece without leading digits counts as 0, which puts x9 before 1.
  for (const [older, newer] of [
    ['1.9.0', '1.10.0'],
    ['1.2.3-rc.1', '1.2.3'],
    ['1.2.3-rc.10', '1.2.3-rc.9'],
    ['1.2.x9', '1.2.1'],
  ] as const) {
    assert.ok(compareKivoVersions(older, newer) < 0, older)
    assert.ok(compareKivoVersions(newer, older) > 0, newer)
  }
  // A missing third number counts as 0, a build suffix is cut off by the leading digits, and a
  // bare dash leaves an empty pre-release.
  for (const same of ['1.2.0', '1.2.0+build', '1.2.0-']) assert.equal(compareKivoVersions('1.2', same), 0, same)
})

test('every computer is offered the builds that may run on it', () => {
  // The order matters, as the best build comes first. On Windows, whatever isn't arm64 gets the
  // x64 builds. An unknown system gets an empty list, which joins to an empty text.
  for (const [platform, arch, targets] of [
    ['win32', 'arm64', 'windows-arm64 windows-x64 windows-x64-baseline'],
    ['win32', 'ia32', 'windows-x64 windows-x64-baseline'],
    ['darwin', 'arm64', 'darwin-arm64'],
    ['darwin', 'x64', 'darwin-x64'],
    ['linux', 'arm64', 'linux-arm64'],
    ['linux', 'x64', 'linux-x64 linux-x64-baseline'],
    ['freebsd', 'x64', ''],
  ] as const) {
    assert.equal(preferredTargets(platform, arch).join(' '), targets)
  }
})
