/*
 * Checks `IgnoreRules` against real folders on the disk: first against git's own listing, then
 * where the two differ, then for how long results are cached and how much processor time costly
 * patterns may take. `put` writes into a separate project folder for each test, so no test sees
 * the ignore files of another.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { after, mock, test } from 'node:test'
import { newFolder } from '../core/testFolder.ts'
import { IgnoreRules, isAlwaysHidden } from './ignoreRules.ts'

const temp = newFolder('ignore')
after(() => rmSync(temp, { recursive: true }))

function put(folder: string, path: string, text = ''): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}

test('the same files are ignored as git ignores', () => {
  const folder = join(temp, 'like-git')
  mkdirSync(folder)
  execFileSync('git', ['init', '-q', folder])
  put(
    folder,
    '.gitignore',
    '\ufeff*.log\n# note\nbuild/\n/only-top\nlogs\n*.tmp\n!keep.tmp\ndeep/**/x\nsp\\ \n/vendor/*\n!/vendor/mine\r\n',
  )
  put(folder, '.git/info/exclude', 'private\n')
  put(folder, 'app/.gitignore', '!logs\n!build\n!important.log\n[ab].txt\n')
  // git doesn't look into an ignored folder, so `!*` brings nothing back here. `IgnoreRules`
  // agrees because it asks about the parent folder first and stops there.
  put(folder, 'build/.gitignore', '!*\n')
  const files = [
    ...[
      'a.log',
      'Build',
      'only-top',
      'sub/only-top',
      'build/x',
      'build/deep/x',
      'private',
      'sub/private/x',
      'keep.tmp',
    ],
    ...[
      'app/important.log',
      'app/other.log',
      'app/a.txt',
      'a.txt',
      'deep/x',
      'deep/er/x',
      'sp ',
      'vendor/one',
      'vendor/mine/x',
    ],
    // The top ignore file ignores both folders, and the one in `app` includes them again.
    ...['app/logs/day', 'app/logs/day.tmp', 'app/logs/keep.tmp', 'app/build/deep/x', 'logs/day', 'logs/keep.tmp'],
  ]
  for (const file of files) put(folder, file)
  // `-co` lists tracked and untracked files, and `--exclude-standard` leaves out the ignored ones.
  // So a file that is missing from this list is ignored.
  const listed = execFileSync('git', [
    '-C',
    folder,
    '-c',
    'core.excludesFile=',
    'ls-files',
    '-zco',
    '--exclude-standard',
  ])
  const kept = new Set(listed.toString().split('\0'))
  const rules = new IgnoreRules(folder)
  for (const file of files) assert.equal(rules.ignored(file, false), !kept.has(file), file)
  assert.equal(rules.ignored('', true), false)
  assert.equal(rules.ignored('build', true), true)
})

test('what differs from git on purpose, and what depends on the system', () => {
  const folder = join(temp, 'apart')
  put(folder, '.gitignore', '!both\nBuild/\n')
  // Both top files go into one matcher, with this one last, so `both` overrides `!both`. In git,
  // `.gitignore` outranks this file.
  put(folder, '.git/info/exclude', 'both\n')
  // With the two line breaks and `*`, this file has 1,048,579 bytes, three above the limit. It
  // isn't read, so `big/x` isn't ignored.
  put(folder, 'big/.gitignore', `${'#'.repeat(1024 * 1024)}\n*\n`)
  mkdirSync(join(folder, 'odd/.gitignore'), { recursive: true })
  for (const [platform, path, ignored] of [
    ['linux', 'both', true],
    ['linux', 'build', false],
    ['darwin', 'build', true],
    ['linux', 'big/x', false],
    ['linux', 'odd/x', false],
  ] as const) {
    assert.equal(new IgnoreRules(folder, undefined, platform).ignored(path, true), ignored, `${path} on ${platform}`)
  }

  mkdirSync(join(folder, 'away'))
  symlinkSync('/net/server/share', join(folder, 'away/.gitignore'))
  const read: string[] = []
  const rules = new IgnoreRules(folder, (file) => {
    read.push(relative(folder, file))
    return undefined
  })
  rules.ignored('away/x', false)
  assert.deepEqual(read, ['.gitignore', join('.git', 'info', 'exclude')], 'nothing is read over the network')

  for (const name of ['.git', '.GIT', '.ds_store', 'THUMBS.DB', '.hg', 'CVS']) assert.ok(isAlwaysHidden(name), name)
  for (const name of ['.Hg', 'cvs', '.gitignore']) assert.ok(!isAlwaysHidden(name), name)
})

test('a changed ignore file counts after three seconds, or at once when told', (t) => {
  const folder = join(temp, 'changing')
  put(folder, '.gitignore', 'one\n')
  mock.timers.enable({ apis: ['Date'], now: 1_000_000 })
  t.after(() => mock.timers.reset())
  const rules = new IgnoreRules(folder)
  assert.equal(rules.ignored('one/x', false), true)
  put(folder, '.gitignore', 'three\n')
  mock.timers.tick(2999)
  assert.equal(rules.ignored('one/x', false), true)
  // At 2999 ms the cached matcher still answers. At 3000 ms the age is no longer below the limit,
  // and the size in the stamp has gone from 4 to 6 bytes, so a new matcher replaces it.
  mock.timers.tick(1)
  assert.equal(rules.ignored('one/x', false), false)
  put(folder, '.gitignore', 'other\n')
  // `three` and `other` are equally long, so only the modification time can tell the two versions
  // apart. Setting it avoids depending on how finely the disk records time.
  utimesSync(join(folder, '.gitignore'), 1, 1)
  rules.invalidate()
  assert.equal(rules.ignored('other/x', false), true)
})

test('no pattern of a prepared project keeps the process', () => {
  const folder = join(temp, 'prepared')
  const leaps = '**/a/'.repeat(12)
  // The file has about 850,000 bytes, so the size limit lets it through and the pattern limits
  // must do the work. The first line has 12 leaps and is dropped, 50 of the repeated lines with 3
  // leaps are kept, and the last line comes after the first 2000.
  put(folder, '.gitignore', `${leaps}b\n${'**/a/**/a/**/a/b\n'.repeat(50_000)}**/x/**/y\n`)
  const rules = new IgnoreRules(folder)
  const began = process.cpuUsage()
  for (const depth of [30, 1000]) assert.equal(rules.ignored(`${'a/'.repeat(depth)}c`, false), false)
  assert.ok(process.cpuUsage(began).user < 10_000_000)
  put(folder, 'usual/.gitignore', '**/x/**/y\n')
  assert.equal(rules.ignored('usual/x/1/2/y', false), true)

  const many = (pattern: (id: string) => string) =>
    Array.from({ length: 60_000 }, (_, i) => pattern(i.toString(36))).join('\n')
  put(folder, 'many/.gitignore', `*.log\n${many((id) => `*x${id}*y`)}`)
  put(folder, 'turns/.gitignore', `*.log\n${many((id) => `*${id}z\n!*${id}z`)}`)
  // This pattern is too long for a regular expression.
  put(folder, 'long/.gitignore', `${'*a'.repeat(400_000)}\n*.log\n`)
  const start = process.cpuUsage()
  for (const dir of ['many', 'turns', 'long']) {
    // The number makes each name new to the matcher, so its cache by name can't answer and the
    // patterns really run.
    for (let name = 0; name < 30; name++) rules.ignored(`${dir}/${'ab1c'.repeat(50)}${name}`, false)
    assert.equal(rules.ignored(`${dir}/day.log`, false), true, dir)
  }
  assert.ok(process.cpuUsage(start).user < 5_000_000)
})
