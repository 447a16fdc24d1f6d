/*
 * Runs AgentChanges against real folders and real git repositories in a temporary directory, and
 * checks which files count as the agent's and what each of them held before. A test builds a
 * project, enables a connection, waits for the first snapshot, and then plays the page, the agent
 * and the file watcher by hand. Baselines come back in three forms that the assertions keep apart:
 * text for known content, null for a file that did not exist, and undefined for content that is
 * not known. Tests about timing replace the clock with a variable, while the files on disk keep
 * real times, so the order of writes, reports and clock steps matters.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { findGit } from '../core/git.ts'
import { AgentChanges, type AgentChangesDeps } from './agentChanges.ts'
import { snapshotsCount } from './fixture.ts'

const temp = mkdtempSync(join(tmpdir(), 'kivo-changes-'))
after(() => rmSync(temp, { recursive: true, force: true }))

const posixOnly = { skip: process.platform === 'win32' }
const CONN = 'c_1'

function git(dir: string, ...args: string[]): string {
  // The identity is passed on the command line, so commits work on a machine without a git
  // configuration. A git command that fails throws and so fails the test.
  return execFileSync('git', ['-C', dir, '-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { encoding: 'utf8' })
}

/** Creates a project folder, and functions that play the agent's messages. */
function project(name: string, files: Readonly<Record<string, string | Buffer>>, deps: Partial<AgentChangesDeps> = {}) {
  const folder = join(temp, name)
  const shadowRoot = join(temp, `${name}-snapshots`)
  const write = (path: string, content: string | Buffer) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content)
  }
  // Not recursive on purpose of the check it gives: a second project with the same name throws
  // instead of sharing a folder, so names must differ across the whole run.
  mkdirSync(folder)
  for (const [path, content] of Object.entries(files)) write(path, content)
  // `deps` is spread last, so a test can replace the clock, the git program or the size limits.
  const changes = new AgentChanges({ git: () => findGit(), shadowRoot, onChanged: () => {}, ...deps })
  // Takes the first entry of the snapshot root, so it is meaningful only while the project has a
  // single repository there.
  const shadow = () => join(shadowRoot, readdirSync(shadowRoot)[0] ?? '')
  // Numbers the tool calls. `edit` raises it first, so each edit is a call of its own, while a
  // plain `report` continues the latest one unless the update brings its own `toolCallId`, which
  // is spread later and wins.
  let calls = 0
  const report = (update: object) =>
    changes.agentMessage(CONN, {
      method: 'session/update',
      params: { update: { sessionUpdate: 'tool_call', toolCallId: `t${calls}`, ...update } },
    })
  return {
    folder,
    shadowRoot,
    changes,
    write,
    shadow,
    report,
    settled: () => snapshotsCount(shadowRoot),
    begin: (id: string | number = 1) => changes.pageMessage(CONN, { method: 'session/prompt', id }),
    // Answers the prompt with the same id, which is what ends the turn.
    end: (id: string | number = 1) => changes.agentMessage(CONN, { id, result: {} }),
    edit(...paths: string[]) {
      calls += 1
      report({ kind: 'edit', status: 'pending', locations: paths.map((path) => ({ path: join(folder, path) })) })
    },
    // Passes null and undefined through unchanged. Latin-1 turns each byte into one character, so
    // comparing strings compares bytes, and an empty file gives an empty string and not null.
    async before(path: string) {
      const bytes = await changes.baseline(CONN, path)
      return bytes && Buffer.from(bytes).toString('latin1')
    },
    trees: () => git(shadow(), 'cat-file', '--batch-all-objects', '--batch-check=%(objecttype) %(objectname)'),
  }
}

