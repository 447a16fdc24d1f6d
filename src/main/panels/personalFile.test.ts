/*
 * Runs `PersonalFile` on real files in one temporary folder, which is removed after the last test.
 * Each test works on its own paths there, so none depends on files of another. The tests pass the
 * fingerprint of an earlier save to the next `write`, or `undefined` for a file that should not
 * exist yet, and then compare the result with what is really on the disk. The last test saves in a
 * child process, because its limit on file sizes must not affect the test runner.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { PERSONAL_INSTRUCTIONS } from '../../shared/panels/contract.ts'
import { PersonalFile } from './personalFile.ts'

const temp = mkdtempSync(join(tmpdir(), 'kivo-personal-'))
after(() => rmSync(temp, { recursive: true }))

const MIB = 1024 * 1024
const NO_FILE = { message: 'Ce n’est pas un fichier.' }
const TOO_BIG = { message: 'Fichier de consignes trop gros (1 Mo au plus).' }

test('personal instructions are made, read and saved without losing what another program wrote', async () => {
  const path = join(temp, 'config/kivo/AGENTS.md')
  const file = new PersonalFile(path)
  assert.deepEqual(await file.read(), { kind: 'missing', path: PERSONAL_INSTRUCTIONS })
  // A fingerprint says that the file existed before, so its absence is a conflict and the save
  // does not create it anew.
  assert.deepEqual(await file.write('x', 'utf8', '0-811c9dc5'), { ok: false, conflict: 'deleted' })
  assert.ok(!existsSync(join(temp, 'config')), 'a conflict makes no folder')

  const made = await file.write('un', 'utf8', undefined)
  assert.ok(made.ok)
  assert.equal(await file.stamp(), made.fingerprint)
  // Sets unusual permissions, so that the check after the save shows whether they were carried
  // over. Windows has no such bits.
  if (process.platform !== 'win32') chmodSync(path, 0o750)
  const saved = await file.write('deux', 'utf8', made.fingerprint)
  assert.ok(saved.ok)
  assert.deepEqual(await file.read(), {
    ...{ kind: 'text', path: PERSONAL_INSTRUCTIONS, text: 'deux', encoding: 'utf8', readOnly: false },
    ...{ fingerprint: saved.fingerprint, size: 4 },
  })
  if (process.platform !== 'win32') assert.equal(statSync(path).mode & 0o777, 0o750)

  writeFileSync(path, 'another program')
  assert.deepEqual(await file.write('trois', 'utf8', saved.fingerprint), { ok: false, conflict: 'changed' })
  assert.equal(readFileSync(path, 'utf8'), 'another program')
  // The same outdated fingerprint was refused above. Only the last argument lets the save replace
  // the other program's text.
  assert.ok((await file.write('trois', 'utf8', saved.fingerprint, true)).ok)
  assert.deepEqual(readdirSync(join(temp, 'config/kivo')), ['AGENTS.md'], 'nothing is left beside the file')
})

test('what a killed save left beside the instructions goes with the next one, and nothing else does', async () => {
  const folder = join(temp, 'left')
  const file = new PersonalFile(join(folder, 'AGENTS.md'))
  await file.write('un', 'utf8', undefined)
  // In seconds, as `utimesSync` expects. A leftover of 601 seconds is removed, while one of 541
  // seconds stays, since a save could still be using it.
  const old = Date.now() / 1000 - 601
  // Each of these differs from a removable leftover: the first is too recent, the second has no
  // hexadecimal part, the third has another ending, and the last belongs to another file.
  const kept = [
    ['AGENTS.md.kivo-0123456789ac.tmp', old + 60],
    ['AGENTS.md.kivo-copie.tmp', old],
    ['AGENTS.md.kivo-01234567.tmp.md', old],
    ['NOTES.md.kivo-0123456789ab.tmp', old],
  ] as const
  for (const [name, at] of [['AGENTS.md.kivo-0123456789ab.tmp', old] as const, ...kept]) {
    writeFileSync(join(folder, name), 'x')
    utimesSync(join(folder, name), at, at)
  }
  await file.write('deux', 'utf8', undefined)
  assert.deepEqual(readdirSync(folder).sort(), ['AGENTS.md', ...kept.map(([name]) => name)].sort())
})

test('a file that two programs make at once belongs to the first', async () => {
  const file = new PersonalFile(join(temp, 'race.md'))
  // Both saves start before either has finished, and either may win. If both succeeded, `winner`
  // would be 0 and the check of the other result would fail.
  const results = await Promise.all(['a', 'b'].map((text) => file.write(text, 'utf8', undefined)))
  const winner = results.findIndex((result) => result.ok)
  assert.deepEqual(results[1 - winner], { ok: false, conflict: 'changed' })
  assert.equal(readFileSync(file.abs, 'utf8'), ['a', 'b'][winner])
})

test('a file that may not be read is not taken for a missing one, and stays', {
  skip: process.platform === 'win32' && 'needs rights of POSIX',
}, async (t) => {
  const folder = join(temp, 'closed')
  const file = new PersonalFile(join(folder, 'AGENTS.md'))
  await file.write('secret', 'utf8', undefined)
  chmodSync(file.abs, 0)
  if (process.getuid?.() === 0) {
    // Root can read every file, so the test continues as another user.
    chmodSync(temp, 0o755)
    // The other user gets the folder, so that only the mode of the file stands in the way, not
    // missing rights to the folder.
    chownSync(folder, 65534, 65534)
    process.seteuid?.(65534)
    // Without this, the rest of the process would go on without the rights of root, including the
    // removal of the temporary folder.
    t.after(() => process.seteuid?.(0))
  }
  await assert.rejects(file.read(), { code: 'EACCES' })
  await assert.rejects(file.write('', 'utf8', undefined), { code: 'EACCES' })
  assert.equal(await file.stamp(), undefined)
  // Reading the size needs no right to read the file itself. The 6 bytes are those of `secret`.
  assert.equal(statSync(file.abs).size, 6)
})

test('links, folders and large files are neither read nor replaced', async () => {
  const [full, over, link] = ['full.md', 'over.md', 'link.md'].map((name) => join(temp, name)) as [
    string,
    string,
    string,
  ]
  assert.ok((await new PersonalFile(full).write('a'.repeat(MIB), 'utf8', undefined)).ok)
  await assert.rejects(new PersonalFile(full).write('a'.repeat(MIB + 1), 'utf8', undefined, true), TOO_BIG)
  // Written directly, because `write` refuses a text of this size even when it may overwrite.
  writeFileSync(over, 'a'.repeat(MIB + 1))
  symlinkSync(full, link)
  for (const [path, refusal] of [
    [over, TOO_BIG],
    [link, NO_FILE],
    [temp, NO_FILE],
  ] as const) {
    await assert.rejects(new PersonalFile(path).read(), refusal)
    await assert.rejects(new PersonalFile(path).write('x', 'utf8', undefined, true), refusal)
    assert.equal(await new PersonalFile(path).stamp(), undefined)
  }
  // A save that followed the link would have left 1 byte here.
  assert.equal(statSync(full).size, MIB)
})

test('new instructions that do not fit on the disk leave no part of them', {
  skip: process.platform === 'win32' && 'needs a limit on the size of files',
}, () => {
  const path = join(temp, 'cut.md')
  const save = `
    import { PersonalFile } from ${JSON.stringify(import.meta.resolve('./personalFile.ts'))}
    const file = new PersonalFile(${JSON.stringify(path)})
    console.log(await file.write('a'.repeat(${MIB}), 'utf8', undefined).catch(({ code }) => code))`
  // The shell sets the limit and then becomes Node, which inherits it. `$0` is the path of Node
  // and `$1` the script. Whether the shell counts in blocks of 512 or 1024 bytes, 200 of them are
  // far less than the 1 MiB to be saved.
  const command = 'ulimit -f 200; exec "$0" --input-type=module -e "$1"'
  assert.equal(execFileSync('sh', ['-c', command, process.execPath, save], { encoding: 'utf8' }).trim(), 'EFBIG')
  assert.ok(!existsSync(path))
})
