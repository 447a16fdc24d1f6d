import assert from 'node:assert/strict'
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { pbkdf2 } from 'node:crypto'
import fs, {
  chmodSync,
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises'
import { Workspace } from './workspace.ts'

const temp = mkdtempSync(join(tmpdir(), 'kivo-workspace-'))
after(() => rmSync(temp, { recursive: true }))

const OUTSIDE = { message: 'Chemin refusé\u00a0: il n’est pas dans le dossier du projet.' }
const ODD_NAME = { message: /^Chemin refusé\u00a0: Kivo Desktop n’ouvre aucun fichier dont le nom contient/ }
const LEAVES = { message: 'Chemin refusé\u00a0: il sort du dossier du projet (lien ou raccourci).' }
const IN_GIT = { message: 'Chemin refusé\u00a0: le dossier .git n’est pas modifiable ici.' }
const NETWORK = { message: 'Ce lien mène sur le réseau\u00a0: Kivo Desktop ne le suit pas.' }
const NO_FILE = { message: 'Ce n’est pas un fichier.' }
const FOLDER = { message: 'C’est un dossier.' }

/** A project with files in it, a folder that serves as the system's trash, and one beside it that nothing may touch. */
function project(name: string, files: Readonly<Record<string, string>> = {}) {
  const base = join(temp, name)
  const [root, trash, outside] = ['project', 'trash', 'outside'].map((part) => join(base, part)) as [
    string,
    string,
    string,
  ]
  for (const folder of [root, trash, outside]) mkdirSync(folder, { recursive: true })
  writeFileSync(join(outside, 'secret'), 'secret')
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  const trashed: string[] = []
  const shown: string[] = []
  const state = { full: false }
  const workspace = new Workspace(root, {
    async trashItem(path) {
      if (state.full) throw new Error('no trash')
      trashed.push(path)
      renameSync(path, join(trash, `${trashed.length}-${basename(path)}`))
    },
    showItemInFolder: (path) => shown.push(path),
    gitOutside: () => [],
  })
  const text = (path: string) => readFileSync(join(root, path), 'utf8')
  return { workspace, root, trash, outside, trashed, shown, state, text }
}

/** Everything below a folder with what it holds, to show that nothing changed. */
function snapshot(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .sort()
    .map((path) => {
      const info = lstatSync(join(folder, path))
      return `${path} ${info.mode} ${info.isFile() ? `${info.mtimeMs} ${readFileSync(join(folder, path))}` : ''}`
    })
}

const posixOnly = { skip: process.platform === 'win32' && 'needs links and named pipes' }

test('nothing leads out of the folder or into .git', posixOnly, async () => {
  const { workspace, root, trash, outside, shown } = project('walls', {
    'a.txt': 'a',
    '.git/config': 'git',
    'deep/b.txt': 'b',
  })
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
    await assert.rejects(workspace.write(path, 'x', 'utf8', undefined, true), refusal, `write ${path}`)
  }
  for (const path of ['out/x', 'git/x', 'gone/x', 'deep/out', '.git/x', 'deep/.git/x', '../x', 'net/x', '']) {
    await assert.rejects(workspace.createFile(path), { name: 'PanelError' }, `create ${path}`)
    await assert.rejects(workspace.createDir(path), { name: 'PanelError' }, `create folder ${path}`)
    await assert.rejects(
      workspace.replaceKeepingCopy(path, Buffer.from('x')),
      { name: 'PanelError' },
      `replace ${path}`,
    )
  }
  for (const path of ['out/secret', 'git/config', 'git', '.git', '']) {
    await assert.rejects(workspace.rename(path, 'mine'), { name: 'PanelError' }, `rename ${path}`)
    await assert.rejects(workspace.trash(path), { name: 'PanelError' }, `trash ${path}`)
  }
  for (const name of ['../x', 'a/b', '.Git', '', 'deep', 'gone']) {
    await assert.rejects(workspace.rename('a.txt', name), { name: 'PanelError' }, `rename to ${name}`)
  }
  assert.deepEqual([root, outside, trash].map(snapshot), before)

  // What is done to a link itself leaves alone what it leads to.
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
  assert.deepEqual(readFileSync(join(root, 'new/folder/b.txt')), Buffer.from([0xff, 0xfe, 0xe9, 0]))
  await assert.rejects(workspace.write('a.txt', 'x', 'latin1', undefined), {
    message: 'Ce fichier n’est pas en UTF-8\u00a0: il est ouvert en lecture seule.',
  })
  assert.equal(text('a.txt'), 'forced')
  assert.ok(workspace.wroteRecently('new/folder/b.txt') && !workspace.wroteRecently('new/folder'))
})

