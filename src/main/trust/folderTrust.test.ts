/*
 * Checks which folders become trusted, and what ends that trust, on real folders and git
 * repositories below a temporary root. Tests of the store build their own place and open stores on
 * its data folder. A further store on the same folder acts as a restart, because stores share
 * nothing but the file. The questions are plain functions, and some change the disk before they
 * answer, to imitate a change while the person is still reading.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { readTrustData } from '../../shared/trust/folderTrust.ts'
import { reducedTrustNotice } from '../app/reducedTrustNotice.ts'
import { askTrustShown, FolderTrust, migrateRecentFolders, type TrustInspection } from './folderTrust.ts'

/** Creates a home folder with plain folders and repositories, and the store's data folder beside it. */
function place(t: TestContext, entries?: object[]) {
  // The temporary folder can itself be a link, as on macOS. The store records real paths, so the
  // expected ones must be real too.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-store-')))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const home = join(root, 'home')
  const dir = join(root, 'data')
  const file = join(dir, 'code-trust.json')
  mkdirSync(home)
  const folder = (name: string) => {
    mkdirSync(join(home, name), { recursive: true })
    return join(home, name)
  }
  // Without entries there is no file, and a store starts as not migrated. An empty array still
  // writes a file that says the migration is done.
  if (entries) {
    mkdirSync(dir)
    writeFileSync(file, JSON.stringify({ version: 1, migrated: true, folders: entries }))
  }
  return {
    root,
    home,
    dir,
    file,
    folder,
    // Both the home folder and its Documents count as broad here. The fixed clock makes the `at`
    // of new entries 7.
    store: () => new FolderTrust({ dir, broad: { home, others: [join(home, 'Documents')] }, now: () => 7 }),
    saved: () => readTrustData(JSON.parse(readFileSync(file, 'utf8'))).folders,
    /** Creates a work folder whose repository lies in another folder. */
    repository(name: string, gitDir: string) {
      const work = folder(name)
      // Keeps the machine's own git configuration from changing how the repository is created.
      const env = { ...process.env, GIT_CONFIG_GLOBAL: '/dev/null', GIT_CONFIG_NOSYSTEM: '1' }
      execFileSync('git', ['init', '-q', '--separate-git-dir', join(home, gitDir)], { cwd: work, env })
      return work
    },
  }
}

test('a yes trusts the folder with its subfolders, and its repository elsewhere for itself alone', async (t) => {
  const { home, folder, repository, store, saved } = place(t)
  folder('store')
  const app = repository('app', 'store/app.git')
  const trust = store()
  let changes = 0
  const stop = trust.onChange(() => changes++)
  // The store must catch this error: otherwise the yes below would reject instead of returning
  // true.
  trust.onChange(() => {
    throw new Error('broken')
  })

  assert.equal(await askTrustShown(trust, app, async () => false), false)
  assert.equal(trust.isTrusted(app), false)
  const shown: TrustInspection[] = []
  // `push` returns the new length, so this records what was shown and answers yes.
  assert.equal(await askTrustShown(trust, app, async (found) => shown.push(found) > 0), true)
  assert.deepEqual(shown[0]?.outside, [join(home, 'store/app.git')])
  assert.deepEqual(saved(), [
    { path: app, at: 7, how: 'question' },
    { path: join(home, 'store/app.git'), at: 7, how: 'question', exact: true },
  ])
  assert.equal(trust.isTrusted(folder('app/src')), true)
  // The entry for `store/app.git` is exact and says nothing about the folder that holds it.
  assert.equal(trust.isTrusted(folder('store')), false)
  assert.equal(await askTrustShown(trust, app, () => assert.fail('asked again')), true)
  assert.equal(await askTrustShown(trust, join(home, 'gone'), () => assert.fail('asked for nothing')), false)
  // Two paths were added by one yes, but listeners are told once per change of the list, not per
  // path.
  assert.equal(changes, 1)

  stop()
  // `remove` compares the text of the path exactly, so a trailing slash matches no entry.
  assert.equal(trust.remove(`${app}/`), false)
  assert.equal(trust.remove(app), true)
  assert.equal(trust.isTrusted(app), false)
  assert.equal(changes, 1)
})

