import assert from 'node:assert/strict'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { SHELL_CSP, SHELL_TYPES } from '../../shared/core/shellFiles.ts'
import { answerWithFile } from './pageFiles.ts'
import { newFolder } from './testFolder.ts'

const folder = newFolder('pages')
after(() => rmSync(folder, { recursive: true }))
writeFileSync(join(folder, 'about.html'), '<h1>Kivo</h1>')
mkdirSync(join(folder, 'folder.html'))

const ask = (path: string, method = 'GET') =>
  answerWithFile(new Request(`kivoai-shell://app/${path}`, { method }), {
    scheme: 'kivoai-shell',
    folder,
    types: SHELL_TYPES,
    policy: SHELL_CSP,
  })

test('a page comes with its policy, and is never kept', async () => {
  const answer = await ask('about.html?lang=fr')
  assert.equal(answer.status, 200)
  assert.equal(await answer.text(), '<h1>Kivo</h1>')
  assert.deepEqual(Object.fromEntries(answer.headers), {
    'cache-control': 'no-store',
    'content-security-policy': SHELL_CSP,
    'content-type': 'text/html; charset=utf-8',
    'x-content-type-options': 'nosniff',
  })
})

test('a missing file, a folder, another method and a refused address look the same', async () => {
  for (const [path, method] of [
    ['missing.html', 'GET'],
    ['folder.html', 'GET'],
    ['about.html', 'HEAD'],
    ['about.html', 'POST'],
    ['about.txt', 'GET'],
  ] as const) {
    const answer = await ask(path, method)
    assert.equal(answer.status, 404, `${method} ${path}`)
    assert.equal(await answer.text(), 'Not found')
    assert.deepEqual([...answer.headers.keys()], ['content-type'])
  }
})
