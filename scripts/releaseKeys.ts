import { createPublicKey } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Plugin } from 'esbuild'
import { readReleaseKeys } from '../src/main/onboarding/kivoRelease.ts'
import { parseSignature, type UpdateKeys } from '../src/shared/updates/updateSignature.ts'
import { signatureLine } from './updateFeed.ts'

/** The keys that are compiled into the application. They may sign what people install. */
export interface KeyTables {
  readonly kivoCli: { readonly keys: readonly { readonly owner: string; readonly pem: string }[] }
  readonly updates: { readonly keys: UpdateKeys }
}

const FILES: Readonly<Record<keyof KeyTables, string>> = {
  kivoCli: 'kivo-release-keys.json',
  updates: 'update-keys.json',
}

const read = (table: keyof KeyTables) => JSON.parse(readFileSync(join(import.meta.dirname, '..', FILES[table]), 'utf8'))
export const releaseKeys: KeyTables = { kivoCli: read('kivoCli'), updates: read('updates') }

const signersOf = ({ kivoCli, updates }: Partial<KeyTables>) => [
  ...(kivoCli?.keys.map(({ owner }) => owner) ?? []),
  ...Object.keys(updates?.keys ?? {}),
]

/** The names of keys for tests. Everyone can make such a key. */
const TEST_SIGNER = /^test-/i

/** Returns true when the application can accept a signature with this key. */
function isUpdateKey(id: string, encoded: string): boolean {
  if (parseSignature(signatureLine(id, Buffer.alloc(64)))?.keyId !== id) return false
  try {
    const key = createPublicKey({ key: Buffer.from(encoded, 'base64'), format: 'der', type: 'spki' })
    return key.asymmetricKeyType === 'ed25519'
  } catch {
    return false
  }
}

/** Throws if people must not get an application with these keys. Without any keys, it refuses every release. */
export function checkForPeople(tables: KeyTables): void {
  const { kivoCli, updates } = tables
  if (kivoCli.keys.length > 0) readReleaseKeys(kivoCli)
  const unusable = Object.entries(updates.keys).find(([id, key]) => !isUpdateKey(id, key))
  if (unusable)
    throw new Error(`${FILES.updates}: ${unusable[0]} is no public Ed25519 key that updates can be signed for`)
  const signer = signersOf(tables).find((name) => TEST_SIGNER.test(name))
  if (signer) throw new Error(`${signer} signs for tests only: no release may trust this key`)
}

/**
 * Compiles these keys into the application, and the project's own keys for the other tables. All keys but the project's
 * own must have the names of test keys.
 */
export function compileKeys(tables: Partial<KeyTables>): Plugin {
  if (tables !== releaseKeys && !signersOf(tables).every((name) => TEST_SIGNER.test(name))) {
    throw new Error('the signers of a test are called test-…')
  }
  const compiled = { ...releaseKeys, ...tables }
  const contents = new Map(
    Object.entries(FILES).map(([table, file]) => [file, JSON.stringify(compiled[table as keyof KeyTables])]),
  )
  return {
    name: 'release keys',
    setup(build) {
      build.onLoad({ filter: /-keys\.json$/ }, ({ path }) => {
        const table = contents.get(basename(path))
        return table === undefined ? undefined : { contents: table, loader: 'json' }
      })
    },
  }
}
