/*
 * Checks the text, state and tooltip that the window's strip derives from an activity, and when
 * two activities count as equal. The labels are short stand-alone texts with the same placeholders
 * that the code fills in, so each expected string shows which label was chosen.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type KivoPlace, kivoIndicator, sameActivity } from './kivoActivity.ts'

const labels = {
  working: 'Kivo is working',
  waiting: 'Kivo is waiting',
  asking: 'Kivo asks',
  folders: '{count} folders',
  placeWorking: '{folder}: working',
  placeWaiting: '{folder}: waiting',
  placeAsking: '{folder}: asking',
  awake: 'Awake.',
}
const place = (name: string, state: KivoPlace['state']): KivoPlace => ({ name, state })

test('the strip tells where Kivo waits, or else where it works', () => {
  // `$&` is a replacement pattern in `String.replace`: inserted as plain text, it would turn into
  // `{folder}` in the title.
  const places = [place('a', 'waiting'), place('$&', 'waiting'), place('c', 'working')]
  // The counts decide the state, so places without counts show nothing. With `waiting: 2`, the
  // text counts only `a` and `$&`, while the title also lists `c`. One `waiting` place among the
  // asking ones is enough to choose the waiting label.
  for (const [activity, shown] of [
    [null, { state: '', text: '', title: '' }],
    [
      { places, awake: true },
      { state: '', text: '', title: '' },
    ],
    [{ working: 1 }, { state: 'working', text: 'Kivo is working', title: 'Kivo is working' }],
    [
      { working: 1, places: [place('shop', 'working')], awake: true },
      { state: 'working', text: 'Kivo is working · shop', title: 'shop: working\nAwake.' },
    ],
    [
      { working: 3, waiting: 2, places },
      { state: 'waiting', text: 'Kivo is waiting · 2 folders', title: 'a: waiting\n$&: waiting\nc: working' },
    ],
    [
      { working: 2, waiting: 1, places: [place('a', 'asking'), place('c', 'working')] },
      { state: 'waiting', text: 'Kivo asks · a', title: 'a: asking\nc: working' },
    ],
    [
      { working: 2, waiting: 2, places: [place('a', 'asking'), place('b', 'waiting')] },
      { state: 'waiting', text: 'Kivo is waiting · 2 folders', title: 'a: asking\nb: waiting' },
    ],
  ] as const) {
    assert.deepEqual(kivoIndicator(activity, labels), shown)
  }
})

test('an activity is the same when nothing that is shown changed', () => {
  // Missing fields compare as 0, false and an empty list.
  assert(sameActivity({ working: 1, waiting: 0 }, { working: 1, awake: false, places: [] }))
  assert(sameActivity(null, {}))
  assert(!sameActivity({ places: [place('a', 'waiting')] }, { places: [place('a', 'working')] }))
})
