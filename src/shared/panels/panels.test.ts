/*
 * Checks the rules of the panels with hand-made values: what is read from a page, what terminal
 * text may contain, and which keys, inputs and places count. Several tests start from one set of
 * facts that passes and change a few fields per case, so the changed fields explain the verdict.
 * The tests share only a well-formed connection id.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import { type GestureFacts, gestureVerdict, inTerminalArea } from './arming.ts'
import { bigEnough, pageRectToWindow, visibleViews } from './bounds.ts'
import { type PrFacts, prAvailability } from './pr.ts'
import {
  isTerminalReport,
  panelShortcut,
  readCommitMessage,
  readMount,
  readOpenFileOptions,
  readPathText,
  readRadius,
  readRect,
  terminalTextForPage,
} from './readers.ts'
import { PANEL_STRINGS } from './strings.ts'

/**
 * The short id `c_1` is refused below, so the other mounts use this one and fail only for their
 * own reason.
 */
const CONN = `c_${'a'.repeat(24)}`

test('what a page says of a panel is bounded, or refused whole', () => {
  assert.deepEqual(readRect({ x: 250_000, y: '3', width: '12', height: -4 }), {
    x: 100_000,
    y: 3,
    width: 12,
    height: 0,
  })
  // A side out of range is clamped, but a missing or unreadable one refuses the whole rectangle.
  for (const bad of [null, [], { x: 1, y: 1, width: 1 }, { x: 1, y: 1, width: 1, height: 'haut' }]) {
    assert.equal(readRect(bad), undefined)
  }
  // Unlike a side of a rectangle, a radius written as text is not converted: `'4'` gives 0.
  // Numbers are rounded and kept from 0 to 24.
  const radii = [30.6, 3.5, -2, '4', Number.NaN, undefined]
  assert.deepEqual(
    radii.map((radius) => readRadius({ radius })),
    [24, 4, 0, 0, 0, 0],
  )

  const bounds = { x: 0, y: 0, width: 300, height: 200 }
  const accepts = (given: unknown) => readMount({ connId: CONN, kind: 'git', bounds, accepts: given })?.accepts
  // Duplicates and unknown names drop out. An empty list stays a list, distinct from none at all.
  assert.deepEqual(accepts(['review', 'review', 'other']), ['review'])
  assert.deepEqual([accepts([]), accepts(undefined), accepts('review')], [[], undefined, undefined])
  assert.equal(readMount({ connId: CONN, kind: 'shell', bounds }), undefined)
  assert.equal(readMount({ connId: 'c_1', kind: 'git', bounds }), undefined)

  assert.deepEqual(['a'.repeat(4097), '', 'a\tb', 'a b/été.ts'].map(readPathText), [
    undefined,
    undefined,
    undefined,
    'a b/été.ts',
  ])
  // The strict comparison tells a missing key from one that holds undefined, so a refused option
  // must be left out entirely.
  assert.deepEqual(
    [{ line: 0 }, { line: 2.5 }, { line: '12', diff: 'HEAD' }, { diff: 'git', staged: true }].map(readOpenFileOptions),
    [{}, {}, { line: 12 }, { diff: 'git' }],
  )
})

test('no command of a terminal gets into a text for the page', () => {
  // `\x9b` is the one-character form of `\x1b[`. Once the sequences are gone only a space remains,
  // which counts as no message.
  assert.equal(readCommitMessage('\x1b[31m \x1b]0;titre\x07\x9b1m'), undefined)
  assert.equal(readCommitMessage(' \x1b[1mCorrige\x1b[0m\r\n\r\nle total\x00 '), 'Corrige\n\nle total')
  assert.equal(terminalTextForPage('\n\n\x1b[32mok\x1b[0m   \n\tfin\n\n'), 'ok\n\tfin')
  const long = terminalTextForPage('a'.repeat(30_000))
  assert.equal(long, `${'a'.repeat(20_000)}\n…`)
  // These are answers that a terminal sends by itself, such as the cursor position or a focus
  // change. An arrow key, or a report with typed text after it, must not pass as one.
  const reports = ['\x1b[12;40R', '\x1b[?1;2c', '\x1b[?2026;2$y', '\x1b]10;rgb:ff/ff/ff\x1b\\', '\x1b[I']
  for (const report of reports) assert.ok(isTerminalReport(report), JSON.stringify(report))
  for (const typed of ['ls\n', '\x1b[A', '\x1b[12;40Rls', '\x1b]10;a\nls\x07', 7]) assert.ok(!isTerminalReport(typed))
})

