/*
 * Checks on real files that replacing or trashing never loses the old content: when the trash
 * refuses, when the process is killed halfway, while another process reads the file, and when
 * someone writes to it in the meantime. Two of the tests run an inline script in a child Node
 * process, so that the parent can inspect the disk after a kill or during the replacements.
 */
import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import {
  chmodSync,
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises'
import { Workspace } from './workspace.ts'
import { posixOnly, project, snapshot } from './workspaceFixture.ts'

test('what is given up goes to the trash, or nothing happens', async () => {
  // The `old` file lies in an abandon folder without a mark, so cleaning must spare it. It also
  // occupies the plain name, which forces the next replacement to use a suffix.
  const { workspace, root, trash, trashed, state, text } = project('trash', {
    'src/run.sh': 'of the agent',
    'src/.kivo-versions-abandonnees/old': 'kept',
    'a.txt': 'a',
    'b.txt': 'b',
  })
  if (process.platform !== 'win32') chmodSync(join(root, 'src/run.sh'), 0o755)
  state.full = true
  // The later comparison with this snapshot also proves that the refused attempts left no
  // temporary folder behind.
  const before = snapshot(root)
  await assert.rejects(workspace.trash('src'), {
    message: 'La corbeille n’est pas disponible\u00a0: rien n’a été supprimé.',
  })
  for (const path of ['src/run.sh', 'a.txt']) {
    await assert.rejects(workspace.versions.replaceKeepingCopy(path, Buffer.from('earlier')), {
      message: 'La corbeille n’est pas disponible\u00a0: rien n’a été abandonné, le fichier reste tel quel.',
    })
  }
  assert.deepEqual(snapshot(root), before)

  state.full = false
  assert.deepEqual(await workspace.versions.replaceKeepingCopy('src/run.sh', Buffer.from('earlier')), { trashed: true })
  assert.equal(text('src/run.sh'), 'earlier')
  if (process.platform !== 'win32') assert.equal(statSync(join(root, 'src/run.sh')).mode & 0o777, 0o755)
  assert.equal(readFileSync(join(trash, '1-run.sh'), 'utf8'), 'of the agent')
  // The suffix is three random bytes written as six hexadecimal digits.
  assert.match(trashed[0] ?? '', /[\\/]\.kivo-versions-abandonnees-[0-9a-f]{6}[\\/]run\.sh$/)
  assert.deepEqual(readdirSync(join(root, 'src')).sort(), ['.kivo-versions-abandonnees', 'run.sh'])
  // There was no earlier version, so nothing is trashed, and the missing parent folder is created.
  assert.deepEqual(await workspace.versions.replaceKeepingCopy('back/again.txt', Buffer.from('x')), { trashed: false })
  // Both files share a parent folder, so the two replacements compete for the same temporary name
  // and must not clear each other's folder.
  const together = ['a.txt', 'b.txt'].map((path) => workspace.versions.replaceKeepingCopy(path, Buffer.from('earlier')))
  assert.deepEqual(await Promise.all(together), [{ trashed: true }, { trashed: true }])

  await workspace.trash('src')
  // Trashing a path that is already gone must not reject.
  await workspace.trash('src')
  // The number counts the items trashed so far: run.sh was 1, the two text files 2 and 3.
  assert.equal(readFileSync(join(trash, '4-src/run.sh'), 'utf8'), 'earlier')
  assert.ok(workspace.changes.wroteRecently('src/run.sh'), 'what lay in the folder went by the same hand')
})

test('what an application killed in the middle leaves goes to the trash at the next use', posixOnly, async () => {
  const { workspace, root, trash, text } = project('killed', {
    'src/a.txt': 'of the agent',
    'src/b.txt': 'b',
    'src/.kivo-versions-abandonnees-0123ab/a.txt': 'taken back from the trash',
  })
  // The child kills itself when the copy is about to be trashed. No `finally` runs, so the marked
  // folder stays, and a.txt still has its old content.
  const abandon = `
    import { Workspace } from ${JSON.stringify(import.meta.resolve('./workspace.ts'))}
    const trashItem = () => process.kill(process.pid, 'SIGKILL')
    const workspace = new Workspace(${JSON.stringify(root)}, { trashItem })
    await workspace.versions.replaceKeepingCopy('src/a.txt', Buffer.from('earlier'))`
  const left = join(root, 'src/.kivo-versions-abandonnees')
  // Listing the folder and replacing another file in it must each trigger the cleaning.
  for (const [count, use] of [
    () => workspace.list('src', false),
    () => workspace.versions.replaceKeepingCopy('src/b.txt', Buffer.from('b')),
  ].entries()) {
    assert.equal(spawnSync(process.execPath, ['--input-type=module', '-e', abandon]).signal, 'SIGKILL')
    assert.ok(existsSync(left))
    await use()
    // The cleaning isn't awaited by the call that starts it, so the test polls for up to 30
    // seconds.
    for (const end = Date.now() + 30_000; existsSync(left); await pause(5)) assert.ok(Date.now() < end, 'it stays')
    // Each round adds one copy, so the first expects 1 and the second 2. The filter leaves out the
    // copy of b.txt that the second round makes.
    const copies = readdirSync(trash).filter((name) => name.endsWith('a.txt'))
    assert.deepEqual(
      copies.map((name) => readFileSync(join(trash, name), 'utf8')),
      Array(count + 1).fill('of the agent'),
    )
  }
  assert.equal(text('src/a.txt'), 'of the agent')
  assert.equal(text('src/.kivo-versions-abandonnees-0123ab/a.txt'), 'taken back from the trash')
})

test(
  'a file that is given up is whole at every moment, so that the application may end at any',
  posixOnly,
  async () => {
    // A large file makes a partial write last long enough to be observed.
    const size = 20_000_000
    const { root } = project('whole', { 'a.txt': 'a'.repeat(size) })
    // The letter alternates from b at 1 to b again at 11, and the file starts with a, so each
    // replacement changes every byte. A half-written file would show two different ends.
    const abandon = `
    import { rmSync } from 'node:fs'
    import { Workspace } from ${JSON.stringify(import.meta.resolve('./workspace.ts'))}
    const workspace = new Workspace(${JSON.stringify(root)}, { trashItem: async (path) => rmSync(path) })
    for (let at = 1; at < 12; at++) await workspace.versions.replaceKeepingCopy('a.txt', Buffer.alloc(${size}, 'ab'[at % 2]))`
    const child = spawn(process.execPath, ['--input-type=module', '-e', abandon], { stdio: 'inherit' })
    const seen = new Set<string>()
    const letter = Buffer.alloc(1)
    while (child.exitCode === null) {
      // Both ends are read through one descriptor, which keeps pointing to the same version even
      // if a rename replaces the file between the reads.
      const file = openSync(join(root, 'a.txt'), 'r')
      // `readSync` fills the buffer before `toString` reads it. At the end of a truncated file it
      // returns 0, which gives an empty text that the final pattern rejects.
      const ends = [0, size - 1].map((at) => letter.toString('latin1', 0, readSync(file, letter, 0, 1, at)))
      closeSync(file)
      seen.add(ends.join(''))
      // Gives the event loop a turn; otherwise `exitCode` would never be updated and the loop
      // wouldn't end.
      await nextTurn()
    }
    assert.equal(child.exitCode, 0)
    // A busy machine may show this process only one of the versions.
    for (const ends of seen) assert.match(ends, /^(?:aa|bb)$/)
  },
)

test('what is written while a version goes to the trash stays', async () => {
  const { root, text } = project('late', { 'a.txt': 'of the agent' })
  const workspace = new Workspace(root, {
    // Writes to the file after its copy was made and before the new content takes its place. The
    // size goes from 12 to 13 bytes, so the change is noticed even if the modification time is
    // equal.
    trashItem: async () => writeFileSync(join(root, 'a.txt'), 'of the person'),
    showItemInFolder() {},
    gitOutside: () => [],
  })
  await assert.rejects(
    workspace.versions.replaceKeepingCopy('a.txt', Buffer.from('earlier')),
    /relisez les changements/,
  )
  assert.equal(text('a.txt'), 'of the person')
})
