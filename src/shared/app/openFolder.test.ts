import assert from 'node:assert/strict'
import { mkdir, mkdtemp, realpath, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import {
  checkFolderArg,
  chooseFolderWindow,
  codeLocalOf,
  codeLocalPath,
  type FolderRead,
  type FolderWindow,
  resolveOpenFolder,
  windowForFolderPath,
} from './openFolder.ts'

/**
 * Puts a refusal in parentheses, so that one expected string can stand for a path or a reason.
 */
const said = (read: FolderRead) => (read.ok ? read.path : `(${read.reason})`)

test('a folder from outside is taken only as a plain path of this computer', () => {
  for (const [platform, raw, expected] of [
    ['linux', ' \t/home/me//shop/./x/..//\t', '/home/me/shop'],
    ['linux', '/home/me/été', '/home/me/été'],
    ['linux', 'shop', '(invalid)'],
    ['linux', '//', '(drive_root)'],
    ['linux', '/a/../..', '(drive_root)'],
    ['linux', '/a\u200Bb', '(invalid)'],
    ['linux', '/a\u200Fb', '(invalid)'],
    ['linux', '/a\nb', '(invalid)'],
    ['linux', '/a\uD800', '(invalid)'],
    ['linux', `/${'a'.repeat(2047)}`, `/${'a'.repeat(2047)}`],
    ['linux', `/${'a'.repeat(2048)}`, '(too_long)'],
    ['linux', 7, '(invalid)'],
    ['win32', 'c:/work/shop\\', 'C:\\work\\shop'],
    ['win32', 'C:"', '(drive_root)'],
    ['win32', 'C:\\', '(drive_root)'],
    ['win32', 'C:\\work\\..', '(drive_root)'],
    ['win32', 'C:shop', '(invalid)'],
    ['win32', 'C:\\a:stream', '(invalid)'],
    ['win32', 'C:\\a"', '(invalid)'],
    ['win32', '\\\\nas\\share\\shop', '(network)'],
    ['win32', '//nas/share', '(network)'],
    ['win32', '\\\\.\\PhysicalDrive0', '(device)'],
    ['win32', '\\\\?\\C:\\a', '(device)'],
    ['win32', '\\??\\C:\\a', '(device)'],
    ['win32', 'C:\\a\\aux.txt', '(device)'],
    ['win32', 'C:\\COM¹\\a', '(device)'],
    ['win32', 'C:\\a\\nul.', '(device)'],
    ['win32', 'C:\\a\\auxiliaire', 'C:\\a\\auxiliaire'],
    ['win32', 'C:\\a\\COM', 'C:\\a\\COM'],
  ] as const) {
    // The limit counts the whole path: a slash and 2047 letters make exactly 2048 and pass, one
    // more is too long. Roots are recognised after normalizing, so `C:\work\..` is refused like
    // `C:\`.
    assert.equal(said(checkFolderArg(raw, platform)), expected, String(raw).slice(0, 60))
  }
})

test('a folder is judged by where its links lead', async (t) => {
  // The temporary folder may itself lie behind a link. It is resolved first, because the expected
  // paths are compared with resolved ones.
  const home = await realpath(await mkdtemp(join(tmpdir(), 'kivo-open-')))
  t.after(() => rm(home, { recursive: true }))
  await mkdir(join(home, 'shop'))
  await writeFile(join(home, 'file'), '')
  await symlink('shop', join(home, 'link'))
  await symlink('/', join(home, 'root'))
  // The target doesn't exist, so resolving the link fails and gives the same reason as a name that
  // isn't there.
  await symlink('gone', join(home, 'broken'))
  const files = { realPath: realpath, stat }
  for (const [name, expected] of [
    ['shop', join(home, 'shop')],
    ['link', join(home, 'shop')],
    ['root', '(drive_root)'],
    ['broken', '(missing)'],
    ['no', '(missing)'],
    ['file', '(not_folder)'],
  ] as const) {
    assert.equal(said(await resolveOpenFolder(join(home, name), 'linux', files)), expected, name)
  }
})

test('a mapped drive keeps its letter, but the root of a share is a drive like any other', async () => {
  const mapped = async (raw: string, real: string) => {
    const isFolder = { isDirectory: () => true }
    // The real path is given by the case and `stat` reports a folder for everything, so only the
    // path rules decide.
    return said(await resolveOpenFolder(raw, 'win32', { realPath: async () => real, stat: async () => isFolder }))
  }
  // The real path is a share, so the given path is kept, with its letter in upper case.
  assert.equal(await mapped('z:\\shop', '\\\\nas\\share\\shop'), 'Z:\\shop')
  assert.equal(await mapped('Z:\\shop', '\\\\nas\\share\\'), '(drive_root)')
  // Here the link leads to another local drive, so the real path replaces the given one.
  assert.equal(await mapped('C:\\link', 'd:\\shop'), 'D:\\shop')
  assert.equal(await mapped('C:\\link', 'D:\\'), '(drive_root)')
  assert.equal(await mapped('C:\\link', '\\\\.\\pipe\\x'), '(device)')
})

const A = `f_${'a'.repeat(24)}`
const B = `f_${'b'.repeat(24)}`
const site = (path: string) => `https://site.example${path}`

test('a folder opens where it is already, then where no agent works, then in a new window', () => {
  const chat: FolderWindow = { id: 1, url: site('/c/1'), folderIds: [] }
  const other: FolderWindow = { id: 2, url: site(codeLocalPath(B)), folderIds: [B] }
  const holds: FolderWindow = { id: 3, url: site('/c/2'), folderIds: [B, A] }
  // The slash after `code` and the other parameter must not hide the folder id.
  const shows: FolderWindow = { id: 4, url: site(`/code/?x=1&local=${A}`), folderIds: [] }
  // An empty URL can't be parsed and so shows no folder, but without connections the window can
  // still be taken.
  const free: FolderWindow = { id: 5, url: '', folderIds: [] }
  for (const [windows, current, more, expected] of [
    [[chat, holds, shows], 1, true, 'show 4'],
    [[chat, other, holds], 1, true, 'navigate 3'],
    [[chat, other, free], 5, true, 'navigate 5'],
    [[other, chat, free], 2, true, 'navigate 1'],
    [[other], 2, true, 'new'],
    [[other], 2, false, 'too_many'],
  ] as const) {
    // A window that shows the folder wins even when one that uses it comes earlier in the list.
    // Among free windows the current one goes first: 5 is taken although 1 precedes it. When the
    // current one is busy with another folder, the first free one is used.
    const choice = chooseFolderWindow(A, windows, current, more)
    assert.equal('id' in choice ? `${choice.action} ${choice.id}` : choice.action, expected)
  }

  // The URL is searched in all windows before the connections are, so 4 wins over 3, which is
  // listed first.
  assert.equal(windowForFolderPath(codeLocalPath(A), [holds, shows]), 4)
  assert.equal(windowForFolderPath(codeLocalPath(A), [other, holds]), 3)
  assert.equal(windowForFolderPath('/c/1', [chat]), undefined)
  // The path must be `/code` as a whole. A longer name that begins the same way is another page.
  assert.equal(codeLocalOf(site(`/codes?local=${A}`)), undefined)
  assert.equal(codeLocalOf('about'), undefined)
})
