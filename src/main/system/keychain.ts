import { safeStorage } from 'electron'

/** Stores that only hide a text from a glance: whoever has the files has the secret. */
const NO_KEYCHAIN = ['basic_text', 'unknown']

/** The system's own store for secrets. */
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
