/*
 * The tests run the real download against a small HTTP server on this computer. Each case first
 * calls publish, which replaces what the server offers and empties the list of requested paths, so
 * this must come before the download it is meant for. The fetch passed in the options swaps the
 * https address for the local one, so the download still sees an https address. The last test does
 * without the server and feeds a stream by hand under a mocked clock.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { installReason } from '../../shared/texts/installReasons.ts'
import { makeRelease, newSigner, type Release } from './fixture.ts'
import { BINARY_MAX_BYTES, type DownloadOptions, downloadKivoCli, MANIFEST_MAX_BYTES } from './kivoDownload.ts'

const signer = newSigner()
const folder = mkdtempSync(join(tmpdir(), 'kivo-download-'))

/** The files of the release server by their paths. Any other path gets the status 404. */
let published = new Map<string, Buffer | string>()
/**
 * The requested paths in their order, by which a test can prove what was not asked for.
 */
let asked: string[] = []
const server = createServer(({ url = '' }, response) => {
  asked.push(url)
  const body = published.get(url)
  response.statusCode = body === undefined ? 404 : 200
  response.end(body)
})
// Port 0 lets the system choose a free port, which can be read only once the server listens.
await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
// Closing the server only stops new connections; those that fetch keeps open must be ended too, or
// they could hold up the end of the run.
after(() => {
  server.close()
  server.closeAllConnections()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * The entries of `changed` come last, so they replace a genuine file of the same path while the
 * rest of the release stays as it was signed.
 */
function publish({ manifest, signature, files }: Release, changed: Record<string, Buffer | string> = {}): void {
  const { version } = JSON.parse(manifest.toString())
  published = new Map<string, Buffer | string>([
    ['/cli/channels/latest.json', manifest],
    ['/cli/channels/latest.json.sig', signature],
    ...Object.entries(files).map(([file, gz]) => [`/cli/releases/${version}/${file}`, gz] as const),
    ...Object.entries(changed),
  ])
  asked = []
}

const host = 'https://download.test'
const local = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

function options(change: Partial<DownloadOptions> = {}): DownloadOptions {
  return {
    dlBase: `${host}/cli`,
    keys: [signer.pem],
    platform: 'linux',
    arch: 'x64',
    dir: join(folder, 'release'),
    // The address is replaced only here, after the download has checked that it begins with https.
    fetch: (url, init) => fetch(url.replace(host, local), init),
    ...change,
  }
}

test('a release is downloaded as it was signed, and only the build for this computer', async () => {
  const release = makeRelease(signer, '1.2.0', { 'windows-x64': 'x64', 'windows-arm64': 'arm', 'linux-x64': 'linux' })
  publish(release)
  const dir = join(folder, 'new', 'release')
  const file = 'kivo-1.2.0-windows-arm64.gz'
  const outcome = await downloadKivoCli(options({ dlBase: `${host}/cli//`, platform: 'win32', arch: 'arm64', dir }))
  const size = release.files[file]?.length
  assert.deepEqual(outcome, { ok: true, version: '1.2.0', target: 'windows-arm64', size })
  // The two slashes at the end of the base are gone, and neither of the other two builds was
  // requested.
  assert.deepEqual(asked, ['/cli/channels/latest.json', '/cli/channels/latest.json.sig', `/cli/releases/1.2.0/${file}`])
  assert.deepEqual(readdirSync(dir).sort(), [file, 'manifest.json', 'manifest.json.sig'])
  assert.deepEqual(readFileSync(join(dir, 'manifest.json')), release.manifest)
  assert.equal(readFileSync(join(dir, 'manifest.json.sig'), 'utf8'), release.signature)
  assert.deepEqual(readFileSync(join(dir, file)), release.files[file])
})

test('whatever is not as it must be is refused with its reason, and nothing is written', async () => {
  const release = makeRelease(signer, '1.2.0')
  const [file = '', gz = Buffer.alloc(0)] = Object.entries(release.files)[0] ?? []
  const place = `/cli/releases/1.2.0/${file}`
  const [manifestPlace, signaturePlace] = ['/cli/channels/latest.json', '/cli/channels/latest.json.sig']
  // Only the size in the manifest changes; the file itself stays small.
  const huge = (size: number) => makeRelease(signer, '1.2.0', undefined, { change: { size } })

  // The rows sit at the edges of the checks. 4097 bytes is one more than a signature may have. A
  // build without its first byte fails by length, and zeros of the right length fail by hash. A
  // manifest size of exactly BINARY_MAX_BYTES passes the limit, so the build is requested and then
  // fails because it is shorter than that.
  for (const [reason, published, changed, change] of [
    ['adresse refusée (https seulement)', release, {}, { dlBase: `${local}/cli` }],
    ['adresse refusée (https seulement)', release, {}, { dlBase: 'HTTPS://download.test/cli' }],
    ['Kivo AI a répondu 404', release, {}, { dlBase: host }],
    ['réponse trop grande', release, { [manifestPlace]: Buffer.alloc(MANIFEST_MAX_BYTES + 1) }],
    ['réponse trop grande', release, { [signaturePlace]: Buffer.alloc(4097) }],
    ['réponse trop grande', release, { [place]: Buffer.concat([gz, Buffer.from('x')]) }],
    ['empreinte du fichier téléchargé invalide', release, { [place]: gz.subarray(1) }],
    ['empreinte du fichier téléchargé invalide', release, { [place]: Buffer.alloc(gz.length) }],
    ['la signature du manifeste de Kivo CLI n’est pas valable', release, {}, { keys: [newSigner().pem] }],
    ['la signature du manifeste de Kivo CLI n’est pas valable', release, { [manifestPlace]: '{}' }],
    ['le manifeste reçu n’est pas celui du canal attendu', makeRelease(signer, '1.2.0', {}, { channel: 'next' })],
    ['version invalide', makeRelease(signer, '1.2')],
    ['Kivo CLI n’est pas publié pour cet ordinateur (linux-arm64)', release, {}, { arch: 'arm64' }],
    ['fichier de Kivo CLI trop grand', huge(BINARY_MAX_BYTES + 1)],
    ['empreinte du fichier téléchargé invalide', huge(BINARY_MAX_BYTES)],
  ] as const) {
    publish(published, changed)
    assert.deepEqual(await downloadKivoCli(options(change)), { ok: false, reason })
    // Each reason must also have an English text, so a new or reworded one needs its entry there.
    assert.notEqual(installReason('en', reason), reason)
    // Two requests are the manifest and its signature: the size is refused before the build is
    // requested.
    if (reason === 'fichier de Kivo CLI trop grand') assert.equal(asked.length, 2)
  }
  // This holds only because the first test fills another folder.
  assert.ok(!existsSync(join(folder, 'release')))
})

test('a transfer that stands still is given up, however long it went on before', async (t) => {
  // Only setTimeout is mocked, so the real setImmediate behind `turn` still lets pending reads go
  // on.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const signals: AbortSignal[] = []
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>()
  const sender = writable.getWriter()
  const outcome = downloadKivoCli(
    options({
      fetch: async (_url, { signal }) => {
        signals.push(signal)
        return new Response(readable)
      },
    }),
  )
  // Five rounds of 59 seconds make 295 seconds, far beyond the limit of 60, but each byte starts
  // the limit anew. The turn comes first so that the last byte is read before the clock moves.
  for (let minute = 0; minute < 5; minute++) {
    await turn()
    t.mock.timers.tick(59_000)
    await sender.write(Buffer.from('.'))
  }
  await turn()
  t.mock.timers.tick(60_000)
  assert.deepEqual(await outcome, { ok: false, reason: 'délai dépassé' })
  // A single signal means that the signature was never requested, and its abort shows that the
  // transfer was ended.
  assert.deepEqual(
    signals.map((signal) => signal.aborted),
    [true],
  )
})