test('of two saves at once, one counts and the other learns of it', async () => {
  const { workspace, text } = project('twice', { 'a.txt': 'opened' })
  const stamp = await workspace.stamp('a.txt')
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
  const save = `
    import { Workspace } from ${JSON.stringify(import.meta.resolve('./workspace.ts'))}
    const workspace = new Workspace(${JSON.stringify(root)}, {})
    const saves = ['a.txt', 'new.txt'].map((path) => workspace.write(path, 'new '.repeat(100_000), 'utf8', undefined))
    console.log((await Promise.allSettled(saves)).map(({ status }) => status).join())`
  // A limit on the size of files stands for a full disk: in both cases some of the bytes are still taken.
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
  t.mock.method(fs, 'fdatasync', (file: number, done: fs.NoParamCallback) => {
    flushed.push(readFileSync(`/proc/self/fd/${file}`, 'utf8'))
    fdatasync(file, done)
  })
  syncBuiltinESMExports()
  t.after(() => {
    t.mock.restoreAll()
    syncBuiltinESMExports()
  })
  await workspace.write('a.txt', 'saved', 'utf8', await workspace.stamp('a.txt'))
  assert.deepEqual(flushed, ['saved'])
  await workspace.replaceKeepingCopy('a.txt', Buffer.from('earlier'))
  assert.deepEqual(flushed, ['saved', 'saved', 'earlier'], 'the copy that goes to the trash, then the file')
})