test('the keys of the Code page work from its panels', () => {
  const press = { type: 'keyDown', control: false, alt: false, shift: false, meta: false, isAutoRepeat: false }
  // The typed character decides when it is a Latin letter, so `q` on the Backquote key does
  // nothing. With a dead key or a Cyrillic letter the key's position decides. The `а` on KeyF is
  // Cyrillic, and a Latin one would make this a different case.
  const cases: [string, string, object, string | undefined][] = [
    ['P', 'KeyP', { control: true, shift: true }, 'palette'],
    ['p', 'KeyP', { control: true }, 'quick-open'],
    ['p', 'KeyP', { control: true, alt: true }, undefined],
    ['`', 'Backquote', { control: true }, 'terminal'],
    ['Dead', 'Backquote', { control: true }, 'terminal'],
    ['ё', 'Backquote', { control: true }, 'terminal'],
    ['q', 'Backquote', { control: true }, undefined],
    ['а', 'KeyF', { control: true, shift: true }, 'search'],
    ['b', 'KeyB', { meta: true }, undefined],
  ]
  for (const [key, code, held, action] of cases) {
    assert.equal(panelShortcut({ ...press, key, code, ...held }, 'linux'), action, `${key} ${JSON.stringify(held)}`)
  }
  assert.equal(panelShortcut({ ...press, key: 'b', code: 'KeyB', meta: true }, 'darwin'), 'toggle-sidebar')
})

test('an input carries one operation, and none that was meant for something else', () => {
  // The times are milliseconds around `T`, which is large enough that a 0 lies long before
  // everything else.
  const T = 100_000
  const facts: GestureFacts = {
    now: T + 3000,
    inputAt: T + 2900,
    windowMs: 10_000,
    shownAt: T,
    usedAt: 0,
    droppedAt: null,
    confirm: undefined,
    confirmed: false,
    askedAt: null,
    keyAt: null,
    clickAt: T + 2900,
    pageFocusAt: 0,
  }
  const state = { ...facts, confirm: 'state' } as const
  const always = { ...facts, confirm: 'always' } as const
  // The input of `facts` comes 2900 ms after the view appeared and 100 ms before `now`. With `now`
  // at T + 13,000 its age is 10,100 ms, over the window of 10,000. A confirmation counts 1000 ms
  // after the question but not after 500, and not if the view was shown again since the question.
  const cases: [string, GestureFacts, string][] = [
    ['a click', facts, 'ok'],
    ['long ago', { ...facts, now: T + 13_000 }, 'none'],
    ['never', { ...facts, inputAt: null }, 'none'],
    ['as the view appeared', { ...facts, inputAt: T + 600 }, 'arming'],
    ['used already', { ...facts, usedAt: T + 2900 }, 'used'],
    ['soon after the view appeared', { ...facts, inputAt: T + 1000 }, 'ok'],
    ['a change soon after', { ...state, inputAt: T + 1000 }, 'confirm'],
    ['a change later', state, 'ok'],
    ['a change after a lost click', { ...state, droppedAt: T + 100 }, 'confirm'],
    [
      'a key after the page moved the keyboard here',
      { ...state, clickAt: 0, pageFocusAt: T, keyAt: T + 2900 },
      'confirm',
    ],
    ['a push', always, 'confirm'],
    ['a push confirmed', { ...always, confirmed: true, askedAt: T + 2000 }, 'ok'],
    ['confirmed at once', { ...always, confirmed: true, askedAt: T + 2500 }, 'confirm'],
    ['confirmed, but never asked', { ...always, confirmed: true }, 'confirm'],
    [
      'confirmed before the view moved',
      { ...always, confirmed: true, shownAt: T + 2100, askedAt: T + 2000 },
      'confirm',
    ],
  ]
  for (const [name, given, verdict] of cases) assert.equal(gestureVerdict(given), verdict, name)
  // The edge grows with the scale: 40 / 1.5 is about 26.7, less than the 32 that is enough at
  // scale 1.
  assert.deepEqual([inTerminalArea(31, 1), inTerminalArea(32, 1), inTerminalArea(40, 1.5)], [false, true, false])
  assert.equal(inTerminalArea(undefined, 1), false)
})

