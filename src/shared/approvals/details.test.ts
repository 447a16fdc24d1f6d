/*
 * Checks what questions about deleting sessions, trusting a folder and running an offered task
 * show. Hidden characters must appear as visible marks and set `hidden`, and malformed delete
 * requests must yield undefined.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { offerDetails, readSessionDelete, sessionDeleteDetails, trustDetails } from './details.ts'

test('up to five sessions are named before they are deleted', () => {
  // The limit is 120 characters including the ellipsis: 121 are cut to 119 plus `…`, while 120
  // stay whole. Blank and missing titles both become `Untitled`, and the last two of the seven are
  // only counted.
  const titles = ['a'.repeat(121), 'b'.repeat(120), '  ', undefined, 'x\u200by', 'six', 'seven']
  assert.deepEqual(sessionDeleteDetails(titles, 'Untitled'), {
    count: 7,
    titles: [`${'a'.repeat(119)}…`, 'b'.repeat(120), 'Untitled', 'Untitled', 'x⟨U+200B⟩y'],
    more: 2,
    hidden: true,
  })
  assert.deepEqual(sessionDeleteDetails(['one'], ''), { count: 1, titles: ['one'], more: 0, hidden: false })
})

test('a deletion names each of its sessions once', () => {
  // Fifty ids are the most that one request may hold, so all 51 fail and `slice(1)` just passes.
  const many = Array.from({ length: 51 }, (_, i) => `s${i}`)
  for (const [sessionIds, read] of [
    [
      ['a-1', 'b_2'],
      ['a-1', 'b_2'],
    ],
    [many.slice(1), many.slice(1)],
    [many, undefined],
    [[], undefined],
    [['a', 'a'], undefined],
    [['a b'], undefined],
    [['a', 5], undefined],
    ['a', undefined],
  ] as const) {
    assert.deepEqual(readSessionDelete({ method: '_kivo/session/delete', params: { sessionIds } }), read)
  }
})

test('a question of trust marks what hides in its paths', () => {
  assert.deepEqual(trustDetails('/home/me/app/', ['/r/.git']), { name: 'app', outside: ['/r/.git'], hidden: false })
  assert.deepEqual(trustDetails('/app', [], { reason: 'elsewhere', path: '/a\u202e' }), {
    name: 'app',
    outside: [],
    hidden: true,
    blocked: { reason: 'elsewhere', path: '/a⟨U+202E⟩' },
  })
})

test('an offered task shows its prompt whole and the time it has left', () => {
  // The offer expires at second 1090 and the clock stands at second 1000, so 90 seconds round up
  // to 2 minutes. At second 2000 it has expired, and the minutes stop at 0.
  const offer = { title: 'T', prompt: 'P', origin: 'fil', mode: 'auto', expiresAt: 1090 } as const
  const details = offerDetails(offer, undefined, 1_000_000)
  assert.deepEqual([details.stage, details.minutes, details.askOnly, details.folderName], ['pick', 2, false, undefined])
  for (const [change, askOnly] of [
    [{ mode: 'ask' }, true],
    [{ origin: 'task' }, true],
    [{ prompt: 'P\u200b' }, true],
    [{}, false],
  ] as const) {
    const launch = offerDetails({ ...offer, ...change }, '/home/me/app', 2_000_000)
    assert.deepEqual([launch.stage, launch.minutes, launch.askOnly, launch.folderName], ['launch', 0, askOnly, 'app'])
  }
})
