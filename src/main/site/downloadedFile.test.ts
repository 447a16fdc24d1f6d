import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { runProgram } from '../core/runProgram.ts'
import { keepExportType, markFromInternet, removeRest } from './downloadedFile.ts'

const folder = mkdtempSync(join(tmpdir(), 'kivo-downloaded-'))
after(() => rmSync(folder, { recursive: true, force: true }))

function file(name: string, text = ''): string {
  writeFileSync(join(folder, name), text)
  return join(folder, name)
}

test('Windows gets the mark of the internet beside the file, unless it is marked already', async () => {
  const windows = { platform: 'win32', run: async () => assert.fail('no program is needed') } as const
  const setup = file('setup.exe')
  await markFromInternet(setup, 'https://user:secret@kivo.example/files/setup.exe?token=1', windows)
  const mark = () => readFileSync(`${setup}:Zone.Identifier`, 'utf8')
  assert.equal(mark(), '[ZoneTransfer]\r\nZoneId=3\r\nHostUrl=https://kivo.example/\r\n')
  await markFromInternet(setup, 'https://else.example/', windows)
  assert.match(mark(), /kivo\.example/)
})

test('macOS gets the quarantine that is missing, and keeps the one that is there', async () => {
  const asked: (readonly string[])[] = []
  let marked = false
  const run: typeof runProgram = async (program, args) => {
    asked.push([program, ...args])
    const code = args[0] === '-w' || marked ? 0 : 1
    return { code, stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) }
  }
  const mark = () => markFromInternet('/tmp/a file', 'https://kivo.example/', { platform: 'darwin', run })
  await mark()
  assert.deepEqual(asked[0], ['/usr/bin/xattr', '-p', 'com.apple.quarantine', '/tmp/a file'])
  assert.match(
    asked[1]?.join(' ') ?? '',
    /^\/usr\/bin\/xattr -w com\.apple\.quarantine 0081;[0-9a-f]{8};Kivo Desktop; /,
  )
  marked = true
  await mark()
  assert.equal(asked.length, 3)
})

test('what a failed download left goes, and the file of before stays', () => {
  const begunAt = Date.now() - 1000
  const rest = file('half.pdf', 'half')
  const before = file('whole.pdf', 'whole')
  utimesSync(before, new Date(begunAt - 60_000), new Date(begunAt - 60_000))
  for (const path of [rest, before, join(folder, 'missing.pdf')]) removeRest(path, begunAt)
  assert.deepEqual([existsSync(rest), existsSync(before)], [false, true])
})

test('a saved export gets its extension back without replacing another', () => {
  file('chat.md', 'old')
  assert.equal(keepExportType(file('chat', 'new'), 'md'), join(folder, 'chat (1).md'))
  assert.deepEqual(
    readdirSync(folder).filter((name) => name.startsWith('chat')),
    ['chat (1).md', 'chat.md'],
  )
  assert.equal(keepExportType('', 'md'), '')
})
