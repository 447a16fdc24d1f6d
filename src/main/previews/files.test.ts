/*
 * Sends requests through `serve` to a real folder full of ordinary files, secrets, links and a
 * named pipe. One list of addresses must succeed with the right content type, another must get the
 * same 404 response, and the rest covers methods, unknown previews and redirects. It creates links
 * and runs `mkfifo`, so it is skipped on Windows.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { serve } from './files.ts'

const ID = `v_${'0a'.repeat(12)}`

test('a preview gets the files of its folder and nothing else', { skip: process.platform === 'win32' }, async (t) => {
  const place = mkdtempSync(join(tmpdir(), 'kivo-previews-'))
  t.after(() => rmSync(place, { recursive: true, force: true }))
  const folder = join(place, 'project')
  const files = {
    'index.html': 'home',
    'a b.txt': 'blank',
    'Data.JSON': '{}',
    README: 'read',
    'app.mjs': 'js',
    'sub/index.html': 'sub',
    'bare/a.txt': '',
    '.git/config': 'token',
    '..secret': 'dots',
    '../secret.txt': 'outside',
    '.env': 'KEY=1',
    'config/prod.env.local': 'KEY=1',
    'keys/id_rsa': 'KEY',
    'server.key': 'KEY',
    'prod.env.js': 'export {}',
    'secrets/credentials.json': '{}',
    '.well-known/assetlinks.json': '[]',
    'whole.bin': '',
    'larger.bin': '',
  }
  for (const [name, text] of Object.entries(files)) {
    // The parent of the file is created, not a folder with the file's name: `sub/index.html` gives
    // `sub`.
    mkdirSync(join(folder, name, '..'), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  // The size limit is inclusive. `whole.bin` grows to 2 ** 26 = 67,108,864 bytes, exactly
  // `MAX_FILE`, and is served. One more byte makes `larger.bin` a 404.
  truncateSync(join(folder, 'whole.bin'), 2 ** 26)
  truncateSync(join(folder, 'larger.bin'), 2 ** 26 + 1)
  // `settings.txt` has a harmless name but leads to `.env`, so it is refused by the name of its
  // real file. `nowhere` and `circle` have no real path: resolving them throws, which also ends as
  // "not found".
  for (const [link, target] of [
    ['inside', 'app.mjs'],
    ['settings.txt', '.env'],
    ['outside', '../secret.txt'],
    ['history', '.git'],
    ['nowhere', 'gone.txt'],
    ['circle', 'circle'],
    ['share', '/net/other/a.txt'],
  ] as const) {
    symlinkSync(target, join(folder, link))
  }
  // A pipe is neither a folder nor a regular file, so it must be refused before `readFile` would
  // wait on it for a writer.
  execFileSync('mkfifo', [join(folder, 'pipe')])

  const ask = (path: string, method = 'GET', id = ID) =>
    serve({ url: `kivoai-preview://${id}/${path}`, method }, (known) => (known === ID ? folder : undefined))
  const script = 'text/javascript; charset=utf-8'
  // `inside` has no ending and gets its type from the real file, `app.mjs`. `prod.env.js` matches
  // the pattern for secrets but is served because scripts are page parts. In
  // `.well-known/assetlinks.json` only the folder starts with a dot, and the check looks at the
  // file's own name.
  for (const [path, type] of [
    ['', 'text/html; charset=utf-8'],
    ['sub/?a=..', 'text/html; charset=utf-8'],
    ['a%20b.txt', 'text/plain; charset=utf-8'],
    ['Data.JSON', 'application/json; charset=utf-8'],
    ['README', 'application/octet-stream'],
    ['app.mjs', script],
    ['inside', script],
    ['whole.bin', 'application/octet-stream'],
    ['prod.env.js', script],
    ['secrets/credentials.json', 'application/json; charset=utf-8'],
    ['.well-known/assetlinks.json', 'application/json; charset=utf-8'],
  ] as const) {
    const answer = await ask(path)
    assert.deepEqual([answer.status, answer.headers.get('Content-Type')], [200, type], path)
  }
  for (const path of [
    ...['bare', '.git/config', '%2egit/config', 'history/config', '..secret', '%2e%2e/secret.txt', '..%2fsecret.txt'],
    ...['.env', 'settings.txt', 'config/prod.env.local', 'keys/id_rsa', 'server.key'],
    ...['outside', 'nowhere', 'circle', 'share', 'pipe', 'larger.bin', 'gone', '100%25%'],
  ]) {
    const answer = await ask(path)
    assert.deepEqual([answer.status, await answer.text()], [404, 'Introuvable'], path)
  }
  assert.equal((await ask('', 'POST')).status, 404)
  // Only the first pair of digits changes, so the id keeps its form but `folderOf` doesn't know
  // it.
  assert.equal((await ask('', 'GET', ID.replace('0a', '0b'))).status, 404)
  // With any other address, the page would look for its pictures in the parent folder.
  for (const path of ['sub?a=..', '/sub?a=..']) {
    // The second address has two slashes after the host. Both must lead to `/sub/`, with the query
    // kept.
    const { status, headers } = await ask(path)
    assert.deepEqual([status, headers.get('Location')], [302, '/sub/?a=..'], path)
  }
  const head = await ask('', 'HEAD')
  assert.deepEqual([head.status, await head.text()], [200, ''])
})
