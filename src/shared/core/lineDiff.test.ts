/*
 * Checks the line diff from its parts up to its speed: splitting, the shortest edit script, the
 * fallback past `MAX_EDIT`, the grouping into hunks, the line limit and the time for large texts.
 * `drawn` and `sketch` turn results into short strings to compare, while `replay` proves that a
 * script is valid without expecting a particular one. The random test uses `replay` together with
 * a separately computed longest common part.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { coarse, type DiffHunk, diffOps, diffText, type EditOp, MAX_EDIT, myers, split } from './lineDiff.ts'

/** Prints a script on one line: `=` for same, `-` for deleted, `+` for added, each followed by its line. */
function drawn(a: string[], b: string[], ops: EditOp[] | undefined): string | undefined {
  // An added line exists only in `b`, so its text comes from there. An undefined script, which
  // `myers` returns past its bound, stays undefined.
  return ops
    ?.map((op) => ({ same: '=', del: '-', add: '+' })[op.type] + (op.type === 'add' ? b[op.b] : a[op.a]))
    .join(' ')
}

/** Applies a script and fails when it doesn't turn one text into the other. */
function replay(a: string[], b: string[], ops: EditOp[]): void {
  // `x` holds the steps that use up an old line, `y` those that use up a new one. Each must visit
  // its text's indexes once and in order.
  const [x, y] = [ops.filter((op) => op.type !== 'add'), ops.filter((op) => op.type !== 'del')]
  assert.deepEqual(
    x.map((op) => op.a),
    a.map((_, i) => i),
  )
  assert.deepEqual(
    y.map((op) => op.b),
    b.map((_, i) => i),
  )
  let [oldAt, newAt] = [0, 0]
  for (const op of ops) {
    // Each step carries both positions, even the one on the side that it doesn't advance.
    assert.deepEqual([op.a, op.b], [oldAt, newAt])
    if (op.type === 'same') assert.equal(a[op.a], b[op.b])
    if (op.type !== 'add') oldAt++
    if (op.type !== 'del') newAt++
  }
}

function sketch(hunks: DiffHunk[]): string[] {
  return hunks.map(
    (hunk) =>
      `${hunk.oldStart},${hunk.newStart}: ${hunk.lines.map((l) => `${{ same: '=', del: '-', add: '+' }[l.type]}${l.text}`).join(' ')}`,
  )
}

test('a text has the same lines whatever its line ends', () => {
  for (const [text, lines] of [
    [undefined, []],
    ['', []],
    ['\n', ['']],
    ['a\r\nb\rc\n', ['a', 'b', 'c']],
    ['a\n\n', ['a', '']],
  ] as const) {
    assert.deepEqual(split(text), lines, JSON.stringify(text))
  }
  // Different line ends and a missing last line end don't count as changes.
  assert.deepEqual(diffText('a\r\nb\r\n', 'a\nb').hunks, [])
})

test('the script is the shortest one, and deletes as early as it can', () => {
  // Several scripts can be equally short. For `ab` and `ba`, `+b =a -b` also takes two edits, but
  // the one that deletes first is expected.
  for (const [a, b, script] of [
    ['a', 'b', '-a +b'],
    ['ab', 'ba', '-a =b +a'],
    ['abcabba', 'cbabac', '-a -b =c +b =a =b -b =a +c'],
    ['zqq', 'wq', '-z +w =q -q'],
    ['', 'ab', '+a +b'],
    ['ab', '', '-a -b'],
    ['', '', ''],
  ] as const) {
    const [old, young] = [[...a], [...b]]
    assert.equal(drawn(old, young, myers(old, young)), script, `${a} → ${b}`)
  }
})

test('scripts of many random texts lead from the one to the other in as few edits as the longest common part allows', () => {
  let seed = 7
  const random = (n: number) => {
    // The fixed seed repeats the same texts on every run. The product stays below 2^53, so the
    // arithmetic is exact.
    seed = (seed * 48271) % 2147483647
    return seed % n
  }
  for (let round = 0; round < 400; round++) {
    const text = () => Array.from({ length: random(14) }, () => 'abcd'.charAt(random(4)))
    const [a, b] = [text(), text()]
    // Computes the longest common subsequence row by row, with one row for each line of `a`. The
    // last cell is its length, which the number of `same` steps must equal.
    const common = a.reduce(
      (above, line) => {
        const row = [0]
        for (const [j, other] of b.entries())
          row.push(line === other ? (above[j] ?? 0) + 1 : Math.max(above[j + 1] ?? 0, row[j] ?? 0))
        return row
      },
      new Array<number>(b.length + 1).fill(0),
    )
    const ops = diffOps(a, b)
    replay(a, b, ops)
    // The coarse script must also be valid, but it need not be the shortest.
    replay(a, b, coarse(a, b))
    assert.equal(ops.filter((op) => op.type === 'same').length, common.at(-1), `${a} → ${b}`)
  }
})

