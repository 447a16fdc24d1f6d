import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Plugin } from 'esbuild'
import { readReleaseKeys } from '../src/main/onboarding/kivoRelease.ts'

/** Who may sign releases of Kivo CLI, as it is compiled into the application. */
export interface KeyTable {
  readonly keys: readonly { readonly owner: string; readonly pem: string }[]
}

const FILE = 'kivo-release-keys.json'
export const releaseKeys: KeyTable = JSON.parse(readFileSync(join(import.meta.dirname, '..', FILE), 'utf8'))

/** Tests sign with keys that anybody can make; their signers are called so. */
const TEST_SIGNER = /^test-/i

/** Throws when people must not get an application with these keys. Without any it is safe: it refuses every release. */
export function checkForPeople(table: KeyTable): void {
  if (table.keys.length === 0) return
  readReleaseKeys(table)
  const signer = table.keys.find(({ owner }) => TEST_SIGNER.test(owner))
  if (signer) throw new Error(`${signer.owner} signs for tests only: no release may trust this key`)
}

/** Compiles these keys in. Others than the project's own must be recognisable as those of a test. */
export function compileKeys(table: KeyTable): Plugin {
  if (table !== releaseKeys && !table.keys.every(({ owner }) => TEST_SIGNER.test(owner))) {
    throw new Error('the signers of a test are called test-…')
  }
  return {
    name: 'release keys',
    setup(build) {
      build.onLoad({ filter: /kivo-release-keys\.json$/ }, () => ({ contents: JSON.stringify(table), loader: 'json' }))
    },
  }
}
