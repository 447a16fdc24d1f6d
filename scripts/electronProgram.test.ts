/*
 * Runs `electronProgram` against a throwaway copy of the package and a local server, following one
 * folder through three states: not installed, installed, and broken with no download possible.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { copyFileSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { strToU8, zipSync } from 'fflate'
import electron from '../node_modules/electron/package.json' with { type: 'json' }
import { newFolder } from '../src/main/core/testFolder.ts'
import { electronProgram } from './electronProgram.ts'

const modules = join(import.meta.dirname, '../node_modules')
const UNIX = 3

test('Electron is downloaded at the first start, and only then', { skip: process.platform !== 'linux' }, async (t) => {
  // The package as npm installs it, and a small program on a server in place of the real download.
  const home = newFolder('electron')
  const folder = join(home, 'electron')
  mkdirSync(folder)
  // The copied `install.js` looks for its own dependencies in the parent folders, so it finds them
  // through this link.
  symlinkSync(modules, join(home, 'node_modules'))
  for (const file of ['install.js', 'package.json']) copyFileSync(join(modules, 'electron', file), join(folder, file))
  const program = strToU8('#!/bin/sh\necho started\n')
  // The upper 16 bits of `attrs` hold the Unix file mode, here an executable regular file. `<< 16`
  // would give a negative number, because 0o100755 is 0x81ed and sets the sign bit.
  const archive = zipSync({
    electron: [program, { os: UNIX, attrs: 0o100755 * 0x10000 }],
    version: strToU8(electron.version),
  })
  const name = `electron-v${electron.version}-linux-${process.arch}.zip`
  const digest = createHash('sha256').update(archive).digest('hex')
  writeFileSync(join(folder, 'checksums.json'), JSON.stringify({ [name]: digest }))
  let downloads = 0
  // This server answers from the test's own process, so `electronProgram` must wait without
  // blocking, or the download would hang.
  const server = createServer((_request, response) => {
    downloads += 1
    response.end(archive)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => server.close())
  // A cache of its own keeps an earlier download on this computer from answering instead of the
  // server.
  const env = {
    ...process.env,
    electron_config_cache: join(home, 'cache'),
    ELECTRON_MIRROR: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
  }

  const first = await electronProgram(folder, env)
  assert.equal(execFileSync(first ?? '', { encoding: 'utf8' }), 'started\n')
  assert.equal(await electronProgram(folder, env), first)
  assert.equal(downloads, 1)

  // `path.txt` now names a file that doesn't exist, so the installer runs again. With an empty
  // cache and no server it fails, which must give undefined and not an exception.
  writeFileSync(join(folder, 'path.txt'), 'gone')
  server.close()
  server.closeAllConnections()
  assert.equal(await electronProgram(folder, { ...env, electron_config_cache: join(home, 'empty') }), undefined)
})