test('every file comes back byte for byte, whatever the project’s own git makes of it', async () => {
  // Six characters, byte order mark included, make 12 bytes. If the `working-tree-encoding`
  // attribute applied to snapshots, git would store this file as UTF-8 and the bytes would differ.
  const utf16 = Buffer.from('\ufeffété\r\n', 'utf16le')
  const files = {
    '.gitattributes': '* text=auto ident\n*.u16 working-tree-encoding=UTF-16LE-BOM\n*.up filter=up\n',
    'crlf.txt': 'a\r\nb\r\n',
    'mixed.txt': 'a\r\nb\n$Id: x$',
    'wide.u16': utf16,
    'f.up': 'lower',
    'empty.txt': '',
    'bin.dat': Buffer.from([0, 1, 13, 10, 255]),
    'é [a] *.txt': 'odd',
    'copied.txt': 'lent',
  }
  const p = project('bytes', files)
  git(p.folder, 'init', '-q')
  // In the project's own repository this filter stores `LOWER` for `f.up`. The baseline must still
  // be `lower`.
  git(p.folder, 'config', 'filter.up.clean', 'tr a-z A-Z')
  git(p.folder, 'add', '.')
  git(p.folder, 'commit', '-qm', 'a')
  // Status runs before the index is read, because it may refresh the index file. The first call
  // therefore leaves the index settled for the comparison with the second.
  const own = () => [git(p.folder, 'status', '--short'), readFileSync(join(p.folder, '.git/index')).toString('hex')]
  const before = own()
  p.changes.enable(CONN, p.folder)
  await p.settled()
  p.edit(...Object.keys(files))
  for (const [path, content] of Object.entries(files)) {
    assert.equal(await p.before(path), Buffer.from(content).toString('latin1'), path)
  }
  assert.deepEqual(own(), before, 'the project’s own repository')
  assert.equal(p.changes.touched(CONN).length, Object.keys(files).length)
})

test('a file that was there is never told to be new', async () => {
  const p = project(
    'absent',
    {
      '.gitignore': 'dist\n!.env\n',
      '.env': 'SECRET=1',
      'a/.env.local': 'SECRET=1',
      '.env.example': 'SECRET=',
      'Secrets/list.txt': 'SECRET=1',
      'server.PEM': 'SECRET=1',
      'dist/out.js': 'built',
      'web/node_modules/x/i.js': 'x',
      'nested/in.txt': 'nested',
      'hollow/in.txt': 'no commit',
      'big.txt': 'x'.repeat(2000),
      'kept.txt': 'kept',
      'becomes/file.txt': 'in a folder',
    },
    { maxFileBytes: 1000 },
  )
  // Both folders become repositories inside the project, but only `nested` gets a commit. Git
  // treats the two differently when it adds the outer folder, and neither may lead to null for the
  // file inside.
  for (const dir of ['nested', 'hollow']) git(join(p.folder, dir), 'init', '-q')
  git(join(p.folder, 'nested'), 'add', '.')
  git(join(p.folder, 'nested'), 'commit', '-qm', 'a')
  p.changes.enable(CONN, p.folder)
  await p.settled()
  // Undefined is the careful answer for a file that existed but was not stored: a secret, an
  // ignored or nested file, or `big.txt` with 2000 bytes against a limit of 1000. Null is right
  // only for the two new files, because abandoning a change with a null baseline means deleting
  // the file.
  const cases = {
    '.env': undefined,
    'a/.env.local': undefined,
    '.env.example': 'SECRET=',
    'Secrets/list.txt': undefined,
    'server.PEM': undefined,
    'dist/out.js': undefined,
    'web/node_modules/x/i.js': undefined,
    'nested/in.txt': undefined,
    'hollow/in.txt': undefined,
    'big.txt': undefined,
    'kept.txt': 'kept',
    'new.txt': null,
    'src/new.txt': null,
  }
  p.edit(...Object.keys(cases))
  for (const [path, expected] of Object.entries(cases)) assert.equal(await p.before(path), expected, path)
  // Goes through the stored objects themselves, so a secret would be found even if no baseline
  // gave it out.
  const blobs = p.trees().match(/(?<=blob )\w+/g) ?? []
  for (const blob of blobs) assert.doesNotMatch(git(p.shadow(), 'cat-file', 'blob', blob), /SECRET=1/)

  // Folders replace files and files replace folders. Small files grow and big ones shrink.
  rmSync(join(p.folder, 'becomes'), { recursive: true })
  // `becomes` was a folder and is now a file. The next line does the opposite with `kept.txt`, so
  // the second snapshot must replace entries of the other kind.
  p.write('becomes', 'a file')
  rmSync(join(p.folder, 'kept.txt'))
  p.write('kept.txt/inner.txt', 'inner')
  // Crosses the limit of 1000 bytes downwards, from 2000 to 10. The truncation of `.env.example`
  // to 5000 crosses it upwards, since truncating beyond the end fills the file with zero bytes.
  truncateSync(join(p.folder, 'big.txt'), 10)
  truncateSync(join(p.folder, 'dist/out.js'), 0)
  truncateSync(join(p.folder, '.env.example'), 5000)
  // A touched file keeps its first baseline, so these must leave the list before a later edit can
  // take one from the new snapshot.
  for (const path of ['big.txt', 'kept.txt', '.env.example']) p.changes.forget(CONN, path)
  // Puts more than one step of the millisecond clock between these writes and the snapshot that
  // `begin` starts.
  await wait(2)
  p.begin()
  await p.settled()
  p.edit('becomes', 'kept.txt/inner.txt', 'big.txt', '.env.example')
  assert.equal(await p.before('becomes'), 'a file')
  assert.equal(await p.before('kept.txt/inner.txt'), 'inner')
  assert.equal(await p.before('big.txt'), 'x'.repeat(10))
  assert.equal(await p.before('.env.example'), undefined, 'too big now, and its older version is not this one')
})

