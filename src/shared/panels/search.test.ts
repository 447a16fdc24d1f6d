/*
 * Tests the search from query to result: matching line by line, expanding replacements, the quick
 * test of whole files, and glob filters. Most cases build their query through `readSearchQuery`,
 * so defaults and limits apply as they do for a page's input.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  buildMatcher,
  firstLooks,
  globOfFolder,
  globToRegex,
  parseGlobs,
  readSearchQuery,
  type SearchMatch,
  searchText,
} from './search.ts'

function search(text: string, asked: object, max = 500): readonly SearchMatch[] {
  const query = readSearchQuery(asked)
  const matcher = query && buildMatcher(query)
  assert(query && matcher instanceof RegExp)
  return searchText(text, matcher, query, max).matches
}

test('a search finds what stands on one line, never nothing, and shows it whole', () => {
  // Results read `line:col text`, with lines from 1 and columns from 0 in UTF-16 units, so the `x`
  // after the surrogate pair is at column 2. Empty matches are dropped, which leaves `^` with
  // none.
  const cases: [string, object, string[]][] = [
    ['foo-bar (foo) foobar foo_bar éfoo', { query: 'foo', wholeWord: true }, ['1:0 foo', '1:9 foo']],
    ['baaa', { query: 'a*', regex: true }, ['1:1 aaa']],
    ['a\r\nb\rc\n𝒳', { query: '^', regex: true }, []],
    ['𝒳x', { query: 'x*', regex: true }, ['1:2 x']],
    ['a\r\nb\rab', { query: 'B$', regex: true }, ['2:0 b', '3:1 b']],
    ['a\nb', { query: 'a\\sb', regex: true }, []],
    ['$1 (x)', { query: '$1 (' }, ['1:0 $1 (']],
  ]
  for (const [text, query, found] of cases) {
    const matches = search(text, query).map(({ line, col, text: matched }) => `${line}:${col} ${matched}`)
    assert.deepEqual(matches, found, JSON.stringify([text, query]))
  }
  // The limit of 100 matches per line applies before `max`, which is 500 here.
  assert.equal(search('x'.repeat(150), { query: 'x' }).length, 100)
  // The preview starts at 100 - 60 = 40, so the match is 60 characters into it. It would end at
  // 460, but the line has 400 characters, which leaves 360.
  const [match] = search(`${'a'.repeat(100)}${'b'.repeat(300)}`, { query: 'b+', regex: true })
  assert.partialDeepStrictEqual(match, { col: 100, length: 300, previewStart: 60 })
  assert.equal(match?.preview.length, 360)
})

test('a replacement takes groups from a regular expression only', () => {
  // The second pattern has one group, so `$10` becomes group 1 followed by `0`, while `$2` and
  // `$0` stay as typed. An unknown or unmatched group gives nothing.
  for (const [query, replace, regex, becomes] of [
    ['(\\w+)=(\\w+)', '$2=$1', true, 'b=a'],
    ['(\\w+)=\\w+', '$$ $& $10 $2 $0 $`', true, '$ a=b a0 $2 $0 $`'],
    ['(?<x>a)(c)?=b', '$<x>$<y>$2.', true, 'a.'],
    ['a=b', '$&', false, '$&'],
  ] as const) {
    assert.equal(search('a=b', { query, replace, regex })[0]?.replacement, becomes, replace)
  }
})

test('a file is passed over by the first look only when no line of it matches', () => {
  const texts = ['foo', 'foo\nbar', 'a\r\nfoo \r\n', 'a,b;\n1 K', 'ſ\u2028x', 'x = (y)\n\n', 'Foo_handler(1, None)']
  const patterns = [
    'foo(?!\\s)',
    'foo$',
    '^bar|^x$',
    '[^a]+$',
    '\\W$',
    'o(?!$)',
    '[\\s\\S]x',
    's|k',
    '\\w+_handler\\(.*, None\\)',
    'ba{0}r?x*',
    '(?<!\\D)1',
    '(?-i:F)oo',
    '\\p{L}+ = \\((y)',
    '\\x46oo',
    '\\u0046oo',
    '\\u{46}oo',
  ]
  for (const pattern of patterns) {
    const query = readSearchQuery({ query: pattern, regex: true })
    assert(query)
    for (const text of texts) {
      const passes = firstLooks(query).every((look) => look.test(text))
      // Only one direction is required: a look may let a file through in vain, but it must not
      // reject one that has a match.
      assert(passes || search(text, query).length === 0, `${pattern} in ${JSON.stringify(text)}`)
    }
  }
})

test('patterns for files name them at any depth, from the top, or by their folder', () => {
  // A pattern without a slash fits at any depth, while `src/` is tied to the top.
  for (const [pattern, path, fits] of [
    ['src', 'a/src/b.ts', true],
    ['src/', 'a/src/b.ts', false],
    ['src/', 'src/b.ts', true],
    ['*.{ts,tsx}', 'a/b.tsx', true],
    ['./a/**/b', 'a/b', true],
    ['a/?', 'a/b/c', true],
    ['[!a].ts', 'a.ts', false],
    ['[', '[', true],
    ['*.ts', 'a.tsx', false],
  ] as const) {
    assert.equal(globToRegex(pattern, true)(path), fits, `${pattern} ${path}`)
  }
  assert.equal(parseGlobs(' *.{a,b} , , x ', true).length, 2)
  // Each folder's pattern is joined to a second one, which shows that a comma or brace in the name
  // doesn't disturb the splitting.
  for (const folder of ['app/[id]', 'a*b', 'a?', 'a, b', '{a}', 'a]b', '[[...all]]']) {
    const patterns = parseGlobs(`${globOfFolder(folder)}, other`, true)
    const fits = [`${folder}/x`, `${folder}x/x`, 'other'].map((path) => patterns.some((test) => test(path)))
    assert.deepEqual(fits, [true, false, true], folder)
  }
})
