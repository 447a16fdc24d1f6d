/*
 * Checks how messages from a page are measured, sorted and refused, mostly with values right at or
 * just past a limit. Results are compared as whole objects, so an id that is present when it
 * shouldn't be fails a test as surely as a wrong kind. Most messages go through `read`, which
 * serializes them first; the size and non-JSON cases call `readOutgoing` with raw text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MAX_SEND_BYTES, readId, readOutgoing, utf8Length } from './codeBridge.ts'

/** Returns the result of `readOutgoing` without the message itself. */
function read(message: unknown): Record<string, unknown> {
  // Refusals have no `message`, so the null stands in for it and the destructuring works for both
  // outcomes.
  const { message: _, ...rest } = { message: null, ...readOutgoing(JSON.stringify(message)) }
  return rest
}

test('the length in UTF-8 is counted as an encoder would write it', () => {
  // A lone surrogate is encoded as the three-byte replacement character, so `a` with half a pair
  // is 1 + 3 = 4 bytes. In the last but one text a lone half precedes a full pair: 3 + 4 = 7.
  for (const text of ['', 'abc', 'é', '€', '😀', 'a\ud83d', '\ude00a', '\ud83d\ud83d\ude00', 'été € 😀']) {
    assert.equal(utf8Length(text), Buffer.byteLength(text), JSON.stringify(text))
  }
})

test('an id is a short text without control characters or a whole number', () => {
  // The limit of 128 counts UTF-16 units, not bytes: 128 times `é` passes with 256 bytes.
  for (const id of ['', 'a', 'é'.repeat(128), 0, -3, Number.MAX_SAFE_INTEGER]) assert.equal(readId(id), id)
  for (const id of ['a'.repeat(129), 'a\nb', 1.5, 2 ** 53, null, undefined, true, {}]) {
    assert.equal(readId(id), undefined, String(id))
  }
})

test('requests, notifications and responses are told apart', () => {
  for (const [message, expected] of [
    [
      { id: 1, method: 'session/new' },
      { kind: 'request', method: 'session/new', id: 1 },
    ],
    [
      { id: '', method: '_kivo/x', params: {} },
      { kind: 'request', method: '_kivo/x', id: '' },
    ],
    [{ method: 'a'.repeat(128) }, { kind: 'notification', method: 'a'.repeat(128) }],
    [
      { id: 7, result: null },
      { kind: 'response', id: 7 },
    ],
    [{ id: null, result: {} }, { kind: 'response' }],
    [
      { id: 'a', error: { code: -32000, message: '' } },
      { kind: 'response', id: 'a' },
    ],
  ] as const) {
    assert.deepEqual(read({ jsonrpc: '2.0', ...message }), { ok: true, ...expected })
  }
})

test('a refusal carries the id of a request that can be answered, and no other', () => {
  // Only a message with a `method` and a valid id gets its id back. Broken responses are refused
  // without one, even when their id is valid, because nobody waits for a reply to a response.
  for (const [message, id] of [
    [{ id: 1, method: 'a'.repeat(129) }, 1],
    [{ id: 1, method: '1a' }, 1],
    [{ id: 1, method: null }, 1],
    [{ id: 'x', method: 'a', params: [] }, 'x'],
    [{ id: 'x', method: 'a', params: null }, 'x'],
    [{ method: 'a', params: [] }, undefined],
    [{ id: null, method: 'a' }, undefined],
    [{ id: 1.5, method: 'a' }, undefined],
    [{ id: 2 ** 53, method: 'a' }, undefined],
    [{ id: 'a\nb', method: 'a' }, undefined],
    [{ id: 1, result: 1, error: { code: 1, message: '' } }, undefined],
    [{ id: 1 }, undefined],
    [{ result: 1 }, undefined],
    [{ id: 1, error: { code: 1.5, message: '' } }, undefined],
    [{ id: 1, error: null }, undefined],
    [{ jsonrpc: '1.0', id: 1, method: 'a' }, undefined],
  ] as const) {
    // The strict comparison tells a missing key from one set to undefined, so `id` is left out
    // altogether.
    const expected = { ok: false, reason: 'invalid', ...(id === undefined ? {} : { id }) }
    assert.deepEqual(read({ jsonrpc: '2.0', ...message }), expected, JSON.stringify(message))
  }
  for (const text of [undefined, 7, '', '{', '[]', '12', 'null']) {
    assert.deepEqual(readOutgoing(text), { ok: false, reason: 'invalid' })
  }
})

test('the size counts in characters and in bytes', () => {
  // The frame is pure ASCII, so its length in characters is also its length in bytes.
  const request = (filler: string) => `{"jsonrpc":"2.0","id":5,"method":"a","params":{"t":"${filler}"}}`
  const room = MAX_SEND_BYTES - request('').length
  assert.equal(readOutgoing(request('x'.repeat(room))).ok, true)
  const tooBig = { ok: false, reason: 'too_big' }
  assert.deepEqual(readOutgoing(request('x'.repeat(room + 1))), { ...tooBig, id: 5 })
  // `repeat` drops the fraction of its count, and at two bytes for each `é` the message ends up
  // one byte over the limit, with only about half as many characters. Only the byte count can
  // catch it.
  assert.deepEqual(readOutgoing(request('é'.repeat(room / 2 + 1))), { ...tooBig, id: 5 })
  assert.deepEqual(readOutgoing('x'.repeat(MAX_SEND_BYTES + 1)), tooBig)
  // Beyond four times the limit the text isn't parsed, so the refusal lacks the id 5 that the
  // message does contain.
  assert.deepEqual(readOutgoing(request('x'.repeat(4 * MAX_SEND_BYTES))), tooBig)
})