test('snapshots go on after git was ended in the middle, and when the project’s repository is replaced', async () => {
  const p = project('heals', { 'a.txt': 'one', 'b.txt': 'other' })
  git(p.folder, 'init', '-q')
  git(p.folder, 'add', '.')
  git(p.folder, 'commit', '-qm', 'a')
  p.changes.enable(CONN, p.folder)
  await p.settled()
  // Git refuses to update an index while its lock file exists, which is the state that a killed
  // git process leaves behind.
  writeFileSync(join(p.shadow(), 'index.lock'), '')
  rmSync(join(p.folder, '.git'), { recursive: true })
  p.write('b.txt', 'changed by the person')
  p.begin()
  await p.settled()
  p.edit('a.txt', 'b.txt')
  assert.equal(await p.before('a.txt'), 'one')
  // The first snapshot holds `other`, so this text can only come from a second snapshot that
  // succeeded in spite of the lock.
  assert.equal(await p.before('b.txt'), 'changed by the person')
})

test('a file that nobody may read is left out, and holds up no other', posixOnly, async (t) => {
  const p = project('unreadable', { 'a.txt': 'a', 'closed.txt': 'closed', 'closed/in.txt': 'in' })
  if (process.getuid?.() === 0) return t.skip('the administrator reads everything')
  execFileSync('chmod', ['0', join(p.folder, 'closed.txt'), join(p.folder, 'closed')])
  // Without the permission, the removal of the temporary directory at the end could not enter this
  // folder.
  t.after(() => execFileSync('chmod', ['700', join(p.folder, 'closed')]))
  p.changes.enable(CONN, p.folder)
  await p.settled()
  p.edit('a.txt', 'closed.txt', 'closed/in.txt')
  assert.deepEqual(await Promise.all(['a.txt', 'closed.txt', 'closed/in.txt'].map(p.before)), [
    'a',
    undefined,
    undefined,
  ])
})

test('what the agent changed is told from what others did', async () => {
  // Only the test moves this clock. The age of a file is measured in real time and then subtracted
  // from it, so a file written a moment ago counts as changed just before `now`.
  let now = 1_000_000
  const p = project('whose', { 'a.txt': 'a', 'b.txt': 'b', 'real/c.txt': 'c' }, { now: () => now })
  const onDisk = (...paths: string[]) =>
    p.changes.fsChanged(
      CONN,
      { paths, all: false },
      (path) => path === 'own.txt',
      (path) => path === 'ignored.txt',
    )
  const touched = () => p.changes.touched(CONN)
  p.changes.enable(CONN, p.folder)
  onDisk('a.txt')
  p.report({ kind: 'execute', status: 'in_progress' })
  onDisk('a.txt')
  assert.deepEqual(touched(), [], 'nobody asked the agent for anything')
  p.begin(7)
  // Only `a.txt` passes the filters. The others are the application's own file, an ignored one, a
  // folder, a path with a git segment in capitals, and the project folder itself.
  onDisk('a.txt', 'own.txt', 'ignored.txt', 'real', 'x/.GIT/config', '')
  assert.deepEqual(touched(), ['a.txt'])
  p.report({ kind: 'execute', status: 'completed' })
  // A finished command still counts as work for a while, in case the watcher is slow. At 4000 ms
  // `b.txt` is no longer the agent's, and with the clock set back to 3000 ms it is.
  now += 4000
  onDisk('b.txt')
  p.changes.agentMessage(CONN, { id: '7', result: {} })
  assert.deepEqual(touched(), ['a.txt'])
  now -= 1000
  onDisk('b.txt')
  assert.deepEqual(touched(), ['a.txt', 'b.txt'])

  // The watcher may report a command's last change after the agent has answered.
  p.end(7)
  onDisk('last.txt')
  // After a turn has ended, `fsChanged` also asks whether the agent worked `REPORT_DELAY_MS` ago.
  // At 501 ms after the end that moment lies outside the turn, so `later.txt` is not the agent's.
  now += 501
  onDisk('later.txt')
  assert.deepEqual(touched(), ['a.txt', 'b.txt', 'last.txt'])

  const path = join(p.folder, 'd.txt')
  // Each row has a call id, one or two messages and whether `d.txt` must then be listed. The list
  // carries over between rows, so the row that expects true has to come last.
  const cases: [string, object, object, boolean][] = [
    ['failed', { kind: 'edit', status: 'failed', locations: [{ path }] }, {}, false],
    ['reads', { kind: 'read', locations: [{ path }] }, { status: 'completed' }, false],
    ['says it later', { locations: [{ path }] }, { status: 'completed' }, true],
  ]
  for (const [name, first, second, counts] of cases) {
    p.report({ toolCallId: name, ...first })
    if (Object.keys(second).length > 0) p.report({ toolCallId: name, ...second })
    assert.equal(touched().includes('d.txt'), counts, name)
  }
  if (process.platform !== 'win32') {
    symlinkSync('real/c.txt', join(p.folder, 'link'))
    // The call names `link`, but the path is resolved before it is listed, so the target appears.
    p.edit('link')
    assert.ok(touched().includes('real/c.txt'), 'what is written through a link changes another file')
  }
})