test('a repository that is swapped while the question is open is not trusted', async (t) => {
  const { home, repository, folder, store } = place(t)
  const app = repository('app', 'good.git')
  repository('other', 'evil.git')
  const trust = store()
  const point = (gitDir: string) => writeFileSync(join(app, '.git'), `gitdir: ${join(home, gitDir)}\n`)

  const shown: (string | undefined)[] = []
  // Says yes to `good.git` after pointing the folder at `evil.git`. The required paths then differ
  // from those shown, so the question returns with the new repository, and this time the answer is
  // no.
  const swapOnce = async ({ outside }: TrustInspection) => {
    shown.push(outside[0])
    if (shown.length === 1) point('evil.git')
    return shown.length === 1
  }
  assert.equal(await askTrustShown(trust, app, swapOnce), false)
  assert.deepEqual(shown, [join(home, 'good.git'), join(home, 'evil.git')])

  let asked = 0
  // The folder points at `evil.git` when this begins, so each yes comes just after a switch to the
  // repository that was not shown. After three attempts the answer counts as no.
  const swapAlways = async () => {
    point(asked++ % 2 === 0 ? 'good.git' : 'evil.git')
    return true
  }
  assert.equal(await askTrustShown(trust, app, swapAlways), false)
  assert.equal(asked, 3)

  const replaced = async () => {
    rmSync(app, { recursive: true })
    return true
  }
  assert.equal(await askTrustShown(trust, app, replaced), false)
  assert.deepEqual(trust.list(), [])

  const plain = folder('plain')
  // The folder has no repository when the question is shown. `trustShown` looks for a block before
  // it compares paths, so this yes adds nothing.
  const blockedNow = async () => {
    writeFileSync(join(plain, '.git'), 'gitdir: /net/evil/repo')
    return true
  }
  assert.equal(await askTrustShown(trust, plain, blockedNow), false)
  assert.deepEqual(trust.list(), [])
})

test('a trusted folder that gets another repository must be asked for again', (t) => {
  const { home, folder, repository, store } = place(t)
  const app = folder('app')
  repository('other', 'evil.git')
  const trust = store()
  assert.equal(trust.trust(app, 'worktree'), true)
  writeFileSync(join(app, '.git'), `gitdir: ${join(home, 'evil.git')}\n`)
  // The folder's own entry still covers it. Only the new repository is missing, which is enough to
  // end the trust.
  assert.deepEqual(trust.inspect(app).missing, [join(home, 'evil.git')])
  writeFileSync(join(app, '.git'), 'gitdir: ../nowhere')
  assert.equal(trust.inspect(app).blocked?.reason, 'elsewhere')
  assert.equal(trust.isTrusted(app), false)
  assert.equal(trust.trust(app, 'worktree'), false)
})

test('broad places are trusted for themselves, and never as the repository of a folder in them', async (t) => {
  const { home, folder, store, saved } = place(t, [
    { path: '/', at: 1, how: 'question' },
    { path: '/elsewhere', at: 2, how: 'question' },
  ])
  const documents = folder('Documents')
  const trust = store()
  // Opening the store has already rewritten the file: the entry for `/` became exact, because it
  // would otherwise cover the whole disk.
  assert.deepEqual(saved()[0], { path: '/', at: 1, how: 'question', exact: true })
  assert.deepEqual([trust.takeReduced(), trust.takeReduced()], [['/'], []])
  assert.equal(await askTrustShown(trust, documents, async () => true), true)
  assert.equal(trust.isTrusted(folder('Documents/app')), false)
  assert.deepEqual([trust.onlyItself(documents), trust.onlyItself(folder('app'))], [true, false])

  // A bare repository puts git's data directly in the home folder, so git would find it from every
  // plain folder below.
  execFileSync('git', ['init', '-q', '--bare', home])
  assert.deepEqual(trust.inspect(folder('app')).blocked, { reason: 'broad', path: home })
  let asked = 0
  // A blocked folder is still shown to the person once, but a yes has no effect.
  assert.equal(await askTrustShown(trust, folder('app'), async () => ++asked > 0), false)
  assert.equal(asked, 1)
})

