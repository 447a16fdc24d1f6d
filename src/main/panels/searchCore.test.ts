/*
 * Runs the walk and the search on real folders, which the tests build under one temporary
 * directory. Most tests go through `search`, which drives `runSearch` with readers in the same
 * thread and collects the batches that it sends. The walk alone is compared with what git itself
 * lists, and the last test holds back one of two readers. The expected sizes and counts depend on
 * the search limits and must change with them.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { type FileMatches, readSearchQuery } from '../../shared/panels/search.ts'
import { FileSearcher, runSearch, walkFiles } from './searchCore.ts'

const temp = mkdtempSync(join(tmpdir(), 'kivo-search-'))
after(() => rmSync(temp, { recursive: true }))

function folder(files: Record<string, string | Buffer>): string {
  const root = mkdtempSync(join(temp, 'project-'))
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), content)
  }
  return root
}

async function search(root: string, asked: object) {
  const query = readSearchQuery(asked)
  assert(query)
  const searcher = new FileSearcher(root, query)
  const batches: FileMatches[][] = []
  // The readers share one searcher and therefore one read buffer. This works because
  // `FileSearcher.search` is synchronous, so one part is finished before the next touches the
  // buffer.
  const readers = [1, 2, 3].map(() => ({ search: async (files: never) => searcher.search(files) }))
  const stats = await runSearch(root, query, readers, (batch) => batches.push(batch))
  return { stats, batches, paths: batches.flat().map(({ path }) => path) }
}

test('files are found from the last name to the first, a folder’s own before those below it', async () => {
  const names = ['a.txt', 'b.txt', 'B.txt', 'c/d.txt', 'c/a/x', '.hidden', 'node_modules/x', '.git/x']
  const root = folder(Object.fromEntries(names.map((name) => [name, 'x'])))
  // Names compare by character code, which puts lower case after upper case and a dot before both.
  // `node_modules` is missing although no `.gitignore` names it.
  const expected = ['b.txt', 'a.txt', 'B.txt', '.hidden', 'c/d.txt', 'c/a/x']
  assert.deepEqual((await search(root, { query: 'x' })).paths, expected)
  const all = (await search(root, { query: 'x', includeIgnored: true })).paths
  assert.deepEqual(all, [...expected.slice(0, 4), 'node_modules/x', ...expected.slice(4)])
  assert.deepEqual((await search(root, { query: 'x', include: 'c,*.txt', exclude: 'a' })).paths, [
    'b.txt',
    'a.txt',
    'B.txt',
    'c/d.txt',
  ])
})

test('the walk leaves out what git ignores', () => {
  // `app/.gitignore` brings `logs` back below `app`, so `app/logs/x` is found and `logs/x` is not.
  // Its `[ab].txt` drops `app/logs/a.txt` but doesn't reach `b.txt` at the root.
  const root = folder({
    '.gitignore': '*.log\nbuild/\n/top\nlogs\n!keep.log\n/vendor/*\n!/vendor/mine\n',
    'app/.gitignore': '!logs\n[ab].txt\n',
    ...Object.fromEntries(
      'x.log keep.log build/x a/build/x top a/top logs/x app/logs/x app/logs/a.txt b.txt vendor/x vendor/mine/x vendor/mine/y.log'
        .split(' ')
        .map((path) => [path, '']),
    ),
  })
  execFileSync('git', ['init', '-q', root])
  const told = execFileSync('git', ['ls-files', '-o', '--exclude-standard'], { cwd: root, encoding: 'utf8' })
  const query = readSearchQuery({ query: 'x' })
  assert(query)
  assert.deepEqual(
    [...walkFiles(root, query)].flatMap((file) => file?.path ?? []).sort(),
    told.trim().split('\n').sort(),
  )
})

test('what is no text, too large, or linked from elsewhere is passed over', async () => {
  // `é` takes two bytes in UTF-8, so `full` has exactly 2 MiB and is searched, while the added `x`
  // makes `large` one byte too long.
  const root = folder({
    binary: 'é\0',
    latin1: Buffer.from('\xe9', 'latin1'),
    utf16: Buffer.from('\ufeffé', 'utf16le'),
    large: 'é'.repeat(1024 * 1024).concat('x'),
    full: 'é'.repeat(1024 * 1024),
    'in/a': 'é',
  })
  writeFileSync(join(temp, 'outside'), 'é')
  for (const [link, target] of [
    ['to-file', 'in/a'],
    ['to-folder', 'in'],
    ['to-outside', join(temp, 'outside')],
    ['to-nothing', 'gone'],
  ] as const)
    symlinkSync(target, join(root, link))
  assert.deepEqual((await search(root, { query: 'É' })).paths, ['utf16', 'to-file', 'latin1', 'full', 'in/a'])
})

test('a search ends with the last match that it may report', async () => {
  const files = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`${index}`, 'x\n'.repeat(600)]))
  const { stats, batches } = await search(folder(files), { query: 'x' })
  // Each file has 600 matches but may report only 500, so ten files reach the maximum of 5000 and
  // the other 30 don't count as scanned.
  assert.deepEqual(stats, { files: 10, matches: 5000, scanned: 10, limitHit: true })
  assert.equal(batches.flat().length, 10)
})

test('more than is told of a line or a file is told to be there', async () => {
  for (const [text, matches, limitHit] of [
    ['x'.repeat(100), 100, false],
    ['x'.repeat(101), 100, true],
    ['x\n'.repeat(500), 500, false],
    ['x\n'.repeat(501), 500, true],
  ] as const) {
    const { stats } = await search(folder({ a: text, b: 'x' }), { query: 'x' })
    assert.deepEqual([stats.matches, stats.limitHit], [matches + 1, limitHit], `${text.length}`)
  }
})

test('what is found is told soon, whatever the next file does', { timeout: 10_000 }, async () => {
  const root = folder(Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`${index}`, 'x'])))
  const query = readSearchQuery({ query: 'x' })
  assert(query)
  const { promise: told, resolve: tell } = Promise.withResolvers<FileMatches[]>()
  const first = { search: async (files: never) => new FileSearcher(root, query).search(files) }
  const { promise: end, resolve: release } = Promise.withResolvers<[]>()
  const search = runSearch(root, query, [first, { search: () => end }], tell)
  // The first part has four files and goes to `first`, the second to the reader that waits for
  // `end`. Four files don't fill a batch, so only the timer can send them while the second part is
  // pending.
  assert.equal((await told).length, 4)
  release([])
  await search
})