test('what the person writes while the agent waits for them is theirs', async () => {
  let now = 1_000_000
  const files = { 'a.txt': 'a', 'asked.txt': 'asked', 'mine.txt': 'm', 'early.txt': 'e' }
  const p = project('asked', files, { now: () => now })
  const never = () => false
  const touched = () => p.changes.touched(CONN)
  /** Writes a file one second later. This is so soon after the last event that the file's time decides who wrote it. */
  const write = (path: string, text: string) => {
    now += 1000
    p.write(path, text)
    p.changes.fsChanged(CONN, { paths: [path], all: false }, never, never)
  }
  const call = { toolCallId: 'asked', kind: 'edit', locations: [{ path: join(p.folder, 'asked.txt') }] }
  const ask = (id: number) => {
    const options = ['allow_once', 'reject_once'].map((kind) => ({ optionId: kind, kind }))
    // The second announcement of the same call must not replace the first guess, which holds the
    // version from before the call.
    for (const _ of ['announces', 'says more']) p.report({ ...call, status: 'pending' })
    // Moves the clock past the time in which the command that completed just before still counts
    // as work. Otherwise `early.txt` would be taken for its result.
    now += id === 1 ? 5000 : 0
    if (id === 1) write('early.txt', 'the agent was still writing down what it wants to do')
    p.changes.agentMessage(CONN, { method: 'session/request_permission', id, params: { toolCall: call, options } })
  }
  const answer = (id: number, optionId: string) =>
    p.changes.pageMessage(CONN, { id, result: { outcome: { outcome: 'selected', optionId } } })
  p.changes.enable(CONN, p.folder)
  await p.settled()
  p.begin()
  await p.settled()

  p.report({ toolCallId: 'before', kind: 'execute', status: 'completed' })
  ask(1)
  write('mine.txt', 'mine')
  // The announcement had put `asked.txt` on the list as a guess. The question proves that the call
  // has not begun, so `#settleGuesses` took it off again.
  assert.deepEqual(touched(), [], 'while the question is open')
  answer(1, 'reject_once')
  p.report({ toolCallId: 'asked', status: 'failed' })
  write('mine.txt', 'mine too')
  assert.deepEqual(touched(), [], 'after a no')
  // The template turns a buffer into its text, and a missing value into the word `undefined`.
  const known = async () => `${(await p.changes.lastKnown(CONN, ['asked.txt'])).get('asked.txt')}`
  assert.equal(await known(), 'asked')

  ask(2)
  write('asked.txt', 'the person’s')
  // A new snapshot counts only after a delay.
  await wait(600)
  await p.settled()
  // The watcher reports this save only after the answer. By then the file is at least 50 ms old,
  // which places the write before the answer and makes it the person's.
  p.write('mine.txt', 'saved just before the answer')
  now += 100
  await wait(50)
  answer(2, 'allow_once')
  p.changes.fsChanged(CONN, { paths: ['mine.txt'], all: false }, never, never)
  write('asked.txt', 'the agent’s')
  write('made.txt', 'by an agent that never says that a call runs')
  assert.deepEqual(touched(), ['asked.txt', 'made.txt'])
  // The baseline is the text that the person wrote during the question, not `asked`. The
  // typographic apostrophe takes several bytes in UTF-8, so the expected text goes through the
  // same Latin-1 form as `before`.
  assert.equal(await p.before('asked.txt'), Buffer.from('the person’s').toString('latin1'))

  p.report({ toolCallId: 'asked', status: 'completed' })
  p.begin(2)
  await p.settled()
  assert.equal(await known(), 'the agent’s')
  // The file is already listed, so its guess has `isNew` false, and settling it must neither drop
  // the file nor lose its last known content.
  ask(3)
  assert.equal(await known(), 'the agent’s', 'the agent asks for a file that it has changed before')

  now += 1000
  answer(3, 'allow_once')
  now += 100
  p.write('soon.txt', 'soon after the answer')
  /** Stands for a busy machine. */
  const isOwnSlowly = () => {
    const start = Date.now()
    while (Date.now() < start + 200);
    now += Date.now() - start
    return false
  }
  // The file is written 100 ms after the answer, then the check takes 200 ms. With the time read
  // at the start of `fsChanged`, an age of 200 ms would point to 100 ms before the answer. Reading
  // the clock again gives 100 ms after it.
  p.changes.fsChanged(CONN, { paths: ['soon.txt'], all: false }, isOwnSlowly, never)
  assert.ok(touched().includes('soon.txt'), 'handled slowly')
})

