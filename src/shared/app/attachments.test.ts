/*
 * Covers the three stages a handed file passes: its path is checked as text, its size is weighed
 * against the room left, and its name and type are prepared for the page. The stages are tested
 * apart with plain values, so no file is created or read.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  checkAttachPath,
  cleanAttachName,
  MAX_ATTACH_FILE_BYTES,
  mimeTypeOf,
  pickAttachments,
  uniqueRefusals,
} from './attachments.ts'

const MIB = 1024 * 1024

test('a handed file is judged by its path before anything is looked at', () => {
  for (const [platform, path, result] of [
    ['linux', '/home/me/devis.pdf', '/home/me/devis.pdf'],
    ['linux', '/home/me/../me//devis.pdf', '/home/me/devis.pdf'],
    ['linux', 'devis.pdf', 'invalid'],
    ['linux', '/', 'folder'],
    ['linux', '/home/me/run.SH', 'executable'],
    ['linux', `/${'a'.repeat(2048)}`, 'invalid'],
    ['linux', 7, 'invalid'],
    ['win32', 'c:\\Users\\me\\devis.pdf', 'C:\\Users\\me\\devis.pdf'],
    ['win32', '\\\\server\\share\\devis.pdf', 'network'],
    ['win32', '\\\\?\\C:\\devis.pdf', 'invalid'],
    ['win32', 'C:\\docs\\NUL.txt', 'invalid'],
    ['win32', 'D:\\', 'folder'],
    ['win32', 'C:\\docs\\facture.pdf.lnk', 'executable'],
  ] as const) {
    const found = checkAttachPath(path, platform)
    // One column holds either the accepted path or the reason. The folder check's `device` and
    // `too_long` both come out as `invalid` here, and `drive_root` as `folder`.
    assert.equal(found.ok ? found.path : found.reason, result, String(path).slice(0, 40))
  }
})

test('files are taken as long as there is room, and each reason is told once in its order', () => {
  const sizes = (...list: number[]) => list.map((size) => ({ size }))
  const pick = (files: { size: number }[]) => {
    const { chosen, refused } = pickAttachments(files)
    return [chosen.map(({ size }) => size / MIB), refused]
  }
  // The first two make 60 MiB, a third of 30 would pass the total of 64, and the 3 still fits at
  // 63.
  assert.deepEqual(pick(sizes(30 * MIB, 30 * MIB, 30 * MIB, 3 * MIB)), [[30, 30, 3], ['too_large']])
  // These refusals keep the order of the files. Only `uniqueRefusals` sorts them and removes
  // repeats.
  assert.deepEqual(pick(sizes(MAX_ATTACH_FILE_BYTES + 1, 0, MIB)), [[1], ['too_large', 'empty']])
  assert.equal(pickAttachments(sizes(...Array(11).fill(1))).chosen.length, 10)
  assert.deepEqual(uniqueRefusals(['too_large', 'executable', 'too_large']), ['executable', 'too_large'])
})

test('the page gets a name that can be read and the type of the file', () => {
  for (const [name, shown] of [
    ['/tmp/\u202Efdp.exe.txt', 'fdp.exe.txt'],
    ['a\nb\u200B.md', 'ab.md'],
    ['\u200B ', 'fichier'],
    [`${'a'.repeat(200)}.pdf`, `${'a'.repeat(176)}.pdf`],
    [`a.${'b'.repeat(200)}`, `a.${'b'.repeat(178)}`],
  ] as const) {
    assert.equal(cleanAttachName(name), shown)
  }
  for (const [name, type] of [
    ['Devis.PDF', 'application/pdf'],
    ['.pdf', 'application/octet-stream'],
    ['a.constructor', 'application/octet-stream'],
    ['table.ods', 'application/vnd.oasis.opendocument.spreadsheet'],
  ] as const) {
    // `constructor` is a property that every plain object inherits, so a lookup that didn't check
    // for own keys would return a function instead of a type.
    assert.equal(mimeTypeOf(name), type, name)
  }
})
