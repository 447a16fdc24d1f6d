import { generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { type ReleaseArtifact, sha256 } from './kivoRelease.ts'

/** Releases of a small Kivo CLI, signed by the tests themselves. */

export interface Signer {
  readonly owner: string
  readonly pem: string
  readonly secret: KeyObject
}

export function newSigner(owner = 'test-signer'): Signer {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  return { owner, pem: publicKey.export({ type: 'spki', format: 'pem' }).toString().trim(), secret: privateKey }
}

/** An agent that prints its version and can do nothing else. */
export const agentScript = (version: string) => `#!/bin/sh\necho "Kivo CLI ${version}"\n`

export interface Release {
  readonly manifest: Buffer
  readonly signature: string
  /** The compressed executables by their file names. */
  readonly files: Readonly<Record<string, Buffer>>
}

/**
 * Builds a signed release. `builds` has the executable of each target, and `change` overrides their manifest entries.
 */
export function makeRelease(
  signer: Signer,
  version: string,
  builds: Readonly<Record<string, string>> = { 'linux-x64': agentScript(version) },
  { channel = 'latest', change = {} }: { channel?: string; change?: Partial<ReleaseArtifact> } = {},
): Release {
  const platforms: Record<string, ReleaseArtifact> = {}
  const files: Record<string, Buffer> = {}
  for (const [target, program] of Object.entries(builds)) {
    const binary = Buffer.from(program)
    const gz = gzipSync(binary)
    const file = `kivo-${version}-${target}.gz`
    files[file] = gz
    platforms[target] = {
      file,
      size: gz.length,
      sha256: sha256(gz),
      binary_size: binary.length,
      binary_sha256: sha256(binary),
      ...change,
    }
  }
  const published_at = '2026-01-01T00:00:00Z'
  const manifest = Buffer.from(
    `${JSON.stringify({ schema: 1, name: 'kivo-cli', version, channel, published_at, platforms })}\n`,
  )
  return { manifest, signature: `${sign(null, manifest, signer.secret).toString('base64')}\n`, files }
}

/** Writes the release into a folder, from which it can be installed. */
export function writeRelease(folder: string, { manifest, signature, files }: Release): string {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'manifest.json'), manifest)
  writeFileSync(join(folder, 'manifest.json.sig'), signature)
  for (const [file, gz] of Object.entries(files)) writeFileSync(join(folder, file), gz)
  return folder
}