test('what the agent changed among thousands of files is found, and nothing that others made', async () => {
  // The watcher reports that it lost track either while the command runs or about 600 ms after the
  // turn. Both must give the same list.
  for (const heard of ['at once', 'late']) {
    const p = project(`flood ${heard}`, { 'a.txt': 'a', 'b.txt': 'b', 'mine.txt': 'm', 'src/c.txt': 'c' })
    const never = () => false
    const onDisk = (paths: string[], all: boolean) => p.changes.fsChanged(CONN, { paths, all }, never, never)
    p.changes.enable(CONN, p.folder)
    await p.settled()
    p.begin()
    await p.settled()
    p.write('mine.txt', 'mine')
    // The turn has begun but no tool runs yet, so this change belongs to the person.
    onDisk(['mine.txt'], false)
    p.report({ kind: 'execute', status: 'in_progress' })
    p.write('a.txt', 'agent')
    rmSync(join(p.folder, 'b.txt'))
    p.write('node_modules/x/index.js', 'x')
    p.write('src/new.txt', 'new')
    // The one path given is in a heavy folder and is skipped, so the flag `all` alone must lead to
    // the agent's files.
    const flood = () => onDisk(['node_modules/x/index.js'], true)
    if (heard === 'at once') flood()
    p.report({ status: 'completed' })
    p.end()
    await wait(600)
    // These two writes come 600 ms after the turn. A comparison with the snapshot finds them as
    // well, and only their times show that the agent did not make them.
    p.write('src/mine.txt', 'mine')
    p.write('src/c.txt', 'mine')
    if (heard === 'late') flood()
    await wait(600)
    await p.settled()
    assert.deepEqual(p.changes.touched(CONN), ['a.txt', 'b.txt', 'src/new.txt'], heard)
    assert.deepEqual(await Promise.all(['a.txt', 'b.txt', 'src/new.txt'].map(p.before)), ['a', 'b', null])
  }
})

test('the agent’s next change counts from what the person kept', async () => {
  const p = project('next', { 'a.txt': 'one', 'b.txt': 'b' })
  p.changes.enable(CONN, p.folder)
  await p.settled()
  p.begin()
  await p.settled()
  p.edit('a.txt')
  p.write('a.txt', 'two')
  // The content given here becomes the last known version, so the next edit starts from `two`
  // without a new snapshot.
  p.changes.keep(CONN, 'a.txt', Buffer.from('two'))
  assert.deepEqual(p.changes.touched(CONN), [])
  p.edit('a.txt')
  assert.equal(await p.before('a.txt'), 'two')
  p.changes.setBase(CONN, 'a.txt', Buffer.from('half'))
  // Nothing is renamed on disk. The baseline follows the names alone, and `c.txt` has the partly
  // kept text `half`.
  p.changes.renamed(p.folder, 'a.txt', 'c.txt')
  assert.equal(await p.before('c.txt'), 'half')

  // If the agent changes a file before the new snapshot is complete, the last snapshot has the baseline.
  p.end()
  p.begin(2)
  p.edit('b.txt')
  p.write('b.txt', 'agent')
  await p.settled()
  assert.equal(await p.before('b.txt'), 'b')
  p.changes.end(CONN)
  assert.equal(await p.before('b.txt'), undefined)
})

