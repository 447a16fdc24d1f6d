import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto'
import { gunzipSync } from 'node:zlib'
import keyTable from '../../../kivo-release-keys.json' with { type: 'json' }
import { isRecord, recordOf } from '../../shared/core/json.ts'

/** The checks that a release of Kivo CLI must pass before it runs on the person's computer, wherever it came from. */

export interface ReleaseArtifact {
  /** The name of the compressed executable. */
  readonly file: string
  readonly size: number
  readonly sha256: string
  /** The size of the uncompressed executable, in bytes. */
  readonly binary_size: number
  readonly binary_sha256: string
}

export interface ReleaseManifest {
  readonly schema: 1
  readonly name: 'kivo-cli'
  readonly version: string
  readonly channel: string
  readonly published_at: string
  readonly platforms: Readonly<Record<string, ReleaseArtifact>>
}

const SHA256_RX = /^[0-9a-f]{64}$/
const SAFE_FILE_RX = /^[\w.-]{1,128}$/
const KIVO_VERSION_RX = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.]{1,32})?$/
const TARGET_RX = /^[a-z0-9-]{3,40}$/

// Who may sign

const OWNER_RX = /^[A-Za-z0-9-]{1,39}$/
const PEM_RX = /^-----BEGIN PUBLIC KEY-----\n(?:[A-Za-z0-9+/=]+\n)+-----END PUBLIC KEY-----$/

function publicKey(pem: string): KeyObject | undefined {
  try {
    return createPublicKey(pem)
  } catch {
    return undefined
  }
}

/** Returns the keys of a table, in its order. Throws when one entry is invalid, because then none can be trusted. */
export function readReleaseKeys(table: unknown): string[] {
  const entries = recordOf(table).keys
  if (!Array.isArray(entries) || entries.length === 0) {
    throw new Error('liste des clés de publication de Kivo CLI vide ou absente')
  }
  const owners = new Set<string>()
  const keys = new Set<string>()
  for (const entry of entries) {
    const { owner, pem } = recordOf(entry)
    if (typeof owner !== 'string' || !OWNER_RX.test(owner)) {
      throw new Error('clé de publication de Kivo CLI sans login valable')
    }
    if (owners.has(owner.toLowerCase())) throw new Error(`deux clés de publication pour ${owner}`)
    owners.add(owner.toLowerCase())
    if (typeof pem !== 'string' || !PEM_RX.test(pem)) {
      throw new Error(`clé de publication de ${owner} mal formée (PEM attendu)`)
    }
    const key = publicKey(pem)
    if (!key) throw new Error(`clé de publication de ${owner} illisible`)
    if (key.asymmetricKeyType !== 'ed25519') throw new Error(`clé de publication de ${owner} : Ed25519 attendue`)
    if (keys.has(pem)) throw new Error('clé de publication en double')
    keys.add(pem)
  }
  return [...keys]
}

function compiledKeys(): readonly string[] {
  try {
    return readReleaseKeys(keyTable)
  } catch {
    return []
  }
}

/** The keys that this application was built with. Without any, every release is refused. */
export const KIVO_RELEASE_KEYS = compiledKeys()

const SIGNATURE_BYTES = 64

function readSignature(text: string): Buffer | undefined {
  const trimmed = text.trim()
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(trimmed)) return undefined
  const bytes = Buffer.from(trimmed, 'base64')
  const bare = (base64: string) => base64.replace(/=+$/, '')
  // The last letter has unused bits. A text that differs from the signature only there is refused as well.
  return bytes.length === SIGNATURE_BYTES && bare(bytes.toString('base64')) === bare(trimmed) ? bytes : undefined
}

/** Returns true when one of the keys signed exactly these bytes. Must be called before anything is read from them. */
export function verifyManifestSignature(
  bytes: Uint8Array,
  signatureB64: string | undefined,
  keys: readonly string[],
): boolean {
  const signature = readSignature(signatureB64 ?? '')
  if (!signature) return false
  return keys.some((pem) => {
    const key = publicKey(pem)
    return key?.asymmetricKeyType === 'ed25519' && verify(null, bytes, key, signature)
  })
}

