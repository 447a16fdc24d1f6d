/*
 * Sends git operations through the panels to a real repository and checks both the reply and what
 * is then on disk or in git's index. Three tests start from `gitView`, which commits the given
 * files and returns `click` for requests and `git` for direct commands. The last test calls
 * `testPanels` itself, because it must begin in a folder without a repository. Each test registers
 * `shutdown` to run when it ends.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { testPanels } from './fixture.ts'

/** Opens a git view for a repository with one commit of these files. `click` clicks in the view and sends a request. */
async function gitView(t: TestContext, files: Readonly<Record<string, string>>) {
  // `rm` deletes the file outright, so a test sees a trashed file as missing from the folder.
  const { panels, folder, mount } = testPanels(files, { trashItem: (path) => rm(path) })
  t.after(() => panels.shutdown())
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args], { encoding: 'utf8' })
  git('init', '-q')
  git('config', 'user.name', 'Zoé')
  git('config', 'user.email', 'zoe@kivoai.example')
  git('add', '.')
  // Without `--allow-empty`, git would refuse this commit when `files` is `{}`, and there would be
  // no HEAD.
  git('commit', '-qm', 'First', '--allow-empty')
  const { page } = mount('git')
  // A new view ignores clicks at first, and then requests confirmations for a while.
  await wait(1500)
  const click = (op: string, args: object) => {
    page.click()
    return panels.call(page.id, { op, args })
  }
  return { folder, git, click }
}

test('a commit takes every file that was listed, however many', async (t) => {
  const { folder, git, click } = await gitView(t, {})
  // The names run from `0.txt` to `10049.txt`. `GitService` passes them to git on standard input,
  // so the length limit of a command line doesn't apply.
  const stagePaths = Array.from({ length: 10_050 }, (_, n) => `${n}.txt`)
  for (const path of stagePaths) writeFileSync(join(folder, path), '')
  assert.deepEqual(await click('gitCommit', { message: 'All', stagePaths }), { ok: true, value: null })
  assert.equal(git('status', '--porcelain'), '')
})

test('a conflict is marked as resolved at once, and a file that still has its markers is named', async (t) => {
  const { folder, git, click } = await gitView(t, { 'a.txt': '' })
  git('branch', 'first')
  for (const branch of ['theirs', 'mine']) {
    // Both branches start at `first` and write different text into the same empty file, so the
    // merge below conflicts and git exits with an error.
    git('switch', '-qc', branch, 'first')
    writeFileSync(join(folder, 'a.txt'), branch)
    git('commit', '-qam', branch)
  }
  assert.throws(() => git('merge', 'theirs'))
  const stage = () => click('gitStage', { paths: ['a.txt'] })
  assert.deepEqual(await stage(), { ok: true, value: { openConflicts: ['a.txt'] } })
  // No unmerged entry is left in the index, although the file on disk still has its markers.
  assert.equal(git('ls-files', '--unmerged'), '')
  writeFileSync(join(folder, 'a.txt'), 'both')
  assert.deepEqual(await stage(), { ok: true, value: null })
})

test('a file that cannot be given up holds up no other, and the true reason is told', async (t) => {
  const { folder, click } = await gitView(t, { 'a.txt': 'a' })
  const untracked = ['12:30.json', 'new.txt']
  for (const path of ['a.txt', ...untracked]) writeFileSync(join(folder, path), 'edited')
  const args = { paths: ['a.txt', ...untracked], untracked }
  assert.partialDeepStrictEqual(await click('gitDiscard', args), { ok: false, confirm: 'always' })
  await wait(800)
  const reply = await click('gitDiscard', { ...args, confirmed: true })
  assert(!reply.ok)
  // The `$` makes `12:30.json` the only file named as left in place.
  assert.match(
    reply.message,
    /dont le nom contient «\u00a0:\u00a0».* Laissé en place\u00a0: «\u00a012:30\.json\u00a0»\.$/,
  )
  // The tracked file is back to its committed text, and `new.txt` is gone although `12:30.json`
  // comes before it in the request.
  assert.equal(readFileSync(join(folder, 'a.txt'), 'utf8'), 'a')
  assert.deepEqual(
    untracked.map((path) => existsSync(join(folder, path))),
    [true, false],
  )
})

test('a repository that the agent creates or deletes is noticed at once', async (t) => {
  const { panels, folder, mount } = testPanels({ 'a.txt': 'a' })
  t.after(() => panels.shutdown())
  const { page } = mount('git')
  await panels.call(page.id, { op: 'ready' })
  /** Waits until the view is told to read git's state again, and returns whether it then gets a repository. */
  const shown = async () => {
    // `splice(0)` empties the list, so an event counts for one check only.
    const isTold = () => page.events.splice(0).some(({ type }) => type === 'git-changed')
    while (!isTold()) await wait(20)
    // More events may follow, because git creates and the test deletes several files.
    do await wait(1000)
    while (isTold())
    const reply = await panels.call(page.id, { op: 'gitState' })
    assert.ok(reply.ok, JSON.stringify(reply))
    return (reply.value as { repo?: object | null }).repo !== null
  }
  writeFileSync(join(folder, 'b.txt'), 'b')
  assert.equal(await shown(), false)
  execFileSync('git', ['-C', folder, 'init', '-q'])
  assert.equal(await shown(), true)
  await rm(join(folder, '.git'), { recursive: true })
  // `GitService` keeps a found repository for `REPO_MS`, 10 seconds, but `shown` asks about a
  // second after the last event. The answer is right only if the deletion has cleared that cache.
  assert.equal(await shown(), false)
})
