/*
 * Exercises how text that arrives in chunks is cut into JSON objects, one per line. The tests push
 * text by hand or through `pushPieces`, then compare the returned objects and the count in
 * `skipped`. For a line over the limit, the kept start goes from `takeLostStart` to `parseStart`.
 * A decoder carries its state from one push to the next, so the order of pushes matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { encodeLine, LineDecoder, parseLine, parseStart } from './lines.ts'

const MIB = 1_048_576

/** Pushes the text in chunks of the size that a pipe delivers. */
function pushPieces(decoder: LineDecoder, text: string, size = 65_536): object[] {
  const objects: object[] = []
  for (let at = 0; at < text.length; at += size) objects.push(...decoder.push(text.slice(at, at + size)))
  return objects
}

test('an object is returned by the push that ends its line, and only then', () => {
  const decoder = new LineDecoder()
  assert.deepEqual(decoder.push('{"a"'), [])
  assert.deepEqual(decoder.push(':1}'), [])
  // The last object has no line feed yet, so it stays held and is not returned.
  assert.deepEqual(decoder.push('\n{"b":2}\n\n{"c":3}\n{"d":4}'), [{ a: 1 }, { b: 2 }, { c: 3 }])
  assert.equal(decoder.skipped, 0)
})

test('what is not an object is counted and dropped, white space is ignored', () => {
  const decoder = new LineDecoder()
  assert.deepEqual(decoder.push('[1]\nhello\n{"a":\nnull\n   \n\u00a0\r\n{"a":1}\r\n\ufeff{"b":2}\n'), [
    { a: 1 },
    { b: 2 },
  ])
  // The four are the list, the plain word, the broken object and `null`. Both blank lines are left
  // out of the count.
  assert.equal(decoder.skipped, 4)
  assert.equal(parseLine('{"a":1}\r{"b":2}'), undefined)
})

test('a line over the limit is thrown away as it arrives, the next one is read', () => {
  for (const [length, skipped] of [
    [17 * MIB, 1],
    [40 * MIB, 2],
  ] as const) {
    const decoder = new LineDecoder(16 * MIB)
    assert.deepEqual(pushPieces(decoder, `{"a":"${'x'.repeat(length)}"}\n{"b":2}\n`), [{ b: 2 }])
    // At 40 MiB the held text passes 16 MiB twice, and the last 8 MiB or so stay below the limit,
    // hence 2.
    assert.equal(decoder.skipped, skipped)
  }
})

test('the beginning of a line that was thrown away tells what it was', () => {
  const decoder = new LineDecoder(2000)
  const long = 'x'.repeat(5000)
  for (const [line, message] of [
    [
      { jsonrpc: '2.0', id: 7, method: 'a/b', params: { long } },
      { jsonrpc: '2.0', id: 7, method: 'a/b', params: null },
    ],
    [
      { id: '"}', result: { long } },
      { id: '"}', result: null },
    ],
    [
      { method: 'a/b', params: { id: 7, long } },
      { method: 'a/b', params: null },
    ],
    [{ params: { id: 7, long } }, undefined],
    [{ id: long, method: 'a/b' }, undefined],
  ]) {
    assert.deepEqual(pushPieces(decoder, encodeLine({ a: 1 }) + JSON.stringify(line), 500), [{ a: 1 }])
    // The limit is passed twice here too, but only the first time stores a start, so the rest of
    // the line can't replace it.
    const start = decoder.takeLostStart()
    assert.equal(start?.length, 1024)
    assert.deepEqual(parseStart(start ?? ''), message)
    assert.equal(decoder.takeLostStart(), undefined)
    // Ends the dropped line. Without this, the next case's `{"a":1}` would be swallowed as its
    // tail.
    decoder.push('\n')
  }
})

test('a line that ends in the same push is read whatever its length', () => {
  const [object] = new LineDecoder(16).push(encodeLine({ text: 'x'.repeat(1000) }))
  assert.deepEqual(object, { text: 'x'.repeat(1000) })
})

test('an encoded message is one line that reads back as it was', () => {
  const message = { text: 'one\ntwo\r\n\u2028é' }
  const line = encodeLine(message)
  assert.equal(line.indexOf('\n'), line.length - 1)
  assert.deepEqual(new LineDecoder().push(line), [message])
})

test('held text is not searched again with every piece that comes', () => {
  const text = encodeLine({ text: 'x'.repeat(12 * MIB) })
  const before = process.cpuUsage()
  const objects = pushPieces(new LineDecoder(), text, 4096)
  // The times are in microseconds, so the bound below is one second.
  const { user, system } = process.cpuUsage(before)
  assert.equal(objects.length, 1)
  // It takes about 50 ms, but many seconds if each of the 3,000 chunks causes a search of the whole line.
  assert.ok(user + system < 1_000_000, `${(user + system) / 1000} ms of processor time`)
})
