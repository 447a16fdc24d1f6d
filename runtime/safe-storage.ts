/*
 * Encrypts strings with AES-256-GCM under a key kept in a file next to the user data folder.
 * Encryption and decryption both read that key, and the first read creates it. The encrypted
 * buffer carries its own nonce and tag, so only the key is needed to open it again.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { SafeStorage } from 'electron'
import { app } from './app.ts'
import { refused } from './desk/surroundings.ts'

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Returns the key that replaces the person's keychain. It is stored in an owner-only file. */
function keychain(): Buffer {
  const file = join(dirname(app.getPath('userData')), 'electron-runtime', 'keychain')
  try {
    return readFileSync(file)
  } catch {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    // `wx` refuses to overwrite: if the read failed although the file exists, this throws and the
    // old key survives.
    writeFileSync(file, randomBytes(KEY_BYTES), { mode: 0o600, flag: 'wx' })
    return readFileSync(file)
  }
}

const isThere = () => app.isReady() && !refused.has('keychain')

export const safeStorage = {
  isAsyncEncryptionAvailable: async () => isThere(),
  getSelectedStorageBackend: () => (isThere() ? 'gnome_libsecret' : 'basic_text'),
  async encryptStringAsync(text: string): Promise<Buffer> {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv(CIPHER, keychain(), nonce)
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    // The order is nonce, tag, ciphertext: 'é' has 2 bytes, which makes 12 + 16 + 2 = 30.
    return Buffer.concat([nonce, cipher.getAuthTag(), encrypted])
  },
  async decryptStringAsync(encrypted: Buffer) {
    const decipher = createDecipheriv(CIPHER, keychain(), encrypted.subarray(0, NONCE_BYTES))
    decipher.setAuthTag(encrypted.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
    // `final` throws when the tag does not match, so altered data or another key rejects the
    // promise.
    const text = Buffer.concat([decipher.update(encrypted.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()])
    return { result: text.toString('utf8'), shouldReEncrypt: false }
  },
} satisfies Partial<SafeStorage>
