/*
 * Drives the real updaters of `electron-updater` against a small HTTP server on this computer,
 * with Node's requests in place of Electron's. `startFeed` builds a new folder, server, library
 * and `Updater` at each call, and returns the records that a test changes or reads while the
 * updater runs. A test usually calls `start`, which loads the library, then `check`, waits with
 * `downloaded`, and ends with `quit` or `install`. The last test needs no server, because it
 * passes signature lines straight to `checkUpdateSignature`. The key pair and the package are
 * shared by the whole run.
 */
import assert from 'node:assert/strict'
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { chmodSync, existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { createServer, type RequestOptions, request } from 'node:http'
import { createRequire } from 'node:module'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { checkUpdateSignature } from '../../shared/updates/updateSignature.ts'
import { newFolder } from '../core/testFolder.ts'
import { Updater, type UpdaterDeps } from './updater.ts'

const require = createRequire(import.meta.url)
const { HttpExecutor } = require('builder-util-runtime')
const { AppImageUpdater } = require('electron-updater/out/AppImageUpdater.js')
const { NsisUpdater } = require('electron-updater/out/NsisUpdater.js')

/** The requests of `electron-updater`, sent by Node instead of Electron. */
class NodeExecutor extends HttpExecutor {
  createRequest(options: RequestOptions, callback: (response: unknown) => void) {
    return request(options, callback)
  }
  async download(url: URL, file: string, options: { cancellationToken: { createPromise(run: unknown): unknown } }) {
    // The token's promise lets a cancelled download reject. `doDownload` is the library's own, so
    // its digest check really runs here. The final 0 is the number of redirects followed so far.
    return options.cancellationToken.createPromise(
      (resolve: (file: string) => void, reject: unknown, onCancel: unknown) =>
        (this as unknown as { doDownload(...all: unknown[]): void }).doDownload(
          { hostname: url.hostname, port: url.port, path: url.pathname, protocol: url.protocol },
          {
            destination: file,
            options,
            onCancel,
            responseHandler: null,
            callback: (error: Error | null) => (error ? (reject as (e: Error) => void)(error) : resolve(file)),
          },
          0,
        ),
    )
  }
}

const { publicKey, privateKey } = generateKeyPairSync('ed25519')
/**
 * Public keys travel as base64 of their DER form, which is what `KEYS` holds under each key id.
 */
const encode = (key: KeyObject) => key.export({ type: 'spki', format: 'der' }).toString('base64')
const KEYS = { 'test-1': encode(publicKey) }
/**
 * Ed25519 takes no separate hash, hence the `null`. Its 64 bytes become 88 base64 characters that
 * end in `==`, which the last test relies on.
 */
const sigLine = (text: string, key = privateKey, id = 'test-1') =>
  `kivoai-update-sig v1 ${id} ${sign(null, Buffer.from(text), key).toString('base64')}\n`

/** As an installer it writes down what it was started with. */
const PACKAGE = Buffer.from('#!/bin/sh\necho "$@" > "$0.started"\n')

/** Starts a feed on this computer, and version 1.0.0 of the application, which uses it. */
async function startFeed(
  t: TestContext,
  version: string,
  change: Partial<UpdaterDeps> = {},
  Library = AppImageUpdater,
) {
  const channel = [
    `version: ${version}`,
    'files:',
    '  - url: Kivo.AppImage',
    `    sha512: ${createHash('sha512').update(PACKAGE).digest('base64')}`,
    `    size: ${PACKAGE.length}`,
    'path: Kivo.AppImage',
    '',
  ].join('\n')
  // The server looks in here at each request, so a test can replace or remove an entry after the
  // start. An undefined entry gives a 404.
  const files: Record<string, string | Buffer | undefined> = {
    '/latest-linux.yml': channel,
    '/latest-linux.yml.sig': sigLine(channel),
    '/Kivo.AppImage': PACKAGE,
  }
  const asked: string[] = []
  const silent = new Set<string>()
  const server = createServer(({ url = '' }, response) => {
    // The library may add a query against caches. Without it, the path matches the keys of
    // `files`.
    const path = url.replace(/\?.*/, '')
    asked.push(path)
    const content = files[path]
    // Tested before the content, so that a silent path gets neither a 404 nor an end, and its
    // connection stays open.
    if (silent.has(path)) {
      // A silent list sends nothing at all. A silent package stops after three bytes.
      if (content instanceof Buffer)
        response.writeHead(200, { 'Content-Length': content.length }).write(content.subarray(0, 3))
    } else if (content === undefined) response.writeHead(404).end()
    else response.end(content)
  })
  server.listen(0, '127.0.0.1')
  // The server has its port, chosen by the system because of the 0, only once it listens. The
  // feed's address below needs it.
  await once(server, 'listening')
  t.after(() => {
    server.close()
    // `close` alone would wait for the connections that silent paths leave open.
    server.closeAllConnections()
  })

  const folder = newFolder('update')
  const image = join(folder, 'Kivo.AppImage')
  writeFileSync(image, 'l’ancienne version')
  // The library's AppImage updater is inactive without this variable. It belongs to the whole
  // process, so each call overwrites the image of the one before.
  process.env.APPIMAGE = image
  writeFileSync(join(folder, 'app-update.yml'), 'updaterCacheDirName: kivo\n')
  const atEnd: ((code: number) => void)[] = []
  // This second argument stands for the Electron application. Its paths keep the configuration and
  // the downloads inside the test's folder.
  const library = new Library(null, {
    version: '1.0.0',
    name: 'kivo',
    isPackaged: true,
    appUpdateConfigPath: join(folder, 'app-update.yml'),
    userDataPath: folder,
    baseCachePath: folder,
    whenReady: () => Promise.resolve(),
    // Does nothing, so that an installation can't end the test process.
    quit: () => {},
    relaunch: () => {},
    // The library adds its handler after a download. The `quit` helper runs it later, as the end
    // of the application would.
    onQuit: (handler: (code: number) => void) => atEnd.push(handler),
  })
  // Must come before `start`, because `limitSilence` changes the executor that the library has at
  // that moment.
  library.httpExecutor = new NodeExecutor()
  const ready: string[] = []
  const told = { failed: 0, again: 0 }
  const updater = new Updater({
    supported: true,
    isMac: false,
    keys: KEYS,
    feedUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    intervalMs: 1_000_000,
    // Together the three modules hold every member of `FeedParts`. Nothing listens to `system`
    // here, because `isMac` is false.
    load: () => ({
      library,
      parts: {
        ...require('electron-updater/out/providers/GenericProvider.js'),
        ...require('electron-updater/out/providers/Provider.js'),
        ...require('electron-updater/out/util.js'),
      },
      system: new EventEmitter(),
    }),
    onReady: (found) => ready.push(found),
    onFailed: () => {
      told.failed += 1
    },
    isWindows: false,
    lifecycle: {
      nextStart: undefined,
      startAgain: () => {
        told.again += 1
      },
    },
    image,
    silentMs: 60_000,
    ...change,
  })
  const downloaded = async () => {
    // Gives up after 600 looks of 50 ms, about 30 seconds, and then returns undefined.
    for (let look = 0; ready.length === 0 && look < 600; look++) await wait(50)
    return ready[0]
  }
  const quit = () => {
    for (const handler of atEnd) handler(0)
  }
  return { updater, library, files, asked, silent, image, told, downloaded, quit }
}

test('a newer version is fetched whole, once, and is there after the end', async (t) => {
  const { updater, asked, image, downloaded, quit } = await startFeed(t, '1.1.0')
  updater.start()
  assert.deepEqual(await updater.check(), { result: 'available', version: '1.1.0', comes: true })
  assert.equal(await downloaded(), '1.1.0')
  assert.deepEqual(await updater.status(), { status: 'ready', version: '1.1.0' })
  // The path of the signature ends in `.sig`, so this counts the list alone. `status` answers from
  // the version that is already ready.
  assert.equal(asked.filter((path) => path.endsWith('.yml')).length, 1, 'what is ready is not asked for again')
  await wait(50)
  quit()
  assert.deepEqual(readFileSync(image), PACKAGE)
})

test('turned off, an update comes when the person asks and installs when they say so, or once it is on again', async (t) => {
  const { updater, asked, image, downloaded, quit } = await startFeed(t, '1.1.0')
  // No library is loaded yet. The choice is kept and handed to the library by `start`.
  updater.setEnabled(false)
  updater.start()
  // `status` checks without the person's request, so with updates off the version is found but not
  // downloaded.
  assert.deepEqual(await updater.status(), { status: 'available', version: '1.1.0' })
  assert.ok(!asked.includes('/Kivo.AppImage'))
  assert.deepEqual(await updater.check(true), { result: 'available', version: '1.1.0', comes: true })
  await downloaded()
  // The version is announced before the download's promise settles. Only after that does `Updater`
  // switch off the installation at quit, which it had kept on for the download.
  await wait(50)
  assert.equal(updater.installsOnQuit, false)
  quit()
  assert.notDeepEqual(readFileSync(image), PACKAGE)
  // This works because the library added its quit handler while the download still held that
  // setting on. Otherwise the second `quit` would install nothing.
  updater.setEnabled(true)
  quit()
  assert.deepEqual(readFileSync(image), PACKAGE)
})

test('nothing is taken that we did not sign, or that is not newer', async (t) => {
  // The added space changes nothing in the list's meaning, but the signature covers the exact
  // text. The other key signs under the known id `test-1`, so the id alone proves nothing.
  const cases: [string, (files: Record<string, string | Buffer | undefined>) => void][] = [
    ['one byte of the list', (files) => (files['/latest-linux.yml'] = `${files['/latest-linux.yml']} `)],
    ['no signature', (files) => (files['/latest-linux.yml.sig'] = undefined)],
    [
      'another key',
      (files) => {
        const other = generateKeyPairSync('ed25519').privateKey
        files['/latest-linux.yml.sig'] = sigLine(String(files['/latest-linux.yml']), other)
      },
    ],
  ]
  for (const [name, change] of cases) {
    const { updater, files, asked } = await startFeed(t, '1.1.0')
    change(files)
    updater.start()
    assert.deepEqual(await updater.check(), { result: 'error' }, name)
    assert.ok(!asked.includes('/Kivo.AppImage'), name)
  }

  const { updater, files, downloaded } = await startFeed(t, '1.1.0')
  // The list and its signature stay valid. The package's digest no longer matches the signed one,
  // so the library refuses the download.
  files['/Kivo.AppImage'] = Buffer.from('la mauvaise version')
  updater.start()
  await updater.check()
  // `downloaded` would look for 30 seconds, so one second without a version counts as refused.
  assert.equal(await Promise.race([downloaded(), wait(1000)]), undefined, 'another package than the signed list names')
  files['/Kivo.AppImage'] = PACKAGE
  await updater.check()
  assert.equal(await downloaded(), '1.1.0', 'the next check fetches it whole')

  // The application is 1.0.0, so one list names the same version and the other an older one.
  for (const version of ['1.0.0', '0.9.0']) {
    const old = await startFeed(t, version)
    old.updater.start()
    assert.deepEqual(await old.updater.check(), { result: 'none' }, version)
  }
  // Without keys, `start` returns before it loads the library, and `check` has nothing to ask.
  const off = await startFeed(t, '1.1.0', { keys: {} })
  off.updater.start()
  assert.deepEqual(await off.updater.check(), { result: 'disabled' })
})

test('a server that falls silent ends one check, and who was promised a version hears that it does not come', async (t) => {
  const { updater, silent, told, downloaded } = await startFeed(t, '1.1.0', { silentMs: 1000 })
  updater.start()
  silent.add('/latest-linux.yml')
  assert.deepEqual(await updater.check(), { result: 'error' })
  silent.clear()
  silent.add('/Kivo.AppImage')
  const found = { result: 'available', version: '1.1.0', comes: true }
  assert.deepEqual(await updater.check(), found)
  // Longer than the 1000 ms of silence allowed after the three bytes, so the download has failed
  // by now. It began without the person's request, so `onFailed` isn't called.
  await wait(1500)
  assert.equal(told.failed, 0, 'nobody waits for it')
  // Two requests at once still give one message: the first download to end clears the promise, and
  // the second finds none.
  await Promise.all([updater.check(true), updater.check(true)])
  for (let look = 0; told.failed === 0 && look < 200; look++) await wait(50)
  // Leaves time for a second, wrong message to arrive before the count.
  await wait(100)
  assert.equal(told.failed, 1)
  silent.clear()
  await updater.check(true)
  assert.equal(await downloaded(), '1.1.0')
  assert.equal(told.failed, 1)
})

test('an update that cannot take its place is told, changes nothing, and can be tried again', async (t) => {
  const { updater, image, told, downloaded } = await startFeed(t, '1.1.0')
  updater.start()
  await updater.check()
  await downloaded()
  await wait(50)
  const moved = `${image}.moved`
  // With the image gone, `statSync` throws inside `doInstall`, before anything is written or
  // started again.
  renameSync(image, moved)
  updater.install()
  updater.install()
  // One failure for each call, which shows that the first attempt doesn't block the second.
  assert.deepEqual(told, { failed: 2, again: 0 })
  assert.equal(existsSync(image), false)
  assert.equal(readFileSync(moved, 'utf8'), 'l’ancienne version')
})

test('on Windows an update waits while the application starts again, because its installer would end that start', async (t) => {
  const quits = async (nextStart: readonly string[] | undefined) => {
    const lifecycle = { nextStart, startAgain: () => {} }
    // Without an image, `doInstall` stays the library's own, and `spareNextStart` wraps it.
    const windows = { image: undefined, isWindows: true, lifecycle }
    const { updater, library, downloaded, quit } = await startFeed(t, '1.1.0', windows, NsisUpdater)
    updater.start()
    await updater.check()
    await downloaded()
    await wait(50)
    // The package is a shell script here and must be executable for the library to start it.
    chmodSync(library.installerPath, 0o755)
    quit()
    return `${library.installerPath}.started`
  }
  // An empty list still means that a start follows, because only undefined means none.
  const waiting = await quits([])
  const installed = await quits(undefined)
  for (let look = 0; !existsSync(installed) && look < 600; look++) await wait(50)
  assert.match(readFileSync(installed, 'utf8'), /--updated/)
  // Checked last: this installer would have had at least as long as the other one to leave its
  // file.
  assert.equal(existsSync(waiting), false)
})

test('a signature line is one line of exactly one form', () => {
  const text = 'version: 1\n'
  const line = sigLine(text)
  const reason = (sig: string | null, keys: Record<string, string> = KEYS, channel = text) => {
    const check = checkUpdateSignature(channel, sig, keys)
    return check.ok ? check.keyId : check.reason
  }
  // Line breaks around the line are accepted, a second space inside it or 512 after it are not.
  // `constructor` exists on every plain object, so a careless lookup would find a value for it.
  const cases: [string | null, string][] = [
    [`\n${line}\n`, 'test-1'],
    [null, 'missing'],
    [line.replace('v1 ', 'v1  '), 'malformed'],
    [line.replace('test-1', 'Test-1'), 'malformed'],
    [line.replace('==', ''), 'malformed'],
    [`${line}${' '.repeat(512)}`, 'malformed'],
    [line.replace('test-1', 'k2'), 'unknown_key'],
    [line.replace('test-1', 'constructor'), 'unknown_key'],
  ]
  for (const [sig, expected] of cases) assert.equal(reason(sig), expected, JSON.stringify(sig))
  assert.equal(reason(line, {}), 'no_keys')
  // The signature was made over `\n`, so a changed line ending is enough to break it.
  assert.equal(reason(line, KEYS, 'version: 1\r\n'), 'bad_signature')
  // A key of another kind counts as unknown, even under the right id.
  const rsa = generateKeyPairSync('rsa', { modulusLength: 1024 }).publicKey
  assert.equal(reason(line, { 'test-1': encode(rsa) }), 'unknown_key')
})
