/** Signs the lists of releases: the application takes no update that is named in an unsigned one. */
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

/** What was given may be the secret itself, so no error repeats any of it. */
function readKey(given: string): KeyObject {
  try {
    return createPrivateKey(given.includes('PRIVATE KEY-----') ? given : readFileSync(given))
  } catch {
    throw new Error('KIVOAI_UPDATE_KEY is neither a private key in PEM form nor the path of one')
  }
}

/** The private key, given as its text or its path, and the name under which applications know it. */
export function feedSigner(given: string, keys: UpdateKeys): FeedSigner {
  const key = readKey(given)
  const known = createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64')
  const [id] = Object.entries(keys).find(([, encoded]) => encoded === known) ?? []
  if (id === undefined) throw new Error('update-keys.json lacks the public half of KIVOAI_UPDATE_KEY')
  return { id, key }
}

/** Writes the signature beside each list in a folder. Nothing may change a list afterwards. */
export function signFeed(folder: string, { id, key }: FeedSigner): void {
  for (const file of globSync('latest*.yml', { cwd: folder }).map((name) => join(folder, name))) {
    writeFileSync(`${file}.sig`, signatureLine(id, sign(null, readFileSync(file), key)))
  }
}