test('the person’s work is not taken for the agent’s where the disk tells of it late', async () => {
  let now = 1_000_000
  const p = project('late', { 'a.txt': 'a' }, { now: () => now })
  const never = () => false
  const onDisk = (path: string) => p.changes.fsChanged(CONN, { paths: [path], all: false }, never, never)
  p.changes.enable(CONN, p.folder)
  await p.settled()
  p.begin()
  p.edit('new.txt')
  p.write('new.txt', 'agent')
  onDisk('new.txt')
  p.end()
  const known = async () => (await p.changes.lastKnown(CONN, ['new.txt'])).get('new.txt')
  /** Waits until the pending snapshot counts and the file's last known content is `text`. */
  const becomes = async (text: string) => {
    for (const end = Date.now() + 20_000; `${await known()}` !== text; await wait(20)) {
      assert.ok(Date.now() < end, `known is ${await known()}, not ${text}`)
    }
  }
  await becomes('agent')
  // Goes beyond the 5000 ms in which a late report is judged by the file's time, so the report
  // below is plainly not the agent's.
  now += 10_000
  p.write('new.txt', 'agent and person')
  p.begin(2)
  // The snapshot already contains the person's text.
  await becomes('undefined')
  // The file is on the agent's list and someone else changed it, so the caller is told to read it
  // and call `changedByOthers`.
  assert.deepEqual(onDisk('new.txt'), ['new.txt'])
  assert.equal(await known(), undefined)

  const holding = (text: string) => new Map([['new.txt', Buffer.from(text)]])
  const [was, is] = [holding('agent and person'), holding('person')]
  // Remembers how much was known when the report came. The edit further down raises the revision,
  // so the second call with this old number must not bring the outdated text back.
  const heard = p.changes.revision(CONN)
  await p.changes.changedByOthers(CONN, ['new.txt'], was, is, heard)
  assert.equal(`${await known()}`, 'person')
  p.edit('new.txt')
  await p.changes.changedByOthers(CONN, ['new.txt'], was, is, heard)
  assert.equal(await known(), undefined, 'the agent has come to it since')
})

test('a file that the agent moves while the person’s edit is handled is not told to be new', async () => {
  const p = project('overtaken', { 'a.txt': 'a' })
  p.changes.enable(CONN, p.folder)
  await p.settled()
  p.begin()
  p.write('made.txt', 'agent')
  p.edit('made.txt')
  const heard = p.changes.revision(CONN)
  p.write('made.txt', 'agent and person')
  const edited = new Map([['made.txt', Buffer.from('agent and person')]])
  // Not awaited on purpose of the overlap: the call runs on until it reads the baselines and has
  // by then recorded what `made.txt` was. The rename below happens during that read.
  const handled = p.changes.changedByOthers(CONN, ['made.txt'], new Map(), edited, heard)
  renameSync(join(p.folder, 'made.txt'), join(p.folder, 'there.txt'))
  p.edit('made.txt', 'there.txt')
  await handled
  // The system's clock for files may be a few milliseconds late.
  await wait(20)
  // Written after the loss of `made.txt`, so it is too young to be the moved file and may still be
  // told to be new.
  p.write('new.txt', 'agent')
  p.edit('new.txt')
  assert.deepEqual(await Promise.all(['made.txt', 'there.txt', 'new.txt'].map(p.before)), [undefined, undefined, null])
})

test('a file of the person’s is not told to be new after the agent moved its folder', async () => {
  const p = project('moved folder', { 'a.txt': 'a' })
  const never = () => false
  p.changes.enable(CONN, p.folder)
  await p.settled()
  p.write('src/mine.txt', 'made by the person')
  p.changes.fsChanged(CONN, { paths: ['src/mine.txt'], all: false }, never, never)
  p.begin()
  p.edit('src/mine.txt')
  // A rename keeps the modification times of the files inside, so `lib/mine.txt` is older than the
  // loss of its old path and may be the person's file.
  renameSync(join(p.folder, 'src'), join(p.folder, 'lib'))
  // The watcher reports the folder's old name, and not those of its files.
  p.edit('src', 'lib/mine.txt')
  assert.equal(await p.before('lib/mine.txt'), undefined)
})

