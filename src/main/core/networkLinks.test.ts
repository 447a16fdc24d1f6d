import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { networkLink } from '../../shared/core/networkLinks.ts'
import { diskLinkReader } from './networkLinks.ts'

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-links-')))
after(() => rmSync(folder, { recursive: true }))

const onDisk = { skip: process.platform === 'win32' && 'links need rights there' }

test('links on the disk are judged before anything goes through them', onDisk, () => {
  mkdirSync(join(folder, 'deep/inner'), { recursive: true })
  writeFileSync(join(folder, 'file'), '')
  for (const [link, text] of [
    ['plain', 'file'],
    ['away', '/net/evil/share'],
    ['up', '../../../../../../../../../../net/evil/x'],
    ['gone', 'nowhere/at/all'],
    ['toAway', 'away'],
    ['door', 'deep/inner'],
    ['deep/inner/back', '../hatch'],
    ['deep/hatch', '/net/evil'],
    ['sneaky', 'door/../hatch'],
    ['loop1', 'loop2'],
    ['loop2', 'loop1'],
    ['bomb0', '.'],
    ...Array.from({ length: 39 }, (_, i) => [`bomb${i + 1}`, `bomb${i}/bomb${i}/bomb${i}`] as const),
  ] as const) {
    symlinkSync(text, join(folder, link))
  }
  for (const [path, answer] of [
    ['file', undefined],
    ['plain', undefined],
    ['gone/x', undefined],
    ['missing', undefined],
    ['away/secret', '/net/evil/share'],
    ['up', '/net/evil/x'],
    ['toAway', '/net/evil/share'],
    ['door', undefined],
    // Both lead to deep/hatch, though their texts seem to name a `hatch` of the folder itself.
    ['door/back', '/net/evil'],
    ['sneaky', '/net/evil'],
    ['loop1', 'loop2'],
    ['bomb39', undefined],
  ] as const) {
    assert.equal(networkLink(join(folder, path), diskLinkReader, folder, 'linux'), answer, path)
  }
})

test('a chain is followed for 40 links', onDisk, () => {
  writeFileSync(join(folder, 'chain0'), '')
  for (let i = 1; i <= 41; i++) symlinkSync(`chain${i - 1}`, join(folder, `chain${i}`))
  assert.equal(networkLink(join(folder, 'chain40'), diskLinkReader, folder, 'linux', folder), undefined)
  assert.equal(networkLink(join(folder, 'chain41'), diskLinkReader, folder, 'linux', folder), 'chain0')
})

test('what a link reader tells decides, under the rules of the platform', () => {
  const links = (table: Record<string, string | null>) => (path: string) => table[path]
  for (const [platform, home, path, table, answer, below] of [
    ['win32', 'C:\\app', 'C:\\app\\l\\x', { 'C:\\app\\l': '\\\\evil\\share' }, '\\\\evil\\share'],
    [
      'win32',
      '\\\\srv\\team\\app',
      '\\\\srv\\team\\app\\l',
      { '\\\\srv\\team\\app\\l': '\\\\SRV\\team\\x' },
      undefined,
    ],
    ['win32', 'C:\\app', 'C:/app/l', { 'C:\\app\\l': '..\\other', 'C:\\other': '\\\\evil\\s' }, '\\\\evil\\s'],
    ['linux', '/net/same/app', '/net/same/app/l', { '/net/same/app/l': '../x' }, undefined],
    ['linux', '/net/same/app', '/net/same/app/l', { '/net/same/app/l': '../../other/x' }, '/net/other/x'],
    ['linux', '/app', '/app/l/x', { '/app/l': null }, '/app/l'],
    ['linux', '/in/app', '/in/app/x', { '/in': '/net/host' }, '/net/host'],
    ['linux', '/in/app', '/in/app/x', { '/in': '/net/host' }, undefined, '/in/app'],
    ['linux', '/in/app', '/in/app/x', { '/in/app/x': '/net/host' }, '/net/host', '/in/app'],
  ] as [string, string, string, Record<string, string | null>, string | undefined, string?][]) {
    assert.equal(networkLink(path, links(table), home, platform, below), answer, `${path} on ${platform}`)
  }
})
