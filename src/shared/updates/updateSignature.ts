// biome-ignore-all lint/correctness/noNodejsModules: verifies signatures for the main process; no page bundles it.
import { createPublicKey, verify } from 'node:crypto'

/** The public Ed25519 keys that may sign releases, by key id. Each is the base64 text of its DER form. */
export type UpdateKeys = Readonly<Record<string, string>>

export type SignatureProblem = 'no_keys' | 'missing' | 'malformed' | 'unknown_key' | 'bad_signature'
type SignatureCheck =
  { readonly ok: true; readonly keyId: string } | { readonly ok: false; readonly reason: SignatureProblem }

const MAX_LINE = 512
const LINE = /^kivoai-update-sig v1 ([a-z0-9][a-z0-9-]{0,31}) ([A-Za-z0-9+/]{86}==)$/
const SIGNATURE_BYTES = 64

/** Parses the signature line that is published with a list of releases. */
export function parseSignature(text: unknown): { keyId: string; signature: Buffer } | undefined {
  if (typeof text !== 'string' || text.length > MAX_LINE) return undefined
  const [, keyId, encoded] = LINE.exec(text.trim()) ?? []
  if (keyId === undefined || encoded === undefined) return undefined
  const signature = Buffer.from(encoded, 'base64')
  return signature.length === SIGNATURE_BYTES ? { keyId, signature } : undefined
}

/** Checks that one of these keys signed exactly this list of releases. Never throws. */
export function checkUpdateSignature(
  channel: string | Uint8Array,
  sigText: string | null | undefined,
  keys: UpdateKeys,
): SignatureCheck {
  const refused = (reason: SignatureProblem) => ({ ok: false, reason }) as const
  if (Object.keys(keys).length === 0) return refused('no_keys')
  if (!sigText) return refused('missing')
  const parsed = parseSignature(sigText)
  if (!parsed) return refused('malformed')
  const { keyId, signature } = parsed
  const encoded = Object.hasOwn(keys, keyId) ? keys[keyId] : undefined
  if (encoded === undefined) return refused('unknown_key')
  try {
    const key = createPublicKey({ key: Buffer.from(encoded, 'base64'), format: 'der', type: 'spki' })
    if (key.asymmetricKeyType !== 'ed25519') return refused('unknown_key')
    const data = typeof channel === 'string' ? Buffer.from(channel, 'utf8') : channel
    return verify(null, data, key, signature) ? { ok: true, keyId } : refused('bad_signature')
  } catch {
    return refused('bad_signature')
  }
}