test('changes that others took away follow a renamed folder and a new connection, and come back as the agent’s', async () => {
  const p = project('aside', { 'src/a.txt': 'one' })
  p.changes.enable(CONN, p.folder)
  await p.settled()
  p.begin()
  p.edit('src/a.txt')
  p.write('src/a.txt', 'agent')
  const [one, agent] = [Buffer.from('one'), Buffer.from('agent')]
  const become = (connId: string, path: string, was: Buffer, is: Buffer) =>
    p.changes.changedByOthers(connId, [path], new Map([[path, was]]), new Map([[path, is]]))
  // Someone puts `one` back, which leaves nothing of the agent's change in the file. The change is
  // set aside, so it can be recognised when the same text returns.
  await become(CONN, 'src/a.txt', agent, one)
  renameSync(join(p.folder, 'src'), join(p.folder, 'lib'))
  p.changes.renamed(p.folder, 'src', 'lib')
  // Enabled before the move, so `move` has to merge the list and the set-aside changes into an
  // existing connection instead of just renaming the old one.
  p.changes.enable('c_2', p.folder)
  p.changes.move(CONN, 'c_2')
  await become('c_2', 'lib/a.txt', one, agent)
  assert.deepEqual(p.changes.touched('c_2'), ['lib/a.txt'])
  assert.deepEqual(await p.changes.baseline('c_2', 'lib/a.txt'), one)
})

/**
 * Behaves as git does on a Mac, where it composes accented letters by default. A Mac finds a file under both forms of
 * its name, so the test links both. Only the decomposed name is listed.
 */
const MAC_GIT = `#!${process.execPath}
const { spawnSync } = require('node:child_process')
const args = process.argv.slice(2)
const plain = args.includes('core.precomposeunicode=false')
const composed = (text) => (plain ? text : text.normalize('NFC'))
const files = args.indexOf('--') + 1 || args.length
const input = args.some((arg) => /^--(?:stdin|batch)$/.test(arg)) ? require('node:fs').readFileSync(0) : undefined
const sent = [...args.slice(0, files), ...args.slice(files).map(composed)]
const { status, stdout, stderr } = spawnSync(${JSON.stringify(findGit())}, sent, { input })
const isListed = (name) => name === (plain ? name.normalize('NFD') : name.normalize('NFC'))
const lines = args.includes('ls-files') ? stdout.toString().split('\\0').filter(isListed).join('\\0') : stdout
process.stdout.write(lines)
process.stderr.write(stderr)
process.exitCode = status`

test(
  'a committed file has its earlier version, whatever the person’s own git ignores or renames',
  posixOnly,
  async (t) => {
    const macGit = join(temp, 'mac-git.cjs')
    // The script is started directly through its first line, so it must be executable.
    writeFileSync(macGit, MAC_GIT, { mode: 0o755 })
    // In this form the accented letter is two code points, a plain e and a combining accent. The
    // composed form is one, so the two names differ as bytes.
    const name = 'Présentation.md'.normalize('NFD')
    const p = project('personal', { [name]: 'slides', 'AGENTS.md': 'rules' }, { git: () => macGit })
    linkSync(join(p.folder, name), join(p.folder, name.normalize('NFC')))
    mkdirSync(join(temp, 'config/git'), { recursive: true })
    // Git reads this path below `XDG_CONFIG_HOME` as the person's global ignore list. A snapshot
    // that followed it would lack `AGENTS.md`.
    writeFileSync(join(temp, 'config/git/ignore'), 'AGENTS.md\n')
    const { XDG_CONFIG_HOME: before = '' } = process.env
    process.env.XDG_CONFIG_HOME = join(temp, 'config')
    t.after(() => {
      // A variable that was not set has to be deleted, because assigning undefined to an
      // environment variable stores the word `undefined`.
      if (before) process.env.XDG_CONFIG_HOME = before
      else delete process.env.XDG_CONFIG_HOME
    })
    p.changes.enable(CONN, p.folder)
    await p.settled()
    p.edit(name, 'AGENTS.md')
    assert.deepEqual([await p.before(name), await p.before('AGENTS.md')], ['slides', 'rules'])
  },
)

