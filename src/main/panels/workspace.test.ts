/*
 * Runs the workspace's file operations on real folders and checks both the answer and what is on
 * the disk afterwards. project() sets up the files of a test and returns the workspace with the
 * paths it needs. Where calls must be refused, snapshots from before and after are compared,
 * because an error alone doesn't prove that nothing changed. Two tests start a second Node
 * process, since a limit on the file size or a patched fs would otherwise affect the whole test
 * run.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { pbkdf2 } from 'node:crypto'
import fs, {
  chmodSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { posixOnly, project, snapshot } from './workspaceFixture.ts'

const OUTSIDE = { message: 'Chemin refusé\u00a0: il n’est pas dans le dossier du projet.' }
const ODD_NAME = { message: /^Chemin refusé\u00a0: Kivo Desktop n’ouvre aucun fichier dont le nom contient/ }
const LEAVES = { message: 'Chemin refusé\u00a0: il sort du dossier du projet (lien ou raccourci).' }
const IN_GIT = { message: 'Chemin refusé\u00a0: le dossier .git n’est pas modifiable ici.' }
const NETWORK = { message: 'Ce lien mène sur le réseau\u00a0: Kivo Desktop ne le suit pas.' }
const NO_FILE = { message: 'Ce n’est pas un fichier.' }
const FOLDER = { message: 'C’est un dossier.' }

test('nothing leads out of the folder or into .git', posixOnly, async () => {
  const { workspace, root, trash, outside, shown } = project('walls', {
    'a.txt': 'a',
    '.git/config': 'git',
    'deep/b.txt': 'b',
  })
  // A relative target starts at the folder that holds the link, not at the root. 'deep/out'
  // therefore needs two steps up to get outside, where 'out' needs one. 'gone' has no target, and
  // 'loop' leads to itself.
  for (const [link, target] of [
    ['out', '../outside'],
    ['deep/out', '../../outside/secret'],
    ['git', '.git'],
    ['gone', 'nowhere'],
    ['loop', 'loop'],
    ['net', '/net/server/share'],
    ['in', 'deep'],
  ] as const) {
    symlinkSync(target, join(root, link))
  }
  const before = [root, outside, trash].map(snapshot)
  // The expected refusal also fixes which check wins. '../12:30' is outside and has a colon in its
  // name, and must be refused as outside. 'git/new/x' and 'out/new/x' don't exist yet, so the part
  // of the path that does exist must decide.
  for (const [path, refusal] of [
    ['../outside/secret', OUTSIDE],
    [join(outside, 'secret'), OUTSIDE],
    [`file://${outside}/secret`, OUTSIDE],
    ['a\0', OUTSIDE],
    [7, OUTSIDE],
    ['deep\\b.txt', ODD_NAME],
    ['deep/12:30', ODD_NAME],
    ['../12:30', OUTSIDE],
    ['.git/config', IN_GIT],
    ['deep/.GIT/x', IN_GIT],
    ['git/config', IN_GIT],
    ['git/new/x', IN_GIT],
    ['out/secret', LEAVES],
    ['out/new/x', LEAVES],
    ['deep/out', LEAVES],
    ['gone', LEAVES],
    ['gone/x', LEAVES],
    ['loop', NETWORK],
    ['net/x', NETWORK],
    ['', NO_FILE],
    ['deep', FOLDER],
    ['in', FOLDER],
  ] as const) {
    await assert.rejects(workspace.read(path), refusal, `read ${path}`)
    // The last argument forces a save past a conflict. It must not get past the checks of the
    // path.
    await assert.rejects(workspace.write(path, 'x', 'utf8', undefined, true), refusal, `write ${path}`)
  }
  for (const path of ['out/x', 'git/x', 'gone/x', 'deep/out', '.git/x', 'deep/.git/x', '../x', 'net/x', '']) {
    await assert.rejects(workspace.createFile(path), { name: 'PanelError' }, `create ${path}`)
    await assert.rejects(workspace.createDir(path), { name: 'PanelError' }, `create folder ${path}`)
    await assert.rejects(
      workspace.versions.replaceKeepingCopy(path, Buffer.from('x')),
      { name: 'PanelError' },
      `replace ${path}`,
    )
  }
  for (const path of ['out/secret', 'git/config', 'git', '.git', '']) {
    await assert.rejects(workspace.rename(path, 'mine'), { name: 'PanelError' }, `rename ${path}`)
    await assert.rejects(workspace.trash(path), { name: 'PanelError' }, `trash ${path}`)
  }
  // 'gone' is a link without a target. A check that follows links would find the name free, and
  // the rename would replace the link.
  for (const name of ['../x', 'a/b', '.Git', '', 'deep', 'gone']) {
    await assert.rejects(workspace.rename('a.txt', name), { name: 'PanelError' }, `rename to ${name}`)
  }
  assert.deepEqual([root, outside, trash].map(snapshot), before)

  // Operations on a link don't change its target.
  assert.equal(await workspace.rename('out', 'away'), 'away')
  await workspace.trash('away')
  assert.deepEqual(snapshot(outside), before[1])
  assert.ok(lstatSync(join(trash, '1-away')).isSymbolicLink())
  workspace.reveal('deep/out')
  workspace.reveal('')
  assert.deepEqual(shown, [join(root, 'deep/out'), root])
  assert.equal((await workspace.read('in/b.txt')).kind, 'text')
})

test('a folder that becomes a link during a save leads nothing out', posixOnly, async () => {
  const { workspace, root, outside } = project('swap', { 'deep/secret': 'secret' })
  const stamp = await workspace.stamp('deep/secret')
  const resolve = workspace.resolve.bind(workspace)
  // The real check runs first, while 'deep' is still a folder of the project. The swap then
  // happens before the caller gets the place, so an approved path now leads to outside/secret. The
  // save must notice this later, or it would overwrite that file.
  workspace.resolve = (...args) => {
    const place = resolve(...args)
    renameSync(join(root, 'deep'), join(root, 'before'))
    symlinkSync(outside, join(root, 'deep'))
    return place
  }
  await assert.rejects(workspace.write('deep/secret', 'mine', 'utf8', stamp), LEAVES)
  assert.equal(readFileSync(join(outside, 'secret'), 'utf8'), 'secret')
})

test('a save never covers what it did not replace', async () => {
  const { workspace, root, text } = project('saves', { 'a.txt': 'one' })
  const opened = await workspace.read('a.txt')
  assert.ok(opened.kind === 'text')
  writeFileSync(join(root, 'a.txt'), 'two')
  const before = snapshot(root)
  assert.deepEqual(await workspace.write('a.txt', 'mine', 'utf8', opened.fingerprint), {
    ok: false,
    conflict: 'changed',
  })
  assert.deepEqual(await workspace.write('x/b.txt', 'mine', 'utf8', opened.fingerprint), {
    ok: false,
    conflict: 'deleted',
  })
  assert.deepEqual(snapshot(root), before)
  writeFileSync(join(root, 'grown.log'), '')
  // Truncating to a greater size extends the file to 2 GiB without writing its content. A file far
  // above the 8 MiB that an editor opens must still count as changed, not make the save fail.
  truncateSync(join(root, 'grown.log'), 2 ** 31)
  assert.deepEqual(await workspace.write('grown.log', 'mine', 'utf8', opened.fingerprint), {
    ok: false,
    conflict: 'changed',
  })

  const stamp = await workspace.stamp('a.txt')
  const saved = await workspace.write('a.txt', 'mine', 'utf8', stamp)
  assert.deepEqual(saved, { ok: true, fingerprint: await workspace.stamp('a.txt') })
  assert.equal(text('a.txt'), 'mine')
  assert.ok((await workspace.write('a.txt', 'forced', 'utf8', stamp, true)).ok)
  assert.ok((await workspace.write('new/folder/b.txt', 'é', 'utf16le', undefined)).ok)
  // FF FE is the byte order mark of little-endian UTF-16, and é (U+00E9) follows as E9 00. The
  // save adds the mark itself, since the text has none.
  assert.deepEqual(readFileSync(join(root, 'new/folder/b.txt')), Buffer.from([0xff, 0xfe, 0xe9, 0]))
  await assert.rejects(workspace.write('a.txt', 'x', 'latin1', undefined), {
    message: 'Ce fichier n’est pas en UTF-8\u00a0: il est ouvert en lecture seule.',
  })
  assert.equal(text('a.txt'), 'forced')
  assert.ok(workspace.changes.wroteRecently('new/folder/b.txt') && !workspace.changes.wroteRecently('new/folder'))
})

test('of two saves at once, one counts and the other learns of it', async () => {
  const { workspace, text } = project('twice', { 'a.txt': 'opened' })
  const stamp = await workspace.stamp('a.txt')
  // The first text is three times as long as the second. If the two saves ran side by side, both
  // could pass the check against the same stamp, and one text would be lost without a conflict.
  const texts = ['a'.repeat(900_000), 'b'.repeat(300_000)]
  const results = await Promise.all(texts.map((each) => workspace.write('a.txt', each, 'utf8', stamp)))
  assert.deepEqual(
    results.map((result) => result.ok || result.conflict),
    [true, 'changed'],
  )
  assert.ok(text('a.txt') === texts[0])
})

test('a save that the disk refuses leaves the file as it was', posixOnly, async () => {
  const { root, text } = project('full', { 'a.txt': 'old '.repeat(10_000), 'new.txt': '' })
  // Each save writes 400,000 bytes. The limit of 200 blocks allows 204,800 bytes at most, with
  // blocks of 1024 bytes, so both fail partway. The old text has 40,000 bytes, and a save that
  // wrote straight into the file would have destroyed it by then.
  const save = `
    import { Workspace } from ${JSON.stringify(import.meta.resolve('./workspace.ts'))}
    const workspace = new Workspace(${JSON.stringify(root)}, {})
    const saves = ['a.txt', 'new.txt'].map((path) => workspace.write(path, 'new '.repeat(100_000), 'utf8', undefined))
    console.log((await Promise.allSettled(saves)).map(({ status }) => status).join())`
  // A limit on the file size replaces a full disk. In both cases, a write stores a part of the bytes before it fails.
  const command = 'ulimit -f 200; exec "$0" --input-type=module -e "$1"'
  const answer = execFileSync('sh', ['-c', command, process.execPath, save], { encoding: 'utf8' })
  assert.equal(answer.trim(), 'rejected,rejected')
  assert.ok(text('a.txt') === 'old '.repeat(10_000))
  assert.equal(text('new.txt'), '')
})

test('what is saved has reached the disk, so that a power cut takes nothing from it', {
  skip: process.platform !== 'linux' && 'needs to see what is behind an open file',
}, async (t) => {
  const { workspace } = project('flushed', { 'a.txt': 'old' })
  const { fdatasync } = fs
  const flushed: string[] = []
  // /proc/self/fd gives the content behind the open descriptor, whatever name the file has.
  // Reading it before the real flush shows that the bytes were already written when the flush was
  // requested.
  t.mock.method(fs, 'fdatasync', (file: number, done: fs.NoParamCallback) => {
    flushed.push(readFileSync(`/proc/self/fd/${file}`, 'utf8'))
    fdatasync(file, done)
  })
  // Modules that import fdatasync by name see the mock only after this call. The same call after
  // restoring gives them the real function back.
  syncBuiltinESMExports()
  t.after(() => {
    t.mock.restoreAll()
    syncBuiltinESMExports()
  })
  await workspace.write('a.txt', 'saved', 'utf8', await workspace.stamp('a.txt'))
  assert.deepEqual(flushed, ['saved'])
  await workspace.versions.replaceKeepingCopy('a.txt', Buffer.from('earlier'))
  assert.deepEqual(flushed, ['saved', 'saved', 'earlier'], 'the copy that goes to the trash, then the file')
})

test('a file that another program replaces during a read is read whole', async () => {
  const { workspace, root } = project('during', { 'a.txt': '' })
  // Each round gives the read one more step before the file changes, so the replacement comes at
  // seven different moments.
  for (let steps = 1; steps < 8; steps++) {
    writeFileSync(join(root, 'a.txt'), 'old end')
    const read = workspace.bytesUpTo('a.txt', 100)
    // Each turn of the event loop lets the read take its next step.
    for (let step = 0; step < steps; step++) {
      await setImmediate()
      // Nothing wakes this wait, so it blocks the main thread for 5 ms. Meanwhile, a file
      // operation on another thread can finish, and its result is ready for the next turn.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 5)
    }
    writeFileSync(join(root, 'a.txt'), 'a longer text with a new end')
    // The old text has 7 characters. A read that kept that size but got the new bytes would return
    // 'a longe', which doesn't end in 'end'. Both whole texts do, so either is accepted.
    assert.match(String(await read), /end$/, `after ${steps} steps`)
  }
})

test('what no editor opens is told apart without waiting for it', posixOnly, async () => {
  const { workspace, root } = project('kinds', { 'full.txt': '', 'over.txt': '', 'picture.png': 'a\0b' })
  // This is one byte above the limit. 'full.txt' has exactly 8 MiB and must still open as text.
  truncateSync(join(root, 'over.txt'), 8 * 1024 * 1024 + 1)
  writeFileSync(join(root, 'full.txt'), 'a'.repeat(8 * 1024 * 1024))
  // A plain open of a pipe for reading waits until a program opens it for writing, so an operation
  // that did this would hang the test.
  execFileSync('mkfifo', [join(root, 'pipe')])
  assert.equal((await workspace.read('full.txt')).kind, 'text')
  assert.deepEqual(await workspace.read('over.txt'), { kind: 'too_big', path: 'over.txt', size: 8 * 1024 * 1024 + 1 })
  assert.deepEqual(await workspace.read('picture.png'), { kind: 'binary', path: 'picture.png', size: 3 })
  assert.deepEqual(await workspace.read('x/none'), { kind: 'missing', path: 'x/none' })
  await assert.rejects(workspace.read('pipe'), NO_FILE)
  await assert.rejects(workspace.write('pipe', 'x', 'utf8', undefined), NO_FILE)
  for (const path of ['pipe', 'over.txt', 'none', '']) assert.equal(await workspace.stamp(path), undefined, path)
  assert.equal(await workspace.bytes('pipe'), undefined)
  assert.equal(await workspace.bytesUpTo('picture.png', 2), 'too_big')
  assert.deepEqual(await workspace.bytesUpTo('picture.png', 3), Buffer.from('a\0b'))
})

test('what lies in a closed folder is not told to be gone', posixOnly, async (t) => {
  const { workspace, root } = project('closed', { 'closed/a.txt': 'a' })
  // The other user must be able to pass through the parent folder, or the refusal would come from
  // there and not from 'closed'.
  chmodSync(dirname(root), 0o755)
  chmodSync(join(root, 'closed'), 0)
  // Root can read every folder, so the test continues as another user.
  if (process.getuid?.() === 0) process.seteuid?.(65534)
  t.after(() => {
    // seteuid leaves the real user ID alone, so getuid still gives the first user. That user must
    // be back before the chmod, because the other user may not change the folder's mode.
    process.seteuid?.(process.getuid?.() ?? 0)
    chmodSync(join(root, 'closed'), 0o755)
  })
  await assert.rejects(workspace.trash('closed/a.txt'), { code: 'EACCES' })
})

test('files and folders are made and renamed without replacing any', async () => {
  const { workspace, root, text } = project('names', { 'a.txt': 'a', 'b.txt': 'b', 'dir/x': 'x' })
  assert.equal(await workspace.createFile(' new/c.txt '), 'new/c.txt')
  assert.equal(await workspace.createDir('new/deep/er'), 'new/deep/er')
  assert.equal(await workspace.rename('new/c.txt', ' d.txt '), 'new/d.txt')
  assert.equal(await workspace.rename('dir', 'dir'), 'dir')
  const before = snapshot(root)
  for (const [attempt, message] of [
    [() => workspace.createFile('a.txt'), 'Ce fichier existe déjà.'],
    [() => workspace.createFile('dir'), 'Ce fichier existe déjà.'],
    [() => workspace.createFile('.git/x'), 'Nom de fichier invalide.'],
    [() => workspace.createDir('a.txt'), 'Ce dossier existe déjà.'],
    [() => workspace.createDir('x/.GIT'), 'Nom de dossier invalide.'],
    [() => workspace.rename('a.txt', 'b.txt'), 'Un fichier ou un dossier porte déjà ce nom.'],
    [() => workspace.rename('a.txt', 'dir'), 'Un fichier ou un dossier porte déjà ce nom.'],
    [() => workspace.rename('a.txt', 'x/y'), 'Nom invalide.'],
  ] as const) {
    await assert.rejects(attempt, { name: 'PanelError', message })
  }
  assert.deepEqual(snapshot(root), before)
  if (process.platform === 'linux') {
    writeFileSync(join(root, 'A.txt'), 'another')
    await assert.rejects(workspace.rename('a.txt', 'A.txt'), /porte déjà ce nom/)
    assert.equal(text('A.txt'), 'another')
  }
  // These jobs keep all threads for asynchronous file operations busy. If the rename were asynchronous, another program
  // could create the target first.
  for (let thread = 0; thread < 4; thread++) pbkdf2('', '', 50_000, 64, 'sha512', () => {})
  const renaming = workspace.rename('a.txt', 'late.txt')
  // The rename isn't awaited yet. The flag 'wx' fails if the file exists, so EEXIST proves that
  // the new name was already taken when rename() returned its promise.
  assert.throws(() => writeFileSync(join(root, 'late.txt'), 'theirs', { flag: 'wx' }), { code: 'EEXIST' })
  await renaming
})

test('a file that its name does not lead to is not told to be in the trash', {
  skip: process.platform !== 'linux' && 'only there a name can be any bytes',
}, async () => {
  const { workspace, root } = project('bytes')
  // The byte E9 alone isn't valid UTF-8. As a string, the name gets a replacement character
  // instead, and that name leads to no file.
  writeFileSync(Buffer.concat([Buffer.from(`${root}/caf`), Buffer.from([0xe9])]), '')
  const [file] = (await workspace.list('', false)).entries
  await assert.rejects(workspace.trash(file?.path), { message: 'Fichier introuvable.' })
  await workspace.trash('gone')
})

test('a listing shows a folder as a person reads it', posixOnly, async () => {
  const { workspace, root } = project('listing', {
    ...{
      'a10.txt': '',
      'a9.txt': '',
      'Été.txt': '',
      'etc.txt': '',
      'b/x': '',
      'out/x': '',
      '.gitignore': 'out\n*.log',
    },
    ...{ 'x.log': '', '.git/HEAD': '', 'Thumbs.db': '', 'a:b': '', 'b/.DS_Store': '' },
  })
  symlinkSync('b', join(root, 'zlink'))
  symlinkSync('nowhere', join(root, 'gone'))
  symlinkSync('/net/server/share', join(root, 'net'))
  execFileSync('mkfifo', [join(root, 'pipe')])
  const { entries, truncated } = await workspace.list('', true)
  const shown = entries.map(
    ({ path, type, link, ignored }) => `${path} ${type}${link ? ' link' : ''}${ignored ? ' ignored' : ''}`,
  )
  // Folders come first, and a link to a folder counts as one. Numbers sort by value ('a9' before
  // 'a10'), and the accent doesn't push 'Été' behind 'x.log'. A link that is broken or leads to
  // the network appears as a file. '.git', 'Thumbs.db', 'a:b' and the pipe are left out.
  assert.deepEqual(shown, [
    ...['b dir', 'out dir ignored', 'zlink dir link'],
    ...[
      '.gitignore file',
      'a9.txt file',
      'a10.txt file',
      'etc.txt file',
      'Été.txt file',
      'gone file link',
      'net file link',
    ],
    'x.log file ignored',
  ])
  assert.equal(truncated, false)
  assert.deepEqual((await workspace.list('', false)).entries.length, entries.length - 2)
  assert.deepEqual((await workspace.list('out', true)).entries[0], {
    ...{ name: 'x', path: 'out/x', type: 'file', link: false, ignored: true },
  })
  // A missing subfolder gives an empty list while the project folder exists. Once that is removed,
  // the listing fails instead, as checked at the end.
  assert.deepEqual(await workspace.list('none', true), { entries: [], truncated: false })
  await assert.rejects(workspace.list('a9.txt', true), { message: 'Dossier illisible.' })

  mkdirSync(join(root, 'many'))
  for (let i = 0; i < 10_000; i++) {
    writeFileSync(join(root, 'many', `f${i}`), '')
    if (i % 500 === 0) mkdirSync(join(root, 'many', `folder${i}`))
  }
  const many = await workspace.list('many', false)
  const folders = many.entries.filter(({ type }) => type === 'dir')
  // 'many' holds 10,000 files and 20 folders, one at each multiple of 500 from 0 to 9,500. The
  // list is cut at 5,000 entries but keeps all 20 folders, so the cut drops files alone.
  assert.deepEqual([many.entries.length, folders.length, many.truncated], [5000, 20, true])
  rmSync(root, { recursive: true })
  for (const path of ['', 'many']) {
    await assert.rejects(workspace.list(path, true), { message: 'Ce dossier n’existe plus.' }, path)
  }
})

test('a file that Electron takes for a folder is a file of the person’s like any other', () => {
  const { root, trash } = project('archive', { 'app.asar': 'packed' })
  // The script imitates Electron: the patched functions take a path that ends in '.asar' to its
  // parent folder, so the file looks like a folder. 'original-fs' returns the copy made before the
  // patch. The workspace is imported last and dynamically, because a static import would run
  // before the patches.
  const use = `
    import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    import { dirname, join } from 'node:path'
    const original = { ...fs, promises: { ...fs.promises } }
    const { getBuiltinModule } = process
    process.getBuiltinModule = (name) => (name === 'original-fs' ? original : getBuiltinModule(name))
    const patch = (functions, names) => {
      for (const name of names) {
        const plain = functions[name]
        functions[name] = (path, ...rest) => plain(String(path).endsWith('.asar') ? dirname(path) : path, ...rest)
      }
    }
    patch(fs, ['lstatSync', 'readFileSync', 'statSync'])
    patch(fs.promises, ['copyFile', 'lstat', 'open', 'readFile', 'stat'])
    syncBuiltinESMExports()

    const { Workspace } = await import(${JSON.stringify(import.meta.resolve('./workspace.ts'))})
    const workspace = new Workspace(${JSON.stringify(root)}, {
      trashItem: async (path) => fs.renameSync(path, join(${JSON.stringify(trash)}, 'copy')),
    })
    const { entries } = await workspace.list('', true)
    const { text, fingerprint } = await workspace.read('app.asar')
    const saved = await workspace.write('app.asar', 'saved', 'utf8', fingerprint)
    await workspace.versions.replaceKeepingCopy('app.asar', Buffer.from('earlier'))
    console.log(JSON.stringify([entries[0].type, text, saved.ok]))`
  const answer = execFileSync(process.execPath, ['--input-type=module', '-e', use], { encoding: 'utf8' })
  assert.deepEqual(JSON.parse(answer), ['file', 'packed', true])
  assert.equal(readFileSync(join(trash, 'copy'), 'utf8'), 'saved')
  assert.equal(readFileSync(join(root, 'app.asar'), 'utf8'), 'earlier')
})
