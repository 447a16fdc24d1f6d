import assert from 'node:assert/strict'
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { PTY_MANIFEST_FILE, ptyDigest, ptyModulePaths, verifyPtyFiles } from '../src/main/panels/terminalModule.ts'
import { checkPtyEntries, peLayout, readPtyManifest } from '../src/shared/panels/terminalFiles.ts'
import { writePtyManifest } from './ptyManifest.ts'

const scope = join(import.meta.dirname, '../node_modules/@lydell')
const home = mkdtempSync(join(tmpdir(), 'kivo-module-'))
after(() => rmSync(home, { recursive: true, force: true }))

/** Makes a small Windows library with one section of code. A signed one has certificates at its end. */
function library({ signed = false, code = 1, magic = 0x20b } = {}): Buffer {
  const bytes = Buffer.alloc(signed ? 0x240 : 0x200)
  const optional = 0x40 + 24
  const directories = optional + (magic === 0x20b ? 112 : 96)
  bytes.write('MZ')
  bytes.writeUInt32LE(0x40, 60)
  bytes.writeUInt32LE(0x4550, 0x40)
  bytes.writeUInt16LE(1, 0x40 + 6)
  bytes.writeUInt16LE(240, 0x40 + 20)
  bytes.writeUInt16LE(magic, optional)
  bytes.writeUInt32LE(0x180, optional + 60)
  bytes.writeUInt32LE(16, directories - 4)
  bytes.writeUInt32LE(0x80, optional + 240 + 16)
  bytes.writeUInt32LE(0x180, optional + 240 + 20)
  bytes[0x190] = code
  if (!signed) return bytes
  bytes.writeUInt32LE(0xabcdef, optional + 64)
  bytes.writeUInt32LE(0x200, directories + 32)
  bytes.writeUInt32LE(0x40, directories + 36)
  return bytes.fill(7, 0x200)
}

test('signing a Windows library leaves its digest, any change of its code does not', () => {
  for (const magic of [0x10b, 0x20b]) {
    const digest = ptyDigest('a.DLL', library({ magic }))
    assert.equal(ptyDigest('a.DLL', library({ magic, signed: true })), digest)
    assert.notEqual(ptyDigest('a.DLL', library({ magic, code: 2 })), digest)
  }
  const signed = library({ signed: true })
  // Data behind the certificates, a file without its end, and files that are much too short.
  assert.equal(peLayout(Buffer.concat([signed, Buffer.alloc(8)])), null)
  assert.equal(peLayout(signed.subarray(0, 0x1f0)), null)
  for (const length of [0, 63, 64, 100, 0x150]) assert.equal(peLayout(library().subarray(0, length)), null)
  assert.notEqual(ptyDigest('a.node', Buffer.from('elf')), ptyDigest('a.js', Buffer.from('elf')))
})

test('an installed module is taken only as it was shipped', () => {
  const unpacked = join(home, 'app.asar.unpacked/node_modules/@lydell')
  const inModule = (path: string) => join(unpacked, path)
  const dist = join(home, 'app.asar/dist')
  const install = () => {
    rmSync(unpacked, { recursive: true, force: true })
    cpSync(scope, unpacked, { recursive: true })
  }
  mkdirSync(dist, { recursive: true })
  writePtyManifest(scope, join(dist, PTY_MANIFEST_FILE))
  const cases: [string, () => void, RegExp | true][] = [
    ['as shipped', () => {}, true],
    ['a file less', () => rmSync(inModule('node-pty/README.md')), true],
    ['a file more', () => writeFileSync(inModule('node-pty/shared/a.js'), ''), /^fichier en plus \(.*shared\/a\.js\)$/],
    ['a changed file', () => writeFileSync(inModule('node-pty/index.js'), ''), /^fichier modifié/],
    ['a link', () => symlinkSync('index.js', inModule('node-pty/b.js')), /^lien ou fichier spécial/],
    ['another start', () => writeFileSync(inModule('node-pty/package.json'), '{"main":"a.js"}'), /paquet modifiée/],
    [
      'another text',
      () => writeFileSync(inModule('node-pty/package.json'), '{"main":"./index.js","description":"?"}'),
      true,
    ],
    ['nothing', () => rmSync(inModule('.'), { recursive: true }), /^ENOENT$/],
    ['no manifest', () => writeFileSync(join(dist, PTY_MANIFEST_FILE), '{"version":1}'), /^manifeste illisible$/],
  ]
  for (const [name, change, expected] of cases) {
    install()
    change()
    const verdict = verifyPtyFiles(home, join(home, 'app.asar'))
    if (expected === true) assert.deepEqual(verdict, { ok: true }, name)
    else assert.match(verdict.ok ? '' : verdict.reason, expected, name)
  }
})

test('macOS signs its native parts, and they still have to be listed', () => {
  const digest = 'a'.repeat(64)
  const fields = { main: null, type: null, exports: null, imports: null }
  const sent = {
    version: 2,
    module: '@lydell/node-pty',
    moduleVersion: '1.1.0',
    files: { 'x/pty.node': digest, 'x/spawn-helper': digest },
    packageJsons: { 'node-pty/package.json': fields },
  }
  const manifest = readPtyManifest(sent)
  assert.ok(manifest)
  const check = (path: string, platform: NodeJS.Platform) =>
    checkPtyEntries([{ path, kind: 'file', digest: 'b'.repeat(64) }], manifest, platform).ok
  assert.deepEqual(
    [check('x/pty.node', 'darwin'), check('x/spawn-helper', 'darwin'), check('x/b.node', 'darwin')],
    [true, true, false],
  )
  assert.equal(check('x/pty.node', 'win32'), false)
  for (const change of [
    { version: 1 },
    { module: 'node-pty' },
    { files: {} },
    { files: { a: digest.toUpperCase() } },
    { files: { '../a': digest } },
    { packageJsons: {} },
  ]) {
    assert.equal(readPtyManifest({ ...sent, ...change }), null, JSON.stringify(change))
  }
  assert.equal(ptyModulePaths('/r', '/r/app.asar', 'darwin').length, 2)
})