test('the private repositories do not grow without end', async () => {
  const p = project('full', { 'a.txt': 'a' }, { maxRepoBytes: 3000 })
  git(p.folder, 'init', '-q')
  p.changes.enable(CONN, p.folder)
  await p.settled()
  // Random bytes don't compress, so 9000 of them take the repository over its limit of 3000.
  p.write('noise.bin', execFileSync('head', ['-c', '9000', '/dev/urandom']))
  p.begin()
  await p.settled()
  assert.ok(existsSync(join(p.shadow(), 'kivo-full')))
  p.edit('a.txt')
  assert.equal(await p.before('a.txt'), 'a')

  const { shadowRoot } = p
  const name = (digit: string) => `s2-${digit.repeat(20)}.git`
  // Besides the full repository of this test, there is one that will be made old, a recent one,
  // one whose name lacks the prefix, and an unrelated folder. Only the recent one and the
  // unrelated one may stay.
  for (const dir of [name('1'), name('2'), `${'3'.repeat(20)}.git`, 'other']) {
    mkdirSync(join(shadowRoot, dir))
    writeFileSync(join(shadowRoot, dir, 'index'), '')
  }
  // File times are given in seconds, and this is 15 days ago.
  const old = Date.now() / 1000 - 15 * 24 * 60 * 60
  utimesSync(join(shadowRoot, name('1'), 'index'), old, old)
  AgentChanges.prune(shadowRoot)
  for (const left of [name('2'), 'other']) assert.ok(existsSync(join(shadowRoot, left)), left)
  // The removal goes on after `prune` has returned, so the test polls for up to 1500 times 20 ms,
  // about 30 seconds.
  for (let tries = 0; readdirSync(shadowRoot).length > 2 && tries < 1500; tries++) await wait(20)
  assert.deepEqual(readdirSync(shadowRoot).sort(), ['other', name('2')])
  AgentChanges.prune(join(temp, 'none'))
})

test('what was there before the agent is either known or not told', async () => {
  const files = { 'a.txt': 'a', 'b.txt': 'b', 'dir/c.txt': 'c', 'd.txt': 'd', 'e.txt': 'e' }
  // With a limit of 200 bytes the first snapshot already fills the repository, so later turns
  // bring no new baselines.
  const p = project('since', files, { maxRepoBytes: 200 })
  git(p.folder, 'init', '-q')
  p.changes.enable(CONN, p.folder)
  await p.settled()
  assert.ok(existsSync(join(p.shadow(), 'kivo-full')), 'there will be no other snapshot')
  const never = () => false
  const others = (...paths: string[]) => p.changes.fsChanged(CONN, { paths, all: false }, never, never)

  // Most editors save a new file and rename it.
  p.write('a.txt~', 'the person’s work since')
  renameSync(join(p.folder, 'a.txt~'), join(p.folder, 'a.txt'))
  others('a.txt')
  p.write('d.txt', 'saved')
  await p.changes.changedByOthers(CONN, ['d.txt'], new Map(), new Map([['d.txt', Buffer.from('saved')]]))
  p.changes.renamed(p.folder, 'dir', 'moved')
  p.begin()
  p.edit('a.txt', 'b.txt', 'moved/c.txt', 'dir/c.txt', 'd.txt')
  // `a.txt` changed with unknown content, `d.txt` changed with content that was passed on, and
  // `b.txt` is as in the snapshot. The rename gives the old content to `moved/c.txt` and leaves
  // `dir/c.txt` as a name without a file.
  const known = { 'a.txt': undefined, 'b.txt': 'b', 'moved/c.txt': 'c', 'dir/c.txt': null, 'd.txt': 'saved' }
  for (const [path, text] of Object.entries(known)) assert.equal(await p.before(path), text, path)

  // The content of `a.txt` is unknown, so a file that the agent moved from there may be the person's. This stays true
  // after git restores another file at that path.
  renameSync(join(p.folder, 'a.txt'), join(p.folder, 'there.txt'))
  p.edit('a.txt', 'there.txt')
  assert.equal(await p.before('there.txt'), undefined)
  p.write('a.txt', 'back')
  await p.changes.changedByOthers(
    CONN,
    ['a.txt'],
    new Map([['a.txt', null]]),
    new Map([['a.txt', Buffer.from('back')]]),
  )
  assert.equal(await p.before('there.txt'), undefined)

  // The watcher missed changes, so any baseline may be stale.
  p.end()
  // Lets the delay for late reports pass, so the report counts as unclear and makes the whole
  // project uncertain, not just the agent's part.
  await wait(600)
  p.changes.fsChanged(CONN, { paths: [], all: true }, never, never)
  p.begin(2)
  p.edit('e.txt')
  assert.equal(await p.before('e.txt'), undefined)
})
