/*
 * Runs each path through both functions, with a folder on a drive, on a network share and on a
 * POSIX system. The two results aren't opposites: a plain relative path such as `src/x` has no
 * relative form here, yet doesn't count as outside.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { outsideFolder, relativeToFolder } from './inFolder.ts'

test('a path lies in the project folder only when it surely does', () => {
  const [drive, share, posix] = ['C:\\Work\\App', '\\\\srv\\team\\App', '/home/u/app']
  // `\\Work\App\x` has the same leading names as the folder on `C:`, so only the comparison of
  // roots tells them apart. Windows names are compared without regard to case, POSIX names
  // exactly, and there a backslash belongs to the name.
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
    ['~/.bashrc', posix, undefined, true],
    ['~root/x', posix, undefined, true],
    ['~', posix, undefined, true],
    ['a~/x', posix, undefined, false],
    ['$HOME/x', posix, undefined, true],
    // biome-ignore lint/suspicious/noTemplateCurlyInString: a variable of the shell
    ['${HOME}/x', posix, undefined, true],
    ['$id.tsx', posix, undefined, false],
    ['%APPDATA%\\x', drive, undefined, true],
    ['$env:USERPROFILE\\x', drive, undefined, true],
    ['file:///etc/passwd', posix, undefined, true],
    ['FILE:/etc/passwd', posix, undefined, true],
    ['file:///home/u/app/a%20b', posix, undefined, false],
    ['file:///home/u/app/%2e%2e/x', posix, undefined, true],
    ['file:///home/u/app/%', posix, undefined, true],
    ['file:///C:/Work/App/x', drive, undefined, false],
    ['file://srv/team/App/x', share, undefined, false],
  ] as const) {
    assert.equal(relativeToFolder(path, folder), relative, `${path} from ${folder}`)
    // Only `outsideFolder` decodes `file:` addresses, so one inside the folder gives undefined
    // above and false here. A lone `%` can't be decoded and counts as outside.
    assert.equal(outsideFolder(path, folder), outside, `${path} outside ${folder}`)
  }
  // An empty folder has no names to compare, and without this rule every path would match it.
  assert.equal(relativeToFolder('/x', ''), undefined)
})