test('what no editor opens is told apart without waiting for it', posixOnly, async () => {
  const { workspace, root } = project('kinds', { 'full.txt': '', 'over.txt': '', 'picture.png': 'a\0b' })
  truncateSync(join(root, 'over.txt'), 8 * 1024 * 1024 + 1)
  writeFileSync(join(root, 'full.txt'), 'a'.repeat(8 * 1024 * 1024))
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

test('what is given up goes to the trash, or nothing happens', async () => {
  const { workspace, root, trash, trashed, state, text } = project('trash', {
    'src/run.sh': 'of the agent',
    'src/.kivo-versions-abandonnees/old': 'kept',
    'a.txt': 'a',
    'b.txt': 'b',
  })
  if (process.platform !== 'win32') chmodSync(join(root, 'src/run.sh'), 0o755)
  state.full = true
  const before = snapshot(root)
  await assert.rejects(workspace.trash('src'), {
    message: 'La corbeille n’est pas disponible\u00a0: rien n’a été supprimé.',
  })
  for (const path of ['src/run.sh', 'a.txt']) {
    await assert.rejects(workspace.replaceKeepingCopy(path, Buffer.from('earlier')), {
      message: 'La corbeille n’est pas disponible\u00a0: rien n’a été abandonné, le fichier reste tel quel.',
    })
  }
  assert.deepEqual(snapshot(root), before)

  state.full = false
  assert.deepEqual(await workspace.replaceKeepingCopy('src/run.sh', Buffer.from('earlier')), { trashed: true })
  assert.equal(text('src/run.sh'), 'earlier')
  if (process.platform !== 'win32') assert.equal(statSync(join(root, 'src/run.sh')).mode & 0o777, 0o755)
  assert.equal(readFileSync(join(trash, '1-run.sh'), 'utf8'), 'of the agent')
  assert.match(trashed[0] ?? '', /[\\/]\.kivo-versions-abandonnees-[0-9a-f]{6}[\\/]run\.sh$/)
  assert.deepEqual(readdirSync(join(root, 'src')).sort(), ['.kivo-versions-abandonnees', 'run.sh'])
  assert.deepEqual(await workspace.replaceKeepingCopy('back/again.txt', Buffer.from('x')), { trashed: false })
  const together = ['a.txt', 'b.txt'].map((path) => workspace.replaceKeepingCopy(path, Buffer.from('earlier')))
  assert.deepEqual(await Promise.all(together), [{ trashed: true }, { trashed: true }])

  await workspace.trash('src')
  await workspace.trash('src')
  assert.equal(readFileSync(join(trash, '4-src/run.sh'), 'utf8'), 'earlier')
  assert.ok(workspace.wroteRecently('src/run.sh'), 'what lay in the folder went by the same hand')
})

test('what an application killed in the middle leaves goes to the trash at the next use', posixOnly, async () => {
  const { workspace, root, trash, text } = project('killed', {
    'src/a.txt': 'of the agent',
    'src/b.txt': 'b',
    'src/.kivo-versions-abandonnees-0123ab/a.txt': 'taken back from the trash',
  })
  const abandon = `
    import { Workspace } from ${JSON.stringify(import.meta.resolve('./workspace.ts'))}
    const trashItem = () => process.kill(process.pid, 'SIGKILL')
    const workspace = new Workspace(${JSON.stringify(root)}, { trashItem })
    await workspace.replaceKeepingCopy('src/a.txt', Buffer.from('earlier'))`
  const left = join(root, 'src/.kivo-versions-abandonnees')
  for (const [count, use] of [
    () => workspace.list('src', false),
    () => workspace.replaceKeepingCopy('src/b.txt', Buffer.from('b')),
  ].entries()) {
    assert.equal(spawnSync(process.execPath, ['--input-type=module', '-e', abandon]).signal, 'SIGKILL')
    assert.ok(existsSync(left))
    await use()
    for (const end = Date.now() + 30_000; existsSync(left); await pause(5)) assert.ok(Date.now() < end, 'it stays')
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
    const size = 20_000_000
    const { root } = project('whole', { 'a.txt': 'a'.repeat(size) })
    const abandon = `
    import { rmSync } from 'node:fs'
    import { Workspace } from ${JSON.stringify(import.meta.resolve('./workspace.ts'))}
    const workspace = new Workspace(${JSON.stringify(root)}, { trashItem: async (path) => rmSync(path) })
    for (let at = 1; at < 12; at++) await workspace.replaceKeepingCopy('a.txt', Buffer.alloc(${size}, 'ab'[at % 2]))`
    const child = spawn(process.execPath, ['--input-type=module', '-e', abandon], { stdio: 'inherit' })
    const seen = new Set<string>()
    const letter = Buffer.alloc(1)
    while (child.exitCode === null) {
      const file = openSync(join(root, 'a.txt'), 'r')
      const ends = [0, size - 1].map((at) => letter.toString('latin1', 0, readSync(file, letter, 0, 1, at)))
      closeSync(file)
      seen.add(ends.join(''))
      await nextTurn()
    }
    assert.equal(child.exitCode, 0)
    assert.deepEqual([...seen].sort(), ['aa', 'bb'])
  },
)

test('a write of the application’s is its own until another program writes there', async () => {
  const { workspace, root } = project('own', { 'a.txt': 'a' })
  await workspace.write('a.txt', 'saved', 'utf8', undefined)
  assert.ok(workspace.wroteRecently('a.txt'))
  writeFileSync(join(root, 'a.txt'), 'of the agent')
  assert.equal(workspace.wroteRecently('a.txt'), false)
  await workspace.replaceKeepingCopy('a.txt', Buffer.from('earlier'))
  assert.ok(workspace.wroteRecently('a.txt'))
})

test('what is written while a version goes to the trash stays', async () => {
  const { root, text } = project('late', { 'a.txt': 'of the agent' })
  const workspace = new Workspace(root, {
    trashItem: async () => writeFileSync(join(root, 'a.txt'), 'of the person'),
    showItemInFolder() {},
    gitOutside: () => [],
  })
  await assert.rejects(workspace.replaceKeepingCopy('a.txt', Buffer.from('earlier')), /relisez les changements/)
  assert.equal(text('a.txt'), 'of the person')
})

test('what lies in a closed folder is not told to be gone', posixOnly, async (t) => {
  const { workspace, root } = project('closed', { 'closed/a.txt': 'a' })
  chmodSync(temp, 0o755)
  chmodSync(join(root, 'closed'), 0)
  // Nothing is closed to the system's own user.
  if (process.getuid?.() === 0) process.seteuid?.(65534)
  t.after(() => {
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
  // With every thread busy that waits for the disk, another program could make the file before the rename is done.
  for (let thread = 0; thread < 4; thread++) pbkdf2('', '', 50_000, 64, 'sha512', () => {})
  const renaming = workspace.rename('a.txt', 'late.txt')
  assert.throws(() => writeFileSync(join(root, 'late.txt'), 'theirs', { flag: 'wx' }), { code: 'EEXIST' })
  await renaming
})

test('a file that its name does not lead to is not told to be in the trash', {
  skip: process.platform !== 'linux' && 'only there a name can be any bytes',
}, async () => {
  const { workspace, root } = project('bytes')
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
  assert.deepEqual(await workspace.list('none', true), { entries: [], truncated: false })
  await assert.rejects(workspace.list('a9.txt', true), { message: 'Dossier illisible.' })

  mkdirSync(join(root, 'many'))
  for (let i = 0; i < 10_000; i++) {
    writeFileSync(join(root, 'many', `f${i}`), '')
    if (i % 500 === 0) mkdirSync(join(root, 'many', `folder${i}`))
  }
  const many = await workspace.list('many', false)
  const folders = many.entries.filter(({ type }) => type === 'dir')
  assert.deepEqual([many.entries.length, folders.length, many.truncated], [5000, 20, true])
  rmSync(root, { recursive: true })
  for (const path of ['', 'many']) {
    await assert.rejects(workspace.list(path, true), { message: 'Ce dossier n’existe plus.' }, path)
  }
})
