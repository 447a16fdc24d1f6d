import type { UpdateInfo } from 'electron-updater'
import type { GenericProvider } from 'electron-updater/out/providers/GenericProvider.js'
import { checkUpdateSignature, type SignatureProblem, type UpdateKeys } from '../../shared/updates/updateSignature.ts'

/** The parts of `electron-updater` from which its own feed is built. */
export interface FeedParts {
  readonly GenericProvider: typeof GenericProvider
  parseUpdateInfo(text: string | null, file: string, url: URL): UpdateInfo
  getChannelFilename(channel: string): string
  newUrlFromBase(path: string, base: URL, avoidsCache?: boolean): URL
}

class UpdateSignatureError extends Error {
  readonly code = 'ERR_UPDATER_SIGNATURE'
  readonly reason: SignatureProblem

  constructor(reason: SignatureProblem) {
    super(`Mise à jour refusée : signature ${reason}`)
    this.reason = reason
  }
}

/** The members that the feed of `electron-updater` keeps private. */
interface Feed {
  readonly baseUrl: URL
  readonly channel: string
  readonly updater: { readonly isAddNoCacheQuery: boolean }
  httpRequest(url: URL): Promise<string | null>
}

/**
 * Returns a feed that accepts a list of releases only with our signature beside it. The list holds the digest of each
 * package, so the signature also covers what is installed.
 */
export function makeSignedProvider(
  parts: FeedParts,
  keys: UpdateKeys,
  onChecked: (ok: boolean, detail: string) => void,
): typeof GenericProvider {
  return class SignedProvider extends parts.GenericProvider {
    override async getLatestVersion(): Promise<UpdateInfo> {
      const feed = this as unknown as Feed
      const file = parts.getChannelFilename(feed.channel)
      const addressOf = (name: string) => parts.newUrlFromBase(name, feed.baseUrl, feed.updater.isAddNoCacheQuery)
      const url = addressOf(file)
      const channel = await feed.httpRequest(url)
      const signature = await feed.httpRequest(addressOf(`${file}.sig`)).catch(() => null)
      const check = checkUpdateSignature(channel ?? '', signature, keys)
      if (!check.ok) {
        onChecked(false, check.reason)
        throw new UpdateSignatureError(check.reason)
      }
      onChecked(true, check.keyId)
      return parts.parseUpdateInfo(channel, file, url)
    }
  }
}
