/*
 * Feeds raw values, as a page or the strip could send them, through the readers of the title bar
 * and compares what is left. Most tests go through `readPageTitleBar`, because the limits on
 * titles, labels and buttons take effect there. The last test joins both directions: a click is
 * read first, then matched against the bar that the page declared.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cleanBarText, type PageTitleBar, readPageTitleBar, readTitleClick, titleEventFor } from './titleBar.ts'

const defaults = { create: 'Nouvelle conversation', search: 'Rechercher' }

function bar(value: unknown): PageTitleBar {
  // A null result fails here at once, so the tests that use this helper can look at single fields
  // of the bar.
  const read = readPageTitleBar(value, defaults)
  assert(read)
  return read
}

const button = (more: object) => ({ id: 'one', label: 'Fichiers', icon: 'files', ...more })

test('a text in the strip is one plain line', () => {
  for (const [raw, max, clean] of [
    [`  a\u0301\u0301\u0301\u0301  b `, 60, 'a\u0301\u0301\u0301 b'],
    ['\u0301\u0301a \u0301b', 60, 'a b'],
    ['Ki\u200bvo\u202e\n\u3164x\u{1d159}', 60, 'Ki vo x'],
    ['\ud800a', 60, 'a'],
    ['😀😀😀', 3, '😀😀😀'],
    ['😀 😀😀', 3, '😀…'],
    [7, 60, ''],
  ] as const) {
    assert.equal(cleanBarText(raw, max), clean, JSON.stringify(raw))
  }
  // The text has 118 + 1 + 11 = 130 characters, and 120 are allowed. The cut keeps 119, the last
  // of which is the space. It is trimmed before the ellipsis is added, so 118 letters remain.
  assert.equal(bar({ title: `${'a'.repeat(118)} ${'b'.repeat(11)}` }).title, `${'a'.repeat(118)}…`)
  // Ten million accents are cut to the first 4096 characters before any pattern runs, and then to
  // three accents on the letter.
  assert.equal(bar({ title: `a${'\u0301'.repeat(10_000_000)}` }).title, 'a\u0301\u0301\u0301')
})

test('a title may name Kivo but never speak as the application', () => {
  // "Kivo attendra" passes because a verb must end where the word ends. "Mon Kivo a vraiment
  // besoin" would pass too, but the second "Kivo a besoin" in that title matches.
  for (const [title, shown] of [
    ['Kivo and his friends', true],
    ['Update notes', true],
    ['Kivo attendra', true],
    ['Kivo is working on it', false],
    ['K1vo travaille', false],
    ['Κivo  trаvaille', false],
    ['Mon Kivo a vraiment besoin de vous : Kivo a besoin', false],
    ['Restart to update', false],
    ['Kivo attend votre autorisation', false],
    ['Mise à jour prête', false],
  ] as const) {
    assert.equal(bar({ subtitle: title }).subtitle, shown ? title : '', title)
  }
})

test('a button is written only when it could not be taken for one of the application', () => {
  // A refused label isn't lost: it stays in `label`, and just `text` becomes false. The last label
  // has 25 characters, one more than may be written.
  for (const [label, written] of [
    ['Terminal', true],
    ['Mettre à jour', false],
    ['UPDATE', false],
    ['Permissions', false],
    ['Reѕtart', false],
    ['Vingt-cinq caractères ici', false],
  ] as const) {
    const [action] = bar({ actions: [button({ label, text: true })] }).actions
    assert.deepEqual([action?.label, action?.text], [label, written])
  }
  // A control differs from a button here: a label with an application word is replaced by the
  // default one, while its harmless hint is kept.
  assert.deepEqual(bar({ create: { label: 'Redémarrer', hint: 'Ctrl+N' }, search: true }), {
    title: '',
    subtitle: '',
    surface: null,
    sidebar: null,
    create: { label: 'Nouvelle conversation', hint: 'Ctrl+N' },
    search: { label: 'Rechercher', hint: '' },
    actions: [],
  })
  assert.equal(bar({ create: { label: '…!' } }).create?.label, 'Nouvelle conversation')
})

test('bad buttons are dropped, and the others kept within their limits', () => {
  const bad = [null, button({ id: 'One' }), button({ label: ' …' }), button({ icon: 'kivo' }), button({ id: 'a_b' })]
  const twice = [button({ label: 'Premier' }), button({ label: 'Second' })]
  assert.deepEqual(
    bar({ actions: [...bad, ...twice] }).actions.map(({ label }) => label),
    ['Premier'],
  )
  // Of 13 good buttons the first six are kept. The first two use up the places for written labels,
  // so the other four keep their icon without text.
  const many = Array.from({ length: 13 }, (_, index) => button({ id: `b${index}`, text: true }))
  assert.deepEqual(
    bar({ actions: many }).actions.map(({ id, text }) => [id, text]),
    ['b0', 'b1', 'b2', 'b3', 'b4', 'b5'].map((id, index) => [id, index < 2]),
  )
  // Bad entries count towards the 12 that are read, so the good button in place 13 is not reached.
  assert.deepEqual(bar({ actions: [...Array(12).fill(null), button({})] }).actions, [])
  // 1500.7 is truncated to 1500 and then limited to 999. The object without a prototype can't be
  // converted to a number, and must give 0 instead of an exception.
  for (const [badge, shown] of [
    [1500.7, 999],
    ['3', 3],
    ['x', 0],
    [-4, 0],
    [Object.create(null), 0],
  ]) {
    assert.equal(bar({ actions: [button({ badge })] }).actions[0]?.badge, shown)
  }
  for (const value of [null, undefined, [], 'title']) assert.equal(readPageTitleBar(value, defaults), null)
})

test('a click reaches the page in its own pixels, and only on what it declared', () => {
  const declared = { surface: 'chat', create: true, actions: [button({}), button({ id: 'off', disabled: true })] }
  const anchor = { x: 1000, width: 40 }
  // At a zoom of 1.25, x becomes 1000 / 1.25 = 800 and the width 40 / 1.25 = 32. Limits apply
  // before the zoom: 9e9 is first cut to 2000, which gives 1600. An unreadable anchor is left out,
  // but the click still counts.
  for (const [click, page, event] of [
    [{ kind: 'create', anchor }, declared, { type: 'create', anchor: { x: 800, width: 32 } }],
    [{ kind: 'create', anchor: { x: -5, width: 9e9 } }, declared, { type: 'create', anchor: { x: 0, width: 1600 } }],
    [{ kind: 'code', anchor: { x: 'far' } }, declared, { type: 'code' }],
    [{ kind: 'action', id: 'one' }, declared, { type: 'action', id: 'one' }],
    [{ kind: 'action', id: 'off' }, declared, null],
    [{ kind: 'action', id: 'none' }, declared, null],
    [{ kind: 'search' }, declared, null],
    [{ kind: 'sidebar' }, declared, null],
    [{ kind: 'chat' }, {}, null],
    [{ kind: 'create' }, { ...declared, modal: true }, null],
    [{ kind: 'create' }, null, null],
    [{ kind: 'kivo', anchor }, declared, null],
    [{ kind: 'back' }, declared, null],
  ] as const) {
    const read = readTitleClick(click)
    // Each click in the table is well formed. A null event therefore comes from `titleEventFor`
    // and not from the reader.
    assert(read)
    assert.deepEqual(titleEventFor(read, readPageTitleBar(page, defaults), 1.25), event, JSON.stringify(click))
  }
  for (const click of [null, {}, { kind: 'quit' }, { kind: 'action' }, { kind: 'action', id: 'A' }]) {
    assert.equal(readTitleClick(click), null, JSON.stringify(click))
  }
})