test('past the bound everything between the common ends is deleted, then added', () => {
  const lines = (name: string, n: number) => Array.from({ length: n }, (_, i) => `${name}${i}`)
  // Half of `MAX_EDIT` is deleted and half is added, so this pair needs exactly `MAX_EDIT` edits
  // and still keeps `middle`. One more old line passes the bound.
  const old = ['start', ...lines('a', MAX_EDIT / 2), 'middle', 'end']
  const young = ['start', 'middle', ...lines('b', MAX_EDIT / 2), 'end']
  assert.equal(diffOps(old, young).filter((op) => op.type === 'same').length, 3)
  assert.equal(myers([...old, 'one more'], young), undefined)
  assert.deepEqual(
    diffOps([...old.slice(0, -1), 'one more', 'end'], young).map((op) => op.type),
    ['same', ...old.slice(1).map(() => 'del'), ...young.slice(2).map(() => 'add'), 'same'],
  )
})

test('changes close to each other share a hunk', () => {
  // With three lines of context on each side, six unchanged lines between two changes are all
  // shown and join the hunks. With seven, the line `d` is left out and the hunk splits.
  const file = (between: number, x: string) =>
    ['1', '2', '3', '4', x, ...'abcdefg'.slice(0, between), x, '5', '6', '7', '8'].join('\n')
  assert.deepEqual(sketch(diffText(file(6, 'x'), file(6, 'y')).hunks), [
    '2,2: =2 =3 =4 -x +y =a =b =c =d =e =f -x +y =5 =6 =7',
  ])
  assert.deepEqual(sketch(diffText(file(7, 'x'), file(7, 'y')).hunks), [
    '2,2: =2 =3 =4 -x +y =a =b =c',
    '10,10: =e =f =g -x +y =5 =6 =7',
  ])
  // Without context, the added `d` has old start 4, one past the end of the three old lines.
  assert.deepEqual(sketch(diffText('a\nb\nc', 'a\nc\nd', 0).hunks), ['2,2: -b', '4,3: +d'])
  assert.deepEqual(diffText(undefined, 'a\nb\n'), {
    hunks: [
      {
        oldStart: 1,
        newStart: 1,
        lines: [
          { type: 'add', text: 'a', newNo: 1 },
          { type: 'add', text: 'b', newNo: 2 },
        ],
      },
    ],
    added: 2,
    removed: 0,
    truncated: false,
  })
})

test('the line limit cuts what is shown, not what is counted', () => {
  // The full diff has six lines: `=a -b +x +y +z =c`. Three are shown, but all three additions are
  // counted. Exactly three lines, as in the last case, is not a cut.
  const diff = diffText('a\nb\nc', 'a\nx\ny\nz\nc', 1, 3)
  assert.deepEqual(sketch(diff.hunks), ['1,1: =a -b +x'])
  assert.deepEqual([diff.added, diff.removed, diff.truncated], [3, 1, true])
  assert.equal(diffText('a\nb', 'a\nc', 1, 3).truncated, false)
})

test('two texts of 1 MiB never hold the process', () => {
  const size = 1024 * 1024
  // Each line has 31 characters and a line end, so 32768 lines make about 1 MiB.
  const code = Array.from({ length: size / 32 }, (_, i) =>
    `const value${i} = compute(${i % 97})`.slice(0, 31).padEnd(31),
  )
  const edited = code.map((line, i) => (i % 40 === 0 ? line.replace('const', 'let  ') : line))
  for (const [name, a, b] of [
    ['a large file with 800 edits', code.join('\n'), edited.join('\n')],
    ['unrelated texts', code.join('\n'), [...code].reverse().join('\n')],
    ['empty lines with a few others', '\n'.repeat(size), `${'x\n'.repeat(900)}${'\n'.repeat(size - 1800)}`],
    ['short lines that repeat', 'a\nb\n'.repeat(size / 4), 'b\nc\na\n'.repeat(size / 6)],
  ] as const) {
    // This first run is not timed, which keeps most one-time costs such as compilation out of the
    // measurement.
    diffText(a, b)
    // Measures the processor time of this thread, because the clock also counts the machine's other work. Even that time
    // can reach 600 ms there, because programs share the memory. An unlimited search takes three times as long.
    const start = process.threadCpuUsage()
    diffText(a, b)
    // The processor time is in microseconds, so this gives milliseconds.
    const took = process.threadCpuUsage(start).user / 1000
    assert.ok(took < 1000, `${name} took ${took} ms`)
  }
})
