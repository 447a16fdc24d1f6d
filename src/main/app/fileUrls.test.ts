/*
 * Checks the conversion of clipboard file addresses into paths for Linux and Windows.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileUrlToPath, pathFromFileNameW, pathsFromUriList } from './fileUrls.ts'

test('an address of a file becomes the path that its system knows', () => {
  // `%E9` alone is not valid UTF-8, so decoding throws and the address is dropped. `%23` is a `#`
  // in the name, while a bare `#` refuses the address.
  for (const [platform, url, path] of [
    ['linux', ' file:///home/me/%C3%A9t%C3%A9%20%23.md ', '/home/me/été #.md'],
    ['linux', 'FILE://localhost/a', '/a'],
    ['linux', 'file://server/a', undefined],
    ['linux', 'file:///a%E9', undefined],
    ['linux', 'file:///a?b', undefined],
    ['linux', 'file:///a#b', undefined],
    ['linux', 'https://site/a', undefined],
    ['win32', 'file:///C:/docs/a%20b.pdf', 'C:\\docs\\a b.pdf'],
    ['win32', 'file:///D:', 'D:\\'],
    ['win32', 'file://server/share/a.pdf', '\\\\server\\share\\a.pdf'],
    ['win32', 'file:///docs/a.pdf', undefined],
  ] as const) {
    assert.equal(fileUrlToPath(url, platform), path, url)
  }
  assert.deepEqual(pathsFromUriList('# copied\r\nfile:///b\r\n\r\nfile:///a\nnothing\nfile:///b', 'linux'), [
    '/b',
    '/a',
  ])
})

test('the older Windows format holds one path', () => {
  const bytes = (text: string) => Buffer.from(text, 'utf16le')
  assert.equal(pathFromFileNameW(bytes('C:\\é.txt\0rest')), 'C:\\é.txt')
  // Six bytes pass the length check, but nothing stands before the first zero. `C` has only two
  // bytes and fails the check itself.
  assert.equal(pathFromFileNameW(bytes('\0\0\0')), undefined)
  assert.equal(pathFromFileNameW(bytes('C')), undefined)
})
