/*
 * Runs `readClipboardIntake` against a fake clipboard built from a plain record of formats. The
 * first test checks that marked content is refused before its text is read. The second checks
 * which content wins when several formats are present, and what is refused. The fake logs its
 * reads, so a test can tell a refusal from a read whose result was thrown away.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cleanText, type Size } from '../../shared/site/desktop.ts'
import type { Picture } from '../core/encodeCapture.ts'
import { readClipboardIntake } from './clipboardIntake.ts'

const raw = (name: string) => `electron application/osclipboard;format="${name}"`
const HISTORY = raw('CanIncludeInClipboardHistory')

function picture(size: Size): Picture {
  // The size decides whether a picture counts as decoded, and the PNG bytes are the same for each
  // one. `resize` is this function itself, so a resized picture reports the size it was given.
  return { getSize: () => size, resize: picture, toPNG: () => Buffer.from('png') }
}

/** Creates a clipboard that records which formats are read. It lists MIME types, but no native formats. */
function copied(formats: Record<string, string | Buffer>, fails: string[] = []) {
  // Holds the types passed to `getType`, plus `text` for `readText`. Calls of `has` leave no
  // entry, as they reveal no content.
  const read: string[] = []
  const fail = (name: string) => {
    if (fails.includes(name)) throw new Error(name)
  }
  const clipboard = {
    has: async (type: string) => {
      fail('has')
      return type in formats
    },
    read: async () => {
      fail('read')
      const getType = async (type: string) => {
        read.push(type)
        const data = formats[type]
        if (data === undefined) throw new Error(type)
        return new Blob([typeof data === 'string' ? data : new Uint8Array(data)])
      }
      // Native formats are left out of `types`, so `readType` finds no listing for them and has to
      // take its second way, through `has` and a direct `getType`.
      return [{ types: Object.keys(formats).filter((type) => !type.startsWith('electron')), getType }]
    },
    readText: async () => {
      read.push('text')
      return String(formats['text/plain'] ?? '')
    },
  }
  return { clipboard, read }
}

test('a secret is not read, nor is anything that might be one', async () => {
  // The history formats hold a 32-bit number. Four zero bytes mean secret, two bytes are too short
  // to tell and count as secret too, and `1, 0, 0, 0` reads as 1 in little-endian order, so the
  // text may be read.
  for (const [platform, marker, value, isRead] of [
    ['linux', raw('x-kde-passwordManagerHint'), 'secret', false],
    ['darwin', raw('com.agilebits.onepassword'), '', false],
    ['darwin', raw('org.nspasteboard.ConcealedType'), '', false],
    ['win32', raw('ExcludeClipboardContentFromMonitorProcessing'), '', false],
    ['win32', HISTORY, Buffer.alloc(4), false],
    ['win32', raw('CanUploadToCloudClipboard'), Buffer.alloc(2), false],
    ['win32', HISTORY, Buffer.from([1, 0, 0, 0]), true],
  ] as const) {
    const { clipboard, read } = copied({ 'text/plain': 'hunter2', [marker]: value })
    const found = await readClipboardIntake(
      { clipboard, platform, cut: cleanText, decode: () => picture({ width: 0, height: 0 }) },
      new Date(),
    )
    assert.deepEqual(found.refused, isRead ? undefined : ['concealed'], marker)
    // Looks for `text` only, because the value of a history format is itself read to decide, and
    // `read` isn't empty then.
    assert.equal(read.includes('text'), isRead, marker)
  }
  // Here `has` throws, so it stays unknown whether the content is a secret. The error must reach
  // the caller with nothing read.
  const { clipboard, read } = copied({ 'text/plain': 'hunter2' }, ['has'])
  const deps = { clipboard, platform: 'linux', cut: cleanText, decode: () => picture({ width: 0, height: 0 }) }
  await assert.rejects(readClipboardIntake(deps, new Date()))
  assert.deepEqual(read, [])
})

test('files come before text, and text before a picture', async () => {
  const files = {
    leadsAway: () => false,
    realPath: async (path: string) => path,
    stat: async () => ({ size: 1, isFile: () => true, isDirectory: () => false }),
    read: async () => Buffer.from('x'),
  }
  // Months count from 0, so 11 is December, as in the expected file name.
  const now = new Date(2026, 11, 23, 9, 5, 7)
  const size = { width: 10, height: 10 }
  // A web address in the URI list yields no path, so that row falls through to the text, which
  // also wins over the picture.
  for (const [platform, formats, result] of [
    ['linux', { 'text/uri-list': 'file:///a.txt\r\nfile:///b.txt', 'text/plain': 'c' }, 'a.txt b.txt'],
    ['win32', { [raw('FileNameW')]: Buffer.from('C:\\a.txt\0', 'utf16le') }, 'a.txt'],
    ['darwin', { [raw('public.file-url')]: 'file:///a.txt' }, 'a.txt'],
    ['linux', { 'text/uri-list': 'https://site/', 'text/plain': ' c\u0007 ', 'image/png': 'x' }, 'c'],
    ['linux', { 'image/png': 'x' }, 'Image copiée 2026-12-23 09.05.07.png'],
    ['linux', { 'image/png': 'broken' }, 'too_large'],
    ['linux', {}, 'empty'],
  ] as const) {
    const { clipboard } = copied(formats)
    // The one byte of `x` decodes to a 10 by 10 picture. The six bytes of `broken` give an empty
    // one, which ends as `too_large`.
    const decode = (bytes: Buffer) => picture(bytes.length === 1 ? size : { width: 0, height: 0 })
    const found = await readClipboardIntake({ clipboard, platform, decode, files, cut: cleanText }, now)
    const said = [...(found.files ?? []).map(({ name }) => name), found.attachText, ...(found.refused ?? [])]
    assert.equal(said.filter(Boolean).join(' '), result)
    assert.equal(found.source, 'clipboard')
  }
})
