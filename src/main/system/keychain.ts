import { safeStorage } from 'electron'

/** Stores without real protection: any program that can read the files can decrypt the secret. */
const NO_KEYCHAIN = ['basic_text', 'unknown']

/** Encrypts texts with the help of the system's own store for secrets. */
export const keychainVault = {
  async available(): Promise<boolean> {
    try {
      if (!(await safeStorage.isAsyncEncryptionAvailable())) return false
      return process.platform !== 'linux' || !NO_KEYCHAIN.includes(safeStorage.getSelectedStorageBackend())
    } catch {
      return false
    }
  },
  encrypt: (text: string): Promise<Uint8Array> => safeStorage.encryptStringAsync(text),
  decrypt: async (bytes: Uint8Array) => (await safeStorage.decryptStringAsync(Buffer.from(bytes))).result,
}
