/*
 * Checks how exported registry text becomes a tree, and how that tree is judged against the
 * entries wanted for one executable and language. `exported` turns entries into export text, so
 * the status cases alter either the entries or that text and then pass through the real parser.
 * The expected data comes from `explorerMenuEntries` itself, so a changed label or command doesn't
 * break these tests.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { regExportText } from '../../shared/core/regExport.ts'
import {
  explorerMenuEntries,
  explorerMenuStatus,
  mergeRegTrees,
  parseRegTree,
  statusFrom,
} from './explorerMenuEntries.ts'

const exe = 'C:\\Kivo\\Kivo Desktop.exe'

/** Returns what the registry exports when it holds these entries. */
function exported(entries = explorerMenuEntries(exe, 'fr')): string {
  const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`
  const lines = entries.map(({ key, name, data }) => {
    // Each entry gets its own section, even when its key repeats, so the parser must add to a
    // key's values instead of starting again.
    return `[${key.replace('HKCU', 'HKEY_CURRENT_USER')}]\r\n${name ? quoted(name) : '@'}=${quoted(data)}\r\n\r\n`
  })
  return `Windows Registry Editor Version 5.00\r\n\r\n${lines.join('')}`
}

test('an export reads the same in both encodings, over several lines and in any letter case', () => {
  const text = [
    'Windows Registry Editor Version 5.00',
    '"outside"="1"',
    '[HKEY_Current_User\\Software\\A\\] ',
    '@="a \\"b\\" \\\\ é"',
    '"Icon"="long \\',
    '  value"',
    '"Number"=dword:00000001',
    '"Wide"=hex(2):41,00,\\',
    '  00,00',
    '[-HKEY_CURRENT_USER\\Software\\B]',
    '"Gone"="1"',
    '[hkcu\\software\\a]',
    '"ICON2"="2"',
  ].join('\r\n')
  const tree = parseRegTree(text)
  // `[hkcu\software\a]` continues the first section, which is why `icon2` joins `icon`. The value
  // before any section, the number, the hex value and the value under the removed key are left
  // out.
  assert.deepEqual(
    [...tree].map(([key, values]) => [key, Object.fromEntries(values)]),
    [['hkcu\\software\\a', { '': 'a "b" \\ é', icon: 'long value', icon2: '2' }]],
  )
  const wide = Buffer.from(`\ufeff${text}`, 'utf16le')
  assert.deepEqual(parseRegTree(regExportText(wide)), tree)
  assert.deepEqual(parseRegTree(regExportText(Buffer.from(`\ufeff${text}`))), tree)
  // A later text replaces the whole key: its three values become one.
  assert.deepEqual(mergeRegTrees([text, null, '[HKCU\\Software\\A]\n@="later"']).get('hkcu\\software\\a')?.size, 1)
})

test('the entries are current only when all of them are there for this executable and language', () => {
  const entries = explorerMenuEntries(exe, 'fr')
  const changed = (name: string, change: (data: string) => string) =>
    exported(entries.map((entry) => (entry.name === name ? { ...entry, data: change(entry.data) } : entry)))
  // Lower case breaks the labels only, since commands match in any case. The last entry alone is a
  // `command` key, which is enough for `outdated` instead of `absent`.
  for (const [text, status] of [
    ['', 'absent'],
    [exported(), 'current'],
    [changed('Icon', (data) => data.toUpperCase()), 'current'],
    [changed('', (data) => data.toLowerCase()), 'outdated'],
    [exported().replace(/"Icon"="[^"]*"/, '"Icon"=hex(2):41,00'), 'outdated'],
    [exported(entries.slice(0, -1)), 'outdated'],
    [exported(entries.slice(-1)), 'outdated'],
    [exported(explorerMenuEntries(exe, 'en')), 'outdated'],
    [exported(explorerMenuEntries('D:\\Kivo.exe', 'fr')), 'outdated'],
  ] as const) {
    assert.equal(explorerMenuStatus(parseRegTree(text), exe, 'fr'), status)
    assert.equal(statusFrom([null, text], exe, 'fr'), status)
  }
})