test('panels lie where the page has them, and never on each other', () => {
  const site = { x: 0, y: 36, width: 1000, height: 700 }
  const page = { x: 600, y: 10, width: 800, height: 100 }
  assert.deepEqual(pageRectToWindow(page, site, 1), { x: 600, y: 46, width: 400, height: 100 })
  // The page's rectangle is scaled first, then moved by the site's origin and clipped to the site.
  // The top is 10 × 1.25 + 36 = 48.5, rounded to 49, and the width is cut to 1000 - 750 = 250.
  assert.deepEqual(pageRectToWindow(page, site, 1.25), { x: 750, y: 49, width: 250, height: 125 })
  assert.equal(pageRectToWindow({ ...page, x: 1200 }, site, 1), undefined)
  const size = (width: number, height: number) => ({ x: 0, y: 0, width, height })
  assert.deepEqual([bigEnough('terminal', size(190, 100), 1), bigEnough('terminal', size(200, 80), 1)], [false, true])
  // The least width holds before scaling: 249 / 1.25 is 199.2, just under 200.
  assert.deepEqual(
    [bigEnough('terminal', size(249, 100), 1.25), bigEnough('terminal', size(250, 100), 1.25)],
    [false, true],
  )

  const at = (id: string, x: number, placedAt: number) => ({ id, placedAt, want: { x, y: 0, width: 100, height: 100 } })
  const visible = (...views: Parameters<typeof visibleViews>[0]) => [...visibleViews(views)].sort().join('')
  // An overlap of 2 pixels is tolerated. With 3, the view placed last stays and the other is
  // hidden.
  assert.equal(visible(at('a', 0, 1), at('b', 98, 2)), 'ab')
  assert.equal(visible(at('a', 0, 1), at('b', 97, 2)), 'b')
  // `c` hides `b`, and a hidden view covers nothing, so `a` shows again although `b` lies over it.
  assert.equal(visible(at('a', 0, 1), at('b', 50, 2), at('c', 140, 3)), 'ac', 'what covers nothing any more')
})

test('a pull request names the first thing that is missing', () => {
  const facts: PrFacts = {
    trusted: true,
    git: 'repo',
    remotes: 1,
    live: true,
    cliVersion: '0.5.0-beta',
    pageAccepts: true,
  }
  const reason = (change: Partial<PrFacts>) => {
    const verdict = prAvailability({ ...facts, ...change })
    return verdict.ok ? 'ok' : verdict.reason
  }
  assert.equal(reason({}), 'ok')
  // Two things are missing at once here and in the next case, which fixes the order in which they
  // are reported.
  assert.equal(reason({ remotes: 0, live: false }), 'no_remote')
  assert.equal(reason({ cliVersion: '0.4.9', pageAccepts: false }), 'old_cli')
  assert.equal(reason({ cliVersion: undefined }), 'old_cli')
  assert.equal(reason({ pageAccepts: false }), 'old_page')
})

test('every text of the panels exists in both languages, with the same places to fill', () => {
  // The places are sorted because the two languages may need them in a different order.
  const places = (text: string | undefined) => (text?.match(/\{\w+\}/g) ?? []).sort()
  for (const [key, french] of Object.entries(PANEL_STRINGS.fr)) {
    assert.deepEqual(places(PANEL_STRINGS.en[key]), places(french), key)
    assert.ok(!/[\u0020](?:[:;!?»])|«\u0020/.test(french), `${key}: ${french}`)
  }
})
