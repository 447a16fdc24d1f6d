import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import {
  extensionOf,
  isExecutableName,
  mustNotOpenDownload,
  opensInBrowser,
  quarantineValue,
  safeFilename,
  uniqueName,
  zoneIdentifier,
} from './files.ts'

const long = (length: number) => 'a'.repeat(length)

const names: readonly (readonly [raw: unknown, expected: string])[] = [
  ['report.pdf', 'report.pdf'],
  ['../../etc/passwd', '_.._etc_passwd'],
  ['C:\\Windows\\a?.txt', 'C__Windows_a_.txt'],
  ['a\nb\tc', 'a_b_c'],
  [' a \u00a0\u3000 b ', 'a b'],
  ['..a.b. .', 'a.b'],
  ['invoice\u202efdp.exe', 'invoicefdp.exe'],
  ['program.exe\u200b.', 'program.exe'],
  ['... . ', 'telechargement'],
  ['\u200b\ufeff', 'telechargement'],
  ['con', 'telechargement'],
  ['CON.txt', 'telechargement'],
  ['lpt1.log', 'telechargement'],
  ['console.txt', 'console.txt'],
  [null, 'telechargement'],
  [7n, 'telechargement'],
  [`${long(296)}.pdf`, `${long(176)}.pdf`],
  [`${long(200)}.elevenchars`, `${long(168)}.elevenchars`],
  [`${long(170)}.twelve-chars`, `${long(170)}.twelve-ch`],
  // If the name were cut right after the dot, Windows would drop the dot and the file would be a program.
  [`${long(175)}.exe.${long(14)}`, `${long(175)}.exe`],
  [`${long(178)}. ${long(20)}`, long(178)],
  // Half a surrogate pair would be stored as another character.
  [`${long(179)}😀 and more`, long(179)],
  [`${long(175)}😀😀.pdf`, `${long(175)}.pdf`],
  ['a\ud83d.txt', 'a\ufffd.txt'],
  [long(10_000_000), long(180)],
  // Disks limit the bytes of a name, and each of these letters has three.
  [`${'資'.repeat(90)}.pdf`, `${'資'.repeat(77)}.pdf`],
  [`${'資'.repeat(77)}. ${'資'.repeat(12)}`, '資'.repeat(77)],
]

test('a name from outside becomes a plain name that a folder keeps as it is', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-files-'))
  try {
    for (const [raw, expected] of names) {
      const name = safeFilename(raw)
      assert.equal(name, expected, String(raw).slice(0, 80))
      writeFileSync(join(folder, name), '')
    }
    assert.deepEqual(readdirSync(folder).sort(), [...new Set(names.map(([, name]) => name))].sort())
  } finally {
    rmSync(folder, { recursive: true })
  }
})

test('a caller may learn that nothing usable remained', () => {
  assert.equal(safeFilename('...', ''), '')
})

test('a taken name gets the first free number before its extension', () => {
  const free = (name: string, ...taken: string[]) => uniqueName(name, (candidate) => taken.includes(candidate))
  assert.equal(free('a.pdf'), 'a.pdf')
  assert.equal(free('a.b.pdf', 'a.b.pdf', 'a.b (1).pdf'), 'a.b (2).pdf')
  assert.equal(free('.bashrc', '.bashrc'), '.bashrc (1)')
  assert.equal(free('v1.long-extension', 'v1.long-extension'), 'v1.long-extension (1)')
  assert.match(
    uniqueName('a.pdf', (name) => name.length < 14),
    /^a \(\d{13,}\)\.pdf$/,
  )
})

test('what a file is follows from its last extension', () => {
  for (const [name, extension] of [
    ['/a.b/file', ''],
    ['C:\\a.b\\.bashrc', ''],
    ['a/Setup.EXE', 'exe'],
    ['a.tar.gz', 'gz'],
  ] as const) {
    assert.equal(extensionOf(name), extension, name)
  }
  for (const [name, program, onlyShown, browser] of [
    ['a.js', true, true, false],
    ['a.AppRef-MS', true, true, false],
    ['a.html', false, true, true],
    ['a.svg', false, true, true],
    ['a.xlsm', false, true, false],
    ['a.pdf', false, false, true],
    ['a.zip', false, false, false],
    ['exe', false, false, false],
  ] as const) {
    assert.deepEqual(
      [isExecutableName(name), mustNotOpenDownload(name), opensInBrowser(name)],
      [program, onlyShown, browser],
      name,
    )
  }
})

test('a download bears the mark of the internet, with no more of its address than the host', () => {
  const zone = '[ZoneTransfer]\r\nZoneId=3\r\n'
  assert.equal(zoneIdentifier('https://me:secret@a.example:8443/x?key=1'), `${zone}HostUrl=https://a.example:8443/\r\n`)
  assert.equal(zoneIdentifier('blob:https://a.example/1'), zone)
  assert.equal(zoneIdentifier('a\r\nb'), zone)
  assert.equal(quarantineValue(1_700_000_000_999), '0081;6553f100;Kivo Desktop;')
  assert.equal(quarantineValue(16_000, 'a;b'), '0081;10;a b;')
})