// The manifest

const matches = (value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value)
const isSize = (value: unknown) => Number.isInteger(value) && Number(value) > 0

function refusalOf(target: string, artifact: unknown): string | undefined {
  const { file, size, sha256, binary_size, binary_sha256 } = recordOf(artifact)
  if (!TARGET_RX.test(target)) return 'plateforme invalide'
  if (!matches(file, SAFE_FILE_RX)) return 'fichier invalide'
  if (!matches(sha256, SHA256_RX) || !matches(binary_sha256, SHA256_RX)) return 'empreinte invalide'
  return isSize(size) && isSize(binary_size) ? undefined : 'taille invalide'
}

function readJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(Buffer.from(bytes).toString())
  } catch {
    throw new Error('manifeste illisible')
  }
}

export function parseManifest(bytes: Uint8Array): ReleaseManifest {
  const manifest = readJson(bytes)
  if (!isRecord(manifest) || manifest.schema !== 1 || manifest.name !== 'kivo-cli') {
    throw new Error('manifeste inconnu')
  }
  const { version, channel, published_at, platforms } = manifest
  if (!matches(version, KIVO_VERSION_RX)) throw new Error('version invalide')
  if (typeof channel !== 'string' || typeof published_at !== 'string') throw new Error('manifeste incomplet')
  if (!isRecord(platforms)) throw new Error('plateformes absentes')
  for (const [target, artifact] of Object.entries(platforms)) {
    const refusal = refusalOf(target, artifact)
    if (refusal) throw new Error(refusal)
  }
  return manifest as unknown as ReleaseManifest
}

export function sha256(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex')
}

function unpack(gz: Uint8Array, { file, binary_size }: ReleaseArtifact): Buffer {
  try {
    // One byte more than declared, so that a file with one byte too many fails the size check instead.
    return gunzipSync(gz, { maxOutputLength: binary_size + 1 })
  } catch {
    throw new Error(`fichier ${file} illisible`)
  }
}

/** Returns the executable in these compressed bytes. Throws unless both match the manifest. */
export function verifiedBinary(artifact: ReleaseArtifact, gz: Uint8Array): Buffer {
  if (gz.length !== artifact.size || sha256(gz) !== artifact.sha256) {
    throw new Error(`empreinte du fichier ${artifact.file} invalide`)
  }
  const binary = unpack(gz, artifact)
  if (binary.length !== artifact.binary_size || sha256(binary) !== artifact.binary_sha256) {
    throw new Error(`empreinte du binaire ${artifact.file} invalide`)
  }
  return binary
}

// Versions and builds

function versionParts(version: string) {
  const [core = '', preRelease = ''] = version.split('-')
  const numbers = core.split('.').map((piece) => Number(/^\d+/.exec(piece)?.[0] ?? 0))
  return { numbers, preRelease }
}

/** Returns a number below, equal to or above 0 when the first version is older, the same or newer. */
export function compareKivoVersions(a: string, b: string): number {
  const [one, other] = [versionParts(a), versionParts(b)]
  for (const place of [0, 1, 2]) {
    const difference = (one.numbers[place] ?? 0) - (other.numbers[place] ?? 0)
    if (difference !== 0) return difference
  }
  if (one.preRelease === other.preRelease) return 0
  if (one.preRelease === '') return 1
  if (other.preRelease === '') return -1
  return one.preRelease < other.preRelease ? -1 : 1
}

/** Lists the builds that can run on this computer, the best first. A "baseline" build also runs on older processors. */
export function preferredTargets(platform: string, arch: string): readonly string[] {
  const arm = arch === 'arm64'
  if (platform === 'win32') return [...(arm ? ['windows-arm64'] : []), 'windows-x64', 'windows-x64-baseline']
  if (platform === 'darwin') return [arm ? 'darwin-arm64' : 'darwin-x64']
  if (platform === 'linux') return arm ? ['linux-arm64'] : ['linux-x64', 'linux-x64-baseline']
  return []
}
