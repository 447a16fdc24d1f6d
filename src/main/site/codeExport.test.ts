import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CodeExportDialogs, codeExportDownload, codeExportPath } from './codeExport.ts'

const SITE = 'https://kivo.example'
const BLOB = `blob:${SITE}/0b9c`

test('only a file that the Code page made itself is an export', () => {
  for (const [url, page, filename, type] of [
    [BLOB, `${SITE}/code`, 'notes.MD', 'md'],
    [BLOB, `${SITE}/code/session`, 'chat.json', 'json'],
    [BLOB, `${SITE}/code`, 'notes.txt', undefined],
    [BLOB, `${SITE}/code`, '\u202e.md', undefined],
    [BLOB, `${SITE}/c/1`, 'notes.md', undefined],
    [BLOB, `${SITE}/coder`, 'notes.md', undefined],
    ['blob:https://www.kivo.example/0b9c', `${SITE}/code`, 'notes.md', undefined],
    ['blob:https://else.example/0b9c', `${SITE}/code`, 'notes.md', undefined],
    [`${SITE}/notes.md`, `${SITE}/code`, 'notes.md', undefined],
    [`${BLOB}${'0'.repeat(4096)}`, `${SITE}/code`, 'notes.md', undefined],
  ] as const) {
    const found = codeExportDownload({ url, page, filename }, [SITE, 'https://www.kivo.example'])
    assert.equal(found?.type, type, `${filename} of ${page}`)
  }
})

test('an export keeps its extension and replaces nothing', () => {
  const there = ['/home/me/chat.md', 'C:\\me\\chat.md']
  for (const [chosen, path] of [
    ['/home/me/chat', '/home/me/chat (1).md'],
    ['C:\\me\\chat', 'C:\\me\\chat (1).md'],
    ['/home/me/chat.MD', '/home/me/chat.MD'],
    ['/home/me/new.txt', '/home/me/new.txt.md'],
  ] as const) {
    assert.equal(
      codeExportPath(chosen, 'md', (file) => there.includes(file)),
      path,
    )
  }
})

test('one dialog for exports at a time, with a pause after it, and three in a minute', () => {
  const dialogs = new CodeExportDialogs()
  const ask = (now: number) => {
    const allowed = dialogs.allow(now)
    if (allowed) dialogs.opening(now)
    return allowed
  }
  assert.equal(ask(0), true)
  assert.equal(ask(5000), false, 'one is open')
  dialogs.closed(6000)
  assert.equal(ask(7999), false, 'one was just closed')
  for (const now of [8000, 20_000]) {
    assert.equal(ask(now), true)
    dialogs.closed(now)
  }
  assert.equal(ask(59_999), false, 'the fourth')
  assert.equal(ask(60_000), true)
})
