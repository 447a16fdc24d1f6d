/** Signs the lists of releases. The application accepts no update from an unsigned list. */
import { createPrivateKey, createPublicKey, type KeyObject, sign } from 'node:crypto'
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { UpdateKeys } from '../src/shared/updates/updateSignature.ts'

export interface FeedSigner {
  readonly id: string
  readonly key: KeyObject
}

export const signatureLine = (id: string, signature: Uint8Array) =>
  `kivoai-update-sig v1 ${id} ${Buffer.from(signature).toString('base64')}\n`

/** Reads the private key. `given` may be the key itself, so no error may contain it. */
function readKey(given: string): KeyObject {
  try {
    return createPrivateKey(given.includes('PRIVATE KEY-----') ? given : readFileSync(given))
  } catch {
    throw new Error('KIVOAI_UPDATE_KEY is neither a private key in PEM form nor the path of one')
  }
}

/** Returns the private key, from its text or its path, with the name by which applications know it. */
export function feedSigner(given: string, keys: UpdateKeys): FeedSigner {
  const key = readKey(given)
  const known = createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64')
  const [id] = Object.entries(keys).find(([, encoded]) => encoded === known) ?? []
  if (id === undefined) throw new Error('update-keys.json lacks the public half of KIVOAI_UPDATE_KEY')
  return { id, key }
}

/** Writes a signature beside each list in the folder. A list must not be changed afterwards. */
export function signFeed(folder: string, { id, key }: FeedSigner): void {
  for (const file of globSync('latest*.yml', { cwd: folder }).map((name) => join(folder, name))) {
    writeFileSync(`${file}.sig`, signatureLine(id, sign(null, readFileSync(file), key)))
  }
}
