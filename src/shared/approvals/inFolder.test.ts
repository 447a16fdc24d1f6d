import assert from 'node:assert/strict'
import { test } from 'node:test'
import { outsideFolder, relativeToFolder } from './inFolder.ts'

test('a path lies in the project folder only when it surely does', () => {
  const [drive, share, posix] = ['C:\\Work\\App', '\\\\srv\\team\\App', '/home/u/app']
  for (const [path, folder, relative, outside] of [
    ['c:/work/app/src/main', drive, 'src/main', false],
    ['C:\\Work\\App\\', drive, '.', false],
    ['D:\\Work\\App\\x', drive, undefined, true],
    ['\\\\Work\\App\\x', drive, undefined, true],
    ['\\\\srv\\Work\\App\\x', drive, undefined, true],
    ['\\Windows\\x', drive, undefined, true],
    ['D:x', drive, undefined, true],
    ['C:\\Work\\App\\..\\x', drive, undefined, true],
    ['C:\\Work\\Apple', drive, undefined, true],
    ['\\\\?\\C:\\Work\\App\\x', drive, undefined, true],
    ['src/x', drive, undefined, false],
    ['..\\x', drive, undefined, true],
    ['src/../x', drive, undefined, true],
    ['//SRV/Team/app/x', share, 'x', false],
    ['\\\\other\\team\\App\\x', share, undefined, true],
    ['C:\\srv\\team\\App\\x', share, undefined, true],
    ['/home/u/app/a b/c', posix, 'a b/c', false],
    ['/home/u/app', posix, '.', false],
    ['/home/u/App/x', posix, undefined, true],
    ['/home/u/App/x\\y', posix, undefined, true],
    ['/home/u/app\\x', posix, undefined, true],
    ['/home/u/app/../x', posix, undefined, true],
    ['C:\\home\\u\\app\\x', posix, undefined, true],
    ['src/x', posix, undefined, false],
    ['..', posix, undefined, true],
    ['', posix, undefined, false],
  ] as const) {
    assert.equal(relativeToFolder(path, folder), relative, `${path} from ${folder}`)
    assert.equal(outsideFolder(path, folder), outside, `${path} outside ${folder}`)
  }
  assert.equal(relativeToFolder('/x', ''), undefined)
})
