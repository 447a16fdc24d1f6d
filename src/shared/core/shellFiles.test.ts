/*
 * Checks how an address becomes a file path and a content type, or undefined when a rule rejects
 * it. The function works on text alone and never reads the disk, so the files named here needn't
 * exist.
 */
import assert from 'node:assert/strict'
import { join, resolve } from 'node:path'
import { test } from 'node:test'
import { OCR_TYPES, resolveShellFile } from './shellFiles.ts'

const root = resolve('dist/renderer')

test('an address of the own pages stands for one file below their folder', () => {
  for (const [address, file, type] of [
    ['kivoai-shell://app/about.html?lang=fr&dark=1', 'about.html', 'text/html; charset=utf-8'],
    ['kivoai-shell://app//about.html#top', 'about.html', 'text/html; charset=utf-8'],
    ['kivoai-shell://app/img/symbol-128.png', 'img/symbol-128.png', 'image/png'],
    ['kivoai-shell://app/ABOUT.HTML', 'ABOUT.HTML', 'text/html; charset=utf-8'],
    ['kivoai-shell://app/l%C3%A9gal.html', 'légal.html', 'text/html; charset=utf-8'],
  ] as const) {
    // Empty segments from a double slash are dropped. The extension is looked up in lower case,
    // but the file keeps its own spelling.
    assert.deepEqual(resolveShellFile(address, root, 'kivoai-shell'), { file: join(root, file), type }, address)
  }
})

test('nothing else is served', () => {
  for (const address of [
    undefined,
    'about.html',
    'kivoai-shell://app',
    'kivoai-shell://app/',
    'kivoai-shell://app/notes.txt',
    'kivoai-shell://app/about',
    'kivoai-shell://app/.hidden.html',
    'kivoai-shell://app/.git/index.html',
    'kivoai-shell://panels/about.html',
    'kivoai-shell://app:80/about.html',
    'kivoai-ocr://app/about.html',
    'kivoai-shell://app/../../package.html',
    'kivoai-shell://app/img/%2E%2e/about.html',
    'kivoai-shell://app/img%5Cabout.html',
    'kivoai-shell://app/img\\about.html',
    'kivoai-shell://app/about%00.html',
    'kivoai-shell://app/about.html?back=..',
    'kivoai-shell://app/%zz.html',
  ]) {
    // The search for two dots covers the raw address, so even a query that contains them is
    // refused. The port fails because it is part of the compared host.
    assert.equal(resolveShellFile(address, root, 'kivoai-shell'), undefined, String(address))
  }
  // Style sheets are in the default types but not in `OCR_TYPES`, so the list that is passed in
  // decides.
  assert.equal(resolveShellFile('kivoai-ocr://app/style.css', root, 'kivoai-ocr', OCR_TYPES), undefined)
})
