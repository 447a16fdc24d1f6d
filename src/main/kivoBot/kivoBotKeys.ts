import { createHash, createPrivateKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import { isRecord } from '../../shared/core/json.ts'
import { log } from '../core/log.ts'
import { writeWhole } from '../core/wholeFile.ts'
import type { keychainVault } from '../system/keychain.ts'
import type { NodeOffer } from './nodeMessages.ts'

/** Returns the digest of an offer. It must cover exactly the same bytes as the service's. */
export function offerHash({
  offerId,
  workspaceId,
  origin,
  mode,
  expiresAt,
  title,
  prompt,
}: Omit<NodeOffer, 'sha256' | 'account'>) {
  // As a plain number, a very large value would be written with an exponent.
  const expires = BigInt(Math.trunc(expiresAt)).toString()
  const sized = (text: string) => `${Buffer.byteLength(text)}:${text}`
  const lines = [offerId, workspaceId, origin, mode, expires, sized(title), sized(prompt)]
  return createHash('sha256')
    .update(`kivobot-offer|v2|${lines.join('\n')}`)
    .digest('hex')
}

export function accountHash(userId: string): string {
  return createHash('sha256').update(`kivobot-account|${userId}`).digest('hex')
}

/** This computer's identity at the service. */
export interface LinkedNode {
  readonly nodeId: string
  readonly name: string
  /** The site that this computer was paired with. The identity counts only there. */
  readonly origin: string
  readonly publicKey: string
}

/** A new key pair that is not saved yet. */
interface PendingKey {
  readonly publicKey: string
  /** Returns the private key in the clear, so the caller must encrypt it at once. */
  exportPrivate(): string
}

const RAW_KEY_BYTES = 32

/** Saves this computer's key, with its private half encrypted by the system. Without encryption, nothing is saved. */
export class NodeKeyStore {
  readonly #file: string
  readonly #vault: typeof keychainVault

  constructor(file: string, vault: typeof keychainVault) {
    this.#file = file
    this.#vault = vault
  }

  available(): Promise<boolean> {
    return this.#vault.available()
  }

  generate(): PendingKey {
    const { publicKey, privateKey } = generateKeyPairSync('ed25519')
    const raw = publicKey.export({ type: 'spki', format: 'der' }).subarray(-RAW_KEY_BYTES)
    return {
      publicKey: raw.toString('base64'),
      exportPrivate: () => privateKey.export({ type: 'pkcs8', format: 'der' }).toString('base64'),
    }
  }

  async save(pending: PendingKey, { nodeId, name, origin }: Omit<LinkedNode, 'publicKey'>): Promise<void> {
    if (!(await this.available())) throw new Error('keychain_unavailable')
    const privateEnc = Buffer.from(await this.#vault.encrypt(pending.exportPrivate())).toString('base64')
    // A temporary file that a killed process left behind would give its permissions to the new content for a moment.
    rmSync(`${this.#file}.tmp`, { force: true })
    const record = { v: 1, nodeId, name, origin, publicKey: pending.publicKey, privateEnc }
    writeWhole(this.#file, JSON.stringify(record), { mode: 0o600 })
  }

  #read(): (LinkedNode & { privateEnc: string }) | undefined {
    try {
      const record: unknown = JSON.parse(readFileSync(this.#file, 'utf8'))
      if (!isRecord(record) || record.v !== 1) return undefined
      const { nodeId, name, origin, publicKey, privateEnc } = record
      if (typeof nodeId !== 'string' || typeof publicKey !== 'string' || typeof privateEnc !== 'string')
        return undefined
      const textOr = (value: unknown) => (typeof value === 'string' ? value : '')
      return { nodeId, name: textOr(name), origin: textOr(origin), publicKey, privateEnc }
    } catch {
      return undefined
    }
  }

  load(): LinkedNode | undefined {
    const record = this.#read()
    if (!record) return undefined
    const { privateEnc: _, ...node } = record
    return node
  }

  /** Returns the signature of a text, or nothing when the key can't be read. */
  async sign(text: string): Promise<string | undefined> {
    const record = this.#read()
    if (!record || !(await this.available())) return undefined
    try {
      return sign(null, Buffer.from(text), await this.#privateKey(record.privateEnc)).toString('base64')
    } catch {
      log.warn('PC relié : la clé n’a pas pu être lue')
      return undefined
    }
  }

  async #privateKey(privateEnc: string): Promise<KeyObject> {
    const encoded = await this.#vault.decrypt(Buffer.from(privateEnc, 'base64'))
    return createPrivateKey({ key: Buffer.from(encoded, 'base64'), format: 'der', type: 'pkcs8' })
  }

  clear(): void {
    try {
      rmSync(this.#file, { force: true })
    } catch (error) {
      log.warn('PC relié : la clé n’a pas pu être effacée', error)
    }
  }
}
