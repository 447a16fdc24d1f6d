/*
 * The code fetches the manifest of one release channel, its signature and then the one build that
 * suits this computer, and writes the three into a folder. Each step relies on the one before: the
 * signature vouches for the manifest, and the manifest gives the size and hash that the build must
 * have. All requests go through `get`, which limits their size and their idle time. Failures
 * inside are thrown as errors, and the exported function turns them into an outcome with a reason.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../../shared/core/messageOf.ts'
import { parseManifest, preferredTargets, sha256, verifyManifestSignature } from './kivoRelease.ts'

/** Requests an address without any cache. */
type Fetcher = (url: string, init: { signal: AbortSignal }) => Promise<Response>

export interface DownloadOptions {
  /** The release server's address. */
  readonly dlBase: string
  readonly keys: readonly string[]
  /**
   * Platform and architecture have Node's names, such as `win32` and `arm64`, which lead to the
   * target `windows-arm64`.
   */
  readonly platform: string
  readonly arch: string
  /** The release folder to fill. */
  readonly dir: string
  readonly fetch: Fetcher
}

export type DownloadOutcome =
  | { readonly ok: true; readonly version: string; readonly target: string; readonly size: number }
  | { readonly ok: false; readonly reason: string }

/**
 * The addresses below spell out the same channel, so both must change together.
 */
const KIVO_DOWNLOAD_CHANNEL = 'latest'
export const MANIFEST_MAX_BYTES = 262_144
const SIGNATURE_MAX_BYTES = 4096
/**
 * 400 MiB, compared with the size of the compressed file.
 */
export const BINARY_MAX_BYTES = 419_430_400
/** How long a transfer may stand still before it fails, so that the person doesn't wait for ever. */
const IDLE_LIMIT_MS = 60_000

/**
 * Counts the bytes that really arrive instead of relying on a declared length. A response without
 * a body gives an empty buffer.
 */
async function readBody({ body }: Response, max: number, alive: () => void): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  const reader = body?.getReader()
  for (let part = await reader?.read(); part?.value; part = await reader?.read()) {
    alive()
    size += part.value.length
    if (size > max) throw new Error('réponse trop grande')
    chunks.push(part.value)
  }
  return Buffer.concat(chunks)
}

/** Returns the body of one response, which may have at most `max` bytes. */
async function get(fetcher: Fetcher, url: string, max: number): Promise<Buffer> {
  if (!url.startsWith('https://')) throw new Error('adresse refusée (https seulement)')
  // This promise can only fail, so it never wins the race with a result.
  const { promise: standstill, reject } = Promise.withResolvers<never>()
  // The limit starts before the request, so it also covers the wait for the first answer.
  const limit = setTimeout(() => reject(new Error('délai dépassé')), IDLE_LIMIT_MS)
  const transfer = new AbortController()
  const load = async () => {
    const response = await fetcher(url, { signal: transfer.signal })
    if (!response.ok) throw new Error(`Kivo AI a répondu ${response.status}`)
    // Each chunk restarts the limit, so a slow but steady transfer may take longer than a minute
    // in all.
    return readBody(response, max, () => limit.refresh())
  }
  try {
    // The `await` is needed: without it, the cleanup below would abort the transfer as soon as it
    // had begun.
    return await Promise.race([load(), standstill])
  } finally {
    clearTimeout(limit)
    // After a timeout or an error, the rest of the response is not needed.
    transfer.abort()
  }
}

async function download({ dlBase, keys, platform, arch, dir, fetch }: DownloadOptions): Promise<DownloadOutcome> {
  const base = dlBase.replace(/\/+$/, '')
  const manifestBytes = await get(fetch, `${base}/channels/latest.json`, MANIFEST_MAX_BYTES)
  const signature = (await get(fetch, `${base}/channels/latest.json.sig`, SIGNATURE_MAX_BYTES)).toString()
  // The signature is checked over the bytes as received, before anything in them is parsed or
  // used.
  if (!verifyManifestSignature(manifestBytes, signature, keys)) {
    throw new Error('la signature du manifeste de Kivo CLI n’est pas valable')
  }
  const { version, channel, platforms } = parseManifest(manifestBytes)
  // A manifest of another channel can be validly signed too, so the signature alone is not enough.
  if (channel !== KIVO_DOWNLOAD_CHANNEL) throw new Error('le manifeste reçu n’est pas celui du canal attendu')

  // The targets come in order of preference, and the first one that the release contains is taken.
  const target = preferredTargets(platform, arch).find((name) => platforms[name])
  const artifact = target && platforms[target]
  if (!artifact) throw new Error(`Kivo CLI n’est pas publié pour cet ordinateur (${platform}-${arch})`)
  const { file, size } = artifact
  if (size > BINARY_MAX_BYTES) throw new Error('fichier de Kivo CLI trop grand')
  // The signed size is also the most that is read. Encoding keeps a slash in either name from
  // changing the path.
  const gz = await get(fetch, `${base}/releases/${encodeURIComponent(version)}/${encodeURIComponent(file)}`, size)
  // `get` has already refused a longer file, so the length check catches a shorter one.
  if (gz.length !== size || sha256(gz) !== artifact.sha256) {
    throw new Error('empreinte du fichier téléchargé invalide')
  }

  mkdirSync(dir, { recursive: true })
  // The manifest is stored byte for byte, since its signature would not fit a reformatted copy.
  writeFileSync(join(dir, 'manifest.json'), manifestBytes)
  writeFileSync(join(dir, 'manifest.json.sig'), signature)
  writeFileSync(join(dir, file), gz)
  return { ok: true, version, target, size }
}

/** Downloads the newest release for this computer into a release folder. Writes nothing before it is verified. */
export async function downloadKivoCli(options: DownloadOptions): Promise<DownloadOutcome> {
  try {
    // Without the `await`, a failure would pass by the catch and reach the caller as a rejection.
    return await download(options)
  } catch (error) {
    return { ok: false, reason: messageOf(error) }
  }
}
