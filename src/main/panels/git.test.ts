/*
 * Runs a real git binary on throwaway repositories and checks what GitService answers, its French
 * refusals included, against what git and the disk then show. The tests build their folders with
 * repository, team, write and hook, play the person or a colleague through the git helper, then
 * call the service and compare. They share one temporary home and the process environment that
 * points git to its config, so this setup has to run before the first repository is made. Slow
 * commands are played with scripts that leave a marker file and with mocked timers. The last tests
 * need no repository: they cover the runner, the environment given to git and the search for its
 * binary.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join, win32 } from 'node:path'
import { after, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { type GitState, gitArgs } from '../../shared/panels/git.ts'
import { findGit, locateGit } from '../core/git.ts'
import { GitService, gitEnv, runGit } from './git.ts'

/**
 * The path is resolved because the temporary folder can be a symbolic link, as on macOS. Git
 * reports resolved paths, and the comparisons with toplevel would fail on the unresolved one.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-git-')))
after(() => rmSync(home, { recursive: true, force: true }))
// Commits need an identity, and many assertions count on the first branch being called main. A
// developer's own settings must not decide either.
writeFileSync(
  join(home, 'config'),
  '[user]\n name = Zoé\n email = zoe@kivoai.example\n[init]\n defaultBranch = main\n[advice]\n detachedHead = false\n',
)
// Set on the process itself so that both the git helper here and the processes of GitService
// inherit it. The system-wide config is switched off for the same reason.
Object.assign(process.env, { GIT_CONFIG_GLOBAL: join(home, 'config'), GIT_CONFIG_NOSYSTEM: '1' })

/** Runs git as the person or a colleague does in a terminal. */
function git(folder: string, ...args: string[]): string {
  // A non-zero exit throws, which the conflict tests use to assert that a merge or rebase stopped.
  // The trim also eats a leading blank: a porcelain line " M z.txt" comes back as "M z.txt".
  return execFileSync('git', args, { cwd: folder, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim()
}

/**
 * Paths are relative to the folder. Missing parent folders are created and an existing file is
 * overwritten, so the same call serves to add and to edit.
 */
function write(folder: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
}

/** Creates a repository with one commit of these files. */
function repository(files: Record<string, string> = { 'a.txt': 'a\n' }): string {
  // The project sits one level down in a fresh folder, so a test can put a server, a clone or a
  // worktree beside it without meeting those of another test. The blank in its name runs through
  // all the paths.
  const folder = join(mkdtempSync(join(home, 'r-')), 'my project')
  mkdirSync(folder)
  write(folder, files)
  git(folder, 'init', '-q')
  git(folder, 'add', '-A')
  git(folder, 'commit', '-qm', 'First')
  return folder
}

/** Creates a bare repository as the server, the person's project, and a colleague's clone. */
function team() {
  // The server is cloned from the project, so both sides start from the same commit. The
  // colleague's clone has an upstream branch, whereas the project only has a remote added by hand:
  // its first push must set the upstream.
  const mine = repository()
  const server = join(dirname(mine), 'server.git')
  git(home, 'clone', '-q', '--bare', mine, server)
  git(mine, 'remote', 'add', 'origin', server)
  const colleague = join(dirname(mine), 'colleague')
  git(home, 'clone', '-q', server, colleague)
  return { mine, server, colleague, service: new GitService(mine) }
}

/**
 * Git skips a hook that is not executable, hence the mode. A second call with the same name
 * replaces the script.
 */
function hook(folder: string, name: string, script: string): void {
  const file = join(folder, '.git/hooks', name)
  writeFileSync(file, `#!/bin/sh\n${script}\n`)
  chmodSync(file, 0o755)
}

/** Returns the state of the repository. The test fails if there is none. */
async function read(service: GitService) {
  // The assertion also narrows the union type, so callers reach branch and groups without checking
  // again.
  const state: GitState = await service.state()
  assert.ok(state.available && state.repo)
  return state
}

const refusal = (message: string) => ({ name: 'PanelError', message: message.replaceAll(' :', '\u00a0:') })
const BEHIND = refusal('Le dépôt distant a des commits que vous n’avez pas : récupérez-les d’abord.')

test('a project goes from nothing to a shared branch', async () => {
  const folder = mkdtempSync(join(home, 'new-'))
  const server = mkdtempSync(join(home, 'server-'))
  git(server, 'init', '-q', '--bare')
  const service = new GitService(folder)
  // A folder without a repository is a normal state, not an error: the state has a null repo and
  // the log is empty. Only an action such as push refuses.
  assert.deepEqual(await service.state(), { available: true, repo: null })
  assert.deepEqual(await service.log(), [])
  await assert.rejects(service.push(), refusal('Ce dossier n’est pas un dépôt Git.'))

  await service.init()
  // Before the first commit the branch has a name but no commit, so oid is null while head is
  // already main.
  assert.deepEqual(await service.state(), {
    available: true,
    repo: { toplevel: folder, prefix: '' },
    branch: { head: 'main', oid: null, upstream: null, ahead: 0, behind: 0 },
    groups: { staged: [], unstaged: [], conflicts: [] },
    remotes: [],
    merging: false,
  })
  await assert.rejects(service.addWorktree('x'), refusal('Faites un premier commit avant de créer un worktree.'))

  write(folder, { 'a.txt': 'a', 'b.txt': 'b' })
  await service.stage(['a.txt', 'b.txt'])
  // Without a first commit there is no HEAD to reset the entry to, so unstaging has to take it out
  // of the index. The later edit shows that the file on disk is left alone.
  write(folder, { 'b.txt': 'edited after staging' })
  await service.unstage(['b.txt'])
  assert.deepEqual((await read(service)).groups, {
    staged: [{ path: 'a.txt', status: 'A' }],
    unstaged: [{ path: 'b.txt', status: '?' }],
    conflicts: [],
  })
  assert.equal(readFileSync(join(folder, 'b.txt'), 'utf8'), 'edited after staging')

  // The message covers the cleaning rules: outer blank lines and trailing blanks go, and both CRLF
  // and a lone CR become LF. The line starting with # must survive, although git's default cleanup
  // for edited messages drops such lines as comments.
  await service.commit('\r\n\r\n#12 Été\r\n\r\nWhy\rso  \r\n\r\n')
  // In a raw commit the first blank line ends the headers, so dropping the first piece and joining
  // the others gives the exact message.
  assert.equal(git(folder, 'cat-file', 'commit', 'HEAD').split('\n\n').slice(1).join('\n\n'), '#12 Été\n\nWhy\nso')
  const [commit] = await service.log()
  assert.equal(commit?.subject, '#12 Été')
  assert.equal(commit.author, 'Zoé')
  assert.equal(commit.sha, git(folder, 'rev-parse', 'HEAD'))
  // Commit times are in seconds, whereas Date.now() counts milliseconds.
  assert.ok(Math.abs(commit.time - Date.now() / 1000) < 60)

  const nowhere = refusal('Aucun dépôt distant : ajoutez-en un dans un terminal (git remote add).')
  await assert.rejects(service.push(), nowhere)
  await assert.rejects(service.pull(), refusal('Cette branche n’a pas de branche distante.'))
  // The only remote is not called origin, so the push has to take the name from the repository. It
  // also records backup/main as the upstream.
  git(folder, 'remote', 'add', 'backup', server)
  await service.push()
  const { branch, remotes } = await read(service)
  assert.deepEqual(branch, { head: 'main', oid: commit.sha, upstream: 'backup/main', ahead: 0, behind: 0 })
  assert.deepEqual(remotes, ['backup'])
  assert.equal(git(server, 'rev-parse', 'main'), commit.sha)
})

test('two people share a branch, and nobody loses a commit', async () => {
  const { mine, server, colleague, service } = team()
  await service.push()
  write(colleague, { 'theirs.txt': '1' })
  git(colleague, 'add', '-A')
  git(colleague, 'commit', '-qm', 'Theirs')
  git(colleague, 'push', '-q')
  const theirs = git(server, 'rev-parse', 'main')

  write(mine, { 'a.txt': 'mine\n' })
  // With true as the second argument, changed tracked files are committed without being staged
  // first.
  await service.commit('Mine', true)
  const own = git(mine, 'rev-parse', 'HEAD')
  // Nothing has been fetched yet, so the project cannot know of the colleague's commit. The
  // refusal comes from the server rejecting the push, and it is put in terms of what to do next.
  await assert.rejects(service.push(), BEHIND)
  await service.fetch()
  const { branch } = await read(service)
  // One commit on each side since the common one: a fast-forward is impossible, so the pull below
  // has to refuse rather than merge by itself.
  assert.deepEqual([branch.ahead, branch.behind], [1, 1])
  await assert.rejects(
    service.pull(),
    refusal('La branche distante a avancé autrement : fusionnez ou rebasez dans un terminal.'),
  )
  // Neither refusal may move anything: the server still has the colleague's commit and the project
  // its own.
  assert.deepEqual([git(server, 'rev-parse', 'main'), git(mine, 'rev-parse', 'HEAD')], [theirs, own])

  git(mine, 'rebase', '-q', 'origin/main')
  await service.push()
  assert.deepEqual(
    (await service.log()).map(({ subject }) => subject),
    ['Mine', 'Theirs', 'First'],
  )

  git(colleague, 'pull', '-q')
  write(colleague, { 'a.txt': 'theirs\n' })
  git(colleague, 'commit', '-qam', 'Again')
  git(colleague, 'push', '-q')
  // The edit touches the very file that the incoming commit changes. The pull must leave it as it
  // is, and it goes through once the edit is discarded.
  write(mine, { 'a.txt': 'not yet committed\n' })
  await assert.rejects(
    service.pull(),
    refusal('Des modifications locales seraient écrasées : validez-les ou mettez-les de côté d’abord.'),
  )
  assert.equal(readFileSync(join(mine, 'a.txt'), 'utf8'), 'not yet committed\n')
  await service.discard(['a.txt'])
  await service.pull()
  assert.equal(readFileSync(join(mine, 'a.txt'), 'utf8'), 'theirs\n')
})

test('publishing touches no branch of another name', async () => {
  const { mine, server, service } = team()
  const before = git(server, 'rev-parse', 'main')
  // The name is trimmed but keeps its plus sign, which is legal in a branch name. In a refspec a
  // leading + means force, so pushing the bare "+main" would force the server's main instead of
  // creating this branch.
  assert.equal(await service.createBranch(' +main '), '+main')
  git(mine, 'commit', '-q', '--allow-empty', '-m', 'Elsewhere')
  await service.push()
  assert.equal(git(server, 'rev-parse', 'main'), before)
  assert.notEqual(git(server, 'rev-parse', 'refs/heads/+main'), before)
  assert.equal((await read(service)).branch.upstream, 'origin/+main')

  // With this setting, git pushes every branch that the server has too.
  git(mine, 'config', 'push.default', 'matching')
  git(mine, 'switch', '-q', 'main')
  // This commit stays unpublished on main. If the push followed the matching setting, it would
  // reach the server along with +main.
  git(mine, 'commit', '-q', '--allow-empty', '-m', 'Not yet')
  await service.switchTo('+main')
  git(mine, 'commit', '-q', '--allow-empty', '-m', 'Ready')
  await service.push()
  assert.equal(git(server, 'rev-parse', 'main'), before)
  assert.equal(git(server, 'rev-parse', 'refs/heads/+main'), git(mine, 'rev-parse', 'HEAD'))
})

test('every branch of the menu can be switched to, whatever else has its name', async () => {
  const { mine, colleague, service } = team()
  git(colleague, 'push', '-q', 'origin', 'main:refs/heads/shared')
  git(mine, 'fetch', '-q')
  // This creates origin/HEAD, a pointer and not a branch, which must not appear in the list of
  // remote branches below.
  git(mine, 'remote', 'set-head', 'origin', 'main')
  await service.createBranch('été/1')
  // A tag of the same name makes "main" ambiguous for git. The list must still show the plain
  // name, and switching must land on the branch, not on the tagged commit.
  git(mine, 'tag', 'main')

  const { local, remote } = await service.branches()
  assert.deepEqual(
    local.map(({ name, current }) => [name, current]),
    [
      ['été/1', true],
      ['main', false],
    ],
  )
  assert.deepEqual(remote, ['origin/main', 'origin/shared'])
  // The branch shared exists on the server only, so switching to it creates a local branch that
  // follows origin/shared.
  for (const name of ['main', 'shared']) {
    await service.switchTo(name)
    assert.equal((await read(service)).branch.head, name)
  }
  assert.equal((await read(service)).branch.upstream, 'origin/shared')

  await assert.rejects(service.createBranch('main'), refusal('Ce nom existe déjà.'))
  // The first name would be read as an option and the second as a range of commits. The third
  // shows that a missing name is refused too, not turned into text.
  for (const name of ['--detach', 'a..b', undefined]) {
    await assert.rejects(service.switchTo(name), refusal('Nom de branche invalide.'))
  }
  git(mine, 'switch', '-q', '--detach')
  assert.equal((await read(service)).branch.head, null)
  await assert.rejects(service.push(), refusal('Aucune branche : la tête est détachée.'))
})

test('odd names, renames and conflicts are shown, staged and discarded as they are', async () => {
  // Each name breaks some shortcut: trimming, splitting on blanks or lines, git's quoting of
  // special characters, arguments that look like options, and patterns such as * or :(top).
  const odd = ['a  b ', "it's", '"x"', 'two\nlines', '-f', '*', ':(top)z', 'été.txt', '🙂']
  const folder = repository(Object.fromEntries([...odd, 'old', 'both'].map((name) => [name, `${name}\n`])))
  const service = new GitService(folder)
  for (const name of odd) writeFileSync(join(folder, name), 'edited')
  const latin = Buffer.concat([Buffer.from(`${folder}/caf`), Buffer.from([0xe9])])
  writeFileSync(latin, '')
  const paths = ({ groups }: Awaited<ReturnType<typeof read>>, list: 'staged' | 'unstaged') =>
    new Set(groups[list].map(({ path }) => path))

  assert.deepEqual(paths(await read(service), 'unstaged'), new Set([...odd, 'caf\ufffd']))
  await assert.rejects(service.stage(['caf\ufffd']), refusal('Git n’a pas pu indexer «\u00a0caf\ufffd\u00a0».'))
  // Taken as a pattern, * would stage all the files. Only the file of that name may be staged.
  await service.stage(['*'])
  assert.deepEqual(paths(await read(service), 'staged'), new Set(['*']))
  await service.stage(odd)
  assert.deepEqual(paths(await read(service), 'staged'), new Set(odd))
  // An empty revision reads the staged version and HEAD the committed one. A path that the commit
  // lacks gives undefined, not an error.
  assert.equal((await service.blob('', 'two\nlines'))?.toString(), 'edited')
  assert.equal((await service.blob('HEAD', 'two\nlines'))?.toString(), 'two\nlines\n')
  assert.equal(await service.blob('HEAD', 'caf'), undefined)
  await service.unstage(odd)
  await service.discard(odd)
  rmSync(latin)
  assert.deepEqual((await read(service)).groups, { staged: [], unstaged: [], conflicts: [] })

  renameSync(join(folder, 'old'), join(folder, 'new name'))
  // A rename needs both paths staged, the deletion and the new file. Git then pairs them by
  // content into one entry that keeps the old path in orig.
  await service.stage(['old', 'new name'])
  assert.deepEqual((await read(service)).groups.staged, [{ path: 'new name', status: 'R', orig: 'old' }])
  await service.commit('Rename')

  // The branch starts before the rename commit. Both branches then change the same file from the
  // same text, which makes the merge below conflict.
  git(folder, 'switch', '-qc', 'other', 'HEAD~1')
  write(folder, { both: 'theirs' })
  git(folder, 'commit', '-qam', 'Theirs')
  git(folder, 'switch', '-q', 'main')
  write(folder, { both: 'ours' })
  git(folder, 'commit', '-qam', 'Ours')
  assert.throws(() => git(folder, 'merge', 'other'))
  assert.deepEqual((await read(service)).groups.conflicts, [{ path: 'both', status: 'U' }])
  // The file without a conflict is filtered out, so callers may pass a whole selection.
  assert.deepEqual(await service.openConflicts(['both', 'new name']), ['both'])
  const open = refusal('Des conflits restent ouverts : réglez-les, puis marquez-les comme résolus.')
  for (const early of [() => service.commit('Too early'), () => service.pull()]) await assert.rejects(early, open)
  // Neither naming the file nor asking for all changes gets round the check. Both would stage it
  // and so record the conflict markers as the result.
  await assert.rejects(service.commit('With both sides', false, ['both']), open)
  await assert.rejects(service.commit('With both sides', true), open)
  write(folder, { both: 'settled' })
  // The file counts as settled once its markers are gone, even though git still lists it as
  // unmerged until it is staged.
  assert.deepEqual(await service.openConflicts(['both']), [])
  await service.stage(['both'])
  await service.commit('Merge')
  // The line holds the commit followed by its parents, so three hashes prove a merge commit with
  // two parents.
  assert.equal(git(folder, 'rev-list', '--parents', '-n1', 'HEAD').split(' ').length, 3)
})

test('no commit is left behind on a detached HEAD', async () => {
  const folder = repository()
  const service = new GitService(folder)
  git(folder, 'switch', '-q', '--detach')
  // Detached, but with no commit of its own: leaving loses nothing and is allowed.
  await service.switchTo('main')
  git(folder, 'switch', '-q', '--detach')
  write(folder, { 'a.txt': 'on no branch' })
  // Now HEAD has a commit that no branch reaches. Switching away would leave it to the reflog
  // alone, so the service asks for a branch first.
  await service.commit('Alone', true)
  await assert.rejects(
    service.switchTo('main'),
    refusal('Vos derniers commits ne sont sur aucune branche : créez d’abord une branche pour les garder.'),
  )
  await service.createBranch('kept')
  await service.switchTo('main')
  assert.equal(git(folder, 'log', '-1', '--format=%s', 'kept'), 'Alone')

  // A colleague's commit is not lost: it can be fetched again.
  const colleague = join(dirname(folder), 'colleague')
  git(home, 'clone', '-q', folder, colleague)
  git(colleague, 'commit', '-q', '--allow-empty', '-m', 'To review')
  git(folder, 'fetch', '-q', colleague, 'HEAD')
  git(folder, 'checkout', '-q', 'FETCH_HEAD')
  await service.switchTo('main')

  // The rebase applies the first commit and stops at the second one, which is in conflict.
  write(folder, { 'a.txt': 'main' })
  await service.commit('Main', true)
  await service.createBranch('rebased')
  // Takes the Main commit off this branch while main keeps it. Both then change a.txt from the
  // same base, and the empty commit Taken gives the rebase one step that applies before the
  // conflict.
  git(folder, 'reset', '-q', '--hard', 'HEAD~1')
  git(folder, 'commit', '-q', '--allow-empty', '-m', 'Taken')
  write(folder, { 'a.txt': 'mine' })
  await service.commit('Mine', true)
  assert.throws(() => git(folder, 'rebase', 'main'))
  const under = refusal(
    'Une opération de Git est en cours (un rebasage, par exemple) : terminez-la d’abord dans un terminal.',
  )
  await assert.rejects(service.switchTo('main'), under)
  // A new service refuses as well: the unfinished rebase is read from the repository, not
  // remembered by the instance.
  await assert.rejects(new GitService(folder).createBranch('other'), under)
})

test('a merge is finished from any folder, even if nothing of the other side is taken', async () => {
  const root = repository({ 'sub/both': '1', 'a.txt': '1' })
  const service = new GitService(join(root, 'sub'))
  // The other branch changes both files and main only sub/both. So a.txt merges by itself and is
  // staged outside the open folder, while sub/both conflicts inside it.
  for (const [branch, text] of [
    ['other', 'theirs'],
    ['main', 'ours'],
  ] as const) {
    git(root, 'switch', '-q', ...(branch === 'main' ? [] : ['-c']), branch)
    write(root, { 'sub/both': text, ...(branch === 'other' && { 'a.txt': text }) })
    git(root, 'commit', '-qam', branch)
  }
  assert.throws(() => git(root, 'merge', 'other'))
  // Resolved with the text of the current branch, the file equals HEAD and leaves the lists. With
  // nothing to show, merging is the one sign that a commit is still due.
  write(root, { 'sub/both': 'ours' })
  await service.stage(['both'])
  const { groups, merging } = await read(service)
  assert.deepEqual([groups, merging], [{ staged: [], unstaged: [], conflicts: [] }, true])
  await service.commit('Merge')
  assert.equal((await read(service)).merging, false)
  // The merge commit includes a.txt although it lies outside the open folder. Leaving it out would
  // drop the other side's change from the merge.
  assert.equal(git(root, 'show', 'HEAD:a.txt'), 'theirs')
})

test('discarding a deletion takes nothing away that came in its place', async () => {
  const folder = repository({ 'gone/a': 'a', file: 'f', repo: 'r', kept: 'k', 'empty/b': 'b' })
  const service = new GitService(folder)
  const library = repository()
  git(folder, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'library')
  git(folder, 'commit', '-qm', 'Library')
  // Different things take the place of the deleted files: a file where the folder was, a folder
  // with a file, a repository with its own commit, and a tree of empty folders. The last holds
  // nothing to lose, so it may make way.
  for (const path of ['gone', 'file', 'repo', 'empty/b']) rmSync(join(folder, path), { recursive: true })
  write(folder, { gone: 'new', 'file/deep/x': 'new', 'repo/x': 'new', kept: 'edited' })
  git(join(folder, 'repo'), 'init', '-q')
  git(join(folder, 'repo'), 'add', '-A')
  git(join(folder, 'repo'), 'commit', '-qm', 'Only here')
  mkdirSync(join(folder, 'empty/b/deep'), { recursive: true })
  git(join(folder, 'library'), 'commit', '-q', '--allow-empty', '-m', 'Moved')

  const before = await read(service)
  const taken = refusal('Des modifications locales seraient écrasées : validez-les ou mettez-les de côté d’abord.')
  // The edited file goes along each time to show that the call is all or nothing: one blocked path
  // leaves it edited too, as the comparison with the earlier state proves.
  for (const path of ['gone/a', 'file', 'repo']) await assert.rejects(service.discard(['kept', path]), taken, path)
  rmSync(join(folder, 'gone'))
  // Through this link gone/a would resolve to file/deep/a. Restoring it must neither write through
  // the link nor replace it.
  symlinkSync('file/deep', join(folder, 'gone'))
  await assert.rejects(service.discard(['gone/a']), taken)
  assert.deepEqual(await read(service), before)
  await service.discard(['kept', 'empty/b', 'library'])
  assert.deepEqual(
    ['kept', 'empty/b', 'file/deep/x', 'repo/x'].map((path) => readFileSync(join(folder, path), 'utf8')),
    ['k', 'b', 'new', 'new'],
  )
})

test('discarding never empties a file that git was only told of', async () => {
  const folder = repository({ 'a.txt': 'a', 'old name': 'a rather long line\n'.repeat(9) })
  const service = new GitService(folder)
  renameSync(join(folder, 'old name'), join(folder, 'new name'))
  write(folder, { 'a.txt': 'edited', 'only here': 'x' })
  // With this option the index has an entry for the path but none of its content. Restoring from
  // the index would therefore write an empty file.
  git(folder, 'add', '--intent-to-add', 'only here', 'new name')
  await service.discard(['a.txt', 'only here', 'new name'])
  // Discarding turns such entries back into untracked files, and the renamed one splits into an
  // untracked file and a deletion.
  assert.deepEqual((await read(service)).groups.unstaged, [
    { path: 'new name', status: '?' },
    { path: 'old name', status: 'D' },
    { path: 'only here', status: '?' },
  ])
  // The edited file is back to its one letter, and the others keep their full text: the line has
  // 19 characters, and 19 × 9 = 171.
  assert.deepEqual(
    ['a.txt', 'only here', 'new name'].map((path) => readFileSync(join(folder, path)).length),
    [1, 1, 171],
  )
  git(folder, 'add', '--intent-to-add', 'only here')
  await service.discard(['only here'])
  assert.equal(readFileSync(join(folder, 'only here'), 'utf8'), 'x')
})

test('a folder inside the repository sees and changes its own files only', async () => {
  // The folder's name starts with a blank, so trimming git's output would spoil the prefix and the
  // paths built from it.
  const root = repository({ 'a.txt': 'a', 'z.txt': 'z', ' sub/b.txt': 'b' })
  const service = new GitService(join(root, ' sub'))
  write(root, { 'a.txt': 'edited', ' sub/b.txt': 'edited', ' sub/c/d': 'new' })
  const { repo, groups } = await read(service)
  assert.deepEqual(repo, { toplevel: root, prefix: ' sub/' })
  assert.deepEqual(groups.unstaged, [
    { path: 'b.txt', status: 'M' },
    { path: 'c/d', status: '?' },
  ])
  assert.equal((await service.blob('HEAD', 'b.txt'))?.toString(), 'b')
  await service.stage(['b.txt', 'c/d'])
  assert.equal(git(root, 'diff', '--name-only'), 'a.txt')
  // A path that climbs out of the folder and the folder itself are passed over without an error.
  // The edit in a.txt survives.
  await service.discard(['../a.txt', '.'])
  assert.equal(git(root, 'diff', '--name-only'), 'a.txt')

  const parent = dirname(root)
  // The worktree is named after the project and the last part of the branch. The plain name is
  // taken by a folder and -2 by a link that leads nowhere, which an existence check following
  // links would miss, so -3 is next.
  mkdirSync(join(parent, 'my project-next'))
  symlinkSync('nowhere', join(parent, 'my project-next-2'))
  const worktree = join(parent, 'my project-next-3')
  assert.deepEqual(await service.addWorktree('kivo/next'), {
    worktree,
    folder: join(worktree, ' sub'),
    branch: 'kivo/next',
  })
  assert.equal(readFileSync(join(worktree, ' sub/b.txt'), 'utf8'), 'b')
  assert.equal((await read(new GitService(worktree))).branch.head, 'kivo/next')
  const elsewhere = refusal(
    'Cette branche est ouverte dans un autre worktree : continuez là-bas, ou choisissez-en une autre.',
  )
  await assert.rejects(service.switchTo('kivo/next'), elsewhere)

  // Git does not track this empty folder, so the new worktree lacks it. The result then falls back
  // to the worktree's root.
  const added = join(root, 'added')
  mkdirSync(added)
  const other = await new GitService(added).addWorktree('other')
  assert.equal(other.folder, other.worktree)
  await assert.rejects(service.addWorktree('other'), refusal('Ce nom existe déjà.'))

  // This file is staged outside the open folder.
  git(root, 'add', 'a.txt')
  // A commit takes the whole index, so a file staged outside the view would go in unseen. The
  // service names it and refuses.
  const unseen = /^Le commit prendrait aussi «\u00a0a\.txt\u00a0», hors de ce dossier/
  await assert.rejects(service.commit('Too much', false, ['b.txt']), { message: unseen })
  git(root, 'restore', '--staged', 'a.txt')
  // This rename crosses the border: its deletion lies outside the folder and its new path inside.
  // It is visible from here, so the commit goes through.
  git(root, 'mv', 'a.txt', ' sub/moved.txt')
  await service.commit('Sub only')
  assert.equal(git(root, 'status', '--porcelain'), 'M " sub/moved.txt"')
  write(root, { 'z.txt': 'edited' })
  // All means all within the open folder: the edit of moved.txt is committed and z.txt stays as it
  // was.
  await service.commit('All', true)
  assert.equal(git(root, 'status', '--porcelain'), 'M z.txt')
})

// By default git treats ignored files as expendable and overwrites them when it merges or
// switches. These can be a person's local settings, so the service has to refuse.
test('neither a pull nor a switch overwrites a file that git ignores', async () => {
  const taken = refusal('Des modifications locales seraient écrasées : validez-les ou mettez-les de côté d’abord.')
  const { mine, server, colleague, service } = team()
  write(colleague, { '.env': 'theirs', 'out/x': 'theirs' })
  git(colleague, 'add', '-A')
  git(colleague, 'commit', '-qm', 'Theirs')
  git(colleague, 'push', '-q', 'origin', 'main', 'main:a=b', 'main:shared')
  // This second project has no commit yet, so its first pull has no current state to merge into
  // and needs the same protection.
  const first = join(dirname(mine), 'first')
  mkdirSync(first)
  git(first, 'init', '-q')
  git(first, 'remote', 'add', 'origin', server)
  for (const folder of [mine, first]) {
    write(folder, { '.env': 'mine', 'out/x': 'mine', '.git/info/exclude': '.env\nout' })
    git(folder, 'config', 'branch.main.remote', 'origin')
    git(folder, 'config', 'branch.main.merge', 'refs/heads/main')
  }
  const kept = (folder: string) => ['.env', 'out/x'].map((path) => readFileSync(join(folder, path), 'utf8'))

  await assert.rejects(new GitService(first).pull(), taken, 'the first pull')
  // Each setting sends the pull another way: through a rebase, a merge without fast-forward, or
  // options that ask for the overwriting. They add up over the loop, since none is unset.
  for (const [setting, value] of [
    ['pull.rebase', 'true'],
    ['pull.ff', 'false'],
    ['branch.main.mergeOptions', '--overwrite-ignore'],
  ] as const) {
    git(mine, 'config', setting, value)
    await assert.rejects(service.pull(), taken, setting)
  }
  await assert.rejects(service.switchTo('shared'), taken)
  // Git splits a setting given with -c at its first equals sign, so a branch name that contains
  // one is a trap for options passed as branch.<name>.mergeOptions=….
  git(mine, 'switch', '-qc', 'a=b')
  git(mine, 'branch', '-q', '--set-upstream-to', 'origin/a=b')
  await assert.rejects(service.pull(), taken, 'a=b')
  assert.deepEqual([...kept(first), ...kept(mine)], ['mine', 'mine', 'mine', 'mine'])
  // The protection must not replace the options that the person has set: the unsigned incoming
  // commit is still refused.
  git(mine, 'config', 'branch.a=b.mergeOptions', '--verify-signatures')
  await assert.rejects(service.pull(), { message: /does not have a GPG signature/ }, 'the person’s own options count')
  git(mine, 'config', '--unset', 'branch.a=b.mergeOptions')

  for (const folder of [mine, first]) {
    // With the files out of the way the same pulls succeed, so they were the only obstacle.
    for (const path of ['.env', 'out']) rmSync(join(folder, path), { recursive: true })
    await new GitService(folder).pull()
    assert.deepEqual(kept(folder), ['theirs', 'theirs'])
  }
  git(mine, 'branch', '-q', '--unset-upstream')
  await assert.rejects(service.pull(), refusal('Cette branche n’a pas de branche distante.'))
})

test('a file that git cannot take holds up no other, and is told', async () => {
  const folder = repository({ 'a.txt': 'a', 'was/a folder': 'x', 'was a file': 'x' })
  const service = new GitService(folder)
  const staged = async () => (await read(service)).groups.staged.map(({ path, status }) => `${status} ${path}`)
  write(folder, { 'a.txt': 'edited', 'a:b': '', 'two\nlines': '', vanished: '', '.git:x': '' })
  writeFileSync(Buffer.concat([Buffer.from(`${folder}/caf`), Buffer.from([0xe9])]), '')
  // Here a folder becomes a link and a file becomes a folder. Staging them has to record the
  // deletion of the old paths along with the new ones.
  for (const path of ['was', 'was a file']) rmSync(join(folder, path), { recursive: true })
  symlinkSync('a.txt', join(folder, 'was'))
  write(folder, { 'was a file/now': '' })
  // A nested repository can be staged only as a link to its current commit. The empty one has no
  // commit to link to, so git refuses it.
  for (const name of ['empty repository', 'repository']) git(home, 'init', '-q', join(folder, name))
  git(join(folder, 'repository'), 'commit', '-q', '--allow-empty', '-m', 'Inner')
  // A required filter whose program does not exist makes git fail on any .psd file, rather than
  // store it unfiltered.
  git(folder, 'config', 'filter.missing.clean', 'no-such-program')
  git(folder, 'config', 'filter.missing.required', 'true')
  write(folder, { 'x.psd': '', '.git/info/attributes': '*.psd filter=missing' })
  const shown = (await read(service)).groups.unstaged.map(({ path }) => path)
  // Deleted after the list was read, as happens when a person acts on a view that is a moment old.
  rmSync(join(folder, 'vanished'))

  // Three names are spelled out and the rest is counted. The replacement puts non-breaking blanks
  // inside the quotation marks.
  const left = 'Git n’a pas pu indexer « .git:x », « caf\ufffd », « empty repository/ » et 1 de plus.'.replace(
    /(?<=«) | (?=»)/g,
    '\u00a0',
  )
  await assert.rejects(service.stage(shown), { message: left })
  assert.deepEqual(await staged(), [
    ...['A a:b', 'M a.txt', 'A repository', 'A two\nlines', 'A was', 'D was a file', 'A was a file/now'],
    'D was/a folder',
  ])
  // Unstaging a path also covers what lies beneath it: was brings back was/a folder, and was a
  // file takes now out, though neither is named in these calls.
  await service.unstage(['repository', 'was'])
  await service.unstage(['a.txt', 'a:b', 'two\nlines', 'was a file'])
  assert.deepEqual(await staged(), [])
  // The rest is committed first and the failures are told afterwards, so the error must say that
  // the commit exists. Otherwise a person would try again.
  await assert.rejects(service.commit('All', false, shown), { message: `Le commit est fait. ${left}` })
  assert.equal((await service.log())[0]?.subject, 'All')
  await assert.rejects(service.commit('More', false, ['caf\ufffd']), { message: /^Rien à valider\. Git n’a pas pu/ })
  // Paths outside the folder, inside .git or without a file are passed over in silence.
  await service.stage(['../a.txt', '.git/config', 'nowhere'])
  assert.deepEqual(await staged(), [])
})

test('an index that another program holds for a moment is waited for', async () => {
  const folder = repository()
  const lock = join(folder, '.git/index.lock')
  write(folder, { 'a.txt': 'edited', '.git/index.lock': '' })
  // The lock goes away after 150 ms. The commit has to try again instead of failing on the first
  // attempt.
  setTimeout(() => rmSync(lock), 150)
  await new GitService(folder).commit('Patient', true)
  assert.equal(git(folder, 'log', '-1', '--format=%s'), 'Patient')
})

test('what git refuses is told as git means it', async (t) => {
  const folder = repository()
  const service = new GitService(folder)
  write(folder, { 'a.txt': 'edited' })
  git(folder, 'config', 'commit.gpgSign', 'true')
  // The program false exits with an error at once, so signing fails whatever keys the machine has.
  // The ssh format then fails for want of a key, with other words from git but the same answer.
  git(folder, 'config', 'gpg.program', 'false')
  const unsigned = refusal('Git n’a pas pu signer ce commit : vérifiez votre clé de signature dans un terminal.')
  await assert.rejects(service.commit('Signed', true), unsigned)
  git(folder, 'config', 'gpg.format', 'ssh')
  await assert.rejects(service.commit('Signed', true), unsigned)

  // With this variable of git's own tests, the folder seems to belong to another user.
  process.env.GIT_TEST_ASSUME_DIFFERENT_OWNER = '1'
  t.after(() => delete process.env.GIT_TEST_ASSUME_DIFFERENT_OWNER)
  const foreign = refusal(
    'Git refuse ce dépôt, qui appartient à un autre compte : s’il est sûr, ajoutez-le à safe.directory dans un terminal.',
  )
  const other = new GitService(folder)
  // State must throw here too. If it answered that there is no repository, the person would be
  // offered to create one over an existing one.
  for (const attempt of [() => other.state(), () => other.init(), () => other.stage(['a.txt'])]) {
    await assert.rejects(attempt, foreign)
  }
  delete process.env.GIT_TEST_ASSUME_DIFFERENT_OWNER
  // The same instance works once the variable is gone, so a refusal is not remembered.
  assert.equal((await read(other)).branch.head, 'main')

  const moved = join(dirname(folder), 'worktree')
  git(folder, 'worktree', 'add', '-q', moved)
  // The worktree points to the repository by its path, which no longer exists. Git's own words are
  // passed on, and the dot in the pattern accepts either path separator.
  renameSync(folder, `${folder} elsewhere`)
  await assert.rejects(new GitService(moved).state(), {
    message: /^Git\u00a0: not a git repository: .*worktrees.worktree$/,
  })
})

// Opening a named pipe for reading blocks until something writes to it, so git would hang on such
// an ignore file. Both the root's and the open folder's own file are tried.
test('a named pipe in place of an ignore file is told, not waited for', async () => {
  const folder = repository({ 'shop/a.txt': 'a' })
  for (const place of ['.gitignore', 'shop/.gitignore']) {
    execFileSync('mkfifo', [join(folder, place)])
    await assert.rejects(new GitService(join(folder, 'shop')).state(), { message: /gitignore.* tube nommé/ })
    rmSync(join(folder, place))
  }
})

test('more files than a command line holds are staged and unstaged in one go', async () => {
  const folder = repository()
  const name = (at: number) => `a folder with a rather long name/and a file in it number ${at}.txt`
  // Together the names exceed 96,000 characters, more than the 32,767 of a Windows command line.
  // The digits make each name unique.
  const paths = Array.from({ length: 1_500 }, (_, at) => name(at))
  mkdirSync(dirname(join(folder, name(0))))
  for (const path of paths) writeFileSync(join(folder, path), '')
  const service = new GitService(folder)
  await service.stage(paths)
  assert.equal((await read(service)).groups.staged.length, paths.length)
  await service.unstage(paths)
  assert.equal((await read(service)).groups.unstaged.length, paths.length)
  await assert.rejects(service.stage([]), refusal('Aucun fichier choisi.'))
})

test('a hook can refuse a commit or hang, and the repository stays usable', async () => {
  const { mine, server, service } = team()
  const count = () => git(mine, 'rev-list', '--count', 'HEAD')
  await assert.rejects(service.commit('Nothing'), refusal('Rien à valider.'))
  write(mine, { 'new.txt': '' })
  // An untracked file alone is not something to commit: it must be staged or named first.
  await assert.rejects(service.commit('Nothing'), refusal('Rien à valider.'))
  await assert.rejects(service.commit(' \r\n'), refusal('Écrivez un message de commit.'))

  write(mine, { 'a.txt': 'edited' })
  hook(mine, 'pre-commit', 'echo "3 tests are red"; exit 1')
  await assert.rejects(
    service.commit('Red', true),
    refusal('Un script du dépôt (hook) a refusé l’opération : 3 tests are red'),
  )
  // The hook ignores the polite signal and would run for 20 seconds. Ending within 15 seconds
  // means that it was stopped by force.
  hook(mine, 'pre-commit', 'trap "" TERM; echo started >&2; for each in $(seq 20); do sleep 1; done')
  let start = performance.now()
  const { code, stderr } = await service.run(['commit', '-qam', 'Hung'], { timeoutMs: 700 })
  // A null code marks a command that was stopped, and what it had written until then is kept.
  assert.deepEqual([code, stderr], [null, 'started\n'])
  assert.ok(performance.now() - start < 15_000)
  assert.equal(count(), '1')
  // A leftover lock file would block later git commands in this repository.
  assert.deepEqual(
    readdirSync(join(mine, '.git')).filter((name) => name.endsWith('.lock')),
    [],
  )

  rmSync(join(mine, '.git/hooks/pre-commit'))
  // The background process inherits git's output and holds it open for 20 seconds. The commit must
  // return when git exits, not when the output closes.
  hook(mine, 'post-commit', 'sleep 20 &')
  start = performance.now()
  await service.commit('Green', true)
  assert.ok(performance.now() - start < 15_000)
  assert.equal(count(), '2')
  writeFileSync(join(server, 'hooks/pre-receive'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  await assert.rejects(service.push(), refusal('Un script du dépôt (hook) a refusé l’opération.'))
  // Git itself says "rejected" when the server has newer commits. A hook that uses the word must
  // not be mistaken for that, or the person would be told to pull for nothing. The pre-push hook
  // below checks the same on the local side.
  const tooBig = 'echo "error: film.mp4 is 120 MB; rejected"; exit 1'
  writeFileSync(join(server, 'hooks/pre-receive'), `#!/bin/sh\n${tooBig}\n`)
  const refused = 'Un script du dépôt (hook) a refusé l’opération : '
  await assert.rejects(service.push(), refusal(`${refused}error: film.mp4 is 120 MB; rejected`))
  hook(mine, 'pre-push', 'echo "a promise was rejected"; exit 1')
  await assert.rejects(service.push(), refusal(`${refused}a promise was rejected`))
})

test('a hook that fails after a switch or in a new worktree undoes neither', async () => {
  const folder = repository()
  const service = new GitService(folder)
  // This hook runs after the files have changed, and its exit code becomes that of git. The
  // message therefore has to say that the switch did happen.
  hook(folder, 'post-checkout', 'echo "git-lfs is missing"; exit 2')
  const failed = refusal('La branche a changé, mais un script du dépôt (hook) a échoué : git-lfs is missing')
  await assert.rejects(service.createBranch('other'), failed)
  await assert.rejects(service.switchTo('main'), failed)
  assert.equal(git(folder, 'branch', '--show-current'), 'main')
  // In a new worktree the failing hook is not reported at all: the folder is there and complete,
  // so its path is returned.
  const { worktree } = await service.addWorktree('beside')
  assert.equal(readFileSync(join(worktree, 'a.txt'), 'utf8'), 'a\n')
})

test('what is slow is let finish', async (t) => {
  const folder = repository({ 'a.txt': 'a', '.gitattributes': '*.psd filter=slow\n' })
  const service = new GitService(folder)
  // The script reports with the file began, then waits until the test writes go. It removes both
  // so that they neither show up as changes nor let the next round through.
  const waits = 'touch began; while [ ! -e go ]; do sleep 0.05; done; rm began go'
  git(folder, 'switch', '-qc', 'large')
  write(folder, { 'a.psd': 'a', 'b.txt': 'b' })
  git(folder, 'add', '-A')
  git(folder, 'commit', '-qm', 'Large')
  git(folder, 'switch', '-q', 'main')
  // The filter and the hook are set after the preparing commits and switches, which would
  // otherwise wait for ever.
  git(folder, 'config', 'filter.slow.smudge', `${waits}; cat`)
  hook(folder, 'pre-commit', waits)
  // Only setTimeout is mocked: the limits of the service follow the ticks, while setImmediate
  // keeps the waiting loop running.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  for (const [work, minutes] of [
    [() => service.switchTo('large'), 10],
    [() => service.commit('Slow', true), 30],
  ] as const) {
    // Writes 10 for the first round, an edit that the switch carries over, and 30 for the second,
    // which the commit takes.
    write(folder, { 'a.txt': `${minutes}` })
    const done = work()
    while (!existsSync(join(folder, 'began'))) await setImmediate()
    // Lets the given minutes pass at once while git is held. A shorter limit would stop the
    // command and make done reject.
    t.mock.timers.tick(minutes * 60_000)
    write(folder, { go: '' })
    await done
  }
  assert.deepEqual((await read(service)).groups, { staged: [], unstaged: [], conflicts: [] })
  assert.equal(git(folder, 'log', '-1', '--format=%s', 'large'), 'Slow')
})

test('a slow server is waited for as long as it tells something', async (t) => {
  const { mine, server, service } = team()
  // Stands in for ssh without a network. In the simple variant git passes the host and then the
  // command, and the closing -- fills $0, so the command arrives as $2.
  const ssh = (script: string) => git(mine, 'config', 'core.sshCommand', `sh -c '${script}' --`)
  git(mine, 'remote', 'set-url', 'origin', `ssh://server${server}`)
  git(mine, 'config', 'ssh.variant', 'simple')
  // The lines take about 2.5 seconds, longer than the limit of 2, but come 0.1 second apart. The
  // fetch succeeds because each one starts the limit anew.
  ssh('for n in $(seq 25); do echo still there >&2; sleep 0.1; done; exec sh -c "$2"')
  const limit = { timeoutMs: 2000, untilSilent: true }
  assert.deepEqual((await service.run(gitArgs.fetch(), limit)).code, 0)
  ssh('touch silent; sleep 20')
  t.mock.timers.enable({ apis: ['setTimeout'] })
  for (const work of [() => service.fetch(), () => service.push()]) {
    // The expectation is attached before the clock moves, so the rejection has a handler when it
    // comes.
    const stopped = assert.rejects(
      work(),
      refusal('Git n’a pas fini à temps et a été arrêté : recommencez dans un terminal.'),
    )
    while (!existsSync(join(mine, 'silent'))) await setImmediate()
    // Removed so that the next round waits for its own process to begin.
    rmSync(join(mine, 'silent'))
    t.mock.timers.tick(10 * 60_000)
    await stopped
  }
})

test('the files of a copied project are read once, not at every look', async (t) => {
  const copy = join(mkdtempSync(join(home, 'copy-')), 'project')
  cpSync(repository(), copy, { recursive: true })
  const unread = () => git(copy, 'diff-files', '--name-only')
  // Copied files have other times than those noted in the index, so git lists the file as possibly
  // changed though its content is the same.
  assert.equal(unread(), 'a.txt')
  const bin = findGit()
  t.mock.timers.enable({ apis: ['Date'] })
  const service = new GitService(copy, () => {
    // Every command seems slow, as in a large project.
    t.mock.timers.tick(2000)
    return bin
  })
  await read(service)
  // The first look has written the new times to the index, so the file no longer needs to be read.
  assert.equal(unread(), '')

  // The watcher reports each refresh as a change. A later one would lead to the next status, and so on for ever.
  utimesSync(join(copy, 'a.txt'), 1, 1)
  // The file is out of step with the index again, and three more looks leave it so: the index is
  // refreshed once per service, not whenever it would help.
  for (let look = 0; look < 3; look++) await read(service)
  assert.equal(unread(), 'a.txt')
})

test('whatever goes wrong with git itself is an answer', async () => {
  const bin = findGit() ?? ''
  // The common answer when git gives no exit code of its own: the runner resolves with it and
  // never rejects in these cases.
  const failed = { code: null, stdout: Buffer.alloc(0), stderr: '' }
  assert.deepEqual(await runGit(join(home, 'missing'), ['status']), failed)
  // An argument of three million characters is more than the system accepts, so the process cannot
  // even start.
  assert.deepEqual(await runGit(bin, ['version', 'x'.repeat(3_000_000)]), failed)
  assert.deepEqual(await runGit(bin, ['version'], { cwd: join(home, 'missing') }), failed)
  // This command does not read its input, so the pipe can break while it is being written. That
  // must not count as a failure, as the exit code is 0.
  const unread = await runGit(bin, ['version'], { input: 'x'.repeat(1_000_000) })
  assert.equal(unread.code, 0)
  // Output beyond the limit stops the command, and exactly the first 100 bytes are kept.
  const cut = await runGit(bin, ['help', '--all'], { maxBuffer: 100 })
  assert.deepEqual([cut.code, cut.stdout.length], [null, 100])

  const service = new GitService(home, () => undefined)
  assert.deepEqual(await service.state(), { available: false })
  const missing = refusal('Git n’est pas installé sur cet ordinateur.')
  await assert.rejects(service.init(), missing)
  await assert.rejects(service.repo(), missing)
  // A path was found but cannot be run. That still counts as installed, unlike the undefined path
  // above.
  assert.deepEqual(await new GitService(home, () => join(home, 'missing')).state(), { available: true, repo: null })
})

test('git inherits neither the application’s own variables nor another repository', () => {
  // The odd capitals show that names are compared without regard to case. GIT_DIRECTORY and
  // NODE_ENV below must pass, so it is not enough to drop all that begins with GIT_DIR or NODE_.
  const own = { ELECTRON_RUN_AS_NODE: '1', Kivoai_Site: 'x', node_options: 'x', NODE_DEBUG: 'x', git_dir: 'x' }
  const others = { GIT_INDEX_FILE: 'x', GIT_WORK_TREE: 'x', GIT_CEILING_DIRECTORIES: 'x' }
  const passed = { HOME: '/home/me', GIT_SSH_COMMAND: 'ssh', GIT_DIRECTORY: 'x', NODE_ENV: 'x' }
  // The fixed values keep git from opening an editor, a pager or a prompt that nobody could
  // answer. The C language replaces the person's own, so messages come in a known wording.
  assert.deepEqual(gitEnv({ ...own, ...others, ...passed, LANGUAGE: 'fr', GIT_EDITOR: 'vim' }), {
    ...passed,
    GIT_TERMINAL_PROMPT: '0',
    GIT_PAGER: 'cat',
    GIT_EDITOR: ':',
    GIT_SEQUENCE_EDITOR: ':',
    GIT_MERGE_AUTOEDIT: 'no',
    LANGUAGE: 'C',
    LC_MESSAGES: 'C',
  })
})

test('git is found in the places of each system', () => {
  const machine = 'C:\\Program Files\\Git\\cmd\\git.exe'
  const own = win32.join(homedir(), 'AppData', 'Local', 'Programs', 'Git', 'cmd', 'git.exe')
  const apple = '/Library/Developer/CommandLineTools/usr/bin/git'
  // Each row gives the platform, its environment, the files that exist and the expected result. On
  // macOS /usr/bin/git is a stub until the developer tools are installed: alone it counts as no
  // git, and with a trace of the tools it is taken.
  for (const [platform, env, there, file] of [
    ['linux', { PATH: 'bin:/b' }, ['/usr/bin/git', '/b/git'], '/b/git'],
    ['linux', {}, ['/usr/bin/git'], '/usr/bin/git'],
    ['linux', {}, [], undefined],
    ['darwin', { PATH: '/usr/bin' }, ['/usr/bin/git', '/opt/homebrew/bin/git'], '/opt/homebrew/bin/git'],
    ['darwin', { PATH: '/usr/bin' }, ['/usr/bin/git', '/opt/homebrew/bin/git', apple], '/usr/bin/git'],
    ['darwin', {}, ['/usr/bin/git', '/var/db/xcode_select_link'], '/usr/bin/git'],
    ['darwin', {}, ['/usr/bin/git'], undefined],
    ['win32', { Path: 'C:\\Windows' }, [machine], machine],
    ['win32', {}, [own], own],
  ] as const) {
    const test = (path: string) => there.some((each) => each === path)
    assert.equal(locateGit({ ...env }, platform, test, test), file)
  }
})

test('git installed while the application runs is found soon', (t) => {
  // Starts an hour ahead so that a result kept from an earlier test has expired.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 3_600_000 })
  const folder = mkdtempSync(join(home, 'bin-'))
  const env = { PATH: folder }
  const file = join(folder, 'git')
  writeFileSync(file, '')
  assert.equal(findGit(env), file)
  rmSync(file)
  t.mock.timers.tick(59_999)
  // The deleted file is still returned at 59,999 ms because the result is kept. One millisecond
  // more makes a full minute, and the search runs again.
  assert.equal(findGit(env), file)
  t.mock.timers.tick(1)
  assert.notEqual(findGit(env), file)
  assert.ok(existsSync('/usr/bin/git') === (findGit(env) !== undefined))
})
