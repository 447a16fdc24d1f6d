/*
 * Runs the intake against real files in a temporary folder, and the batcher against a mocked
 * timer. The first test covers the reasons for refusing a path, the second the limits on count and
 * size. The tests share the folder, and the second one needs `film.mp4` from the first.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { AttachBatcher } from './attachBatcher.ts'
import { readFilesIntake, realFs } from './filesIntake.ts'

const folder = mkdtempSync(join(tmpdir(), 'kivo-intake-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const at = (name: string) => join(folder, name)

test('a file is judged by what it really is, and read only then', async () => {
  writeFileSync(at('devis.pdf'), 'Bonjour')
  writeFileSync(at('outil.exe'), 'x')
  writeFileSync(at('vide.txt'), '')
  writeFileSync(at('film.mp4'), '')
  // Sets the length without writing 33 MiB of content.
  truncateSync(at('film.mp4'), 33 * 1024 * 1024)
  mkdirSync(at('dossier'))
  // A named pipe has to be refused before it is read, because opening one waits for a writer.
  execFileSync('mkfifo', [at('tuyau')])
  symlinkSync(at('devis.pdf'), at('lien.txt'))
  symlinkSync(at('outil.exe'), at('photo.png'))
  symlinkSync('/', at('racine'))
  // The target doesn't have to exist: the link is refused before it is resolved, otherwise the
  // result would be `unreadable`.
  symlinkSync('/net/server/share/a.txt', at('ailleurs.txt'))
  for (const [name, result] of [
    ['devis.pdf', 'devis.pdf application/pdf 7'],
    ['lien.txt', 'devis.pdf application/pdf 7'],
    ['outil.exe', 'executable'],
    ['photo.png', 'executable'],
    ['vide.txt', 'empty'],
    ['film.mp4', 'too_large'],
    ['dossier', 'folder'],
    ['racine', 'folder'],
    ['tuyau', 'invalid'],
    ['ailleurs.txt', 'network'],
    ['parti.txt', 'unreadable'],
  ] as const) {
    const { files = [], refused = [] } = await readFilesIntake([at(name)])
    assert.equal([...files.map((file) => `${file.name} ${file.type} ${file.size}`), ...refused].join(), result, name)
  }
  const { files } = await readFilesIntake([at('devis.pdf')])
  assert.equal(Buffer.from(files?.[0]?.dataBase64 ?? '', 'base64').toString(), 'Bonjour')
})

test('ten files go along, and one that grows meanwhile does not', async () => {
  const names = Array.from({ length: 12 }, (_, number) => `${number}.txt`)
  for (const name of names) writeFileSync(at(name), 'x')
  const all = await readFilesIntake(names.map(at))
  assert.deepEqual([all.files?.length, all.refused], [10, ['too_many']])

  // Each file claims 5 bytes here, so `film.mp4` passes the first check. Only the length of the
  // content that was read reveals it.
  const growing = { ...realFs, stat: async () => ({ size: 5, isFile: () => true, isDirectory: () => false }) }
  const { files, refused } = await readFilesIntake([at('film.mp4'), at('0.txt')], process.platform, growing)
  assert.deepEqual([files?.map(({ name }) => name), refused], [['0.txt'], ['too_large']])
})

test('files that come one by one are one gesture', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const batches: (readonly string[])[] = []
  const batcher = new AttachBatcher((paths) => batches.push(paths))
  for (const paths of [['/a'], ['/b', '/a'], []]) {
    batcher.add(paths)
    // The adds come at 0, 600 and 1200 ms. Nothing is delivered by 1800 ms, so even the empty add
    // postpones the batch.
    t.mock.timers.tick(600)
  }
  assert.deepEqual(batches, [])
  t.mock.timers.tick(100)
  batcher.add([])
  t.mock.timers.tick(700)
  assert.deepEqual(batches, [['/a', '/b']])
})