test('the recent folders are taken over once, each for itself', (t) => {
  const { home, dir, folder, repository, store, file } = place(t)
  const [plain, linked] = [folder('plain'), repository('linked', 'linked.git')]
  const flag = { done: false }
  const markMigrated = () => {
    flag.done = true
  }
  const settings = { migrated: () => flag.done, markMigrated }
  // The missing folder and the broad home folder are passed over. The other two are taken.
  const recent = [plain, join(home, 'gone'), home, linked]

  assert.deepEqual(migrateRecentFolders(store(), settings, recent), [plain, linked])
  const trust = store()
  // The list also holds the repository of `linked`, although the migration returns only the recent
  // folders themselves.
  assert.deepEqual(
    trust.list(),
    [plain, linked, join(home, 'linked.git')].map((path) => ({ path, at: 7, how: 'migration', exact: true })),
  )
  assert.equal(trust.isTrusted(folder('plain/src')), false)

  // Without its file, the store believes that no migration has run. The flag in the settings
  // prevents a second one, and the store is marked as migrated again.
  rmSync(file)
  const again = store()
  assert.deepEqual(migrateRecentFolders(again, settings, recent), [])
  assert.equal(again.migrated, true)
  rmSync(dir, { recursive: true })
  const cleared = store()
  // `clear` returns early when the list is empty, so there must be an entry for it to record the
  // migration as done.
  cleared.trust(plain, 'worktree')
  cleared.clear()
  assert.deepEqual(cleared.migrate(recent), [], 'a list that the person emptied stays empty')
})

test('a damaged file trusts nothing and lets no migration run', (t) => {
  const { dir, folder, file, store } = place(t, [])
  for (const content of ['{', '[]', '{"version":1}']) {
    writeFileSync(file, content)
    assert.deepEqual([store().list(), store().migrated], [[], true], content)
  }
  rmSync(dir, { recursive: true })
  // A folder in the file's place makes reading fail in a way other than a missing file, which
  // would allow the migration.
  mkdirSync(file, { recursive: true })
  assert.deepEqual(store().migrate([folder('app')]), [])
})

test('a list that another program held at the start comes back with the first change', (t) => {
  const { dir, file, folder, store } = place(t)
  // The folder makes the first read fail. The real list then takes its place, and the save after
  // `trust` merges its entries with the new one.
  mkdirSync(file, { recursive: true })
  const trust = store()
  rmSync(file, { recursive: true })
  const entry = { path: folder('old'), at: 1, how: 'question' }
  writeFileSync(file, JSON.stringify({ version: 1, migrated: true, folders: [entry] }))
  trust.trust(folder('new'), 'worktree')
  // Checks the merged list both in memory and as a new start reads it.
  for (const each of [trust, store()])
    assert.deepEqual([each.isTrusted(folder('old')), each.isTrusted(folder('new'))], [true, true])
  assert.ok(!existsSync(join(dir, 'code-trust.json.unreadable')))
})

test('with 500 entries the oldest makes room', (t) => {
  const old = Array.from({ length: 500 }, (_, i) => ({ path: `/old/${i}`, at: i, how: 'question' }))
  const { folder, store } = place(t, old)
  const trust = store()
  trust.trust(folder('app'), 'worktree')
  // The 501st entry pushes out `/old/0`. Position decides, not time: the new entry has the time 7
  // and stays, because it is last.
  assert.deepEqual([trust.list().length, trust.list()[0]?.path], [500, '/old/1'])
})

test('a removal that could not be written is written when the application quits', (t) => {
  const { dir, folder, store } = place(t)
  const app = folder('app')
  const trust = store()
  trust.trust(app, 'worktree')
  renameSync(dir, `${dir}.aside`)
  // A plain file where the data folder was makes the save fail. The removal still holds in memory
  // and waits for `flush`.
  writeFileSync(dir, 'a file in the way')
  assert.equal(trust.remove(app), true)
  assert.equal(trust.isTrusted(app), false)
  rmSync(dir)
  renameSync(`${dir}.aside`, dir)
  assert.equal(store().isTrusted(app), true, 'the file still has it')
  trust.flush()
  assert.equal(store().isTrusted(app), false)
})

test('the notice names up to three of the reduced folders', () => {
  const one = reducedTrustNotice('en', ['/home/me'])
  assert.match(one.body, /^“me” is a broad folder/)
  assert.match(one.short, /“me”/)
  // Three names are shown and the fourth becomes an ellipsis, while the count stays 4. `/` has no
  // last part and stands for itself. The character that reverses the text direction is spelled
  // out, so that it can't reorder the notice.
  const four = reducedTrustNotice('fr', ['/home/me', '/', '/data/a\u202Eb', '/x'])
  assert.match(four.body, /^4 dossiers larges \(«\u00a0me\u00a0», «\u00a0\/\u00a0», «\u00a0a⟨U\+202E⟩b\u00a0», …\)/)
})
