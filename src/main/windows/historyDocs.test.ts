/*
 * Replays recorded navigations through `HistoryDocs` and checks which entries it then counts as
 * part of the current document. The table test turns the last snapshot of each case into a string
 * with one character per entry and compares that with the expected one. It queries with the
 * snapshot just recorded, so the second test calls `isSameDocument` directly with snapshots that
 * differ from the record.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HistoryDocs } from './historyDocs.ts'

/**
 * Each character of `urls` is the address of one entry: `['ab', 1, 'same']` means the addresses
 * `a` and `b`, with `b` shown.
 */
type Step = readonly [urls: string, index: number, document: 'same' | 'new']

/** Records the steps and describes each entry: `.` is shown, `=` is in the same document, `|` is in another one. */
function steps(...all: readonly Step[]): string {
  const history = new HistoryDocs()
  for (const [urls, index, document] of all) history.record({ urls: [...urls], index }, document === 'same')
  const [urls, index] = all.at(-1) ?? ['', -1]
  const now = { urls: [...urls], index }
  // The shown entry is marked first because `isSameDocument` returns false for the current entry
  // itself.
  return now.urls.map((_, at) => (at === index ? '.' : history.isSameDocument(now, at) ? '=' : '|')).join('')
}

test('only a step between entries of one document may go without a question', () => {
  // In 'a history first seen late', the first record numbers only entry 1. The step to entry 2
  // passes that number on, while entry 0 stays unknown and so counts as another document: `|=.`.
  for (const [name, recorded, expected] of [
    [
      'a page that changed its address',
      [
        ['a', 0, 'new'],
        ['ab', 1, 'same'],
        ['abc', 2, 'same'],
      ],
      '==.',
    ],
    [
      'another page',
      [
        ['a', 0, 'new'],
        ['ab', 1, 'new'],
      ],
      '|.',
    ],
    [
      'back inside the document',
      [
        ['a', 0, 'new'],
        ['ab', 1, 'same'],
        ['ab', 0, 'same'],
      ],
      '.=',
    ],
    [
      'a reload',
      [
        ['a', 0, 'new'],
        ['ab', 1, 'same'],
        ['ab', 1, 'new'],
      ],
      '|.',
    ],
    [
      'back to a page that loads again',
      [
        ['a', 0, 'new'],
        ['ab', 1, 'same'],
        ['abc', 2, 'new'],
        ['abc', 1, 'new'],
      ],
      '|.|',
    ],
    [
      'an address replaced in place',
      [
        ['a', 0, 'new'],
        ['ab', 1, 'same'],
        ['ac', 1, 'same'],
      ],
      '=.',
    ],
    [
      'another page after going back',
      [
        ['a', 0, 'new'],
        ['ab', 1, 'same'],
        ['ab', 0, 'same'],
        ['ac', 1, 'new'],
      ],
      '|.',
    ],
    [
      'a history first seen late',
      [
        ['abc', 1, 'same'],
        ['abc', 2, 'same'],
      ],
      '|=.',
    ],
    [
      'a history that changed unseen',
      [
        ['a', 0, 'new'],
        ['ab', 1, 'same'],
        ['xyz', 2, 'same'],
      ],
      '||.',
    ],
    [
      'the oldest entry dropped',
      [
        ['ab', 1, 'new'],
        ['abc', 2, 'same'],
        ['bcd', 2, 'same'],
      ],
      '||.',
    ],
    [
      'no entry shown',
      [
        ['a', 0, 'new'],
        ['', -1, 'same'],
        ['ab', 1, 'same'],
      ],
      '|.',
    ],
  ] as const) {
    assert.equal(steps(...recorded), expected, name)
  }
})

test('a history that moved since the record counts as another document', () => {
  const history = new HistoryDocs()
  history.record({ urls: ['a'], index: 0 }, false)
  history.record({ urls: ['a', 'b'], index: 1 }, true)
  // The snapshot equals the record here, so each refusal below comes from its one difference: the
  // index, an address or the length.
  assert(history.isSameDocument({ urls: ['a', 'b'], index: 1 }, 0))
  assert(!history.isSameDocument({ urls: ['a', 'b'], index: 0 }, 1))
  assert(!history.isSameDocument({ urls: ['x', 'b'], index: 1 }, 0))
  assert(!history.isSameDocument({ urls: ['a', 'b', 'c'], index: 1 }, 0))
  // Afterwards even the snapshot accepted above is refused.
  history.forget()
  assert(!history.isSameDocument({ urls: ['a', 'b'], index: 1 }, 0))
})
